#include "app/background_work.h"

#include "account/announcement.h"
#include "account/client_log.h"
#include "account/user_data.h"
#include "app/desktop_entry.h"
#include "app/device_config.h"
#include "base/events.h"
#include "base/files.h"
#include "base/log.h"
#include "base/tasks.h"
#include "download/download_settings.h"
#include "download/past_downloads.h"
#include "models/native_lib_setup.h"
#include "pipeline/pipeline.h"
#include "pipeline/step_marks.h"
#include "removal/removal_tools.h"
#include "settings/config.h"
#include "voices/system_roles.h"

namespace {

// Half-written files of programs that were killed. What was written since the start is a child's at work.
void remove_abandoned_files(fs::file_time_type start, const std::stop_token& stop)
{
    std::vector<fs::path> folders{app_data_dir(), user_project_storage_path()};
    if (auto records = download_records_folder())
        folders.push_back(*records);
    for (const fs::path& folder : folders)
        for (const fs::path& file : abandoned_staging_paths(folder)) {
            std::error_code error;
            const auto written = fs::last_write_time(file, error);
            if (!error && written < start && !stop.stop_requested())
                fs::remove_all(file, error);
        }
}

}

void start_background_work(WindowShell& shell, const std::filesystem::path& program)
{
    struct Work {
        const char* name;
        Tasks::Body body;
    };
    Work all[] = {
        {"theme", [&shell](std::stop_token stop) { watch_system_theme(shell, stop); }},
        {"app-start", [](std::stop_token) { send_app_event("app_start"); }},
        {"pipeline-events", forward_pipeline_events},
        {"cuda-setup", setup_cuda_runtime},
        {"announcement", check_announcement_at_start},
        {"roles-syncer", [](std::stop_token stop) { sync_system_role_index(std::move(stop)); }},
        {"config-bridge", [](std::stop_token) { write_config_bridge(); }},
        {"desktop-entry", [program](std::stop_token) { register_desktop_entry(program); }},
        {"recovery",
         [](std::stop_token) {
             recover_stale_projects(pipeline_runs());
             on_user_changed([] { recover_stale_projects(pipeline_runs()); });
         }},
        {"download-recovery", [](std::stop_token) { recover_interrupted_downloads(); }},
        {"abandoned-files", [start = fs::file_time_type::clock::now()](
                                std::stop_token stop) { remove_abandoned_files(start, stop); }},
        {"tool-recovery", [](std::stop_token) { recover_interrupted_tools(); }},
    };
    set_sample_sync_status("pending");
    for (Work& work : all)
        background_tasks().spawn(work.name, std::move(work.body));
}

void watch_system_theme(WindowShell& shell, std::stop_token stop)
{
    using namespace std::chrono_literals;
    std::string last = shell.system_theme();
    while (wait_for(stop, 2s)) {
        std::string current = shell.system_theme();
        if (current == last)
            continue;
        log_info("lumastra_lib::theme", "[Theme] Theme changed: {} -> {}", last, current);
        emit_event("theme-changed", current);
        last = current;
    }
}
