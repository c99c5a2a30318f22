#include "voices/cloud_voices.h"

#include "account/service.h"
#include "base/error_text.h"
#include "base/log.h"

Result<Json> bytedance_voices(const std::string& token)
{
    return backend_get_json("tts/bytedance-voices", token);
}

Result<std::string> bytedance_preview(const std::string& token, const std::string& speaker,
                                      std::optional<std::string> language)
{
    constexpr const char* LOG = "lumastra_lib::services::system";
    HttpRequest post{.method = "POST", .url = backend_api_url("tts/bytedance-preview")};
    post.headers = TRY(bearer_auth_headers(token));
    set_json_body(post, {{"speaker", speaker}, {"language", language.value_or("zh")}});
    Result<HttpResponse> reply = tts_http_client().send(post);
    if (!reply) {
        log_error(LOG, "[System] Request failed: {}", reply.error());
        return coded_failure("ERR_NETWORK", "Request failed");
    }
    if (!reply->ok()) {
        log_error(LOG, "[System] Backend error ({}): {}", reply->status, reply_for_log(post, *reply));
        return coded_failure("ERR_SERVER_ERROR", "Server error");
    }
    return std::move(reply->body);
}
