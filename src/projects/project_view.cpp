#include "projects/project_view.h"

#include "base/files.h"
#include "base/log.h"
#include "projects/project.h"
#include "projects/project_facts.h"
#include "projects/thumbnail.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::project";

void add_projects(Json& projects, ProjectType type, const PageAccess& access)
{
    for (const auto& stored : list_project_records(type)) {
        Json& record = projects.emplace_back(*stored);
        fs::path folder = member_or(record, "project_dir", "");
        if (folder.empty())
            continue;
        ThumbnailState thumbnail = thumbnail_state(folder);
        if (thumbnail.small_is_readable) {
            access.allow_file(folder / "thumbnail.jpg");
            record["thumbnail_path"] = (folder / "thumbnail.jpg").string();
        }
        if (thumbnail.needs_extraction)
            record["thumbnail_backfill"] = true;
    }
}

void allow_with_neighbours(const fs::path& file, const PageAccess& access)
{
    if (!path_exists(file))
        return;
    access.allow_file(file);
    access.allow_directory(file.parent_path(), false);
}

// Older versions wrote it under other names.
std::optional<fs::path> rendered_video(const Json& record, const fs::path& folder)
{
    std::string name = member_or(record, "name", "");
    std::string source = member_or(record, "original_video_filename", "");
    for (const std::string& file : {std::string("video/target.mp4"), "video/" + name + ".mp4",
                                    std::string("output.mp4"), std::string("video/output.mp4")})
        if (file != "video/" + source && path_exists(folder / file))
            return folder / file;
    return {};
}

}

Json list_projects(std::optional<std::int32_t> type, const PageAccess& access)
{
    Json projects = Json::array();
    if (type)
        add_projects(projects, ProjectType{*type}, access);
    else
        for (ProjectType each : PROJECT_TYPES)
            add_projects(projects, each, access);
    log_debug(LOG, "[Project] Total {} projects", projects.size());
    return projects;
}

Json get_project(const std::string& id, const PageAccess& access)
{
    std::optional<Json> record = load_project_record(id);
    if (!record)
        return nullptr;
    fs::path folder = member_or(*record, "project_dir", "");
    if (folder.empty())
        return *record;
    ThumbnailState thumbnail = thumbnail_state(folder);
    for (auto [readable, member, name] :
         {std::tuple{thumbnail.small_is_readable, "thumbnail_path", "thumbnail.jpg"},
          std::tuple{thumbnail.full_is_readable, "thumbnail_full_path", "thumbnail_full.jpg"}})
        if (readable) {
            access.allow_file(folder / name);
            (*record)[member] = (folder / name).string();
        }
    if (std::optional<fs::path> source = find_source_file(*record, folder))
        allow_with_neighbours(*source, access);
    if (std::string output = member_or(*record, "output_path", ""); !output.empty())
        allow_with_neighbours(output, access);
    allow_with_neighbours(folder / "mask.png", access);
    (*record)["has_film"] = rendered_video(*record, folder).has_value(); // also while a new one is made
    return *record;
}

std::optional<fs::path> find_project_video(const std::string& id, const std::string& video,
                                           const PageAccess& access)
{
    std::optional<Json> record = load_project_record(id);
    std::optional<fs::path> folder = project_dir_by_id(id);
    if (!record || !folder)
        return {};
    std::optional<fs::path> file =
        video == "original" ? find_source_file(*record, *folder) : rendered_video(*record, *folder);
    if (!file)
        return {};
    access.allow_file(*file);
    access.allow_directory(file->parent_path(), true);
    return file;
}
