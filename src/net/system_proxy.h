// The proxy that is set for the whole desktop.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

struct SystemProxy {
    std::string address;    // with a scheme and a port
    std::string exceptions; // hosts that are reached without it: "localhost,127.0.0.0/8,example.org"
};
// Nothing where the program's environment names a proxy, which then holds for libcurl and all it starts.
std::optional<SystemProxy> system_proxy();

// The desktop's setting "ProxyEnable" ("1" when on), "ProxyServer" ("http=host:port;https=host:port") or
// "ProxyOverride" (the exceptions).
std::optional<std::string> query_internet_setting(std::string_view name);
using InternetSetting = std::function<std::optional<std::string>(std::string_view name)>;
std::optional<std::string> detect_system_proxy(const InternetSetting& query = query_internet_setting);

// With a scheme and a port; nothing when it is no address of a proxy.
std::optional<std::string> complete_proxy_address(std::string_view text);
