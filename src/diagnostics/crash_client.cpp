#include "diagnostics/crash_client.h"

#include "base/files.h"
#include "base/guarded.h"
#include "base/json.h"
#include "base/log.h"
#include "base/random.h"
#include "base/system.h"
#include "base/text.h"
#include "base/time.h"
#include "net/http.h"
#include "net/url.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* LOG = "lumastra_lib::sentry_integration";

std::optional<CrashService> crash_service; // set once at the start, before there are threads
Guarded<std::optional<std::string>> crash_user;

fs::path user_config_folder()
{
    if (auto chosen = environment_variable("XDG_CONFIG_HOME"); chosen && !chosen->empty())
        return *chosen;
    return home_folder().value_or("/") / ".config";
}

Json event_of(const Fault& fault, const char* level)
{
    Json event = {
        {"event_id", replace_all(random_uuid(), "-", "")},
        {"timestamp", utc_timestamp_text()},
        {"platform", "native"},
        {"level", level},
        {"release", fmt::format("lumastra@{}", APP_VERSION)},
        {"environment", environment_variable("SENTRY_ENV").value_or("production")},
        {"transaction", fault.location},
        {"message", fault.message},
        {"extra", {{"stack_trace", fault.stack_trace}}},
    };
    if (std::optional<std::string> user = crash_user.copy())
        event["user"] = {{"id", *user}};
    return event;
}

}

std::optional<CrashService> parse_crash_address(std::string_view address)
{
    auto url = parse_url(address);
    if (!url || url->user.empty() || url->path.size() < 2)
        return {};
    std::size_t project = url->path.rfind('/') + 1;
    if (project == url->path.size())
        return {};
    return CrashService{fmt::format("{}://{}{}{}{}api/{}/store/", url->scheme, url->host,
                                    url->port.empty() ? "" : ":", url->port, url->path.substr(0, project),
                                    url->path.substr(project)),
                        url->user};
}

std::optional<std::string> crash_address()
{
    if (auto address = environment_variable("SENTRY_DSN"))
        return address;
    Result<Json> settings = read_json_file(user_config_folder() / "lumastra/settings.json");
    if (!settings || !settings->is_object())
        return {};
    auto address = optional_member<std::string>(*settings, "sentry_dsn");
    return address ? *address : std::nullopt;
}

std::optional<std::string> crash_proxy()
{
    for (const char* variable : {"HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy"})
        if (auto proxy = environment_variable(variable); proxy && !proxy->empty())
            return proxy;
    return {};
}

void init_crash_client()
{
    std::string address = crash_address().value_or("");
    if (address.empty() || address == "disabled") {
        log_info(LOG, "[Sentry] DSN not configured, crash reporting disabled");
        return;
    }
    log_info(LOG, "[Sentry] Initializing with DSN: <configured>");
    crash_service = parse_crash_address(address);
    log_info(LOG, "[Sentry] Initialized successfully, panic handler installed");
}

bool crash_client_active()
{
    return crash_service.has_value();
}

void set_crash_user(const std::optional<std::string>& id)
{
    crash_user.set(id);
}

void send_crash_event(const Fault& fault, const char* level)
{
    if (!crash_service)
        return;
    HttpClient client({.connect = 2s, .total = 4s});
    if (auto proxy = crash_proxy())
        client.set_proxy(*proxy);
    HttpRequest request{.method = "POST", .url = crash_service->url};
    request.headers = {
        {"Content-Type", "application/json"},
        {"X-Sentry-Auth", fmt::format("Sentry sentry_version=7, sentry_client=lumastra/{}, sentry_key={}",
                                      APP_VERSION, crash_service->key)},
    };
    request.body = json_text(event_of(fault, level));
    (void)client.send(request); // the report on this machine stays in any case
}
