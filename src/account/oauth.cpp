#include "account/oauth.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <optional>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "account/service.h"
#include "account/user.h"
#include "base/encoding.h"
#include "base/error_text.h"
#include "base/log.h"
#include "base/open_file.h"
#include "base/text.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr const char* LOG = "lumastra_lib::services::user";
constexpr std::string_view PROVIDERS[] = {"google", "facebook"};
constexpr auto LONGEST_WAIT = 300s;
constexpr auto LONGEST_REQUEST_TIME = 5s;
constexpr std::size_t LONGEST_REQUEST = 65536; // cookies of other programs on 127.0.0.1 come along

constexpr const char* SIGNED_IN_MESSAGE =
    "登录成功，请返回 Lumastra 应用。<br>Signed in — you can return to the Lumastra app.";
constexpr const char* OTHER_MESSAGE = "这不是登录回调地址。<br>Nothing to see here.";

struct Listener {
    OpenFile socket;
    int port = 0;
};

Result<Listener> listen_on_loopback()
{
    OpenFile socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}}; // the system's port
    socklen_t size = sizeof address;
    if (socket < 0 || ::bind(socket, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
        ::listen(socket, 128) != 0)
        return coded_failure("ERR_NETWORK", "failed to bind loopback socket: {}", system_error(errno));
    if (::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        return coded_failure("ERR_NETWORK", "loopback address: {}", system_error(errno));
    return Listener{std::move(socket), ntohs(address.sin_port)};
}

// Browsers open connections in advance and send nothing on them, so several are heard at a time.
struct Connection {
    OpenFile browser;
    Clock::time_point deadline = Clock::now() + LONGEST_REQUEST_TIME;
    std::string request{}; // its first line and headers, as far as they came

    // Whether nothing more is to be waited for.
    bool read()
    {
        char buffer[4096];
        ssize_t count = ::recv(browser, buffer, sizeof buffer, 0);
        if (count > 0)
            request.append(buffer, static_cast<std::size_t>(count));
        return count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR) ||
               request.contains("\r\n\r\n") || request.size() >= LONGEST_REQUEST || Clock::now() >= deadline;
    }
};

// Any page that is open in the browser could send a code of its own and so sign the user in to a stranger's
// account. Browsers mark what a page requests; only a change of the address itself may carry a code.
bool is_navigation(const std::vector<std::string_view>& lines)
{
    for (std::string_view line : lines) {
        std::size_t colon = std::min(line.find(':'), line.size());
        std::string name = ascii_lower(line.substr(0, colon));
        std::string value = ascii_lower(trim(line.substr(std::min(colon + 1, line.size()))));
        if (name == "origin" || (name == "sec-fetch-mode" && value != "navigate") ||
            (name == "sec-fetch-dest" && value != "document"))
            return false;
    }
    return true;
}

std::optional<std::string> code_in_request(std::string_view request)
{
    std::vector<std::string_view> lines = split_lines(request);
    if (lines.empty() || !lines[0].starts_with("GET ") || !is_navigation(lines))
        return {};
    std::string_view target = lines[0].substr(4);
    target = target.substr(0, target.find(' '));
    if (std::size_t question = target.find('?'); question != std::string_view::npos)
        for (std::string_view parameter : split(target.substr(question + 1), '&'))
            if (parameter.starts_with("code="))
                return replace_invalid_utf8(
                    percent_decode(replace_all(std::string(parameter.substr(5)), "+", " ")));
    return {};
}

void write_oauth_callback_reply(int browser, const char* message)
{
    std::string page =
        fmt::format(R"(<!doctype html><html><head><meta charset="utf-8"><title>Lumastra</title></head>)"
                    R"(<body style="font-family:-apple-system,Segoe UI,Roboto,sans-serif;padding:48px;)"
                    R"(text-align:center;color:#333"><h2>Lumastra</h2><p>{}</p></body></html>)",
                    message);
    std::string reply = fmt::format("HTTP/1.1 200 OK\r\nContent-Type: text/html; charset=utf-8\r\n"
                                    "Content-Length: {}\r\nConnection: close\r\n\r\n{}",
                                    page.size(), page);
    // Shorter than the socket's buffer: it goes out at once, or the browser has left.
    (void)::send(browser, reply.data(), reply.size(), MSG_NOSIGNAL);
}

void accept_browsers(int socket, std::vector<Connection>& connections)
{
    while (true) {
        OpenFile browser(::accept4(socket, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        if (!browser)
            return; // none waits, or it has left again
        connections.push_back({std::move(browser)});
    }
}

Result<std::string> wait_oauth_callback(const Listener& listener, const std::stop_token& stop)
{
    Clock::time_point deadline = Clock::now() + LONGEST_WAIT;
    std::vector<Connection> connections;
    while (!stop.stop_requested() && Clock::now() < deadline) {
        std::vector<pollfd> sockets{{listener.socket, POLLIN, 0}};
        for (const Connection& connection : connections)
            sockets.push_back({connection.browser, POLLIN, 0});
        ::poll(sockets.data(), sockets.size(), 100);

        std::optional<std::string> code;
        std::erase_if(connections, [&](Connection& connection) {
            if (code || !connection.read())
                return false;
            code = code_in_request(connection.request);
            write_oauth_callback_reply(connection.browser, code ? SIGNED_IN_MESSAGE : OTHER_MESSAGE);
            return true;
        });
        if (code)
            return *code;
        accept_browsers(listener.socket, connections);
    }
    if (stop.stop_requested())
        return coded_failure("ERR_NETWORK", "sign-in was cancelled");
    return coded_failure("ERR_NETWORK", "timed out waiting for the browser to finish authorization");
}

Result<Json> exchange_code(const std::string& code, const std::stop_token& stop)
{
    HttpRequest request{.method = "POST", .url = backend_api_url("oauth/exchange"), .stop = stop};
    set_json_body(request, {{"code", code}});
    Result<HttpResponse> reply = backend_http_client().send(request);
    if (!reply)
        return coded_failure("ERR_NETWORK", "oauth exchange request failed: {}", reply.error());
    Json answer = parse_json(reply->body).value_or(Json{{"success", false}, {"error_code", "ERR_INTERNAL"}});
    if (!reply->ok()) { // the page reads the service's reason
        log_warn(LOG, "[OAuth] exchange rejected ({}): {}", reply->status, code_in_reply(*reply));
        return answer;
    }
    Result<std::string> token = required_member<std::string>(answer, "token");
    Result<std::string> email = required_member<std::string>(answer, "email");
    if (!token || !email)
        return coded_failure("ERR_INTERNAL", "oauth exchange response has no token");
    TRY(save_login_session(*token, *email));
    log_info(LOG, "[OAuth] login succeeded, current_user={}***", first_characters(*email, 3));
    return answer;
}

}

Result<Json> oauth_login(const std::string& provider_name, const UrlOpener& open_url, std::stop_token stop)
{
    std::string provider = to_lower(trim(provider_name));
    if (std::ranges::find(PROVIDERS, provider) == std::end(PROVIDERS))
        return coded_failure("ERR_INVALID_PARAMETER", "unsupported OAuth provider");
    Listener listener = TRY(listen_on_loopback());
    log_info(LOG, "[OAuth] opening system browser: provider={} loopback_port={}", provider, listener.port);
    std::string start =
        fmt::format("oauth/{}/start?client=desktop&loopback_port={}", provider, listener.port);
    if (Result<> opened = open_url(backend_api_url(start)); !opened)
        return coded_failure("ERR_NETWORK", "failed to open browser: {}", opened.error());
    std::string code = TRY(wait_oauth_callback(listener, stop));
    return exchange_code(code, stop);
}
