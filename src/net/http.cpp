/*
 * Sends one HTTP request through libcurl and turns what comes back into a response or an error.
 * send() borrows a pair of libcurl handles, sets the options, the proxy and the body, lets drive()
 * run the transfer and then hands the pair back for reuse. Meanwhile libcurl calls on_header,
 * on_body and on_progress, which write into one Transfer on the stack of send(); its flags tell
 * send() afterwards why the transfer ended. The request, the header list and the parts have to
 * outlive drive(), as libcurl keeps pointers to them. Threads share the idle handles and the extra
 * certificate authority, both behind a mutex.
 */
#include "net/http.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include <curl/curl.h>

#include "base/released_by.h"
#include "base/text.h"
#include "net/system_proxy.h"
#include "net/url.h"

namespace {

using Clock = std::chrono::steady_clock;

// What is kept in memory: answers of services, the beginning of an error page. Bigger things go to on_data.
constexpr std::size_t LARGEST_KEPT_BODY = 64 << 20;
// Reaching this ends the transfer, yet send() still returns the reply as a value. With 60 KiB
// kept, a piece of 10 KiB adds 4 KiB and the rest is dropped.
constexpr std::size_t KEPT_OF_ERROR = 64 << 10;

std::mutex authority_lock;
std::string extra_authority; // guarded by authority_lock

using EasyHandle = std::unique_ptr<CURL, ReleasedBy<curl_easy_cleanup>>;
using MultiHandle = std::unique_ptr<CURLM, ReleasedBy<curl_multi_cleanup>>;
using HeaderList = std::unique_ptr<curl_slist, ReleasedBy<curl_slist_free_all>>;
using MimeBody = std::unique_ptr<curl_mime, ReleasedBy<curl_mime_free>>;

// An address that cannot be parsed counts as another host, so doubt leads to a refusal in
// carries_body_away().
bool is_same_host(const std::string& one, const std::string& other)
{
    std::optional<Url> first = parse_url(one), second = parse_url(other);
    return first && second && first->host == second->host && first->port == second->port;
}

// What libcurl calls back into while a request is under way.
struct Transfer {
    const HttpRequest& request;
    CURL* easy;
    HttpResponse response;
    bool told = false;    // on_reply was called
    bool refused = false; // a callback ended the transfer
    bool has_enough = false;
    const char* refusal = "The transfer was ended by its receiver";
    curl_off_t moved = 0;
    Clock::time_point last_move = Clock::now();
    char reason[CURL_ERROR_SIZE] = ""; // in libcurl's words

