#include "app/run.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <future>
#include <memory>
#include <thread>

#include <unistd.h>

#include "account/client_log.h"
#include "account/user_data.h"
#include "app/background_work.h"
#include "app/single_instance.h"
#include "base/jobs.h"
#include "base/log.h"
#include "base/process.h"
#include "base/time.h"
#include "batch/batch_queue.h"
#include "commands/dispatcher.h"
#include "commands/tables.h"
#include "diagnostics/crash_client.h"
#include "diagnostics/crash_reports.h"
#include "download/history.h"
#include "gtk/gtk_shell.h"
#include "models/model_progress.h"
#include "pipeline/pipeline.h"
#include "pipeline/step_plan.h"
#include "projects/project.h"
#include "settings/config.h"
#include "settings/log_setup.h"
#include "shell/deep_links.h"
#include "shell/quit_gate.h"
#include "shell/taskbar.h"
#include "shell/window_state.h"

namespace {

constexpr const char* LOG = "lumastra_lib";

WindowOptions main_window(WindowShell& shell)
{
    std::string theme = get_config_string("app_theme");
    if (theme != "light" && theme != "dark")
        theme = shell.system_theme();
    return {.label = MAIN_WINDOW,
            .page = "index.html",
            .title = "Lumastra",
            .width = 1200,
            .height = 800,
            .least_width = 800,
            .least_height = 600,
            .starts_dark = theme == "dark",
            .on_event = save_window_state};
}

// What would be lost if the program ended now.
std::optional<std::string_view> work_in_flight()
{
    constexpr std::uint64_t DOWNLOAD_LIVES_MS = 20000;
    if (pipeline_runs().running_project() || any_job_at_work())
        return "pipeline";
    std::uint64_t reported = LAST_MODEL_DOWNLOAD_MS;
    if (reported != 0 &&
        static_cast<std::uint64_t>(milliseconds_since_1970()) <= reported + DOWNLOAD_LIVES_MS)
        return "download";
    return {};
}

bool may_exit(WindowShell& shell, int code)
{
    if (quit_gate().may_quit(work_in_flight()))
        return true;
    shell.focus_window(MAIN_WINDOW);  // which now asks, and may be minimised
    return code == RESTART_EXIT_CODE; // an installed update does not wait for the answer
}

// False when the window hangs.
bool show_running_window(WindowShell& shell, const std::vector<std::string>& arguments)
{
    log_info(LOG, "[SingleInstance] Second instance attempted to start, focusing existing window");
    shell.focus_window(MAIN_WINDOW);
    receive_deep_links(deep_links_among(arguments));
    auto answered = std::make_shared<std::promise<void>>();
    auto answer = answered->get_future();
    std::thread([&shell, answered] { // may wait for ever
        shell.has_window(MAIN_WINDOW);
        answered->set_value();
    })
        .detach();
    return answer.wait_for(std::chrono::seconds(5)) == std::future_status::ready;
}

// Work that still runs is given up without waiting for it: its files are staged, and its projects are set
// right at the next start.
[[noreturn]] void end_process(int code, const std::filesystem::path& program,
                              std::vector<std::string> arguments)
{
    std::vector<char*> pointers;
    for (std::string& argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    std::fflush(nullptr);
    kill_all_children(); // right before the end, or a run takes the death of its child for a failure
    if (code != RESTART_EXIT_CODE)
        ::_exit(code);
    ::execv(program.c_str(), pointers.data());
    ::_exit(1);
}

}

int run(const std::vector<std::string>& arguments)
{
    std::signal(SIGPIPE, SIG_IGN); // whoever reads our pipes may go first; writing then fails
    // Asked now: an update puts another file in its place.
    std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    init_crash_client();
    if (Result<> logger = init_logger(); !logger) {
        fmt::print(stderr, "{}\n", logger.error());
        show_last_message(
            "Lumastra cannot write to its folder",
            fmt::format("Everything that Lumastra stores lies in {}. Make this a folder that you "
                        "may write to, then start again.\n\n{}",
                        app_data_dir().string(), logger.error()));
        return 1;
    }
    init_crash_reporter();

    auto instance = SingleInstance::claim(app_data_dir(), arguments);
    if (!instance) {
        log_warn(LOG, "[SingleInstance] {}", instance.error());
        show_last_message("Lumastra does not answer",
                          "Lumastra is running already, but hangs. End it in the system monitor, then start "
                          "again.");
        return 1;
    }
    if (!*instance)
        return 0;
    bool automation = std::ranges::find(arguments, "--automation") != arguments.end();
    auto shell = GtkShell::open({.storage = app_data_dir() / "webview", .automation = automation});
    if (!shell) {
        fmt::print(stderr, "{}\n", shell.error());
        return 1;
    }
    log_info("lumastra_lib::performance", "[PerfMon] Performance monitoring initialized");
    restore_current_user();
    open_project_store(read_progress);
    keep_download_history_in_step();
    batch_queue(); // listens from now on
    fetch_held_back_data();
    Dispatcher dispatcher(all_commands(), **shell);
    set_taskbar_receiver([&](std::optional<int> percent) {
        (*shell)->set_taskbar_progress(percent ? std::optional(*percent / 100.0) : std::nullopt);
    });
    (*shell)->create_window(restore_window_state(main_window(**shell), (*shell)->monitors()));
    start_background_work(**shell, program);
    receive_deep_links(deep_links_among(arguments));
    (*instance)->listen(
        [&](const std::vector<std::string>& others) { return show_running_window(**shell, others); });

    int code = (*shell)->run({.on_call = [&](PageCall call) { dispatcher.invoke(std::move(call)); },
                              .may_exit = [&](int exit_code) { return may_exit(**shell, exit_code); }});
    (*instance)->stop_listening();
    if (code != RESTART_EXIT_CODE || !work_in_flight())
        send_app_event("app_exit");
    end_process(code, program, arguments);
}
