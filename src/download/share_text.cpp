#include "download/share_text.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "net/http.h"

namespace {

constexpr const char* LOG = "download_core::download";
constexpr std::string_view DOUYIN_DOMAIN = "douyin.com";
constexpr std::string_view DOUYIN_SHORT_LINK_HOST = "v.douyin.com";
constexpr std::string_view DOUYIN_WEB_HOST = "www.douyin.com";
constexpr std::string_view VIDEO_PATH = "/video/";

// Written by hand, an address ends at a blank, a bracket, a quote or the first character that is not ASCII.
bool ends_address(char character)
{
    return static_cast<unsigned char>(character) >= 0x80 ||
           std::string_view("\t\n\v\f\r \"'()<>[]{}").contains(character);
}

std::string_view find_address(std::string_view text)
{
    std::size_t begin = std::min(text.find("http://"), text.find("https://"));
    if (begin == std::string_view::npos)
        return trim(text);
    std::string_view address = text.substr(begin);
    address = {address.begin(), std::ranges::find_if(address, ends_address)};
    while (!address.empty() && std::string_view(".,;:!?-").contains(address.back()))
        address.remove_suffix(1);
    return address.ends_with("://") ? trim(text) : address;
}

std::string video_page(std::string_view host, std::string_view id)
{
    return fmt::format("https://{}{}{}", host, VIDEO_PATH, id);
}

std::string page_of_short_link(const std::string& target)
{
    std::size_t path = target.find(VIDEO_PATH);
    if (path != std::string::npos) {
        std::string_view id = std::string_view(target).substr(path + VIDEO_PATH.size());
        if (id = id.substr(0, id.find('?')); !id.empty())
            return video_page(DOUYIN_WEB_HOST, id);
    }
    log_warn(LOG, "[Download] Resolved short link but couldn't extract video ID: {}", target);
    return target;
}

// A page that shows the video above another one names it in its query.
std::string page_of_overlay(std::string_view address)
{
    constexpr std::string_view KEY = "modal_id=";
    std::size_t query = address.find('?'), scheme = address.find("://");
    if (query == std::string_view::npos || scheme == std::string_view::npos)
        return std::string(address);
    std::string_view rest = address.substr(scheme + 3);
    std::size_t host_end = rest.find('/');
    for (std::string_view pair : split(address.substr(query + 1), '&')) {
        if (host_end == std::string_view::npos || !pair.starts_with(KEY) || pair.size() == KEY.size())
            continue;
        std::string page = video_page(rest.substr(0, host_end), pair.substr(KEY.size()));
        log_info(LOG, "[Download] Normalized Douyin URL: {} -> {}", address, page);
        return page;
    }
    return std::string(address);
}

}

std::optional<std::string> resolve_final_url(const std::string& url, const std::stop_token& stop)
{
    using namespace std::chrono_literals;
    static const HttpClient client({.connect = 10s, .total = 10s});
    HttpRequest request{.url = url, .stop = stop};
    request.headers = {{"User-Agent", "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36"}};
    Result<HttpResponse> response = client.send(request);
    return response ? std::optional(response->url) : std::nullopt;
}

std::string normalize_douyin_url(std::string_view text, const std::stop_token& stop,
                                 const ResolveUrl& resolve)
{
    std::string address(find_address(text));
    std::string_view page = std::string_view(address).substr(0, address.find('?'));
    if (!address.contains(DOUYIN_DOMAIN) || page.contains(VIDEO_PATH) || page.contains("/note/"))
        return address;
    if (address.contains(DOUYIN_SHORT_LINK_HOST)) {
        if (std::optional<std::string> target = resolve(address, stop)) {
            std::string found = page_of_short_link(*target);
            log_info(LOG, "[Download] Resolved Douyin short link: {} -> {}", address, found);
            return found;
        }
    }
    return page_of_overlay(address);
}
