/*
 * Works out which line each cue came from, by walking the cues and the sorted split lines side by
 * side. The JSON map is first reduced to line numbers with the speakers of their parts; a map that
 * does not fit the number of cues is set aside, and every cue then counts as its own line.
 */
#include "subtitles/gender_split_map.h"

#include <algorithm>

#include "base/json.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"

namespace fs = std::filesystem;

namespace {

struct SplitLine {
    int line = 0;
    std::vector<std::optional<std::string>> speakers; // of its parts
};

// Older maps name the speakers of two parts in place of the parts.
std::vector<std::optional<std::string>> part_speakers(const Json& entry)
{
    std::vector<std::optional<std::string>> speakers;
    // An array of parts wins even when empty; the entry then has no speakers and is dropped by
    // read_split_lines.
    if (auto parts = entry.find("parts"); parts != entry.end() && parts->is_array()) {
        for (const Json& part : *parts)
            speakers.push_back(member_or(part, "speaker", std::optional<std::string>()));
        return speakers;
    }
    for (const char* key : {"first_speaker", "second_speaker"})
        speakers.push_back(member_or(entry, key, std::optional<std::string>()));
    // Both names are needed, or the entry counts as no split.
    return speakers[0] && speakers[1] ? speakers : std::vector<std::optional<std::string>>();
}

// In the order of the lines; nothing when the map is for other files.
Result<std::vector<SplitLine>> read_split_lines(const fs::path& file, std::size_t cue_count)
{
    Result<Json> map = read_json_file(file);
    std::vector<SplitLine> lines;
    // Only this failure is passed on; after others the map counts as empty.
    if (!map && map.error().kind == ErrorKind::Unreadable)
        return std::unexpected(map.error());
    if (!map || !map->is_array())
        return lines;
    for (const Json& entry : *map) {
        // An entry without a count passes, but a single wrong one discards the whole map.
        if (member_or(entry, "lines", cue_count) != cue_count)
            return std::vector<SplitLine>();
        SplitLine split{member_or(entry, "original_index", 0), part_speakers(entry)};
        if (split.line > 0 && !split.speakers.empty())
            lines.push_back(std::move(split));
    }
    // The walk in read_cue_origins_from only goes forward, so the lines must rise.
    std::ranges::stable_sort(lines, {}, &SplitLine::line);
    return lines;
}

std::vector<CueOrigin> whole_lines(std::size_t cue_count)
{
    std::vector<CueOrigin> origins(cue_count);
    for (std::size_t i = 0; i < cue_count; i++)
        origins[i].line = static_cast<int>(i) + 1;
    return origins;
}

}

fs::path gender_split_map_path(const fs::path& project_folder)
{
    return srt_dir(project_folder) / "gender_split_map.json";
}

Result<std::vector<CueOrigin>> read_cue_origins(const fs::path& project_folder, std::size_t cue_count)
{
    return read_cue_origins_from(gender_split_map_path(project_folder), cue_count);
}

Result<std::vector<CueOrigin>> read_cue_origins_from(const fs::path& map, std::size_t cue_count)
{
    std::vector<CueOrigin> origins;
    int line = 1;
    for (SplitLine& split : TRY(read_split_lines(map, cue_count))) {
        for (; line < split.line && origins.size() < cue_count; line++)
            origins.push_back({.line = line});
        // A line named twice, or more parts than cues left, shows that the map does not fit.
        if (line != split.line || origins.size() + split.speakers.size() > cue_count)
            return whole_lines(cue_count);
        for (std::size_t part = 0; part < split.speakers.size(); part++)
            origins.push_back({line, static_cast<int>(part), std::move(split.speakers[part])});
        line++;
    }
    for (; origins.size() < cue_count; line++)
        origins.push_back({.line = line});
    return origins;
}
