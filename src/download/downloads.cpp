#include "download/downloads.h"

#include <algorithm>
#include <thread>

#include "base/error_text.h"
#include "base/events.h"
#include "base/jobs.h"
#include "base/joined_lines.h"
#include "base/log.h"
#include "base/path_use.h"
#include "base/random.h"
#include "base/tasks.h"
#include "base/text.h"
#include "base/time.h"
#include "download/output_reader.h"
#include "download/share_text.h"
#include "download/thumbnail.h"
#include "download/ytdlp.h"
#include "media/ffmpeg.h"
#include "media/probe.h"
#include "net/url.h"
#include "projects/project.h"
#include "settings/config.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* LOG = "download_core::download";
constexpr const char* SERVICE_LOG = "lumastra_lib::services::download";

std::int64_t seconds_since_1970()
{
    return milliseconds_since_1970() / 1000;
}

std::string_view id_prefix(std::string_view id)
{
    return id.substr(0, 8);
}

// "Title_20260301_081530_1b9d6bcd"
std::string download_folder_name(std::string_view title, std::string_view id)
{
    constexpr std::size_t LONGEST_TITLE = 200; // in bytes; titles of short films are whole captions
    std::u32string clean = to_code_points(title);
    std::ranges::replace_if(
        clean, [](char32_t c) { return !is_alphanumeric(c) && c != ' ' && c != '-' && c != '_'; }, U'_');
    std::string name = to_utf8(clean);
    std::string now = format_local_time(std::chrono::system_clock::now(), "%Y%m%d_%H%M%S");
    return fmt::format("{}_{}_{}", cut_to_bytes(name, LONGEST_TITLE), now, id_prefix(id));
}

class RunningDownload
{
public:
    static Result<std::unique_ptr<RunningDownload>> start(DownloadRecord record,
                                                          const DownloadRequest& request,
                                                          const std::string& ytdlp,
                                                          DownloadSettings settings);
    void follow(std::stop_token program_ends);

private:
    RunningDownload(DownloadRecord record, std::string project_id, DownloadSettings settings, PathUse folder,
                    YtdlpRun run, ChildProcess child)
        : m_record(std::move(record)), m_project_id(std::move(project_id)), m_settings(std::move(settings)),
          m_folder(std::move(folder)), m_run(std::move(run)), m_child(std::move(child)),
          m_job(std::make_unique<Job>(DOWNLOAD_JOB, m_record.id)), m_file(m_record.download_dir)
    {}
    void read_output(std::string_view line);
    void read_errors(std::string_view line);
    void note_progress(const ProgressLine& line);
    std::string end(const Result<ProcessResult>& result);
    void end_project(const std::string& error) const;
    void report(const ProgressLine& line, const std::string& error = "") const;

    DownloadRecord m_record;
    std::string m_project_id;
    DownloadSettings m_settings;
    std::optional<PathUse> m_folder;
    YtdlpRun m_run;
    ChildProcess m_child;
    std::unique_ptr<Job> m_job;
    OutputFile m_file;
    ProgressFilter m_filter;
    std::string m_errors; // the end of the error output, which tells the reason
};

Result<std::unique_ptr<RunningDownload>> RunningDownload::start(DownloadRecord record,
                                                                const DownloadRequest& request,
                                                                const std::string& ytdlp,
                                                                DownloadSettings settings)
{
    std::vector<std::string> arguments{
        "--newline",
        "--no-mtime", // the film is as old as its download
        "-f",
        select_download_format(request.format_id, request.quality_label),
        "--merge-output-format",
        "mp4",
        // The net may be gone for two minutes. A film with holes is none.
        "--retry-sleep",
        "http:exp=1:20",
        "--retry-sleep",
        "fragment:exp=1:20",
        "--abort-on-unavailable-fragments",
        // yt-dlp runs in the download's folder, whose name could hold what a template expands.
        "-o",
        "%(title).200B.%(ext)s",
    };
    if (ffmpeg_path().contains('/')) { // else yt-dlp finds it as we do
        arguments.emplace_back("--ffmpeg-location");
        arguments.push_back(fs::absolute(ffmpeg_path()));
    }
    YtdlpRun run = prepare_ytdlp(ytdlp, std::move(arguments), record.url, settings);
    run.process.folder = record.download_dir;
    PathUse folder = TRY(PathUse::begin(record.download_dir));
    ChildProcess child = TRY(start_ytdlp(run));
    return std::unique_ptr<RunningDownload>(new RunningDownload(std::move(record), request.project_id,
                                                                std::move(settings), std::move(folder),
                                                                std::move(run), std::move(child)));
}

