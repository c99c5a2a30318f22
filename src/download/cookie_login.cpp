#include "download/cookie_login.h"

#include <algorithm>
#include <atomic>

#include "base/error_text.h"
#include "base/log.h"
#include "base/tasks.h"
#include "base/time.h"
#include "download/download_settings.h"
#include "settings/config.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* LOG = "lumastra_lib::services::cookie_login";
constexpr const char* DOWNLOAD_LOG = "lumastra_lib::services::download";
constexpr const char* WINDOW = "cookie-login";
constexpr std::int64_t YEAR_S = 31536000;

std::vector<WebCookie> read_browser_session_cookies(WindowShell& shell)
{
    Result<std::vector<WebCookie>> cookies = shell.web_cookies();
    if (!cookies)
        log_warn(LOG, "[CookieLogin] 读取 cookie store 失败，浏览器会话视为空: {}", cookies.error());
    return cookies.value_or(std::vector<WebCookie>{});
}

bool has_session(const PlatformCookieConfig& platform, std::span<const WebCookie> cookies)
{
    return std::ranges::any_of(
        cookies, [&](const WebCookie& cookie) { return is_platform_session_cookie(platform, cookie); });
}

CookieStatus status_of(const PlatformCookieConfig& platform, bool has_browser_session)
{
    fs::path file = cookie_file_path(platform.key);
    std::error_code error;
    return {platform.key, file, fs::is_regular_file(file, error), has_browser_session};
}

// True when the user has closed the window within the limit.
Result<bool> show_login_window(WindowShell& shell, const PlatformCookieConfig& platform,
                               const std::stop_token& stop, std::chrono::seconds limit)
{
    if (shell.has_window(WINDOW)) {
        log_info(LOG, "[CookieLogin] 关闭已存在的登录窗口");
        shell.destroy_window(WINDOW);
    }
    auto closed = std::make_shared<std::atomic<bool>>(false);
    shell.create_window({
        .label = WINDOW,
        .site = platform.login_url,
        .title = fmt::format("Login to {} — 登录完成后请关闭此窗口", platform.display_name),
        .width = 900,
        .height = 700,
        .on_event =
            [closed](const WindowEvent& event) {
                if (event.kind == WindowEvent::Destroyed)
                    *closed = true;
            },
    });
    log_info(LOG, "[CookieLogin] 等待用户在登录窗口中完成登录并关闭窗口...");
    auto end = std::chrono::steady_clock::now() + limit;
    while (!*closed && std::chrono::steady_clock::now() < end)
        if (!wait_for(stop, 100ms))
            return std::unexpected(user_cancelled_error());
    const bool was_closed = *closed;
    if (!was_closed)
        shell.destroy_window(WINDOW);
    return was_closed;
}

Result<> save_cookie_file(const fs::path& file, std::span<const WebCookie> cookies)
{
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    Result<> written = error ? std::unexpected(system_error(error))
                             : write_file_atomic(file, netscape_cookie_text(cookies), 0600);
    if (written) {
        log_info(LOG, "[CookieLogin] Cookie 文件已保存: {}", file.string());
        return {};
    }
    log_error(LOG, "[CookieLogin] Failed to write cookie file: {}", written.error());
    return coded_failure(written.error().kind, "ERR_PERMISSION_DENIED", "Failed to save login credentials");
}

}

std::span<const PlatformCookieConfig> cookie_platforms()
{
    static const std::vector<PlatformCookieConfig> platforms{
        {"douyin", "抖音", "sessionid", {".douyin.com"}, "https://www.douyin.com"},
        {"tiktok", "TikTok", "sessionid", {".tiktok.com"}, "https://www.tiktok.com/login"},
        {"instagram",
         "Instagram",
         "sessionid",
         {".instagram.com"},
         "https://www.instagram.com/accounts/login/"},
        {"twitter", "X", "auth_token", {".x.com", ".twitter.com"}, "https://x.com/i/flow/login"},
        {"facebook", "Facebook", "xs", {".facebook.com"}, "https://www.facebook.com/login"},
    };
    return platforms;
}

const PlatformCookieConfig* platform_cookie_config(std::string_view key)
{
    auto found = std::ranges::find(cookie_platforms(), key, &PlatformCookieConfig::key);
    return found == cookie_platforms().end() ? nullptr : &*found;
}

fs::path cookie_folder()
{
    return app_data_dir() / "config";
}

fs::path cookie_file_path(std::string_view platform)
{
    return cookie_folder() / fmt::format("{}_cookies.txt", platform);
}

bool cookie_domain_matches(std::span<const std::string> domains, const WebCookie& cookie)
{
    std::string host = cookie.domain.starts_with('.') ? cookie.domain : fmt::format(".{}", cookie.domain);
    return std::ranges::any_of(domains, [&](const std::string& domain) { return host.ends_with(domain); });
}

bool is_platform_session_cookie(const PlatformCookieConfig& platform, const WebCookie& cookie)
{
    return cookie.name == platform.session_cookie_name &&
           cookie_domain_matches(platform.cookie_domains, cookie);
}

std::string netscape_cookie_text(std::span<const WebCookie> cookies)
{
    std::string text = "# Netscape HTTP Cookie File\n"
                       "# This file is generated by Lumastra. Do not edit.\n\n";
    std::int64_t in_a_year = milliseconds_since_1970() / 1000 + YEAR_S;
    for (const WebCookie& cookie : cookies)
        text += fmt::format("{}{}{}\tTRUE\t{}\t{}\t{}\t{}\t{}\n", cookie.http_only ? "#HttpOnly_" : "",
                            cookie.domain.starts_with('.') ? "" : ".", cookie.domain,
                            cookie.path.empty() ? "/" : cookie.path, cookie.secure ? "TRUE" : "FALSE",
                            cookie.expires.value_or(in_a_year), cookie.name, cookie.value);
    return text;
}