    // The limit for the reply holds until a status line has been read. With a reply of 120 s and a
    // silence of 60 s, the server has 120 s to begin and 60 s for a pause after that.
    std::chrono::milliseconds silence_allowed(const HttpTimeouts& timeouts) const
    {
        bool waits = response.status == 0 && timeouts.reply.count() > 0;
        return waits ? timeouts.reply : timeouts.silence;
    }
    std::size_t take_body(std::string_view piece)
    {
        last_move = Clock::now();
        if (!response.ok()) {
            response.body.append(piece.substr(0, KEPT_OF_ERROR - response.body.size()));
            has_enough = response.body.size() == KEPT_OF_ERROR;
        } else if (request.on_data)
            refused = !request.on_data(piece);
        else if (response.body.size() + piece.size() <= LARGEST_KEPT_BODY)
            response.body.append(piece);
        else
            refuse("The reply is too large");
        // A count other than the piece's own size makes libcurl end the transfer with a write
        // error; send() tells the two reasons apart by refused and has_enough.
        return refused || has_enough ? 0 : piece.size();
    }
    bool take_header(std::string_view line)
    {
        // A bare "\r\n" finds npos, and npos + 1 wraps to 0: the line becomes empty, which marks
        // the end of the headers below.
        line = line.substr(0, line.find_last_not_of("\r\n") + 1);
        if (line.starts_with(
                "HTTP/")) { // a redirect or "100 Continue" came before: only the last reply counts
            response.headers.clear();
            long status = 0;
            curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
            response.status = static_cast<int>(status);
        } else if (std::size_t colon = line.find(':'); colon != std::string_view::npos) {
            response.headers.emplace_back(ascii_lower(line.substr(0, colon)), trim(line.substr(colon + 1)));
        } else if (line.empty() && response.ok() && !std::exchange(told, true)) { // all headers are in
            // A missing on_reply accepts the reply. told stays set, so a later blank line does not
            // call it again.
            refused = request.on_reply && !request.on_reply(response);
        } else if (line.empty() && carries_body_away()) {
            refuse("The server sends us to another host, which must not get what this one was sent");
        }
        return !refused;
    }
    // A redirected POST becomes a GET without its body, except by these two.
    bool carries_body_away() const
    {
        // A PUT is set by name in set_body(), so it is repeated after a 302 as well, where a POST
        // would not be.
        bool repeats = response.status == 307 || response.status == 308 || request.method != "POST";
        bool has_body = !request.body.empty() || !request.parts.empty();
        std::optional<std::string> target = response.header("location");
        if (response.status / 100 != 3 || !repeats || !has_body || !target || !target->contains("//"))
            return false; // an address without a host stays on this one
        char* from = nullptr;
        curl_easy_getinfo(easy, CURLINFO_EFFECTIVE_URL, &from);
        std::string scheme = target->starts_with("//") ? std::string(from, std::strcspn(from, "/")) : "";
        return !is_same_host(from, scheme + *target);
    }
    void refuse(const char* why)
    {
        refused = true;
        refusal = why;
    }
};

std::size_t on_body(char* data, std::size_t, std::size_t size, void* transfer)
{
    return static_cast<Transfer*>(transfer)->take_body({data, size});
}

std::size_t on_header(char* data, std::size_t, std::size_t size, void* transfer)
{
    return static_cast<Transfer*>(transfer)->take_header({data, size}) ? size : 0;
}

// libcurl calls this also while nothing moves, so only a changed sum counts as movement: 4096
// bytes reported twice leave last_move as it was.
int on_progress(void* transfer, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent)
{
    auto* current = static_cast<Transfer*>(transfer);
    if (received + sent != std::exchange(current->moved, received + sent))
        current->last_move = Clock::now();
    return 0;
}

// A connection that takes too long ends with libcurl's time-out code and so is a Timeout here, not
// a Connect.
HttpFailure failure_kind(CURLcode code)
{
    switch (code) {
    case CURLE_OPERATION_TIMEDOUT:
        return HttpFailure::Timeout;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_CONNECT:
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_PEER_FAILED_VERIFICATION:
        return HttpFailure::Connect;
    default:
        return HttpFailure::Broken;
    }
}

MimeBody multipart_body(CURL* easy, const std::vector<HttpPart>& parts)
{
    MimeBody body(curl_mime_init(easy));
    for (const HttpPart& part : parts) {
        curl_mimepart* piece = curl_mime_addpart(body.get());
        curl_mime_name(piece, part.name.c_str());
        // A file is read while the transfer runs and must stay in place until then; content is
        // copied at once, with its length, so it may hold zero bytes.
        if (part.file.empty())
            curl_mime_data(piece, part.content.data(), part.content.size());
        else
            curl_mime_filedata(piece, part.file.c_str());
        // Comes after curl_mime_filedata, which sets the file's own name as the one to send; this
        // replaces it.
        if (!part.file_name.empty())
            curl_mime_filename(piece, part.file_name.c_str());
        if (!part.content_type.empty())
            curl_mime_type(piece, part.content_type.c_str());
    }
    return body;
}

Result<HeaderList> header_list(const HttpHeaders& headers)
{
    HeaderList list;
    for (const auto& [name, value] : headers) {
        if (!is_header_value(name) || !is_header_value(value))
            return failure("The header {} holds a control character", name);
        // libcurl drops a header that ends in its colon; a semicolon there means an empty value.
        std::string line = value.empty() ? name + ";" : name + ": " + value;
        list.reset(curl_slist_append(list.release(), line.c_str()));
    }
    list.reset(curl_slist_append(list.release(), "Expect:")); // no wait for "100 Continue"
    return list;
}

void set_transfer_options(Transfer& transfer, curl_slist* headers)
{
    auto set = [&](CURLoption option, auto value) { curl_easy_setopt(transfer.easy, option, value); };
    const std::string& url = transfer.request.url;
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, ascii_lower(url).starts_with("https:") ? "https" : "http,https");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
    set(CURLOPT_HTTPHEADER, headers);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);               // else the end of a transfer waits for a silent name server
    set(CURLOPT_BUFFERSIZE, 100L * 1024);      // big files arrive faster than with 16 kB
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L); // a proxy's "200 Connection established" is no reply
    set(CURLOPT_ERRORBUFFER, static_cast<char*>(transfer.reason));
    set(CURLOPT_WRITEFUNCTION, &on_body);
    set(CURLOPT_WRITEDATA, &transfer);
    set(CURLOPT_HEADERFUNCTION, &on_header);
    set(CURLOPT_HEADERDATA, &transfer);
    set(CURLOPT_XFERINFOFUNCTION, &on_progress);
    set(CURLOPT_XFERINFODATA, &transfer);
    set(CURLOPT_NOPROGRESS, 0L);
    std::lock_guard lock(authority_lock);
    if (!extra_authority.empty())
        set(CURLOPT_CAINFO, extra_authority.c_str()); // the system's folder of certificates still counts
}

