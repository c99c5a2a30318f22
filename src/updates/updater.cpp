#include "updates/updater.h"

#include <algorithm>

#include "base/encoding.h"
#include "base/error_text.h"
#include "base/events.h"
#include "base/files.h"
#include "base/log.h"
#include "base/system.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::updater";

// A reason that the user can act on keeps its own code.
ErrorText coded_or(const ErrorText& error, std::string_view message)
{
    return parse_error_code(error) ? error
                                   : ErrorText(format_error_text("ERR_UPDATE_FAILED", message), error.kind);
}

JsonRecord downloading(int percent)
{
    return {{"Downloading", {{"progress", percent}}}};
}

}

void to_json(JsonRecord& json, const Release& release)
{
    json = {{"version", release.version}, {"date", or_null(release.date)}, {"body", or_null(release.notes)}};
}

UpdateSource built_in_update_source()
{
    std::error_code ignored;
    return {.endpoint = fmt::format("{}/api/updates/latest?version={}&target={}&arch={}", get_backend_url(),
                                    APP_VERSION, SYSTEM_NAME, SYSTEM_ARCHITECTURE),
            .public_key = base64_decode(UPDATE_KEY).value_or(""),
            .program = fs::read_symlink("/proc/self/exe", ignored)};
}

Updater& updater()
{
    static Updater only(built_in_update_source());
    return only;
}

void Updater::show(JsonRecord state)
{
    m_state.set(state);
    emit_event("update-state-changed", state);
}

std::unexpected<ErrorText> Updater::failed(ErrorText message)
{
    show({{"Error", message}});
    log_warn(LOG, "[Updater] {}", message);
    return std::unexpected(std::move(message));
}

Result<std::optional<Release>> Updater::ask_for_release(std::stop_token stop) const
{
    if (m_source.public_key.empty())
        return std::optional<Release>{}; // nothing that it could find may be installed
    return find_release(m_source.endpoint, std::move(stop));
}

Result<std::optional<Release>> Updater::check_for_updates(std::stop_token stop)
{
    show("Checking");
    remove_abandoned_packages(m_source.program);
    auto found = ask_for_release(std::move(stop));
    if (!found) {
        log_error(LOG, "[Updater] Update check failed: {}", found.error());
        return failed(format_error_text("ERR_UPDATE_FAILED", "Update check failed"));
    }
    if (!*found) {
        show("Idle");
        log_debug(LOG, "[Updater] Already on the latest version");
        return found;
    }
    log_info(LOG, "[Updater] New version found: {}", (*found)->version);
    {
        std::lock_guard lock(m_pending_lock);
        m_pending = *found;
    }
    show({{"Available", **found}});
    return found;
}

Result<Release> Updater::take_pending_release(const std::stop_token& stop)
{
    std::lock_guard lock(m_pending_lock);
    if (auto pending = std::exchange(m_pending, {}))
        return *std::move(pending);
    auto found = ask_for_release(stop);
    if (!found)
        return failure("Update check failed: {}", found.error());
    if (!*found)
        return failure("No update available");
    return **std::move(found);
}

Result<> Updater::download_and_install_update(std::stop_token stop)
{
    auto release = take_pending_release(stop);
    if (!release)
        return failed(release.error());

    int shown = -1; // so that a package of unknown length shows as coming, too
    m_state.set(downloading(0));
    auto show_progress = [&](std::uint64_t received, std::uint64_t total) {
        int percent = total == 0 ? 0 : static_cast<int>(std::min<std::uint64_t>(received * 100 / total, 100));
        if (std::exchange(shown, percent) != percent)
            emit_event("update-state-changed", downloading(percent));
    };
    auto package = download_release(*release, m_source.public_key, m_source.program, show_progress, stop);
    if (!package) {
        log_error(LOG, "[Updater] Download failed: {}", package.error());
        return failed(coded_or(package.error(), "Update download failed"));
    }
    StagingGuard staged(*package);
    log_info(LOG, "[Updater] Download complete");
    show("Ready");

    log_info(LOG, "[Updater] Installing update...");
    if (auto installed = install_release(staged.path(), m_source.program); !installed) {
        log_error(LOG, "[Updater] Install failed: {}", installed.error());
        return failed(coded_or(installed.error(), "Update installation failed"));
    }
    return {};
}
