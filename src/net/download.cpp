#include "net/download.h"

#include <cerrno>
#include <optional>

#include <fcntl.h>
#include <unistd.h>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/open_file.h"
#include "base/process.h"
#include "base/tasks.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::s3_model_downloader";

// A tag that begins "W/" only promises the same meaning, not the same bytes.
std::string strong_etag(const HttpResponse& reply)
{
    std::string etag = reply.header("etag").value_or("");
    return etag.starts_with("W/") ? "" : etag;
}

// Of "bytes 500-999/1000".
struct ContentRange {
    std::uint64_t first = 0;
    std::uint64_t total = 0;
};
std::optional<ContentRange> content_range(const HttpResponse& reply)
{
    std::string text = reply.header("content-range").value_or("");
    std::size_t dash = text.find('-'), slash = text.find('/');
    if (!text.starts_with("bytes ") || dash == text.npos || slash == text.npos || slash < dash)
        return {};
    auto first = parse_number<std::uint64_t>(std::string_view(text).substr(6, dash - 6));
    auto total = parse_number<std::uint64_t>(std::string_view(text).substr(slash + 1));
    if (!first || !total)
        return {};
    return ContentRange{*first, *total};
}

std::uint64_t whole_size(const HttpResponse& reply)
{
    return parse_number<std::uint64_t>(reply.header("content-length").value_or("")).value_or(0);
}

std::unexpected<ErrorText> status_failure(const HttpResponse& reply)
{
    return failure(reply.failure_kind(), "the server answered with status {}", reply.status);
}

// A proxy that wants a sign-in answers everything with its page, and calls that a success.
constexpr const char* WEB_PAGE = "a web page came in place of the file";

bool names_web_page(const HttpResponse& reply)
{
    return ascii_lower(reply.header("content-type").value_or("")).starts_with("text/html");
}
bool begins_web_page(std::string_view bytes)
{
    std::string begin = ascii_lower(trim_start(bytes).substr(0, 14));
    return begin.starts_with("<!doctype html") || begin.starts_with("<html");
}

class FileDownload
{
public:
    FileDownload(const HttpClient& client, const Download& download)
        : m_client(client), m_download(download), m_version_file(download.file.string() + ".version")
    {}

    Result<RemoteFile> run()
    {
        TRY(open());
        auto pause = m_download.first_pause;
        for (int attempt = 1;; ++attempt, pause *= 2) {
            Result<> fetched = fetch();
            if (m_begun_anew && !fetched && !m_final) // what we had was of no use: no fault of this attempt
                fetched = fetch();
            if (fetched)
                break;
            if (m_final || attempt >= m_download.attempts || m_download.stop.stop_requested())
                return std::unexpected(fetched.error());
            log_warn(LOG, "[Download] {}: {}; attempt {} of {} ended at {} bytes",
                     m_download.file.filename().string(), fetched.error(), attempt, m_download.attempts,
                     m_received);
            if (!wait_for(m_download.stop, pause))
                return failure(ErrorKind::Cancelled, "The download was cancelled");
        }
        std::error_code ignored;
        fs::remove(m_version_file, ignored);
        return m_version;
    }

private:
    Result<> open()
    {
        m_output = OpenFile(::open(m_download.file.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666));
        if (!m_output)
            return failure("Failed to open {}: {}", m_download.file.string(), system_error(errno));
        off_t size = ::lseek(m_output, 0, SEEK_END);
        if (m_download.leftover == Leftover::Resume && size > 0 && read_version())
            m_received = static_cast<std::uint64_t>(size);
        if (m_received == 0 || m_received > m_version.size)
            return begin_anew({});
        return {};
    }

    // The version file holds "<size> <entity tag>".
    bool read_version()
    {
        Result<std::string> text = read_file(m_version_file);
        std::size_t blank = text ? text->find(' ') : std::string::npos;
        if (blank == std::string::npos)
            return false;
        m_version = {parse_number<std::uint64_t>(std::string_view(*text).substr(0, blank)).value_or(0),
                     text->substr(blank + 1)};
        return !m_version.etag.empty();
    }

    // In this order the note never speaks of other bytes than those in the file, wherever a crash falls.
    Result<> begin_anew(RemoteFile version)
    {
        std::error_code error;
        fs::remove(m_version_file, error);
        if (error)
            return failure("Failed to remove {}: {}", m_version_file.string(), system_error(error));
        if (::ftruncate(m_output, 0) != 0 || ::lseek(m_output, 0, SEEK_SET) != 0)
            return failure("Failed to empty {}: {}", m_download.file.string(), system_error(errno));
        m_received = 0;
        m_version = std::move(version);
        if (m_version.etag.empty())
            return {};
        return write_file(m_version_file, fmt::format("{} {}", m_version.size, m_version.etag));
    }