// The parts have to live as long as the transfer.
MimeBody set_body(CURL* easy, const HttpRequest& request)
{
    MimeBody parts;
    if (!request.parts.empty()) {
        parts = multipart_body(easy, request.parts);
        curl_easy_setopt(easy, CURLOPT_MIMEPOST, parts.get());
    } else if (!request.body.empty() || request.method == "POST" || request.method == "PUT") {
        // The size is given because the body may hold zero bytes. The body itself is not copied:
        // request has to live until the transfer ends. An empty POST or PUT comes here too and
        // sends a length of 0.
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
        curl_easy_setopt(easy, CURLOPT_POSTFIELDS, request.body.data());
    }
    // A redirected POST becomes the GET that it should be, but libcurl keeps a method that was set by name.
    if (request.method == "HEAD")
        curl_easy_setopt(easy, CURLOPT_NOBODY, 1L);
    else if (request.method != "POST")
        curl_easy_setopt(easy, CURLOPT_CUSTOMREQUEST, request.method.c_str());
    return parts;
}

// For a transfer cut short by the token or by silence the code stays CURLE_OK, so send() looks at
// those two before it looks at the code.
struct Ending {
    CURLcode code = CURLE_OK;
    bool silent = false; // ended because nothing moved
};

// By hand, so that a stopped token ends a transfer at once and not at libcurl's next look around.
Ending drive(CURLM* multi, const Transfer& transfer, const HttpTimeouts& timeouts)
{
    const std::stop_token& stop = transfer.request.stop;
    Ending ending;
    curl_multi_add_handle(multi, transfer.easy);
    {
        // Runs at once if the stop came earlier. Its destructor waits for a callback that is
        // running on another thread, so none touches multi after this block, when the pair may go
        // to another request.
        std::stop_callback wake_on_stop(stop, [&] { curl_multi_wakeup(multi); });
        for (int running = 1; running && !stop.stop_requested() && !ending.silent;) {
            curl_multi_perform(multi, &running);
            if (running)
                curl_multi_poll(multi, nullptr, 0, 200, nullptr);
            auto limit = transfer.silence_allowed(timeouts);
            ending.silent = limit.count() > 0 && Clock::now() - transfer.last_move > limit;
        }
        int left = 0;
        // A finished transfer replaces the whole ending, silent included: a result that came in
        // the last round wins over the silence. The messages are read before the handle is
        // removed, which drops them.
        while (const CURLMsg* message = curl_multi_info_read(multi, &left))
            if (message->msg == CURLMSG_DONE)
                ending = {.code = message->data.result};
    }
    curl_multi_remove_handle(multi, transfer.easy);
    return ending;
}

}

bool is_header_value(std::string_view text)
{
    auto is_control = [](unsigned char byte) { return (byte < 32 && byte != '\t') || byte == 127; };
    return std::ranges::none_of(text, is_control);
}

std::optional<std::string> HttpResponse::header(std::string_view lower_case_name) const
{
    for (const auto& [name, value] : headers)
        if (name == lower_case_name)
            return value;
    return {};
}

ErrorKind HttpResponse::failure_kind() const
{
    bool passing = status == 408 || status == 425 || status == 429 || status >= 500;
    return passing ? ErrorKind::Passing : ErrorKind::Other;
}

