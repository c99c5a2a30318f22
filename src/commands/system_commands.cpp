#include "base/error_text.h"
#include "base/events.h"
#include "base/files.h"
#include "base/log.h"
#include "base/system.h"
#include "base/tasks.h"
#include "commands/tables.h"
#include "diagnostics/crash_reports.h"
#include "diagnostics/program_facts.h"
#include "media/probe.h"
#include "shell/page_resources.h"
#include "shell/window_shell.h"
#include "updates/updater.h"

namespace {

Result<double> probe_video_duration(const std::string& shown)
{
    const std::string path = find_shown_file(shown);
    if (!path_exists(path))
        return coded_failure("ERR_FILE_NOT_FOUND", "File does not exist: {}", path);
    const MediaInfo film = TRY(probe_media(path));
    if (!film.video && !film.has_audio)
        return coded_failure("ERR_MEDIA_UNREADABLE", "The file is damaged or not a video: {}", path);
    if (!film.video)
        return coded_failure("ERR_NO_PICTURES", "The file has no pictures, only sound: {}", path);
    return probe_duration_secs(path);
}

Result<JsonRecord> answer_audio(const std::string& path)
{
    std::string url = TRY(read_audio_as_data_url(path));
    return JsonRecord{{"data_url", std::move(url)}};
}

JsonRecord answer_version()
{
    const ProgramFacts facts = program_facts();
    return {{"app_name", "Lumastra"},         {"build_time", facts.build_time},
            {"copyright", "© Lumastra"},      {"compute_device", facts.compute_device},
            {"git_commit", facts.git_commit}, {"platform", SYSTEM_DISPLAY_NAME},
            {"version", APP_VERSION}};
}

JsonRecord answer_metrics()
{
    return {{"memory_mb", 0.0}, {"cpu_percent", 0.0}, {"uptime_secs", program_facts().uptime.count()}};
}

Result<> install_update_and_restart(const CallContext& call)
{
    constexpr const char* LOG = "lumastra_lib::services::updater";
    TRY(updater().download_and_install_update(call.stop));
    emit_event("update-restarting", nullptr);
    wait_for(call.stop, std::chrono::seconds(2)); // long enough to read why the window goes
    log_info(LOG, "[Updater] Restarting application...");
    call.shell.request_exit(RESTART_EXIT_CODE);
    return {};
}

}

static void to_json(JsonRecord& json, const CrashReport& report)
{
    json = {{"id", report.id}, {"summary", report.summary}, {"path", report.path}};
}

std::vector<Command> system_commands()
{
    return {
        command("log_message", Runs::Inline, {"level", "message"}, log_page_message),
        command("get_performance_metrics_command", Runs::Inline, {}, answer_metrics),
        command("get_version", Runs::Inline, {}, answer_version),
        command("check_crash_report", Runs::Inline, {}, check_crash_report),
        command("get_crash_report_content", Runs::Inline, {"reportId"}, get_crash_report_content),
        command("probe_video_duration", Runs::Task, {"path"}, probe_video_duration),
        command("read_audio_as_data_url", Runs::Task, {"filePath"}, answer_audio),
        command("list_system_fonts", Runs::Task, {}, list_system_fonts),
        command("get_avatar_presets", Runs::Inline, {},
                [] {
                    return JsonRecord{{"presets", get_avatar_presets()}, {"success", true}};
                }),

        command("check_for_updates", Runs::Task, {},
                [](const CallContext& call) { return updater().check_for_updates(call.stop); }),
        command("get_update_state", Runs::Task, {}, [] { return updater().get_update_state(); }),
        command("download_and_install_update", Runs::Task, {}, install_update_and_restart),
    };
}
