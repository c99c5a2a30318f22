#include "account/service.h"

#include <algorithm>

#include "account/auth.h"
#include "base/error_text.h"
#include "base/log.h"
#include "base/tasks.h"
#include "base/text.h"
#include "net/url.h"
#include "settings/config.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* LOG = "lumastra_lib::services::user";
constexpr int MOST_ATTEMPTS = 3;
constexpr std::size_t LONGEST_LOGGED_REPLY = 2000; // bytes

Result<> validate_api_path(std::string_view path)
{
    if (path.empty())
        return coded_failure("ERR_SERVER_ERROR", "Empty API path");
    if (path.starts_with('/') || path.starts_with('\\') || path.contains("..") || path.contains("://"))
        return coded_failure("ERR_SERVER_ERROR", "Server error");
    return {};
}

ErrorText backend_error(const HttpResponse& reply, std::string_view kind)
{
    log_error(LOG, "[User] Backend {}error ({}): {}", kind, reply.status, code_in_reply(reply));
    return fmt::format("Backend error ({}): {}", reply.status, reply.body);
}

Result<Json> read_reply(const HttpResponse& reply, std::string_view token = "")
{
    if (reply.status == 401)
        forget_refused_token(token);
    if (!reply.ok())
        return std::unexpected(backend_error(reply, ""));
    Result<Json> value = parse_json(reply.body);
    if (!value) {
        log_error(LOG, "[User] Failed to parse response: {}", value.error());
        return coded_failure("ERR_SERVER_ERROR", "Server error");
    }
    return value;
}

std::unexpected<ErrorText> network_error(const ErrorText& reason)
{
    log_error(LOG, "[User] Request failed: {}", reason);
    if (reason.contains("certificate has expired") || reason.contains("certificate is not yet valid"))
        return coded_failure("ERR_CLOCK_WRONG", "The service's certificate is not valid on this date");
    return coded_failure("ERR_NETWORK", "Network error");
}

Result<HttpRequest> authorized_request(std::string method, std::string_view path, std::string_view token,
                                       std::stop_token stop)
{
    TRY(validate_api_path(path));
    HttpHeaders headers = TRY(bearer_auth_headers(token));
    return HttpRequest{.method = std::move(method),
                       .url = backend_api_url(path),
                       .headers = std::move(headers),
                       .stop = std::move(stop)};
}

// Only a missing reply is worth another try; a status of any kind is an answer.
Result<HttpResponse> send_with_retry(const HttpRequest& request)
{
    for (int attempt = 1;; ++attempt) {
        Result<HttpResponse> reply = backend_http_client().send(request);
        if (reply)
            return reply;
        if (attempt == MOST_ATTEMPTS || request.stop.stop_requested())
            return failure("Request failed after {} attempts: {}", attempt, reply.error());
        log_info(LOG, "[User] {} {} transport failed (attempt {}): {}, retrying...", request.method,
                 mask_url_credentials(request.url), attempt, reply.error());
        wait_for(request.stop, attempt * 300ms);
    }
}

}

std::string backend_api_url(std::string_view path)
{
    return fmt::format("{}/api/{}", get_backend_url(), path);
}

void set_json_body(HttpRequest& request, const Json& body)
{
    request.headers.emplace_back("Content-Type", "application/json");
    request.body = json_text(body);
}

std::string code_in_reply(const HttpResponse& reply)
{
    const Json body = parse_json(reply.body).value_or(Json());
    for (const char* key : {"error_code", "error"}) {
        std::string code = member_or(body, key, "");
        if (code.starts_with("ERR_") &&
            code.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_") == code.npos)
            return code;
    }
    return "no code";
}

std::string reply_for_log(const HttpRequest& request, const HttpResponse& reply)
{
    std::vector<std::string> sent;
    for (const auto& [name, value] : request.headers)
        if (name == "Authorization")
            sent.push_back(value.substr(value.find(' ') + 1));
    if (Result<Json> body = parse_json(request.body); body && body->is_object())
        for (const Json& value : *body)
            if (value.is_string())
                sent.push_back(value.get<std::string>());
    std::ranges::sort(sent, std::greater{}, &std::string::size); // a text may lie inside of another
    std::string text = reply.body;
    for (const std::string& secret : sent)
        if (!secret.empty())
            text = replace_all(std::move(text), secret, "<redacted>");
    return std::string(cut_to_bytes(text, LONGEST_LOGGED_REPLY));
}

Result<HttpHeaders> bearer_auth_headers(std::string_view token)
{
    if (!is_header_value(token)) {
        log_warn(LOG, "[User] Invalid auth token format, refusing to send unauthenticated request");
        return coded_failure("ERR_AUTH_REQUIRED", "Invalid authentication token");
    }
    return HttpHeaders{{"Authorization", fmt::format("Bearer {}", token)}};
}

std::unexpected<ErrorText> not_logged_in()
{
    return coded_failure("ERR_AUTH_REQUIRED", "Not logged in");
}

Result<Json> backend_get_json(std::string_view path, std::string_view token, std::stop_token stop)
{
    HttpRequest request = TRY(authorized_request("GET", path, token, stop));
    HttpResponse reply = TRY(send_with_retry(request));
    return read_reply(reply, token);
}

Result<Json> backend_post_json(std::string_view path, std::string_view token, const Json& body,
                               Attempts attempts, std::stop_token stop)
{
    HttpRequest request = TRY(authorized_request("POST", path, token, stop));
    set_json_body(request, body);
    Result<HttpResponse> reply =
        attempts == Attempts::Once ? backend_http_client().send(request) : send_with_retry(request);
    return reply ? read_reply(*reply, token) : network_error(reply.error());
}

Result<Json> backend_put_json(std::string_view path, std::string_view token, const Json& body,
                              std::stop_token stop)
{
    HttpRequest request = TRY(authorized_request("PUT", path, token, stop));
    set_json_body(request, body);
    Result<HttpResponse> reply = backend_http_client().send(request);
    return reply ? read_reply(*reply, token) : network_error(reply.error());
}

Result<Json> backend_post_public_json(std::string_view path, const Json& body, std::stop_token stop)
{
    TRY(validate_api_path(path));
    HttpRequest request{.method = "POST", .url = backend_api_url(path), .stop = stop};
    set_json_body(request, body);
    Result<HttpResponse> reply = backend_http_client().send(request);
    if (!reply)
        return network_error(reply.error());
    Json value = TRY(read_reply(*reply));
    if (value.is_object() && value.value("success", Json()) == false)
        return std::unexpected(backend_error(*reply, "business "));
    return value;
}

const HttpClient& backend_http_client()
{
    static const HttpClient client({.connect = 10s, .total = 10s});
    return client;
}

const HttpClient& tts_http_client()
{
    static const HttpClient client({.connect = 10s, .total = 60s});
    return client;
}

const HttpClient& log_http_client()
{
    static const HttpClient client({.connect = 5s, .total = 5s});
    return client;
}
