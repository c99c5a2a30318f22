// Addresses taken apart.
#pragma once

#include <optional>
#include <string>
#include <string_view>

struct Url {
    std::string scheme; // lower case
    std::string user, password;
    std::string host;
    std::string port; // empty when not given
    std::string path; // still encoded, begins with "/" for http
    std::string query, fragment;
    std::string text; // the whole, in its normal form
};
std::optional<Url> parse_url(std::string_view text);

// "https://user:password@host" with "[FILTERED]" in place of what stands between "//" and "@", everywhere in
// a text. For logs and reports.
std::string mask_url_credentials(std::string_view text);
