/*
 * Signs requests for objects in an S3-compatible store and reads an object into memory. request()
 * builds the address with object_address() and signs what the HTTP client will send, so host and
 * path must match the final request to the letter. read_object() checks the settings, sends the
 * signed GET through the client's own HttpClient and sorts failures by how far the transfer came.
 * The settings are fixed at construction, and shared_s3_client() builds the process's one client
 * from the environment.
 */
#include "net/object_storage.h"

#include <algorithm>

#include "base/encoding.h"
#include "base/system.h"
#include "net/url.h"

namespace {

std::string setting(const char* name)
{
    std::string value = environment_variable(name).value_or("");
    return value.starts_with("TODO_") ? "" : value; // what a template for these settings holds
}

// Addresses and local names have no sub-domains; there the bucket is the path's first part.
bool has_subdomains(std::string_view host)
{
    return host != "localhost" && !host.starts_with('[') &&
           host.find_first_not_of("0123456789.") != std::string_view::npos;
}

struct ObjectAddress {
    std::string host; // with the port, unless it is the scheme's own
    std::string path; // encoded
    std::string url;
};

// With the bucket "pellridge" and the key "a/b", the endpoint host s3.example.org gives the host
// pellridge.s3.example.org and the path "/a/b"; localhost:9000 keeps its host and gives
// "/pellridge/a/b". An endpoint that cannot be parsed gives empty strings, and so a request that
// fails when it is sent.
ObjectAddress object_address(const S3Settings& settings, std::string_view key)
{
    std::optional<Url> endpoint = parse_url(settings.endpoint_url);
    if (!endpoint)
        return {};
    std::string host = endpoint->host, path = endpoint->path;
    while (path.ends_with('/'))
        path.pop_back();
    if (has_subdomains(host))
        host = settings.bucket + "." + host;
    else
        path += "/" + settings.bucket;
    // The HTTP client leaves a default port out of the Host header, and the signed host must be
    // the same.
    if (!endpoint->port.empty() && endpoint->port != (endpoint->scheme == "https" ? "443" : "80"))
        host += ":" + endpoint->port;
    path += "/" + percent_encode(key, "/");
    return {host, path, endpoint->scheme + "://" + host + path};
}

// Finds the first such element by plain search: no attributes, no decoding of entities. A missing
// tag gives an empty text.
std::string xml_text(std::string_view xml, std::string_view element)
{
    std::string open = fmt::format("<{}>", element), close = fmt::format("</{}>", element);
    std::size_t begin = xml.find(open);
    std::size_t end = begin == xml.npos ? xml.npos : xml.find(close, begin);
    if (end == xml.npos)
        return {};
    begin += open.size();
    return std::string(xml.substr(begin, end - begin));
}

}

S3Client::S3Client(S3Settings settings, HttpTimeouts timeouts)
    : m_settings(std::move(settings)), m_http(timeouts)
{}

bool S3Client::configured() const
{
    return !m_settings.endpoint_url.empty() && !m_settings.access_key_id.empty() &&
           !m_settings.secret_access_key.empty();
}

// Version 4 of the signature, for a request without a body.
HttpRequest S3Client::request(std::string method, std::string_view key, SystemTime now) const
{
    // In alphabetical order, as in the header lines signed below. A header added later is not
    // named here and so leaves the signature valid.
    constexpr const char* SIGNED = "host;x-amz-content-sha256;x-amz-date";
    const std::string no_body = hex_encode(sha256(""));
    // Both come from one moment, so the day in the scope cannot differ from the day in x-amz-date.
    const std::string time = format_utc_time(now, "%Y%m%dT%H%M%SZ"), day = time.substr(0, 8);
    const std::string scope = fmt::format("{}/{}/s3/aws4_request", day, m_settings.region);
    const ObjectAddress address = object_address(m_settings, key);

    // The empty line after the path stands for the query; an address with one would need another
    // signature.
    std::string signed_request =
        fmt::format("{}\n{}\n\nhost:{}\nx-amz-content-sha256:{}\nx-amz-date:{}\n\n{}\n{}", method,
                    address.path, address.host, no_body, time, SIGNED, no_body);
    std::string to_sign =
        fmt::format("AWS4-HMAC-SHA256\n{}\n{}\n{}", time, scope, hex_encode(sha256(signed_request)));
    std::string signing_key = "AWS4" + m_settings.secret_access_key;
    // Each result is the key for the next part; the order is that of the scope.
    for (std::string_view part : {std::string_view(day), std::string_view(m_settings.region),
                                  std::string_view("s3"), std::string_view("aws4_request")})
        signing_key = hmac_sha256(signing_key, part);
    std::string authorization =
        fmt::format("AWS4-HMAC-SHA256 Credential={}/{}, SignedHeaders={}, Signature={}",
                    m_settings.access_key_id, scope, SIGNED, hex_encode(hmac_sha256(signing_key, to_sign)));

    return {.method = std::move(method),
            .url = address.url,
            .headers = {
                {"x-amz-date", time}, {"x-amz-content-sha256", no_body}, {"Authorization", authorization}}};
}

Result<std::string> S3Client::read_object(std::string_view key, S3Failure* why, std::uint64_t most_bytes,
                                          std::stop_token stop) const
{
    S3Failure ignored;
    S3Failure& kind = why ? *why : ignored;
    kind = S3Failure::Refused;
    if (!configured())
        return failure("The object storage is not configured");

    bool replied = false;
    std::string body;
    HttpRequest get = request("GET", key);
    get.stop = std::move(stop);
    get.on_reply = [&](const HttpResponse&) { return replied = true; };
    get.on_data = [&](std::string_view piece) {
        // Appended before the check, so that a body above the limit is the mark of a refusal: with
        // most_bytes at 100, 100 bytes pass and the 101st ends the transfer.
        body.append(piece);
        return body.size() <= most_bytes;
    };
    HttpFailure transport = HttpFailure::None;
    Result<HttpResponse> reply = m_http.send(get, &transport);
    if (reply && !reply->ok())
        return failure("{}", s3_error_text(*reply));
    // Comes before the tests for a missing reply, since ending the transfer in on_data makes
    // send() fail as well.
    if (body.size() > most_bytes) {
        kind = S3Failure::TooLarge;
        return failure("The object is larger than {} bytes", most_bytes);
    }
    if (!reply && !replied) {
        kind = transport == HttpFailure::Timeout ? S3Failure::NoReplyInTime : S3Failure::Refused;
        return std::unexpected(reply.error());
    }
    if (!reply) {
        kind = S3Failure::Body;
        if (transport == HttpFailure::Timeout)
            return failure("Failed to read response body: no data for {} s (stalled)",
                           m_http.timeouts().silence.count() / 1000);
        return failure("Failed to read response body: {}", reply.error());
    }
    kind = S3Failure::None;
    return body;
}

std::string s3_error_text(const HttpResponse& reply)
{
    std::string code = xml_text(reply.body, "Code"), message = xml_text(reply.body, "Message");
    if (code.empty() && message.empty())
        return fmt::format("The storage answered with status {}", reply.status);
    return code + (code.empty() || message.empty() ? "" : ": ") + message;
}

const S3Client& shared_s3_client()
{
    static const S3Client client(S3Settings{.endpoint_url = setting("S3_ENDPOINT_URL"),
                                            .access_key_id = setting("S3_ACCESS_KEY_ID"),
                                            .secret_access_key = setting("S3_SECRET_ACCESS_KEY")});
    return client;
}
