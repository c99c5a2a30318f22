// Signing in to video sites: some show a film only to their members. The user signs in on the site's own
// page, in a window of the program, and yt-dlp gets the cookies that the site left there.
#pragma once

#include <chrono>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "shell/window_shell.h"

struct PlatformCookieConfig {
    std::string key, display_name;
    std::string session_cookie_name;         // proves that somebody is signed in
    std::vector<std::string> cookie_domains; // each with a leading dot
    std::string login_url;
};
std::span<const PlatformCookieConfig> cookie_platforms();
const PlatformCookieConfig* platform_cookie_config(std::string_view key); // null when there is none

fs::path cookie_folder();
fs::path cookie_file_path(std::string_view platform);

// A cookie of the domains or of a host below one.
bool cookie_domain_matches(std::span<const std::string> domains, const WebCookie& cookie);
bool is_platform_session_cookie(const PlatformCookieConfig& platform, const WebCookie& cookie);

// In the form that yt-dlp reads. Cookies of a session are kept for a year.
std::string netscape_cookie_text(std::span<const WebCookie> cookies);

// Returns when the user has closed the sign-in window. From then on downloads use the cookies; gives their
// file.
Result<std::string> start_cookie_login(WindowShell& shell, const std::string& platform, std::stop_token stop);
Result<std::string> sign_in_for_cookies(WindowShell& shell, const PlatformCookieConfig& platform,
                                        std::stop_token stop,
                                        std::chrono::seconds limit = std::chrono::minutes(10));

// Somebody is signed in when there is either of the two.
struct CookieStatus {
    std::string platform;
    fs::path cookie_file;
    bool has_file = false, has_browser_session = false;
};
std::vector<CookieStatus> get_cookie_status(WindowShell& shell); // of all platforms

// Signs out: deletes the platform's cookie file and its cookies in the windows.
struct ClearedCookies {
    bool had_file = false;
    std::size_t browser_cookies = 0;
    bool was_in_use = false; // downloads used the file, and now use none
    CookieStatus status;
};
Result<ClearedCookies> clear_cookie_login(WindowShell& shell, const std::string& platform);
