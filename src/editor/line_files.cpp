#include "editor/line_files.h"

#include "base/files.h"
#include "base/json.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"

fs::path source_file(const fs::path& project_folder)
{
    fs::path file = original_srt_path(srt_dir(project_folder));
    return path_exists(file) ? file : project_folder / "original.srt"; // of old projects
}

fs::path target_file(const fs::path& project_folder)
{
    fs::path edited = srt_dir(project_folder) / "target_edit.srt";
    return path_exists(edited) ? edited : resolve_with_legacy_path(project_folder, srt_dir, "target.srt");
}

bool is_same_line(const SrtCue& one, const SrtCue& other)
{
    return one.start == other.start && one.end == other.end && one.text == other.text;
}

void change_target(FileChanges& changes, const fs::path& project_folder, std::span<const SrtCue> lines)
{
    changes["srt/target_edit.srt"] = srt_file_text(lines);

    Json timings = read_json_file(project_folder / CLIP_TIMINGS).value_or(Json());
    if (!timings.is_object())
        return;
    const std::vector<SrtCue> before =
        read_srt_file(target_file(project_folder)).value_or(std::vector<SrtCue>());
    Json kept = timings;
    for (std::size_t i = 0; i < before.size(); ++i)
        if (i >= lines.size() || !is_same_line(before[i], lines[i]))
            kept.erase(std::to_string(i + 1));
    if (kept == timings)
        return;
    snapshot_pre_edit_file(project_folder / CLIP_TIMINGS);
    changes[CLIP_TIMINGS] = pretty_json_text(kept);
}
