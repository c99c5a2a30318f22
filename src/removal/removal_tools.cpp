#include "removal/removal_tools.h"

#include "base/error_text.h"
#include "base/events.h"
#include "base/files.h"
#include "base/jobs.h"
#include "base/log.h"
#include "base/path_use.h"
#include "base/tasks.h"
#include "projects/project.h"
#include "projects/thumbnail.h"
#include "removal/pictures.h"
#include "removal/removal_models.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::removal_tools";
constexpr const char* JOB = "tool";
constexpr std::uint64_t FRAMES_PER_EVENT = 5;

struct Tool {
    const char *name, *task, *event;
};
constexpr Tool SUBTITLES{"Subtitle removal", "remove burned-in subtitles", "subtitle-remove-progress"};
constexpr Tool WATERMARK{"Watermark removal", "remove the watermark", "watermark-video-progress"};

Result<fs::path> project_folder(const std::string& id)
{
    std::optional<fs::path> folder = project_dir_by_id(id);
    if (!folder)
        return project_not_found(id);
    return *std::move(folder);
}

std::unexpected<ErrorText> busy_error()
{
    return coded_failure("ERR_PIPELINE_BUSY", "This project is already being processed");
}

void store_state(const std::optional<std::string>& project_id, ProjectStatus status, Json fields = {})
{
    if (!project_id)
        return;
    fields.emplace("error_message", nullptr);
    fields["status"] = status;
    store_project_fields_surely(*project_id, fields);
}

// An earlier result still stands.
ProjectStatus status_without_result(const std::optional<std::string>& project_id, ProjectStatus ended)
{
    const std::optional<Json> record = project_id ? load_project_record(*project_id) : std::nullopt;
    const std::string earlier = record ? member_or(*record, "output_path", "") : "";
    return !earlier.empty() && !is_missing(earlier) ? ProjectStatus::Completed : ended;
}

using Work = std::function<Result<>(const fs::path& output, std::stop_token stop)>;

// `ending` follows the source's name in the output's.
Result<std::string> run_tool(const Tool& tool, const ToolRequest& request, std::string_view ending,
                             const Work& work)
{
    const auto& [source, project_id, outer_stop] = request;
    std::optional<PathUse> in_use;
    fs::path folder = source.parent_path();
    if (project_id) {
        wait_for_ended_work(*project_id); // of an earlier try
        const fs::path project = TRY(project_folder(*project_id));
        in_use = TRY(PathUse::begin(project));
        folder = project / "output";
        (void)make_folder(folder); // writing tells what is wrong
    }
    const fs::path output = folder / cut_file_name(source.stem().string(), ending);

    Job job(JOB, project_id.value_or(source.string()), outer_stop);
    if (!job.is_only_one())
        return busy_error();
    store_state(project_id, ProjectStatus::Processing);
    log_info(LOG, "[RemovalTool] {}: {}", tool.name, source);
    Result<> done = failure("{} ended unexpectedly", tool.name);
    run_guarded("removal", [&] { done = work(output, job.stop()); });
    if (done) {
        store_state(project_id, ProjectStatus::Completed, {{"output_path", output.string()}});
        return output.string();
    }
    if (job.stop().stop_requested()) {
        store_state(project_id, status_without_result(project_id, ProjectStatus::Cancelled));
        return failure(ErrorKind::Cancelled, "{} cancelled", tool.name);
    }
    store_state(project_id, ProjectStatus::Failed, {{"error_message", text_for_user(done.error())}});
    log_error(LOG, "[RemovalTool] {} of {} failed: {}", tool.name, source, done.error());
    return std::unexpected(done.error());
}

Result<std::string> run_picture_tool(const Tool& tool, const ToolRequest& request, std::string_view ending,
                                     const std::function<Result<>(Picture&, std::stop_token)>& change)
{
    if (!path_exists(request.source))
        return coded_failure("ERR_FILE_NOT_FOUND", "Image file not found");
    return run_tool(tool, request, ending, [&](const fs::path& output, std::stop_token stop) -> Result<> {
        Picture picture = TRY(read_picture(request.source, stop));
        TRY(change(picture, stop));
        return write_png(output, picture);
    });
}

Result<std::string> run_film_tool(const Tool& tool, const ToolRequest& request, std::string_view ending,
                                  const std::function<Result<>(const FilmJob&)>& change)
{
    if (!path_exists(request.source))
        return coded_failure("ERR_FILE_NOT_FOUND", "Video file not found");
    return run_tool(tool, request, ending, [&](const fs::path& output, std::stop_token stop) -> Result<> {
        const MediaInfo film = TRY(probe_media(request.source));
        if (!film.video)
            return coded_failure("ERR_INVALID_PARAM", "{} has no pictures", request.source.string());
        TRY(check_video_process_memory(tool.task,
                                       "use a smaller file, then close other applications and retry",
                                       film.video->width, film.video->height));
        std::uint64_t frames = 0;
        auto show = [&](std::uint64_t total) {
            emit_event(
                tool.event,
                {{"frame", frames}, {"total", total}, {"project_id", request.project_id.value_or("")}});
        };
        TRY(change(
            {request.source, output, *film.video, stop, [&](std::uint64_t written, std::uint64_t total) {
                 frames = written;
                 if (written % FRAMES_PER_EVENT == 0)
                     show(total);
             }}));
        show(frames); // the total was an estimate
        return {};
    });
}

