#include "base/jobs.h"
#include "commands/answers.h"
#include "commands/tables.h"
#include "download/cookie_login.h"
#include "download/downloads.h"
#include "download/past_downloads.h"
#include "download/proxy.h"
#include "download/video_info.h"
#include "download/ytdlp.h"

namespace {

Result<JsonRecord> answer_video(const CallContext& call, const std::string& url,
                                const std::optional<std::string>& project_id)
{
    Job job(DOWNLOAD_JOB, project_id.value_or(url), call.stop);
    const VideoInfo info = TRY(get_video_info(url, job.stop()));
    JsonRecord formats = JsonRecord::array();
    for (const FormatInfo& format : info.formats)
        formats.push_back({{"quality", format.quality},
                           {"format", format.format},
                           {"filesize", or_null(format.filesize)},
                           {"has_audio", format.has_audio},
                           {"format_id", format.format_id}});
    return JsonRecord{{"title", info.title},
                      {"thumbnail", info.thumbnail},
                      {"duration", info.duration},
                      {"platform", name_of(info.platform)},
                      {"formats", formats}};
}

JsonRecord json_of(const CookieStatus& status)
{
    return {{"platform", status.platform},
            {"cookie_file", status.cookie_file.string()},
            {"cookie_file_exists", status.has_file},
            {"browser_session_present", status.has_browser_session},
            {"logged_in", status.has_file || status.has_browser_session}};
}

JsonRecord answer_cookie_status(const CallContext& call)
{
    JsonRecord platforms = JsonRecord::array();
    for (const CookieStatus& status : get_cookie_status(call.shell))
        platforms.push_back(json_of(status));
    return {{"config_dir", cookie_folder().string()}, {"platforms", platforms}};
}

Result<JsonRecord> answer_cleared_cookies(const CallContext& call, const std::string& platform)
{
    const ClearedCookies cleared = TRY(clear_cookie_login(call.shell, platform));
    return JsonRecord{{"cookie_file_deleted", cleared.had_file},
                      {"browser_cookies_cleared", cleared.browser_cookies},
                      {"settings_reset", cleared.was_in_use},
                      {"status", json_of(cleared.status)}};
}

}

std::vector<Command> download_commands()
{
    return {
        command("parse_video", Runs::Task, {"url", "projectId"}, answer_video),
        command("start_download", Runs::Task,
                {"url", "title", "thumbnail", "platform", "formatId", "qualityLabel", "format", "projectId"},
                [](const CallContext& call, const std::string& url, const std::string& title,
                   const std::string& thumbnail, const std::string& platform, const std::string& format_id,
                   const std::string& quality, const std::string& format,
                   const std::optional<std::string>& project_id) {
                    return start_download({url, title, thumbnail, platform_named(platform), format_id,
                                           quality, format, project_id.value_or("")},
                                          call.stop);
                }),
        command("cancel_download", Runs::Task, {"downloadId"}, cancel_download),
        // The page stores all of them at each change: the last save must come last.
        command("get_download_settings", Runs::Inline, {},
                []() -> Result<JsonRecord> {
                    DownloadSettings settings = TRY(load_download_settings());
                    return json_of(settings);
                }),
        command("save_download_settings", Runs::Inline, {"settings"},
                [](const DownloadSettings& settings) -> Result<bool> {
                    TRY(check_proxy(settings.proxy));
                    TRY(store_download_settings(settings));
                    return true;
                }),
        command("verify_ytdlp", Runs::Task, {},
                [](const CallContext& call) { return verify_ytdlp(call.stop); }),
        command("get_download_history", Runs::Task, {},
                [](const CallContext& call) -> Result<JsonRecord> {
                    std::vector<DownloadRecord> records = TRY(get_download_history(call.shell));
                    JsonRecord list = JsonRecord::array();
                    for (const DownloadRecord& record : records)
                        list.push_back(json_of(record));
                    return list;
                }),
        command("clear_download_history", Runs::Task, {},
                []() -> Result<bool> {
                    TRY(clear_download_history());
                    return true;
                }),
        command("delete_download_record", Runs::Task, {"downloadId"}, delete_download_record),

        command("start_cookie_login", Runs::Task, {"platform"},
                [](const CallContext& call, const std::string& platform) {
                    return start_cookie_login(call.shell, platform, call.stop);
                }),
        command("get_cookie_status", Runs::Task, {}, answer_cookie_status),
        command("clear_cookie_login", Runs::Task, {"platform"}, answer_cleared_cookies),
    };
}
