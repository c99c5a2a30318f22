#include "account/announcement.h"
#include "account/auth.h"
#include "account/avatar.h"
#include "account/client_log.h"
#include "account/oauth.h"
#include "account/user.h"
#include "commands/answers.h"
#include "commands/tables.h"
#include "shell/window_shell.h"

static void to_json(JsonRecord& json, const Announcement& announcement)
{
    json = {{"content", announcement.content},
            {"title", announcement.title},
            {"updated_at", announcement.updated_at},
            {"version", announcement.version}};
}

std::vector<Command> account_commands()
{
    return {
        command("get_auth_token", Runs::Inline, {}, load_auth_token),
        command("report_login_page_view", Runs::Task, {}, [] { send_app_event("login_page_view"); }),
        command("login", Runs::Task, {"email", "password"}, login),
        command("set_auth_token", Runs::Task, {"token", "email"}, succeeds(set_auth_token)),
        command("oauth_login", Runs::Task, {"provider"},
                [](const CallContext& call, const std::string& provider) {
                    return oauth_login(
                        provider, [&](const std::string& url) { return call.shell.open_url(url); },
                        call.stop);
                }),
        command("register", Runs::Task, {"email", "password", "code", "nickname"}, register_account),
        command("request_verification_code", Runs::Task, {"email"}, request_verification_code),
        command("reset_password", Runs::Task, {"email", "code", "newPassword"}, reset_password),
        command("get_user_info", Runs::Task, {}, get_user_info),
        command("change_password", Runs::Task, {"oldPassword", "newPassword"}, change_password),
        command("update_nickname", Runs::Task, {"nickname"}, update_nickname),
        command("set_avatar_current", Runs::Task, {"authToken", "avatarType", "avatarValue"},
                set_avatar_current),
        command("upload_avatar", Runs::Task, {"authToken", "filePath"}, upload_avatar),
        command("logout", Runs::Task, {}, logout),
        command("send_client_log", Runs::Task, {"operation", "success", "details", "errorMessage"},
                send_client_log),

        command("get_announcement", Runs::Task, {"language"}, get_announcement),
        command("check_and_update_announcement", Runs::Task, {"token", "language"},
                [](const CallContext& call, const std::string& token, const std::string& language) {
                    return check_and_update_announcement(token, language, call.stop);
                }),
    };
}
