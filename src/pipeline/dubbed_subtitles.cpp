#include "pipeline/dubbed_subtitles.h"

#include <map>

#include "base/files.h"
#include "base/log.h"
#include "pipeline/log.h"
#include "projects/project_facts.h"

namespace {

bool is_newer(const fs::path& file, const fs::path& other)
{
    std::error_code no_file, no_other;
    auto time = fs::last_write_time(file, no_file), other_time = fs::last_write_time(other, no_other);
    return !no_file && !no_other && time > other_time;
}

// The engines number a spoken line by its place among all lines.
void take_times(std::vector<SrtCue>& cues, const std::vector<SrtCue>& heard)
{
    std::map<std::int64_t, const SrtCue*> by_number;
    for (const SrtCue& cue : heard)
        by_number[cue.number] = &cue;
    for (SrtCue& cue : cues)
        if (auto spoken = by_number.find(cue.index); spoken != by_number.end()) {
            cue.start = spoken->second->start;
            cue.end = spoken->second->end;
        }
}

}

Result<std::vector<SrtCue>> pick_burn_subtitles(const fs::path& project_dir, bool has_dub)
{
    auto find = [&](std::string_view name) { return resolve_with_legacy_path(project_dir, srt_dir, name); };
    fs::path text = find("target.srt");
    if (!has_dub) {
        if (is_missing(text))
            text = find("original.srt");
        log_info(PIPELINE_LOG, "[Pipeline] Subtitles to burn: {}", text);
        return read_srt_file(text);
    }
    fs::path heard = find("target_adjusted.srt.tts_snapshot");
    if (is_missing(heard))
        heard = find("target_adjusted.srt");
    // target.srt as it was when the dub was made. Without it, an edited text no longer fits the dub's times.
    fs::path snapshot = find("target.srt.tts_snapshot");
    const bool has_snapshot = !is_missing(snapshot);
    bool has_times = !is_missing(heard) && (has_snapshot || !is_newer(text, heard));
    if (has_snapshot)
        text = snapshot;
    log_info(PIPELINE_LOG, "[Pipeline] Subtitles to burn: {}{}", text,
             has_times ? ", at the times of the voice" : "");
    std::vector<SrtCue> cues = TRY(read_srt_file(text));
    if (has_times) {
        std::vector<SrtCue> spoken = TRY(read_srt_file(heard));
        take_times(cues, spoken);
    }
    return cues;
}