    Result<> fetch()
    {
        m_begun_anew = false;
        if (m_received > 0 && m_received == m_version.size)
            return {};
        if (m_received > 0 && m_version.etag.empty())
            TRY(begin_anew({}));

        HttpRequest request = m_download.request();
        if (m_received > 0) {
            request.headers.emplace_back("Range", fmt::format("bytes={}-", m_received));
            request.headers.emplace_back("If-Match", m_version.etag);
        }
        m_refusal.clear();
        request.stop = m_download.stop;
        request.on_reply = [&](const HttpResponse& reply) { return accept(take_reply(reply)); };
        request.on_data = [&](std::string_view piece) { return accept(take_piece(piece)); };
        Result<HttpResponse> reply = m_client.send(request);
        if (!m_refusal.empty())
            return std::unexpected(m_refusal);
        if (!reply)
            return std::unexpected(reply.error());
        if (!reply->ok())
            return refused(*reply);
        if (m_version.size > 0 && m_received != m_version.size)
            return failure("{} of {} bytes arrived", m_received, m_version.size);
        m_version.size = m_received;
        return {};
    }

    bool accept(Result<> taken)
    {
        if (!taken)
            m_refusal = taken.error();
        return taken.has_value();
    }

    Result<> take_reply(const HttpResponse& reply)
    {
        if (names_web_page(reply)) {
            m_final = true;
            return failure("{}", WEB_PAGE);
        }
        if (reply.status != 206)
            return begin_anew({whole_size(reply), strong_etag(reply)});
        std::optional<ContentRange> range = content_range(reply);
        if (m_received > 0 && range && range->first == m_received && range->total == m_version.size &&
            strong_etag(reply) == m_version.etag)
            return {};
        TRY(discard());
        return failure("the server went on with another version of the file");
    }

    Result<> take_piece(std::string_view piece)
    {
        if (m_received == 0 && begins_web_page(piece)) {
            m_final = true;
            return failure("{}", WEB_PAGE);
        }
        if (!write_all(m_output, piece)) {
            ErrorText reason = system_error(errno);
            m_final = true; // a full disk stays full
            return failure("Failed to write {}: {}", m_download.file.string(), reason);
        }
        m_received += piece.size();
        if (m_download.on_progress)
            m_download.on_progress(m_received, m_version.size);
        return {};
    }

    Result<> refused(const HttpResponse& reply)
    {
        if (m_received > 0 && (reply.status == 412 || reply.status == 416))
            TRY(discard());
        else // what is missing or forbidden stays so; a busy server does not
            m_final = reply.failure_kind() != ErrorKind::Passing;
        return status_failure(reply);
    }

    Result<> discard()
    {
        m_begun_anew = true;
        return begin_anew({});
    }

    const HttpClient& m_client;
    const Download& m_download;
    fs::path m_version_file;
    OpenFile m_output;
    RemoteFile m_version;         // of the bytes in the file
    std::uint64_t m_received = 0; // the file's size
    ErrorText m_refusal;          // why we ended the transfer
    bool m_begun_anew = false;    // the server refused to go on, so the file was emptied
    bool m_final = false;         // another attempt would fail alike
};

}

Result<RemoteFile> ask_remote_file(const HttpClient& client, HttpRequest request)
{
    request.headers.emplace_back("Range", "bytes=0-0");
    RemoteFile found;
    bool known = false, is_page = false;
    request.on_reply = [&](const HttpResponse& reply) {
        std::optional<ContentRange> range = content_range(reply);
        is_page = names_web_page(reply);
        known = range || reply.header("content-length");
        found = {range ? range->total : whole_size(reply), strong_etag(reply)};
        return range.has_value(); // a server without ranges would send all of it
    };
    Result<HttpResponse> reply = client.send(request);
    if (is_page)
        return failure("{}", WEB_PAGE);
    if (known)
        return found;
    if (!reply)
        return std::unexpected(reply.error());
    if (!reply->ok())
        return status_failure(*reply);
    return failure("the server does not tell the file's size");
}

Result<RemoteFile> download_file(const HttpClient& client, const Download& download)
{
    return FileDownload(client, download).run();
}
