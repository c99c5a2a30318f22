#include "shell/page_files.h"

#include <algorithm>

#include <brotli/decode.h>

#include "base/log.h"
#include "net/url.h"
#include "settings/config.h"
#include "shell/packed_pages.h"

namespace {

constexpr const char* LOG = "lumastra_lib::assets";
constexpr std::string_view MAIN_PAGE = "/index.html";

const PackedPage* find_page(std::string_view key)
{
    auto found = std::ranges::lower_bound(PACKED_PAGES, key, {}, &PackedPage::key);
    return found != PACKED_PAGES.end() && found->key == key ? &*found : nullptr;
}

std::string content_type(std::string_view path, std::string_view body)
{
    using namespace std::string_view_literals;
    struct Type {
        std::string_view mark, type;
    };
    static constexpr Type BY_FIRST_BYTES[] = {
        {"\x89PNG\r\n\x1a\n"sv, "image/png"},
        {"\xff\xd8\xff"sv, "image/jpeg"},
        {"GIF8"sv, "image/gif"},
        {"wOF2"sv, "application/font-woff"},
        {"wOFF"sv, "application/font-woff"},
        {"\0\0\1\0"sv, "image/vnd.microsoft.icon"},
    };
    static constexpr Type BY_EXTENSION[] = {
        {".bin", "application/octet-stream"},
        {".css", "text/css"},
        {".csv", "text/csv"},
        {".html", "text/html"},
        {".js", "text/javascript"},
        {".mjs", "text/javascript"},
        {".json", "application/json"},
        {".mp4", "video/mp4"},
        {".svg", "image/svg+xml"},
        {".txt", "text/plain"},
    };
    for (auto [mark, type] : BY_FIRST_BYTES)
        if (body.starts_with(mark))
            return std::string(type);
    for (auto [extension, type] : BY_EXTENSION)
        if (path.ends_with(extension))
            return std::string(type);
    return "text/html";
}

// Inline scripts run by their hashes alone. Inline styles are free, so style-src must name no hash: one would
// switch 'unsafe-inline' off.
std::string page_policy(const PackedPage& page, std::string_view file_origin)
{
    std::string service;
    if (auto url = parse_url(get_backend_url()))
        service = url->scheme + "://" + url->host + (url->port.empty() ? "" : ":" + url->port);
    return fmt::format(
        "default-src 'self' {0}; connect-src 'self' {1} {0}; img-src 'self' {0} data: blob: https:; "
        "style-src 'self' 'unsafe-inline'; font-src 'self'; "
        "script-src 'self'{2}{3}; media-src 'self' {0} blob: data:",
        file_origin, service, page.script_hashes, SCRIPT_HASHES);
}

}

std::optional<std::string> page_file(std::string_view key)
{
    const PackedPage* page = find_page(key);
    if (!page)
        return {};
    std::string bytes(page->size, '\0');
    std::size_t size = bytes.size();
    auto result = BrotliDecoderDecompress(
        page->packed_size, reinterpret_cast<const std::uint8_t*>(packed_streams + page->offset), &size,
        reinterpret_cast<std::uint8_t*>(bytes.data()));
    if (result != BROTLI_DECODER_RESULT_SUCCESS || size != bytes.size())
        return {};
    return bytes;
}

std::optional<PageReply> answer_page_request(std::string_view path, std::string_view file_origin)
{
    std::string wanted = path.empty() || path == "/" ? std::string(MAIN_PAGE) : std::string(path);
    if (!wanted.starts_with('/'))
        wanted.insert(0, "/");
    const std::string keys[] = {wanted, wanted + ".html", wanted + "/index.html", std::string(MAIN_PAGE)};
    for (const std::string& key : keys) {
        if (auto body = page_file(key)) {
            std::string type = content_type(wanted, *body);
            return PageReply{*std::move(body), type,
                             key.ends_with(".html") ? page_policy(*find_page(key), file_origin) : ""};
        }
        log_debug(LOG, "Asset `{}` not found", key);
    }
    return {};
}
