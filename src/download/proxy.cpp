#include "download/proxy.h"

#include "base/log.h"
#include "net/system_proxy.h"
#include "net/url.h"

namespace {

constexpr const char* LOG = "download_core::download";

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
    if (!proxy.enabled) {
        if (std::optional<SystemProxy> system = system_proxy()) {
            for (const char* name : {"http_proxy", "https_proxy"})
                process.environment.emplace_back(name, system->address);
            process.environment.emplace_back("no_proxy", system->exceptions);
        }
        return;
    }
    const std::optional<std::string> socks = socks_address(proxy);
    // Where the program's own environment has a name in small letters, that one would win.
    if (const std::optional<std::string>& web = proxy.http_proxy ? proxy.http_proxy : socks)
        for (const char* name : {"HTTP_PROXY", "HTTPS_PROXY", "http_proxy", "https_proxy"})
            process.environment.emplace_back(name, *web);
    if (socks)
        for (const char* name : {"ALL_PROXY", "all_proxy"}) // which many versions of yt-dlp pass over
            process.environment.emplace_back(name, *socks);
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
    std::optional<std::string> text = proxy.http_proxy ? proxy.http_proxy : socks_address(proxy);
    if (!proxy.enabled || !text)
        return "";
    std::optional<std::string> address = complete_proxy_address(*text);
    if (!address)
        log_warn(LOG, "[Download] Ignoring unusable proxy {}: {}", mask_url_credentials(*text),
                 "no address of a host");
    return address.value_or("");
}
