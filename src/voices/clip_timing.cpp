/*
 * Describes each spoken line and keeps those descriptions in clips_metadata.json. `new_clip`
 * starts a record from the line's room, others fill it in, and `write_clips_metadata` stores it as
 * a row under its cue number. A merge first reads the rows already there and lays the new ones
 * over them.
 */
#include "voices/clip_timing.h"

#include <cmath>

#include "base/files.h"
#include "base/log.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::synthesis";

// The rows of the lines that are not spoken anew. Fails when a damaged file could not be saved from being
// replaced.
Result<Json> read_rows(const fs::path& file)
{
    std::optional<Json> rows = TRY(read_json_or_set_aside(file));
    // With nothing to read, a merge begins from no rows, just as a replacement does.
    if (!rows)
        return Json::object();
    if (rows->is_object())
        return std::move(*rows);
    // The file is valid JSON but not an object, so it holds no rows by cue. It is moved away
    // first, because the write that follows would replace it.
    fs::path kept = TRY(set_aside(file));
    log_error(LOG, "[TtsShared] {} does not parse (no object): kept at {}", file.string(), kept.string());
    return Json::object();
}

}

ClipTiming new_clip(int cue, const LineRoom& room, const fs::path& folder)
{
    ClipTiming clip;
    clip.index = cue;
    clip.path = clip_path(folder, cue);
    clip.start = room.start;
    clip.end = room.end;
    // Both begin as the length of the room.
    clip.original_duration = clip.effective_duration = room.length;
    return clip;
}

fs::path clip_path(const fs::path& folder, int cue)
{
    // The zeros make names sort in the order of the cues up to 9999; a longer number keeps all its
    // digits.
    return folder / fmt::format("clip_{:04}.wav", cue);
}

double round2(double seconds)
{
    return std::round(seconds * 100) / 100;
}

Json serialize_clip_timing(const ClipTiming& clip)
{
    Json row = {{"index", clip.index},
                {"speed", clip.speed},
                {"original_duration", clip.original_duration},
                {"effective_duration", clip.effective_duration}};
    // A value that is not known gets no key at all, rather than a null.
    auto add = [&](const char* key, const auto& value) {
        if (value)
            row[key] = *value;
    };
    add("raw_duration", clip.raw_duration);
    add("trimmed_duration", clip.trimmed_duration);
    add("natural_speech", clip.natural_speech);
    add("final_duration", clip.final_duration);
    add("wsola", clip.wsola);
    add("seed", clip.seed);
    add("attempts", clip.attempts);
    return row;
}

Result<> write_clips_metadata(const fs::path& folder, std::span<const ClipTiming> clips, MetadataFile mode)
{
    const fs::path file = folder / "clips_metadata.json";
    Json rows = Json::object();
    if (mode == MetadataFile::Merge)
        rows = TRY(read_rows(file));
    // A row is replaced as a whole, so a value from an earlier run does not linger in it. If a cue
    // comes twice in `clips`, the later one stays.
    for (const ClipTiming& clip : clips)
        rows[std::to_string(clip.index)] = serialize_clip_timing(clip);
    TRY(write_file_atomic(file, pretty_json_text(rows)));
    if (mode == MetadataFile::Merge)
        log_info(LOG, "[TtsShared] Merged clips_metadata.json: {} rows updated, {} total", clips.size(),
                 rows.size());
    else
        log_info(LOG, "[TtsShared] Wrote clips_metadata.json with {} entries", clips.size());
    return {};
}
