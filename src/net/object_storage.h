// The S3-compatible store of models, voice samples and native libraries.
#pragma once

#include <cstdint>
#include <limits>
#include <string>
#include <string_view>

#include "base/result.h"
#include "base/time.h"
#include "net/http.h"

struct S3Settings {
    std::string endpoint_url;
    std::string access_key_id;
    std::string secret_access_key;
    std::string region = "auto";
    std::string bucket = "pellridge";
};

// How far a failed read came.
enum class S3Failure { None, NoReplyInTime, Refused, Body, TooLarge };

class S3Client
{
public:
    explicit S3Client(S3Settings settings, HttpTimeouts timeouts = {.silence = std::chrono::seconds(60),
                                                                    .reply = std::chrono::seconds(120)});

    // Without a complete set of settings every request fails.
    bool configured() const;

    // A signed request for one object, good for some minutes; headers may be added.
    HttpRequest request(std::string method, std::string_view key,
                        SystemTime now = std::chrono::system_clock::now()) const;
    const HttpClient& http() const { return m_http; }

    // The whole object in memory. A transfer may take long but not stall.
    Result<std::string> read_object(std::string_view key, S3Failure* why = nullptr,
                                    std::uint64_t most_bytes = std::numeric_limits<std::uint64_t>::max(),
                                    std::stop_token stop = {}) const;

private:
    S3Settings m_settings;
    HttpClient m_http;
};

// "NoSuchKey: The specified key does not exist.", as far as the service said so much.
std::string s3_error_text(const HttpResponse& reply);

// The process's one client. Its settings are S3_ENDPOINT_URL, S3_ACCESS_KEY_ID and S3_SECRET_ACCESS_KEY of
// the environment, read at the first call.
const S3Client& shared_s3_client();