void RunningDownload::follow(std::stop_token program_ends)
{
    std::stop_callback cancel(program_ends, [&] { cancel_job(DOWNLOAD_JOB, m_record.id); });
    JoinedLines output, errors;
    Result<ProcessResult> result = follow_process(
        std::move(m_child), m_job->stop(),
        {.output = [&](std::string_view piece) { output.add(piece, [&](auto line) { read_output(line); }); },
         .errors =
             [&](std::string_view piece) { errors.add(piece, [&](auto line) { read_errors(line); }); }});
    if (program_ends.stop_requested() && !(result && result->exit_code == 0))
        return; // the next start finds it as after a kill, and goes on with what is there
    std::string error = end(result);
    end_project(error);
    m_run.cookies.reset();
    m_folder.reset();
    m_job.reset();
    report({.percent = m_record.percent}, error);
    if (m_record.status == DownloadStatus::Completed && !m_record.thumbnail.empty())
        fetch_download_thumbnail(m_record, m_settings.proxy, program_ends);
}

void RunningDownload::read_output(std::string_view line)
{
    log_info(LOG, "[Download] yt-dlp: {}", mask_url_credentials(line));
    m_file.read(line);
    if (std::optional<ProgressLine> progress = parse_progress_line(line)) {
        note_progress(*progress);
        if (m_filter.passes(progress->percent, std::chrono::steady_clock::now()))
            report(*progress);
    }
}

void RunningDownload::read_errors(std::string_view line)
{
    constexpr std::size_t KEPT = 4096;
    const std::string shown = mask_url_credentials(line);
    log_info(LOG, "[Download] [{}] stderr: {}", m_record.id, shown);
    m_errors.append(shown).append("\n");
    if (m_errors.size() > KEPT)
        m_errors.erase(0, m_errors.size() - KEPT);
}

// The file with the history is written anew each time.
void RunningDownload::note_progress(const ProgressLine& line)
{
    constexpr double STEP = 5;
    if (line.percent - m_record.percent < STEP)
        return;
    m_record.percent = line.percent;
    (void)change_download_record(m_record.id, [&](DownloadRecord& stored) {
        stored.percent = line.percent;
        stored.speed = line.speed;
        stored.eta = line.eta;
        if (stored.file_path.empty())
            stored.file_path = m_file.path().string();
    });
}

// Some sites answer with a web page under the film's name.
bool holds_media(const fs::path& file)
{
    Result<MediaInfo> info = probe_media(file);
    return info && (info->video || info->has_audio);
}

// Of the step that joins pictures and sound yt-dlp tells only that it failed.
std::string_view reason_of(std::string_view errors, const fs::path& folder, bool uses_proxy)
{
    constexpr std::uintmax_t NOTHING_LEFT = 1'000'000; // bytes
    std::error_code error;
    if (errors.contains("Postprocessing") && fs::space(folder, error).available < NOTHING_LEFT)
        return "ERR_DISK_FULL";
    return map_ytdlp_error(errors, uses_proxy);
}

