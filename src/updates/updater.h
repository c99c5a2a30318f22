// The updates as the pages see them: what is known of a newer version, and how far its installation is. Every
// change goes out as "update-state-changed".
#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <variant>

#include "base/guarded.h"
#include "base/json.h"
#include "base/result.h"
#include "updates/release.h"

void to_json(JsonRecord& json, const Release& release); // as the pages get it, in events and answers

struct UpdateSource {
    std::string endpoint;
    std::string public_key;        // empty: this build cannot check packages, so it takes none
    std::filesystem::path program; // the installed file
};
// The maker's service and the key that this program was built with.
UpdateSource built_in_update_source();

class Updater
{
public:
    explicit Updater(UpdateSource source) : m_source(std::move(source)) {}

    // Nothing when the running version is the newest.
    Result<std::optional<Release>> check_for_updates(std::stop_token stop = {});

    // Fetches what the last check found, or checks again. The caller then starts the program anew.
    Result<> download_and_install_update(std::stop_token stop = {});

    // As the events tell it: "Idle", "Checking", {"Available": {...}}, {"Downloading": {"progress": 40}},
    // "Ready", {"Error": "..."}
    JsonRecord get_update_state() const { return m_state.copy(); }

private:
    Result<std::optional<Release>> ask_for_release(std::stop_token stop) const;
    Result<Release> take_pending_release(const std::stop_token& stop);
    void show(JsonRecord state);
    std::unexpected<ErrorText> failed(ErrorText message);

    const UpdateSource m_source;
    Guarded<JsonRecord> m_state{JsonRecord("Idle")};
    std::mutex m_pending_lock;
    std::optional<Release> m_pending; // guarded by m_pending_lock
};

// The process's own, made when it is first asked for.
Updater& updater();