Result<SubtitleRemover> cached_subtitle_remover(const std::stop_token& stop)
{
    auto detector = TRY(cached_text_detector(SUBTITLES.name, stop));
    auto inpainter = TRY(cached_inpainter(SUBTITLES.name, stop));
    return SubtitleRemover{std::move(detector), std::move(inpainter)};
}

}

Result<std::string> subtitle_remove_image(const ToolRequest& request, float threshold)
{
    return run_picture_tool(SUBTITLES, request, "_no_sub.png",
                            [&](Picture& picture, std::stop_token stop) -> Result<> {
                                SubtitleRemover remover = TRY(cached_subtitle_remover(stop));
                                TRY(remove_subtitles_from_image(remover, picture.colors, threshold, stop));
                                return {};
                            });
}

Result<std::string> subtitle_remove_video(const ToolRequest& request, const SubtitleSearch& search)
{
    return run_film_tool(SUBTITLES, request, "_no_sub.mp4", [&](const FilmJob& job) -> Result<> {
        SubtitleRemover remover = TRY(cached_subtitle_remover(job.stop));
        return remove_subtitles_from_film(job, remover, search);
    });
}

Result<std::string> watermark_remove_inpaint(const ToolRequest& request, std::span<const std::uint8_t> mask)
{
    const cv::Mat marked = TRY(read_mask(mask));
    return run_picture_tool(WATERMARK, request, "_inpainted.png",
                            [&](Picture& picture, std::stop_token stop) -> Result<> {
                                const cv::Mat fitted = TRY(fit_mask(marked, picture.colors.size()));
                                auto inpainter = TRY(cached_inpainter(WATERMARK.name, stop));
                                return inpainter->paint_over(picture.colors, fitted, nullptr, stop);
                            });
}

Result<std::string> watermark_remove_video_inpaint(const ToolRequest& request,
                                                   std::span<const std::uint8_t> mask)
{
    const cv::Mat marked = TRY(read_mask(mask));
    return run_film_tool(WATERMARK, request, "_nowm.mp4", [&](const FilmJob& job) -> Result<> {
        const cv::Mat fitted = TRY(fit_mask(marked, {job.video.width, job.video.height}));
        auto inpainter = TRY(cached_inpainter(WATERMARK.name, job.stop));
        return paint_over_film(job, *inpainter, fitted);
    });
}

bool cancel_tool_operation(const std::string& key)
{
    const bool cancelled = cancel_job(JOB, key);
    if (cancelled)
        log_info(LOG, "[ToolCancel] Cancelled tool operation: {}", key);
    else
        log_info(LOG, "[ToolCancel] No active token found for key: {}", key);
    return cancelled;
}

Result<std::string> watermark_save_mask(const std::string& project_id, std::span<const std::uint8_t> mask)
{
    const fs::path file = TRY(project_folder(project_id)) / "mask.png";
    if (is_job_at_work(JOB, project_id)) // which would be shown with another's mask
        return busy_error();
    TRY(read_mask(mask));
    TRY(write_file_atomic(file, {reinterpret_cast<const char*>(mask.data()), mask.size()}));
    return file.string();
}

Result<std::string> watermark_first_frame(const std::string& project_id, std::stop_token stop)
{
    const fs::path folder = TRY(project_folder(project_id));
    if (!thumbnail_state(folder).full_is_readable)
        TRY(extract_project_thumbnail(project_id, std::move(stop)));
    return (folder / "thumbnail_full.jpg").string();
}

void recover_interrupted_tools()
{
    for (ProjectType type :
         {ProjectType::ImageWatermark, ProjectType::VideoWatermark, ProjectType::SubtitleRemove})
        for (const auto& project : list_project_records(type)) {
            const std::string id = member_or(*project, "id", "");
            if (is_job_at_work(JOB, id) || !is_work_interrupted(id))
                continue;
            std::error_code ignored;
            for (const fs::path& half : abandoned_staging_paths(member_or(*project, "project_dir", "")))
                fs::remove_all(half, ignored);
            const ProjectStatus ended = status_without_result(id, ProjectStatus::Failed);
            store_state(id, ended,
                        ended == ProjectStatus::Failed
                            ? Json{{"error_message", "[ERR_PROCESSING_INTERRUPTED]"}}
                            : Json());
        }
}
