#include "shell/notification.h"

#include "base/log.h"
#include "base/process.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::notification";

const char* kind_name(NotificationKind kind)
{
    switch (kind) {
    case NotificationKind::Info:
        return "Info";
    case NotificationKind::Warning:
        return "Warning";
    case NotificationKind::Error:
        return "Error";
    case NotificationKind::Success:
        return "Success";
    }
    return "";
}

// Desktops read the text as markup, so that a "<" in a project's name would hide what follows.
std::string escape_markup(std::string text)
{
    text = replace_all(std::move(text), "&", "&amp;");
    text = replace_all(std::move(text), "<", "&lt;");
    return replace_all(std::move(text), ">", "&gt;");
}

}

Result<> send_os_notification(const std::string& title, const std::string& text, NotificationKind kind)
{
    bool is_error = kind == NotificationKind::Error;
    auto ran = run_process({.arguments = {"notify-send", "--app-name=Lumastra", "--expire-time=5000",
                                          is_error ? "--icon=dialog-error" : "--icon=dialog-information",
                                          "--", title, escape_markup(text)}});
    if (!ran) {
        log_error(LOG, "[Notification] notify-send execution failed: {}", ran.error());
        return failure("Failed to execute notify-send: {}", ran.error());
    }
    if (ran->exit_code != 0) {
        std::string errors = replace_invalid_utf8(trim(ran->errors));
        log_error(LOG, "[Notification] Failed to send: {}", errors);
        return failure("notify-send failed: {}", errors);
    }
    log_info(LOG, "[Notification] {} sent: {} - {}", kind_name(kind), title, text);
    return {};
}
