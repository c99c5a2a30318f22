#include "projects/project_facts.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "projects/project_type.h"

namespace {

// The first of these members that names a language.
std::string language_among(const Json& record, std::initializer_list<std::string_view> members)
{
    for (std::string_view member : members)
        if (std::string language = member_or(record, member, ""); !language.empty() && language != "auto")
            return language;
    return {};
}

}

fs::path voice_dir(const fs::path& project_dir)
{
    return project_dir / "voice";
}

fs::path srt_dir(const fs::path& project_dir)
{
    return project_dir / "srt";
}

fs::path video_dir(const fs::path& project_dir)
{
    return project_dir / "video";
}

fs::path resolve_with_legacy_path(const fs::path& project_dir, fs::path (*subfolder)(const fs::path&),
                                  std::string_view name)
{
    fs::path file = subfolder(project_dir) / name;
    fs::path legacy = project_dir / name;
    if (path_exists(file) || !path_exists(legacy))
        return file;
    log_info("lumastra_lib::pipeline", "[Pipeline] Using legacy path for {}: {}", name, legacy);
    return legacy;
}

fs::path film_voices(const fs::path& project_dir)
{
    fs::path vocals = resolve_with_legacy_path(project_dir, voice_dir, "vocals.wav");
    return is_missing(vocals) ? resolve_with_legacy_path(project_dir, voice_dir, "original.wav") : vocals;
}

std::optional<fs::path> find_source_file(const Json& record, const fs::path& project_dir)
{
    for (auto [member, folder] : {std::pair{"original_video_filename", "video"}, // tools have the other
                                  std::pair{"source_filename", "source"}}) {
        std::string name = member_or(record, member, "");
        if (is_plain_name(name) && path_exists(project_dir / folder / name))
            return project_dir / folder / name;
    }
    std::string given = member_or(record, "source_file", "");
    return given.empty() ? std::nullopt : std::optional<fs::path>(given);
}

Result<fs::path> find_source_video(const Json& record, const fs::path& project_dir)
{
    fs::path video;
    if (auto name = member_or(record, "original_video_filename", ""); !name.empty()) {
        if (name.find("..") != std::string::npos || name.find_first_of("/\\") != std::string::npos)
            return failure("Invalid video filename: {}", name);
        video = video_dir(project_dir) / name;
    } else if (auto source = member_or(record, "source_file", ""); !source.empty()) {
        video = source;
        if (std::ranges::find(video, "..") != video.end())
            return failure("Invalid source_file path: {}", source);
    } else {
        return coded_failure("ERR_FILE_NOT_FOUND", "Missing video file information");
    }
    if (!path_exists(video))
        return coded_failure("ERR_SOURCE_MISSING", "{}", video.string());
    return video;
}

std::optional<fs::path> find_tool_output(const Json& record, const fs::path& project_dir)
{
    const std::string stored = member_or(record, "output_path", "");
    const std::size_t inside = stored.rfind("/output/");
    const fs::path own = inside == stored.npos ? "" : project_dir.string() + stored.substr(inside);
    for (const fs::path& place : {own, fs::path(stored)})
        if (path_exists(place))
            return place;
    return {};
}

std::string chosen_language(const Json& record)
{
    return language_among(record, {"source_language"});
}

std::string spoken_language(const Json& record)
{
    return language_among(record, {"original_lang", "source_language"});
}

std::string target_language(const Json& record)
{
    std::string language = language_among(record, {"target_language", "target_lang"});
    return language.empty() && project_type_of(record) == ProjectType::VideoDub ? spoken_language(record)
                                                                                : language;
}

std::optional<bool> read_bool_setting(const Json& record, std::string_view key)
{
    if (!record.is_object())
        return {};
    auto found = record.find(key);
    if (found == record.end())
        return {};
    if (found->is_boolean())
        return found->get<bool>();
    if (found->is_number_integer())
        return *found != 0;
    return {};
}

bool has_several_speakers(const Json& record)
{
    return read_bool_setting(record, "enable_multi_speaker")
        .value_or(project_type_of(record) == ProjectType::VideoDub);
}
