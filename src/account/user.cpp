#include "account/user.h"

#include "account/auth.h"
#include "account/service.h"
#include "account/user_data.h"
#include "base/encoding.h"
#include "base/error_text.h"
#include "base/log.h"
#include "base/tasks.h"
#include "base/text.h"
#include "diagnostics/crash_client.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::user";

std::string anonymous_id(std::string_view email)
{
    return hex_encode(sha256(to_lower(trim(email)))).substr(0, 12);
}

// Asks the service to forget the token. Signing out neither waits for it nor depends on it.
void revoke_token(const std::string& token)
{
    HttpRequest request{.method = "POST",
                        .url = backend_api_url("logout"),
                        .headers = bearer_auth_headers(token).value_or(HttpHeaders{})};
    background_tasks().spawn("revoke-token", [request = std::move(request)](std::stop_token stop) mutable {
        request.stop = std::move(stop);
        Result<HttpResponse> reply = log_http_client().send(request);
        if (!reply)
            log_warn(LOG, "[User] Server-side logout unreachable (ignored): {}", reply.error());
        else if (!reply->ok())
            log_warn(LOG, "[User] Server-side logout failed: HTTP {}", reply->status);
        else
            log_info(LOG, "[User] Server-side logout succeeded (token blacklisted)");
    });
}

void log_avatar(const Json& reply)
{
    Json info = member_or<Json>(reply, "user_info", nullptr);
    if (!info.is_object())
        return;
    if (info.contains("avatar"))
        log_info(LOG, "[User] User avatar: {}", json_text(info["avatar"]));
    else
        log_warn(LOG, "[User] No avatar field in user info");
}

}

Result<> save_login_session(const std::string& token, const std::string& email)
{
    TRY(save_auth_token(token, email));
    if (!email.empty())
        switch_to_user(email);
    set_crash_user(anonymous_id(email));
    return {};
}

Result<Json> login(const std::string& email, const std::string& password)
{
    Json reply = TRY(backend_post_public_json("login", {{"email", email}, {"password", password}}));
    if (!member_or(reply, "success", false))
        return reply;
    std::string token = member_or(reply, "token", "");
    if (trim(token).empty()) {
        log_error(LOG, "[User] The service accepted the login and sent no usable token");
        return coded_failure("ERR_SERVER_ERROR", "Server error");
    }
    TRY(save_login_session(token, email));
    log_info(LOG, "[User] Login succeeded, token saved and current_user={}*** updated",
             first_characters(email, 3));
    return reply;
}

Result<> set_auth_token(const std::string& token, const std::string& email)
{
    if (trim(token).empty())
        return coded_failure("ERR_INVALID_PARAMETER", "token must not be empty");
    TRY(save_login_session(token, email));
    log_info(LOG, "[User] Token set outside login, current_user={}*** updated", first_characters(email, 3));
    return {};
}

Result<> logout()
{
    std::optional<std::string> token = load_auth_token();
    TRY(clear_auth_token());
    if (token)
        revoke_token(*token);
    switch_to_guest();
    log_info(LOG, "[User] Logged out, current_user reset to unknown");
    set_crash_user(std::nullopt);
    return {};
}

Result<Json> request_verification_code(const std::string& email)
{
    return backend_post_public_json("send-verification-code", {{"email", email}});
}

Result<Json> register_account(const std::string& email, const std::string& password, const std::string& code,
                              const std::optional<std::string>& nickname)
{
    Json body = {{"email", email}, {"password", password}, {"verification_code", code}};
    if (nickname)
        body["nickname"] = *nickname;
    return backend_post_public_json("register", body);
}

Result<Json> reset_password(const std::string& email, const std::string& code,
                            const std::string& new_password)
{
    return backend_post_public_json("reset-password",
                                    {{"email", email}, {"code", code}, {"new_password", new_password}});
}

Result<Json> get_user_info()
{
    std::optional<std::string> token = load_auth_token();
    if (!token)
        return not_logged_in();
    Result<Json> reply = backend_get_json("user_info", *token);
    if (reply) {
        log_info(LOG, "[User] get_user_info completed");
        log_avatar(*reply);
    } else {
        log_error(LOG, "[User] get_user_info failed: {}", replace_all(reply.error(), *token, "<redacted>"));
    }
    return reply;
}

Result<Json> update_nickname(const std::string& nickname)
{
    std::optional<std::string> token = load_auth_token();
    if (!token)
        return not_logged_in();
    return backend_put_json("user/nickname", *token, {{"nickname", nickname}});
}

Result<Json> change_password(const std::string& old_password, const std::string& new_password)
{
    std::optional<std::string> token = load_auth_token();
    if (!token)
        return not_logged_in();
    // Sent once: after a lost reply the old password may no longer hold, and a change that worked would be
    // reported as a failure.
    return backend_post_json("change_password", *token,
                             {{"old_password", old_password}, {"new_password", new_password}},
                             Attempts::Once);
}
