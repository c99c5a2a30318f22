/*
 * Tells the machine's wording in a translation from the user's. Reading takes the kept JSON list,
 * or target.srt when there is no usable list; the constructor then indexes the texts and joins
 * them into one run, and the search for lines by hand compares the present lines with both. The
 * list is first filled from target.srt, so that has to happen before a new translation replaces
 * the file.
 */
#include "translation/machine_wording.h"

#include <algorithm>

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::editor";

std::string without_blanks(std::string_view text)
{
    std::u32string kept = to_code_points(text);
    std::erase_if(kept, is_white_space);
    return to_utf8(kept);
}

Result<std::vector<std::string>> committed_texts(const fs::path& project_folder)
{
    std::vector<std::string> texts;
    const fs::path committed = resolve_with_legacy_path(project_folder, srt_dir, "target.srt");
    std::vector<SrtCue> cues = TRY(read_srt_file_if_any(committed));
    for (SrtCue& cue : cues)
        texts.push_back(std::move(cue.text));
    return texts;
}

Result<std::vector<std::string>> read_texts(const fs::path& project_folder)
{
    if (has_machine_wording(project_folder)) {
        const fs::path file = project_folder / MACHINE_WORDING;
        Result<Json> json = read_json_file(file);
        auto texts = json ? read_json_as<std::vector<std::string>>(*json)
                          : Result<std::vector<std::string>>(std::unexpected(json.error()));
        // An Unreadable error goes up to the caller, because target.srt may hold the user's edits,
        // which would then count as the machine's. Other errors fall back to that file.
        if (texts || texts.error().kind == ErrorKind::Unreadable)
            return texts;
        log_error(LOG, "[Editor] {} is unreadable ({}); falling back to target.srt", file.string(),
                  texts.error());
    }
    return committed_texts(project_folder);
}

}

Result<MachineWording> MachineWording::read(const fs::path& project_folder)
{
    return MachineWording(project_folder / MACHINE_WORDING, TRY(read_texts(project_folder)));
}

MachineWording::MachineWording(fs::path file, std::vector<std::string> texts)
    : m_file(std::move(file)), m_texts(std::move(texts))
{
    for (std::size_t place = 0; place < m_texts.size(); ++place) {
        m_places.emplace(trim(m_texts[place]), place);
        // No separator goes in between: "Come" and "here." give "Comehere.", so a merged line
        // "Come here." is found across the border of two texts.
        m_flow += without_blanks(m_texts[place]);
    }
}

std::vector<std::size_t> MachineWording::find_lines_by_hand(std::span<const std::string> lines,
                                                            const std::set<std::size_t>& rearranged) const
{
    std::vector<std::size_t> places;
    // Without any known text nothing is reported; otherwise every line with words would count as
    // the user's.
    for (std::size_t line = 0; line < lines.size() && !m_texts.empty(); ++line) {
        if (trim(lines[line]).empty() || was_said_here(lines, line))
            continue;
        // A merged line is two of the machine's, a split one part of one.
        if (!rearranged.contains(line) || m_flow.find(without_blanks(lines[line])) == std::string::npos)
            places.push_back(line);
    }
    return places;
}

// The user may have corrected "Yes." to what the machine says in another line. Its own line is known by what
// stands around it.
bool MachineWording::was_said_here(std::span<const std::string> lines, std::size_t line) const
{
    constexpr std::size_t REACH = 3;
    const auto [first, last] = m_places.equal_range(trim(lines[line]));
    return std::any_of(first, last, [&](const auto& said) {
        const std::size_t place = said.second;
        bool is_here = place == line || place + lines.size() == line + m_texts.size();
        for (std::size_t away = 1; away <= REACH; ++away) {
            auto agree = [&](std::size_t one, std::size_t other) {
                return one < lines.size() && other < m_texts.size() && !trim(lines[one]).empty() &&
                       trim(lines[one]) == trim(m_texts[other]);
            };
            // One agreeing neighbour at the same distance on the same side is enough. The
            // comparisons with `away` keep the unsigned subtraction from wrapping below 0.
            is_here |= agree(line + away, place + away) ||
                       (line >= away && place >= away && agree(line - away, place - away));
        }
        return is_here;
    });
}

Result<> MachineWording::add(const std::vector<std::string>& texts)
{
    // Appending keeps earlier places valid. The index and the joined run are built in the
    // constructor alone, so they know these texts after the next read.
    m_texts.insert(m_texts.end(), texts.begin(), texts.end());
    return write_file_atomic(m_file, json_text(Json(m_texts)));
}

Result<> keep_machine_wording(FileChanges& changes, const fs::path& project_folder)
{
    if (has_machine_wording(project_folder))
        return {};
    const std::vector<std::string> texts = TRY(committed_texts(project_folder));
    if (!texts.empty())
        changes[MACHINE_WORDING] = json_text(Json(texts));
    return {};
}