Result<std::string> start_cookie_login(WindowShell& shell, const std::string& platform, std::stop_token stop)
{
    if (const PlatformCookieConfig* config = platform_cookie_config(platform))
        return sign_in_for_cookies(shell, *config, std::move(stop));
    return failure("Unsupported platform: {}. Supported: douyin, tiktok, instagram, twitter, facebook",
                   platform);
}

Result<std::string> sign_in_for_cookies(WindowShell& shell, const PlatformCookieConfig& platform,
                                        std::stop_token stop, std::chrono::seconds limit)
{
    log_info(LOG, "[CookieLogin] 开始{}登录流程，URL: {}", platform.display_name, platform.login_url);
    bool has_closed_window = TRY(show_login_window(shell, platform, stop, limit));
    if (!has_closed_window)
        return coded_failure("ERR_LOGIN_TIMED_OUT", "Login timed out (10 minutes), please retry");

    log_info(LOG, "[CookieLogin] 登录窗口已关闭，开始提取 cookie...");
    Result<std::vector<WebCookie>> cookies = shell.web_cookies();
    if (!cookies) {
        log_error(LOG, "[CookieLogin] Failed to read cookies: {}", cookies.error());
        return coded_failure("ERR_LOGIN_CANCELLED", "Failed to extract cookies");
    }
    std::erase_if(*cookies, [&](const WebCookie& cookie) {
        return !cookie_domain_matches(platform.cookie_domains, cookie);
    });
    if (cookies->empty())
        return coded_failure("ERR_LOGIN_CANCELLED",
                             "No cookies found. Please try again and make sure you logged in successfully.");
    bool is_signed_in = has_session(platform, *cookies);
    log_info(LOG, "[CookieLogin] 提取到 {} 个 cookie, session cookie ({}): {}", cookies->size(),
             platform.session_cookie_name, is_signed_in ? "存在" : "缺失");
    if (!is_signed_in)
        return coded_failure("ERR_LOGIN_CANCELLED",
                             "Session cookie '{}' not found. Login may not have completed successfully.",
                             platform.session_cookie_name);

    fs::path file = cookie_file_path(platform.key);
    TRY(save_cookie_file(file, *cookies));
    TRY(change_download_settings([&](DownloadSettings& settings) {
        settings.cookies_source = {CookiesSource::File, file.string()};
        return true;
    }));
    log_info(DOWNLOAD_LOG, "[Download] Cookie 登录成功，已自动配置为 File 模式: {}", file.string());
    return file.string();
}

std::vector<CookieStatus> get_cookie_status(WindowShell& shell)
{
    std::vector<WebCookie> cookies = read_browser_session_cookies(shell);
    std::vector<CookieStatus> platforms;
    for (const PlatformCookieConfig& platform : cookie_platforms())
        platforms.push_back(status_of(platform, has_session(platform, cookies)));
    std::error_code error;
    fs::create_directories(cookie_folder(), error); // the page offers to open it
    if (error)
        log_warn(LOG, "[CookieLogin] 创建 cookie 目录失败 {}: {}", cookie_folder().string(), error.message());
    return platforms;
}

Result<ClearedCookies> clear_cookie_login(WindowShell& shell, const std::string& platform)
{
    constexpr const char* FAILED = "Couldn't clear the cookies. Please try again.";
    const PlatformCookieConfig* config = platform_cookie_config(platform);
    if (!config) {
        log_warn(DOWNLOAD_LOG, "[Download] clear_cookie_login: 未知平台 {:?}", platform);
        return coded_failure("ERR_COOKIE_CLEAR_FAILED", "{}", FAILED);
    }
    fs::path file = cookie_file_path(platform);
    std::error_code error;
    bool had_file = fs::remove(file, error);
    if (error) {
        log_error(DOWNLOAD_LOG, "[Download] 删除 cookie 文件失败 {}: {}", file.string(), error.message());
        return coded_failure("ERR_COOKIE_CLEAR_FAILED", "{}", FAILED);
    }
    bool was_in_use = false;
    TRY(change_download_settings([&](DownloadSettings& settings) {
        const std::optional<CookiesSource>& source = settings.cookies_source;
        was_in_use = source && source->kind == CookiesSource::File &&
                     fs::path(source->value).lexically_normal() == file.lexically_normal();
        if (was_in_use)
            settings.cookies_source.reset();
        return was_in_use;
    }));

    std::vector<WebCookie> cookies = read_browser_session_cookies(shell);
    bool had_session = has_session(*config, cookies);
    std::size_t cleared = 0;
    for (const WebCookie& cookie : cookies) {
        if (cookie.name.empty() || !cookie_domain_matches(config->cookie_domains, cookie))
            continue;
        WebCookie gone = cookie;
        if (gone.path.empty())
            gone.path.push_back('/');
        // The store knows it by one of the two.
        std::string_view host = std::string_view(cookie.domain).substr(cookie.domain.starts_with('.'));
        for (const char* dot : {".", ""}) {
            gone.domain = fmt::format("{}{}", dot, host);
            shell.delete_web_cookie(gone);
        }
        ++cleared;
    }
    log_info(LOG, "[CookieLogin] 已向 cookie store 投递 {} 条 {} 的删除（登出前会话{}）", cleared, platform,
             had_session ? "存在" : "不存在");
    log_info(DOWNLOAD_LOG, "[Download] {} 已退出登录：文件删除={}, 设置重置={}, 投递删除={}", platform,
             had_file, was_in_use, cleared);
    return ClearedCookies{had_file, cleared, was_in_use, status_of(*config, had_session)};
}
