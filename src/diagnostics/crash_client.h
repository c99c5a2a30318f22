// Sends faults to a crash-report service, when the user or the deployment has named one.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "diagnostics/crash_reports.h"

struct CrashService {
    std::string url; // where events are posted
    std::string key;
};
// "https://KEY@host/PROJECT"
std::optional<CrashService> parse_crash_address(std::string_view address);

// SENTRY_DSN, else `sentry_dsn` of settings.json in the user's folder for application data.
std::optional<std::string> crash_address();

// The way to the service, also where the system names one for plain HTTP alone.
std::optional<std::string> crash_proxy();

// Before the log exists: what it says is not recorded.
void init_crash_client();
bool crash_client_active();

// Whose reports they are: an anonymous id, or nobody's. Any thread may call.
void set_crash_user(const std::optional<std::string>& id);

// Waits for the service, a few seconds at most. Does nothing without one. Levels: "fatal", "error".
void send_crash_event(const Fault& fault, const char* level = "fatal");
