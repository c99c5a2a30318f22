// The way out to the net: the user's own proxy for yt-dlp, that or the desktop's for the pictures.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/process.h"
#include "download/download_settings.h"

// Adds HTTP_PROXY, HTTPS_PROXY and ALL_PROXY, in both letter cases, when the user's proxy is on. A SOCKS
// proxy alone serves for all.
void apply_proxy_environment(ProcessOptions& process, const ProxyConfig& proxy);

// The desktop's setting "ProxyEnable" ("1" when on) or "ProxyServer" ("http=host:port;https=host:port").
std::optional<std::string> query_internet_setting(std::string_view name);
using InternetSetting = std::function<std::optional<std::string>(std::string_view name)>;
std::optional<std::string> detect_system_proxy(const InternetSetting& query = query_internet_setting);

// With a scheme and a port; nothing when it is no address of a proxy.
std::optional<std::string> complete_proxy_address(std::string_view text);
// Fails when a proxy that is on has been mistyped.
Result<> check_proxy(const ProxyConfig& proxy);

// For a client that fetches pictures: empty when there is none to set.
std::string choose_thumbnail_proxy(const ProxyConfig& proxy);