// A handle that is not in use keeps its connections open for the next call.
struct HttpClient::Handles {
    // The open connections belong to the multi handle, so the two are kept and lent together.
    struct Pair {
        EasyHandle easy{curl_easy_init()};
        MultiHandle multi{curl_multi_init()};
    };
    std::mutex lock;
    std::vector<Pair> idle; // guarded by lock

    Pair take()
    {
        std::lock_guard held(lock);
        if (idle.empty())
            return {};
        Pair pair = std::move(idle.back());
        idle.pop_back();
        return pair;
    }
    void give_back(Pair pair)
    {
        // Clears the options, and with them the pointers into the finished call's Transfer, but
        // keeps the connections.
        curl_easy_reset(pair.easy.get());
        std::lock_guard held(lock);
        idle.push_back(std::move(pair));
    }
};

HttpClient::HttpClient(HttpTimeouts timeouts) : m_timeouts(timeouts), m_handles(std::make_unique<Handles>())
{
    // Runs once for the process, even with several threads, and before take() makes a client's
    // first handle.
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    (void)ready;
}

HttpClient::~HttpClient() = default;

// To be called before other threads send, since send() reads m_proxy without a lock. An empty
// string differs from none set: it makes libcurl ignore the environment's proxy as well.
void HttpClient::set_proxy(std::string proxy)
{
    m_proxy = std::move(proxy);
}

Result<HttpResponse> HttpClient::send(const HttpRequest& request, HttpFailure* why) const
{
    HttpFailure ignored;
    HttpFailure& kind = why ? *why : ignored;
    kind = HttpFailure::Refused;
    HeaderList headers = TRY(header_list(request.headers));

    Handles::Pair handles = m_handles->take();
    Transfer transfer{.request = request, .easy = handles.easy.get()};
    set_transfer_options(transfer, headers.get());
    set_way_out(transfer.easy);
    MimeBody parts = set_body(transfer.easy, request);
    const Ending ending = drive(handles.multi.get(), transfer, m_timeouts);
    char* final_url = nullptr;
    // The string belongs to the easy handle, so it is copied before give_back() resets that.
    curl_easy_getinfo(transfer.easy, CURLINFO_EFFECTIVE_URL, &final_url);
    transfer.response.url = final_url ? final_url : request.url;
    parts.reset();
    m_handles->give_back(std::move(handles));

    // The order of these checks matters: a stop counts even if the reply is complete, and a
    // transfer that was cut short has no code to go by.
    if (request.stop.stop_requested()) {
        kind = HttpFailure::Cancelled;
        return failure(ErrorKind::Cancelled, "The request was cancelled");
    }
    if (ending.silent) {
        kind = HttpFailure::Timeout;
        return failure(ErrorKind::Passing, "Nothing arrived for {} s",
                       transfer.silence_allowed(m_timeouts).count() / 1000.0);
    }
    if (transfer.refused) {
        kind = HttpFailure::Refused;
        return failure("{}", transfer.refusal);
    }
    // An error page that filled its 64 KiB ended with a write error of our own making; it is still
    // a reply.
    if (ending.code != CURLE_OK && !transfer.has_enough) {
        kind = failure_kind(ending.code);
        return failure(ErrorKind::Passing, "{}",
                       *transfer.reason ? transfer.reason : curl_easy_strerror(ending.code));
    }
    kind = HttpFailure::None;
    return std::move(transfer.response);
}

void HttpClient::set_way_out(void* easy) const
{
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(m_timeouts.connect.count()));
    curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, static_cast<long>(m_timeouts.total.count()));
    // With neither proxy set here, libcurl reads the environment's variables itself;
    // system_proxy() returns nothing when it finds one of them.
    if (m_proxy) {
        curl_easy_setopt(easy, CURLOPT_PROXY, m_proxy->c_str());
    } else if (std::optional<SystemProxy> proxy = system_proxy()) {
        curl_easy_setopt(easy, CURLOPT_PROXY, proxy->address.c_str());
        curl_easy_setopt(easy, CURLOPT_NOPROXY, proxy->exceptions.c_str());
    }
}

void trust_certificate_authority(const std::filesystem::path& pem_file)
{
    std::lock_guard lock(authority_lock);
    extra_authority = pem_file.string();
}
