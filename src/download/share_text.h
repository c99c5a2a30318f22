// What users paste: often a whole message that an app wrote for them, with an address somewhere in it.
#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

// Where an address leads in the end; nothing when that cannot be found out. Waits at most 10 s.
std::optional<std::string> resolve_final_url(const std::string& url, const std::stop_token& stop = {});

// The first web address in the text, else the text without blanks around it. Short and overlay links of
// Douyin become the address of the video's page; `resolve` follows short links.
using ResolveUrl = std::function<std::optional<std::string>(const std::string&, const std::stop_token&)>;
std::string normalize_douyin_url(std::string_view text, const std::stop_token& stop = {},
                                 const ResolveUrl& resolve = resolve_final_url);
