#include "editor/line_files.h"

#include "base/files.h"
#include "base/json.h"
#include "projects/project_facts.h"
#include "projects/project_type.h"
#include "translation/machine_wording.h"

fs::path source_file(const fs::path& project_folder)
{
    fs::path file = original_srt_path(srt_dir(project_folder));
    return is_missing(file) ? project_folder / "original.srt" : file; // of old projects
}

fs::path target_file(const EditedProject& project)
{
    const fs::path edited = srt_dir(project.folder) / "target_edit.srt";
    if (!is_missing(edited))
        return edited;
    const fs::path committed = resolve_with_legacy_path(project.folder, srt_dir, "target.srt");
    const bool speaks_source =
        project_type_of(*project.record) == ProjectType::VideoDub && is_missing(committed);
    return speaks_source ? source_file(project.folder) : committed;
}

bool is_same_line(const SrtCue& one, const SrtCue& other)
{
    return one.start == other.start && one.end == other.end && one.text == other.text;
}

Result<> change_target(FileChanges& changes, const EditedProject& project, std::span<const SrtCue> lines)
{
    changes["srt/target_edit.srt"] = srt_file_text(lines);
    TRY(keep_machine_wording(changes, project.folder));

    const std::optional<Json> timings = TRY(read_json_or_set_aside(project.folder / CLIP_TIMINGS));
    if (!timings || !timings->is_object())
        return {};
    const std::vector<SrtCue> before = TRY(read_srt_file_if_any(target_file(project)));
    Json kept = *timings;
    for (std::size_t i = 0; i < before.size(); ++i)
        if (i >= lines.size() || !is_same_line(before[i], lines[i]))
            kept.erase(std::to_string(i + 1));
    if (kept == *timings)
        return {};
    snapshot_pre_edit_file(project.folder / CLIP_TIMINGS);
    changes[CLIP_TIMINGS] = pretty_json_text(kept);
    return {};
}
