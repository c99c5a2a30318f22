/*
 * Reads the proxy from the GNOME desktop's settings and completes it to an address that libcurl
 * takes. system_proxy() gives way to the environment, then asks detect_system_proxy(), which
 * chooses one server from the list that query_internet_setting() puts together, and
 * complete_proxy_address() adds a missing scheme and port. The query is a parameter of
 * detect_system_proxy(), so the choice works on settings from elsewhere too. Nothing is kept here
 * between calls: the desktop's settings are asked for anew.
 */
#include "net/system_proxy.h"

#include <algorithm>
#include <map>

#include <fmt/format.h>

#include "base/glib_handles.h"
#include "base/system.h"
#include "base/text.h"
#include "net/url.h"

namespace {

// "host:port" of one protocol in the desktop's proxy settings; empty when not set.
std::string desktop_proxy(GSettings* proxy, const char* protocol)
{
    GObjectHandle<GSettings> settings(g_settings_get_child(proxy, protocol));
    GText host(g_settings_get_string(settings.get(), "host"));
    return *host ? fmt::format("{}:{}", host.get(), g_settings_get_int(settings.get(), "port")) : "";
}

std::string desktop_exceptions(GSettings* proxy)
{
    GTexts hosts(g_settings_get_strv(proxy, "ignore-hosts"));
    std::string exceptions;
    for (char** host = hosts.get(); *host; host++) {
        std::string_view name = *host; // "*.example.org", where libcurl wants the name alone
        // "*.example.org" becomes "example.org", which libcurl matches with its sub-domains too.
        name.remove_prefix(name.starts_with("*.") ? 2 : 0);
        exceptions += fmt::format("{}{}", exceptions.empty() ? "" : ",", name);
    }
    return exceptions;
}

}

std::optional<SystemProxy> system_proxy()
{
    // HTTP_PROXY in capitals is left out, as libcurl does not read it either.
    for (const char* name : {"http_proxy", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
        if (environment_variable(name))
            return {};
    std::optional<std::string> proxy = detect_system_proxy();
    std::optional<std::string> address = proxy ? complete_proxy_address(*proxy) : std::nullopt;
    if (!address)
        return {};
    return SystemProxy{*address, query_internet_setting("ProxyOverride").value_or("")};
}

std::optional<std::string> query_internet_setting(std::string_view name)
{
    constexpr const char* SCHEMA = "org.gnome.system.proxy";
    GSettingsSchemaSource* source = g_settings_schema_source_get_default();
    // g_settings_new ends the program when the schema is not installed, so its presence is checked
    // first.
    GSettingsSchema* schema = source ? g_settings_schema_source_lookup(source, SCHEMA, true) : nullptr;
    if (!schema)
        return {};
    g_settings_schema_unref(schema);
    GObjectHandle<GSettings> proxy(g_settings_new(SCHEMA));
    // Another mode, such as "auto" or "none", counts as off.
    if (name == "ProxyEnable")
        return GText(g_settings_get_string(proxy.get(), "mode")).get() == std::string_view("manual") ? "1"
                                                                                                     : "0";
    if (name == "ProxyOverride")
        return desktop_exceptions(proxy.get());
    // Reached by a name that is neither of the two above. Gives for example
    // "http=a:8080;socks=b:1080;", with protocols that have no host left out.
    std::string servers;
    for (const char* protocol : {"http", "https", "socks"})
        if (std::string address = desktop_proxy(proxy.get(), protocol); !address.empty())
            servers += fmt::format("{}={};", protocol, address);
    return servers;
}

std::optional<std::string> detect_system_proxy(const InternetSetting& query)
{
    std::string enabled = ascii_lower(query("ProxyEnable").value_or(""));
    if (enabled != "1" && enabled != "0x1")
        return {};
    std::string server = query("ProxyServer").value_or("");
    if (server.empty())
        return {};
    // One server without a protocol serves for all of them.
    if (!server.contains('='))
        return "http://" + server;
    std::map<std::string, std::string> servers;
    for (std::string_view entry : split(server, ';'))
        if (std::size_t equals = entry.find('='); equals != std::string_view::npos)
            servers[ascii_lower(trim(entry.substr(0, equals)))] = trim(entry.substr(equals + 1));
    for (const char* protocol : {"http", "https"})
        if (servers.contains(protocol))
            return servers[protocol];
    // With socks5h the proxy resolves the host names, not this machine.
    if (servers.contains("socks"))
        return "socks5h://" + servers["socks"];
    return {};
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