// Brings the record to its last state; gives the error text, empty when nothing went wrong.
std::string RunningDownload::end(const Result<ProcessResult>& result)
{
    const bool has_ended_well = result && result->exit_code == 0;
    std::optional<fs::path> file;
    if (has_ended_well)
        file = m_file.find();
    const bool is_film = file && holds_media(*file);
    std::string error;
    if (is_film) {
        std::error_code ignored;
        std::uintmax_t size = fs::file_size(*file, ignored);
        m_record.status = DownloadStatus::Completed;
        m_record.percent = 100;
        m_record.file_path = file->string();
        m_record.file_size = size == static_cast<std::uintmax_t>(-1) ? 0 : size;
    } else {
        bool cancelled = m_job->stop().stop_requested();
        m_record.status = cancelled ? DownloadStatus::Cancelled : DownloadStatus::Failed;
        m_record.percent = 0;
        if (cancelled)
            log_info(LOG, "[Download] {} was cancelled", m_record.id);
        else if (m_errors.empty())
            log_warn(LOG, "[Download] failed with empty stderr (process killed or crashed?)");
        else
            log_warn(LOG, "[Download] failed, raw stderr follows:\n{}", trim(m_errors));
        if (!cancelled)
            error = fmt::format("[{}]", file ? "ERR_DOWNLOAD_NO_FILM"
                                             : reason_of(m_errors, m_record.download_dir, m_run.uses_proxy));
        // Only a project's next try goes on with what is there.
        if (cancelled || has_ended_well || m_project_id.empty())
            remove_unfinished_folder(m_record);
    }
    auto changed = change_download_record(m_record.id, [&](DownloadRecord& stored) {
        if (m_record.status == DownloadStatus::Completed)
            stored = m_record;
        else
            stored.status = m_record.status;
    });
    if (!changed)
        log_error(LOG, "[Download] Failed to update history record: {}", changed.error());
    if (is_film) {
        m_record.downloaded_at = seconds_since_1970(); // the history keeps the start
        if (auto saved = save_download_metadata(m_record); !saved)
            log_error(LOG, "[Download] Failed to save metadata: {}", saved.error());
    }
    return error;
}

// Here and not by the page, which the user may have left.
void RunningDownload::end_project(const std::string& error) const
{
    if (m_project_id.empty())
        return;
    Json fields{{"status", ProjectStatus::Failed}, {"error_message", error.empty() ? Json() : Json(error)}};
    if (m_record.status == DownloadStatus::Cancelled)
        fields["status"] = ProjectStatus::Cancelled;
    if (m_record.status == DownloadStatus::Completed) {
        fields["status"] = ProjectStatus::Completed;
        fields["output_path"] = m_record.file_path;
    }
    store_project_fields_surely(m_project_id, fields);
}

void RunningDownload::report(const ProgressLine& line, const std::string& error) const
{
    auto text_or_null = [](const std::string& text) {
        return text.empty() ? JsonRecord(nullptr) : JsonRecord(text);
    };
    bool has_ended = m_record.status != DownloadStatus::Downloading;
    emit_event("download-progress", {
                                        {"download_id", m_record.id},
                                        {"status", name_of(m_record.status)},
                                        {"percent", line.percent},
                                        {"downloaded_size", line.downloaded_size},
                                        {"total_size", line.total_size},
                                        {"speed", line.speed},
                                        {"eta", line.eta},
                                        {"file_path", text_or_null(has_ended ? m_record.file_path : "")},
                                        {"error_message", text_or_null(error)},
                                    });
}

// The project's folder "output", else the account's download folder.
Result<fs::path> base_folder(const std::string& project_id)
{
    if (project_id.empty())
        return user_download_storage_path();
    if (std::optional<fs::path> project = project_dir_by_id(project_id))
        return *project / "output";
    TRY(check_project_in_reach(project_id));
    log_warn(SERVICE_LOG, "[Download] Project {} not found, using default path", project_id);
    return user_download_storage_path();
}

// The project's last try, when it ended before the film was whole. Its folder lies in `base`, also where the
// record names the place from before the project was renamed.
std::optional<DownloadRecord> unfinished_try(const Json& project, const fs::path& base)
{
    std::vector<DownloadRecord> records = load_download_history().value_or(std::vector<DownloadRecord>{});
    auto found = std::ranges::find(records, member_or(project, "download_id", ""), &DownloadRecord::id);
    if (found == records.end() ||
        (found->status != DownloadStatus::Failed && found->status != DownloadStatus::Interrupted))
        return {};
    found->download_dir = (base / fs::path(found->download_dir).filename()).string();
    return *found;
}

// yt-dlp goes on with what lies in a folder, so it must be the same film in the same quality. What nobody can
// go on with is deleted.
std::optional<DownloadRecord> try_to_go_on_with(const fs::path& base, const DownloadRequest& request,
                                                const std::string& url)
{
    std::optional<Json> project = load_project_record(request.project_id);
    std::optional<DownloadRecord> last = project ? unfinished_try(*project, base) : std::nullopt;
    if (!last)
        return {};
    if (last->url == url && member_or(*project, "download_format_id", "") == request.format_id &&
        path_exists(last->download_dir))
        return last;
    remove_unfinished_folder(*last);
    return {};
}

