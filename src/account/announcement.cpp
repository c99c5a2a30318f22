#include "account/announcement.h"

#include <algorithm>

#include "account/auth.h"
#include "account/service.h"
#include "base/events.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/tasks.h"
#include "base/text.h"
#include "base/time.h"
#include "settings/config.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::services::announcement";

struct CachedAnnouncement {
    std::uint32_t version = 0;    // as the service's version reply numbered it
    std::uint64_t fetched_at = 0; // seconds since 1970
    Json data;                    // the whole reply
};

Result<> from_json_strict(const Json& value, CachedAnnouncement& out)
{
    out.version = TRY(required_member<std::uint32_t>(value, "version"));
    out.fetched_at = TRY(required_member<std::uint64_t>(value, "fetched_at"));
    out.data = TRY(required_member<Json>(value, "data"));
    return {};
}

Guarded<std::optional<CachedAnnouncement>> kept_announcement;

fs::path cache_path()
{
    return app_data_dir() / "announcements/announcements.json";
}

std::uint64_t seconds_since_1970()
{
    return static_cast<std::uint64_t>(std::max<std::int64_t>(milliseconds_since_1970() / 1000, 0));
}

std::optional<CachedAnnouncement> read_announcement_cache()
{
    if (auto kept = kept_announcement.copy())
        return kept;
    const fs::path file = cache_path();
    if (!path_exists(file))
        return {};
    auto text = read_file(file);
    if (!text) {
        log_warn(LOG, "[Announcement] Failed to read cache file: {}", text.error());
        return {};
    }
    auto read = [&]() -> Result<CachedAnnouncement> {
        return read_json_as<CachedAnnouncement>(TRY(parse_json(*text, RepeatedKeys::Refuse)));
    }();
    if (!read) {
        log_warn(LOG, "[Announcement] Cache corrupted, will re-download: {}", read.error());
        std::error_code ignored;
        fs::remove(file, ignored);
        return {};
    }
    kept_announcement.set(*read);
    return *std::move(read);
}

Result<> save_announcement_cache(CachedAnnouncement announcement)
{
    kept_announcement.set(announcement);
    const fs::path file = cache_path();
    std::error_code ignored; // what cannot be made fails at the writing
    fs::create_directories(file.parent_path(), ignored);
    return write_file_atomic(file, pretty_json_text(JsonRecord{{"version", announcement.version},
                                                               {"fetched_at", announcement.fetched_at},
                                                               {"data", std::move(announcement.data)}}));
}

void clear_announcement_cache()
{
    kept_announcement.set({});
    std::error_code error;
    if (fs::remove(cache_path(), error))
        log_info(LOG, "[Announcement] Cleared the cached announcement");
    else if (error)
        log_warn(LOG, "[Announcement] Failed to remove the cache file: {}", error.message());
}

const Json* find_translation(const Json& translations, std::string_view language)
{
    for (std::string_view key : {language, language.substr(0, language.find('-')), std::string_view("en")})
        if (auto found = translations.find(key); found != translations.end())
            return &*found;
    return nullptr;
}

std::optional<Announcement> localize_announcement(std::string_view language)
{
    auto cached = read_announcement_cache();
    if (!cached)
        return {};
    const Json announcement = member_or(cached->data, "announcement", Json());
    const Json translations = member_or(announcement, "translations", Json());
    const Json* chosen = translations.is_object() ? find_translation(translations, language) : nullptr;
    if (!chosen)
        return {};
    return Announcement{.content = member_or(*chosen, "content", Json()),
                        .title = member_or(*chosen, "title", Json()),
                        .updated_at = member_or(announcement, "updated_at", Json()),
                        .version = member_or(announcement, "version", Json())};
}

Result<std::optional<Announcement>> localized_or(std::string_view language, const char* without)
{
    std::optional<Announcement> localized = localize_announcement(language);
    if (!localized)
        return failure("{}", without);
    return localized;
}

