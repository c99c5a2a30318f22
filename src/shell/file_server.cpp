#include "shell/file_server.h"

#include <algorithm>
#include <thread>

#include <fcntl.h>
#include <libsoup/soup.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/encoding.h"
#include "base/files.h"
#include "base/glib_handles.h"
#include "base/open_file.h"
#include "base/random.h"
#include "base/text.h"

namespace {

// Anything else is sent as bytes, so that no file can be taken for a page.
std::string media_type(const fs::path& file)
{
    constexpr std::pair<std::string_view, const char*> TYPES[] = {
        {".mp4", "video/mp4"},         {".m4v", "video/mp4"},
        {".mov", "video/quicktime"},   {".mkv", "video/x-matroska"},
        {".webm", "video/webm"},       {".avi", "video/x-msvideo"},
        {".flv", "video/x-flv"},       {".wav", "audio/wav"},
        {".mp3", "audio/mpeg"},        {".m4a", "audio/mp4"},
        {".aac", "audio/aac"},         {".ogg", "audio/ogg"},
        {".flac", "audio/flac"},       {".opus", "audio/ogg"},
        {".png", "image/png"},         {".jpg", "image/jpeg"},
        {".jpeg", "image/jpeg"},       {".gif", "image/gif"},
        {".webp", "image/webp"},       {".bmp", "image/bmp"},
        {".json", "application/json"}, {".srt", "text/plain; charset=utf-8"},
    };
    std::string extension = ascii_lower(file.extension().string());
    for (auto [known, type] : TYPES)
        if (extension == known)
            return type;
    return "application/octet-stream";
}

// The opened file is the one that was checked: its path is asked from the system after the opening.
GBytesHandle map_allowed_file(const fs::path& path, const FileScope& scope, int& status)
{
    OpenFile opened(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat facts;
    status = SOUP_STATUS_NOT_FOUND;
    if (!opened || ::fstat(opened, &facts) != 0 || !S_ISREG(facts.st_mode))
        return nullptr;
    std::error_code error;
    status = SOUP_STATUS_FORBIDDEN;
    if (!scope.allows(fs::read_symlink(fmt::format("/proc/self/fd/{}", int(opened)), error)))
        return nullptr;
    status = SOUP_STATUS_OK;
    if (facts.st_size == 0)
        return GBytesHandle(g_bytes_new(nullptr, 0));
    GMappedFile* mapped = g_mapped_file_new_from_fd(opened, false, nullptr);
    if (!mapped) {
        status = SOUP_STATUS_INTERNAL_SERVER_ERROR;
        return nullptr;
    }
    GBytesHandle bytes(g_mapped_file_get_bytes(mapped));
    g_mapped_file_unref(mapped);
    return bytes;
}

// Cuts the bytes down to what the request asks for, so that players can seek.
GBytesHandle take_range(SoupServerMessage* message, GBytesHandle bytes, int& status)
{
    auto total = static_cast<goffset>(g_bytes_get_size(bytes.get()));
    SoupMessageHeaders* asked = soup_server_message_get_request_headers(message);
    SoupMessageHeaders* answer = soup_server_message_get_response_headers(message);
    SoupRange* ranges = nullptr;
    int count = 0;
    if (!soup_message_headers_get_one(asked, "Range"))
        return bytes;
    bool has_ranges = soup_message_headers_get_ranges(asked, total, &ranges, &count);
    if (has_ranges)
        ranges[0].start = std::max<goffset>(ranges[0].start, 0); // more than all was asked from the end
    if (!has_ranges || ranges[0].start >= total) {
        if (has_ranges)
            soup_message_headers_free_ranges(asked, ranges);
        status = SOUP_STATUS_REQUESTED_RANGE_NOT_SATISFIABLE;
        soup_message_headers_replace(answer, "Content-Range", fmt::format("bytes */{}", total).c_str());
        return GBytesHandle(g_bytes_new(nullptr, 0));
    }
    SoupRange range = ranges[0];
    soup_message_headers_free_ranges(asked, ranges);
    if (count != 1) // a server may answer the whole to a request for several pieces
        return bytes;
    status = SOUP_STATUS_PARTIAL_CONTENT;
    soup_message_headers_set_content_range(answer, range.start, range.end, total);
    return GBytesHandle(g_bytes_new_from_bytes(bytes.get(), static_cast<gsize>(range.start),
                                               static_cast<gsize>(range.end - range.start + 1)));
}

class SoupFileServer : public FileServer
{
public:
    explicit SoupFileServer(const FileScope& scope) : m_scope(scope) {}

    ~SoupFileServer() override
    {
        if (m_thread.joinable()) {
            g_main_loop_quit(m_loop.get());
            m_thread.join();
        }
    }

    Result<> listen()
    {
        // Listeners belong to the context that is current when they are made.
        g_main_context_push_thread_default(m_context.get());
        m_server.reset(soup_server_new(nullptr, nullptr));
        GError* error = nullptr;
        bool listening = soup_server_listen_local(m_server.get(), 0, SOUP_SERVER_LISTEN_IPV4_ONLY, &error);
        g_main_context_pop_thread_default(m_context.get());
        if (!listening) {
            GErrorHandle released(error);
            return failure("The file server cannot listen: {}", error->message);
        }
        GSList* uris = soup_server_get_uris(m_server.get());
        m_origin = fmt::format("http://127.0.0.1:{}", g_uri_get_port(static_cast<GUri*>(uris->data)));
        g_slist_free_full(uris, reinterpret_cast<GDestroyNotify>(g_uri_unref));
        m_secret = "/" + hex_encode(random_bytes(16)) + "/";
        m_prefix = m_origin + m_secret;
        soup_server_add_handler(m_server.get(), nullptr, on_request, this, nullptr);
        m_loop.reset(g_main_loop_new(m_context.get(), false));
        m_thread = std::thread([this] {
            g_main_context_push_thread_default(m_context.get());
            g_main_loop_run(m_loop.get());
            g_main_context_pop_thread_default(m_context.get());
        });
        return {};
    }
    const std::string& origin() const override { return m_origin; }
    const std::string& prefix() const override { return m_prefix; }

private:
    static void on_request(SoupServer*, SoupServerMessage* message, const char*, GHashTable*, gpointer self)
    {
        static_cast<SoupFileServer*>(self)->answer(message);
    }

    void answer(SoupServerMessage* message)
    {
        std::string_view method = soup_server_message_get_method(message);
        std::string_view path = g_uri_get_path(soup_server_message_get_uri(message));
        if (!equal_in_constant_time(path.substr(0, m_secret.size()), m_secret))
            return soup_server_message_set_status(message, SOUP_STATUS_NOT_FOUND, nullptr);
        if (method != "GET" && method != "HEAD")
            return soup_server_message_set_status(message, SOUP_STATUS_METHOD_NOT_ALLOWED, nullptr);

        fs::path file = percent_decode(path.substr(m_secret.size()));
        SoupMessageHeaders* headers = soup_server_message_get_response_headers(message);
        soup_message_headers_replace(headers, "Access-Control-Allow-Origin",
                                     "*"); // the secret guards, not this
        soup_message_headers_replace(headers, "Accept-Ranges", "bytes");
        soup_message_headers_replace(headers, "Cache-Control", "no-cache");
        soup_message_headers_replace(headers, "X-Content-Type-Options", "nosniff");
        int status = 0;
        if (GBytesHandle bytes = map_allowed_file(file, m_scope, status)) {
            bytes = take_range(message, std::move(bytes), status);
            soup_message_headers_replace(headers, "Content-Type", media_type(file).c_str());
            if (method == "HEAD")
                soup_message_headers_set_content_length(headers,
                                                        static_cast<goffset>(g_bytes_get_size(bytes.get())));
            else if (g_bytes_get_size(bytes.get()) > 0)
                soup_message_body_append_bytes(soup_server_message_get_response_body(message), bytes.get());
        }
        soup_server_message_set_status(message, static_cast<guint>(status), nullptr);
    }

    const FileScope& m_scope;
    // Each needs those before it.
    std::unique_ptr<GMainContext, ReleasedBy<g_main_context_unref>> m_context{g_main_context_new()};
    GObjectHandle<SoupServer> m_server;
    std::unique_ptr<GMainLoop, ReleasedBy<g_main_loop_unref>> m_loop;
    std::string m_origin, m_secret, m_prefix;
    std::thread m_thread; // runs the loop, and every request in it
};

}

Result<std::unique_ptr<FileServer>> FileServer::start(const FileScope& scope)
{
    auto server = std::make_unique<SoupFileServer>(scope);
    TRY(server->listen());
    return server;
}

std::string FileServer::url_of(const fs::path& file) const
{
    return prefix() + percent_encode(file.string());
}