Result<std::string> start_in(const fs::path& base, const DownloadRequest& request,
                             const std::stop_token& stop)
{
    std::string url = normalize_douyin_url(request.url, stop);
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    std::string ytdlp = TRY(locate_ytdlp());
    DownloadSettings settings = TRY(load_download_settings());
    std::optional<DownloadRecord> last = try_to_go_on_with(base, request, url);
    std::string id = last ? last->id : random_uuid();
    log_info(LOG, "[Download] download_id={}, binary={}", id, ytdlp);

    fs::path folder = last ? fs::path(last->download_dir) : base / download_folder_name(request.title, id);
    if (Result<> made = make_folder(folder); !made) {
        log_error(LOG, "[Download] failed to create download directory {}: {}", folder, made.error());
        return download_error("ERR_PROJECT_DIR_FAILED", made.error().kind);
    }
    DownloadRecord record{
        .id = id,
        .url = std::move(url),
        .title = request.title,
        .thumbnail = request.thumbnail,
        .thumbnail_path = "",
        .platform = request.platform,
        .quality = request.quality_label,
        .format = request.format,
        .file_path = "",
        .download_dir = folder.string(),
        .downloaded_at = seconds_since_1970(),
        .status = DownloadStatus::Downloading,
    };
    auto running = RunningDownload::start(record, request, ytdlp, std::move(settings));
    if (!running) {
        if (!last)
            remove_unfinished_folder(record);
        return std::unexpected(running.error());
    }
    Result<> saved = change_download_history([&](std::vector<DownloadRecord>& records) {
        std::erase_if(records, [&](const DownloadRecord& earlier) { return earlier.id == id; });
        records.insert(records.begin(), record);
        return true;
    });
    if (!saved)
        log_error(LOG, "[Download] Failed to save initial history record: {}", saved.error());
    if (!request.project_id.empty())
        store_project_fields_surely( // a cancel asks for the id
            request.project_id,
            {{"download_id", id}, {"download_format_id", request.format_id}, {"error_message", nullptr}});
    background_tasks().spawn(
        fmt::format("download-{}", id_prefix(id)),
        [running = std::move(*running)](std::stop_token program_ends) { running->follow(program_ends); });
    return id;
}

}

Result<std::string> start_download(DownloadRequest request, std::stop_token stop)
{
    log_info(SERVICE_LOG,
             "[Download] start_download called: url={}, title={}, formatId={}, qualityLabel={}, projectId={}",
             mask_url_credentials(request.url), request.title, request.format_id, request.quality_label,
             request.project_id);
    fs::path base = TRY(base_folder(request.project_id));
    std::error_code error;
    fs::create_directories(base, error);
    if (error) {
        log_error(SERVICE_LOG, "[Download] Failed to create download base directory: {}", error.message());
        return coded_failure(system_error(error).kind, "ERR_PROJECT_DIR_FAILED",
                             "Failed to create download directory");
    }
    if (request.project_id.empty())
        return start_in(base, request, stop);
    const PathUse in_use = TRY(PathUse::begin(base)); // the record speaks of work before yt-dlp does any
    (void)update_project_status(request.project_id, ProjectStatus::Processing);
    Result<std::string> id = start_in(base, request, stop);
    if (!id)
        store_project_fields_surely(request.project_id, {{"status", ProjectStatus::Failed},
                                                         {"error_message", text_for_user(id.error())}});
    return id;
}

bool is_downloading(const std::string& id)
{
    return is_job_at_work(DOWNLOAD_JOB, id);
}

void remove_unfinished_folder(const DownloadRecord& record)
{
    if (!record.download_dir.ends_with(fmt::format("_{}", id_prefix(record.id))))
        return;
    std::error_code error;
    fs::remove_all(record.download_dir, error);
    if (error)
        log_warn(LOG, "[Download] Failed to delete dir {}: {}", record.download_dir, error.message());
}

bool cancel_download(const std::string& id)
{
    if (!cancel_job(DOWNLOAD_JOB, id)) {
        log_warn(LOG, "Download {} not found", id);
        return false;
    }
    log_info(LOG, "Download {} cancelled", id);
    for (auto end = std::chrono::steady_clock::now() + 2s;
         is_downloading(id) && std::chrono::steady_clock::now() < end;)
        std::this_thread::sleep_for(20ms);
    return true;
}
