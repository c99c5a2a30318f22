// HTTP over one wrapper around libcurl.
//
// A reply with any status is a value; only a call that got no reply fails. Redirects are followed to https
// (or from http to either) alone; Authorization and Cookie headers never travel on to another host.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

// No control character but the tab: what else could add headers of its own.
bool is_header_value(std::string_view text);

struct HttpPart { // of a multipart body
    std::string name;
    std::string content;
    std::filesystem::path file; // sent in place of content when set
    std::string file_name;
    std::string content_type;
};

struct HttpRequest {
    std::string method = "GET";
    std::string url;
    HttpHeaders headers; // a control character in a value is refused before anything is sent
    std::string body;
    std::vector<HttpPart> parts;
    std::stop_token stop;

    // Takes the body piece by piece as it arrives, so that the response's stays empty; false ends the
    // transfer. Called only for 2xx replies: of any other the body's beginning is kept, for the error text.
    std::function<bool(std::string_view)> on_data;
    // Called once when the headers of a 2xx reply are in; false ends the transfer.
    std::function<bool(const struct HttpResponse&)> on_reply;
};

struct HttpResponse {
    int status = 0;
    HttpHeaders headers; // names in lower case
    std::string body;
    std::string url; // after redirects

    bool ok() const { return status >= 200 && status < 300; }
    // Passing for a busy or broken server, which may do better the next time.
    ErrorKind failure_kind() const;
    std::optional<std::string> header(std::string_view lower_case_name) const;
};

struct HttpTimeouts {
    std::chrono::milliseconds connect{10000};
    std::chrono::milliseconds total{0};   // 0: no limit
    std::chrono::milliseconds silence{0}; // ends a transfer in which nothing moves for so long; 0: no limit
    std::chrono::milliseconds reply{0};   // silence allowed before the reply begins; 0: the same
};

// What went wrong on the way, where the error's kind does not say enough.
enum class HttpFailure { None, Refused, Connect, Timeout, Cancelled, Broken };

// One client for each purpose, with its time-outs; connections are kept and shared between its calls.
// Any thread may send.
class HttpClient
{
public:
    explicit HttpClient(HttpTimeouts timeouts);
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;
    HttpClient& operator=(const HttpClient&) = delete;

    Result<HttpResponse> send(const HttpRequest& request, HttpFailure* why = nullptr) const;

    // Replaces the proxy of the environment or the desktop; empty: none at all.
    void set_proxy(std::string proxy);

    const HttpTimeouts& timeouts() const { return m_timeouts; }

private:
    void set_way_out(void* easy) const; // its time-outs and its proxy

    struct Handles;
    HttpTimeouts m_timeouts;
    std::optional<std::string> m_proxy;
    std::unique_ptr<Handles> m_handles;
};

// For tests: a certificate authority trusted in addition to the system's, for every client.
void trust_certificate_authority(const std::filesystem::path& pem_file);
