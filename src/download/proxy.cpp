#include "download/proxy.h"

#include <algorithm>

#include <gio/gio.h>

#include "base/log.h"
#include "base/text.h"
#include "net/url.h"

namespace {

constexpr const char* LOG = "download_core::download";

// "host:port" of one protocol in the desktop's proxy settings; empty when not set.
std::string desktop_proxy(GSettings* proxy, const char* protocol)
{
    GSettings* settings = g_settings_get_child(proxy, protocol);
    char* host = g_settings_get_string(settings, "host");
    int port = g_settings_get_int(settings, "port");
    std::string address = *host ? fmt::format("{}:{}", host, port) : "";
    g_free(host);
    g_object_unref(settings);
    return address;
}

// "host:port" alone would be spoken to as an HTTP proxy.
std::optional<std::string> socks_address(const ProxyConfig& proxy)
{
    if (proxy.socks_proxy && !proxy.socks_proxy->contains("://"))
        return "socks5://" + *proxy.socks_proxy;
    return proxy.socks_proxy;
}

}

void apply_proxy_environment(ProcessOptions& process, const ProxyConfig& proxy)
{
    if (!proxy.enabled)
        return;
    const std::optional<std::string> socks = socks_address(proxy);
    // Where the program's own environment has a name in small letters, that one would win.
    if (const std::optional<std::string>& web = proxy.http_proxy ? proxy.http_proxy : socks)
        for (const char* name : {"HTTP_PROXY", "HTTPS_PROXY", "http_proxy", "https_proxy"})
            process.environment.emplace_back(name, *web);
    if (socks)
        for (const char* name : {"ALL_PROXY", "all_proxy"}) // which many versions of yt-dlp pass over
            process.environment.emplace_back(name, *socks);
}

std::optional<std::string> query_internet_setting(std::string_view name)
{
    constexpr const char* SCHEMA = "org.gnome.system.proxy";
    GSettingsSchemaSource* source = g_settings_schema_source_get_default();
    GSettingsSchema* schema = source ? g_settings_schema_source_lookup(source, SCHEMA, true) : nullptr;
    if (!schema)
        return {};
    g_settings_schema_unref(schema);
    GSettings* proxy = g_settings_new(SCHEMA);
    std::string answer;
    if (name == "ProxyEnable") {
        char* mode = g_settings_get_string(proxy, "mode");
        answer = std::string_view(mode) == "manual" ? "1" : "0";
        g_free(mode);
    } else if (name == "ProxyServer") {
        for (const char* protocol : {"http", "https"})
            if (std::string address = desktop_proxy(proxy, protocol); !address.empty())
                answer += fmt::format("{}={};", protocol, address);
    }
    g_object_unref(proxy);
    return answer;
}

std::optional<std::string> detect_system_proxy(const InternetSetting& query)
{
    std::string enabled = ascii_lower(query("ProxyEnable").value_or(""));
    if (enabled != "1" && enabled != "0x1")
        return {};
    std::string server = query("ProxyServer").value_or("");
    if (server.empty())
        return {};
    if (!server.contains('='))
        return "http://" + server;
    std::optional<std::string> http, https;
    for (std::string_view entry : split(server, ';')) {
        std::size_t equals = entry.find('=');
        if (equals == std::string_view::npos)
            continue;
        std::string protocol = ascii_lower(trim(entry.substr(0, equals)));
        if (protocol == "http")
            http = trim(entry.substr(equals + 1));
        else if (protocol == "https")
            https = trim(entry.substr(equals + 1));
    }
    return http ? http : https;
}

std::optional<std::string> complete_proxy_address(std::string_view text)
{
    std::optional<Url> url =
        parse_url(text.contains("://") ? std::string(text) : fmt::format("http://{}", text));
    constexpr std::string_view KINDS[] = {"http", "https", "socks", "socks4", "socks4a", "socks5", "socks5h"};
    if (!url || url->host.empty() || std::ranges::find(KINDS, url->scheme) == std::end(KINDS) ||
        url->path != "/")
        return {};
    if (!url->port.empty())
        return url->text;
    // The HTTP client would take 1080 for every kind.
    const char* port = url->scheme.starts_with("socks") ? "1080" : url->scheme == "https" ? "443" : "80";
    std::string user = url->user.empty() ? "" : fmt::format("{}:{}@", url->user, url->password);
    return fmt::format("{}://{}{}:{}", url->scheme, user, url->host, port);
}

Result<> check_proxy(const ProxyConfig& proxy)
{
    for (const std::optional<std::string>& text : {proxy.http_proxy, proxy.socks_proxy})
        if (proxy.enabled && text && !complete_proxy_address(*text))
            return download_error("ERR_PROXY_INVALID"); // without the text, which may hold a password
    return {};
}

std::string choose_thumbnail_proxy(const ProxyConfig& proxy)
{
    std::optional<std::string> text = !proxy.enabled     ? detect_system_proxy()
                                      : proxy.http_proxy ? proxy.http_proxy
                                                         : socks_address(proxy);
    if (!text)
        return "";
    std::optional<std::string> address = complete_proxy_address(*text);
    if (!address)
        log_warn(LOG, "[Download] Ignoring unusable proxy {}: {}", mask_url_credentials(*text),
                 "no address of a host");
    return address.value_or("");
}