Result<Json> announcement_get_json(std::string_view what, std::string_view token, std::stop_token stop)
{
    // The time keeps caches on the way from answering.
    const std::string path = fmt::format("announcements/{}?t={}", what, seconds_since_1970());
    HttpRequest request{.url = backend_api_url(path), .stop = std::move(stop)};
    request.headers = TRY(bearer_auth_headers(token));
    auto reply = backend_http_client().send(request);
    if (!reply)
        return failure("Network error: {}", reply.error());
    if (!reply->ok())
        return failure("Server returned {}", reply->status);
    auto parsed = parse_json(reply->body);
    if (!parsed)
        return failure("JSON parse error: {}", parsed.error());
    return parsed;
}

Result<std::uint32_t> remote_version(std::string_view token, const std::stop_token& stop)
{
    Json reply = TRY(announcement_get_json("version", token, stop));
    auto version = required_member<std::uint64_t>(reply, "version");
    if (!version)
        return failure("Invalid response format: missing version field");
    return static_cast<std::uint32_t>(*version);
}

bool has_title(const Json& translation)
{
    return !trim(member_or(translation, "title", "")).empty();
}

// Why a reply cannot be shown in any language, or nothing. A null announcement is a good reply.
std::optional<const char*> find_payload_fault(const Json& reply)
{
    if (!reply.is_object() || !reply.contains("announcement"))
        return "missing 'announcement' field";
    const Json& announcement = reply["announcement"];
    if (announcement.is_null())
        return {};
    if (!announcement.is_object())
        return "'announcement' is not an object";
    auto translations = announcement.find("translations");
    if (translations == announcement.end())
        return "missing 'translations' field";
    if (!translations->is_object())
        return "'translations' is not an object";
    if (translations->empty())
        return "'translations' is empty";
    if (std::ranges::none_of(*translations, has_title))
        return "no translation carries a title";
    return {};
}

}

std::optional<Announcement> get_announcement(const std::string& language)
{
    return localize_announcement(language);
}

Result<std::optional<Announcement>>
check_and_update_announcement(const std::string& token, const std::string& language, std::stop_token stop)
{
    auto kept = read_announcement_cache();
    const std::uint32_t local = kept ? kept->version : 0;
    auto remote = remote_version(token, stop);
    if (!remote) {
        log_warn(LOG, "[Announcement] Failed to check remote version: {}", remote.error());
        return localized_or(language, "No cached announcement available");
    }
    if (*remote <= local)
        return localized_or(language, "No announcement available");

    log_info(LOG, "[Announcement] Updating from v{} to v{}", local, *remote);
    auto reply = announcement_get_json("latest", token, stop);
    if (!reply) {
        log_error(LOG, "[Announcement] Failed to fetch full data: {}", reply.error());
        return failure("Failed to fetch announcement: {}", reply.error());
    }
    if (auto fault = find_payload_fault(*reply)) {
        log_error(
            LOG, "[Announcement] Refusing an unusable payload at v{} ({}); keeping the previous announcement",
            *remote, *fault);
        return localize_announcement(language);
    }
    if ((*reply)["announcement"].is_null()) {
        log_info(LOG, "[Announcement] Server reports no announcement at v{}; dropping the cache", *remote);
        clear_announcement_cache();
        return std::optional<Announcement>();
    }
    if (auto saved = save_announcement_cache({*remote, seconds_since_1970(), *std::move(reply)}); !saved) {
        log_error(LOG, "[Announcement] Failed to save cache: {}", saved.error());
        return failure("Failed to save cache: {}", saved.error());
    }
    return localize_announcement(language);
}

void check_announcement_at_start(std::stop_token stop)
{
    constexpr const char* APP_LOG = "lumastra_lib";
    if (!wait_for(stop, 5s)) // the first pages come first
        return;
    std::optional<std::string> token = load_auth_token();
    if (!token) {
        log_info(APP_LOG, "[Announcement] No auth token, skipping update check");
        return;
    }
    std::string language = get_config_string("default_system_language");
    if (auto checked = check_and_update_announcement(*token, language.empty() ? "en" : language, stop)) {
        log_info(APP_LOG, "[Announcement] Update check completed");
        emit_event("announcement-updated", nullptr);
    } else {
        log_warn(APP_LOG, "[Announcement] Update check failed: {}", checked.error());
    }
}

void reload_announcement()
{
    kept_announcement.set({});
}
