#include "app/background_work.h"

#include "account/announcement.h"
#include "account/client_log.h"
#include "account/user_data.h"
#include "app/desktop_entry.h"
#include "app/device_config.h"
#include "base/events.h"
#include "base/log.h"
#include "base/tasks.h"
#include "download/past_downloads.h"
#include "models/native_lib_setup.h"
#include "pipeline/pipeline.h"
#include "pipeline/step_marks.h"
#include "removal/removal_tools.h"
#include "voices/system_roles.h"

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
