#include "editor/line_files.h"

#include "base/files.h"
#include "base/json.h"
#include "projects/project_facts.h"
#include "projects/project_type.h"
#include "translation/machine_wording.h"

fs::path source_file(const fs::path& project_folder)
{
    fs::path file = original_srt_path(srt_dir(project_folder));
    return path_exists(file) ? file : project_folder / "original.srt"; // of old projects
}

fs::path target_file(const EditedProject& project)
{
    const fs::path edited = srt_dir(project.folder) / "target_edit.srt";
    if (path_exists(edited))
        return edited;
    const fs::path committed = resolve_with_legacy_path(project.folder, srt_dir, "target.srt");
    const bool speaks_source =
        project_type_of(*project.record) == ProjectType::VideoDub && !path_exists(committed);
    return speaks_source ? source_file(project.folder) : committed;
}

bool is_same_line(const SrtCue& one, const SrtCue& other)
{
    return one.start == other.start && one.end == other.end && one.text == other.text;
}

void change_target(FileChanges& changes, const EditedProject& project, std::span<const SrtCue> lines)
{
    changes["srt/target_edit.srt"] = srt_file_text(lines);
    keep_machine_wording(changes, project.folder);

    Json timings = read_json_file(project.folder / CLIP_TIMINGS).value_or(Json());
    if (!timings.is_object())
        return;
    const std::vector<SrtCue> before = read_srt_file(target_file(project)).value_or(std::vector<SrtCue>());
    Json kept = timings;
    for (std::size_t i = 0; i < before.size(); ++i)
        if (i >= lines.size() || !is_same_line(before[i], lines[i]))
            kept.erase(std::to_string(i + 1));
    if (kept == timings)
        return;
    snapshot_pre_edit_file(project.folder / CLIP_TIMINGS);
    changes[CLIP_TIMINGS] = pretty_json_text(kept);
}
