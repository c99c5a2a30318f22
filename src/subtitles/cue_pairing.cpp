#include "subtitles/cue_pairing.h"

#include <algorithm>
#include <cmath>

#include "base/files.h"
#include "projects/project_facts.h"

namespace {

// The same as in the editor's page: what it shows beside a line is spoken by that line's speaker.
constexpr double PAIR = 1e11;        // outweighs all that follows, so that more pairs always win
constexpr double COMMON_START = 1e6; // then a translation of two lines belongs to the one it begins with
constexpr std::ptrdiff_t BAND = 60;  // cues on either side of the expected place that are looked at
constexpr double MOST_DRIFT = 20;    // cues; beyond that the translation was re-timed as a whole

using CuePair = std::pair<std::size_t, std::size_t>; // places in source and target

// In milliseconds; cues that only touch do not overlap.
double overlap(const SrtCue& one, const SrtCue& other)
{
    return static_cast<double>((std::min(one.end, other.end) - std::max(one.start, other.start)).count());
}

// The pairing that does not cross with the most pairs, and of those with the most common time.
class Alignment
{
public:
    Alignment(std::span<const SrtCue> source, std::span<const SrtCue> target)
        : m_source(source), m_target(target), m_rows(source.size() + 1)
    {
        for (std::size_t i = 0; i < m_rows.size(); ++i)
            fill_row(i);
    }

    std::vector<CuePair> pairs() const
    {
        std::vector<CuePair> found;
        std::size_t i = m_source.size(), j = m_target.size();
        while (i > 0 && j > 0) {
            if (j > m_rows[i].first + m_rows[i].best.size() - 1)
                --j;
            else if (double best = at(i, j); at(i - 1, j) == best)
                --i; // of two lines that share a translation, the first has it
            else if (at_pair(i, j) == best)
                found.emplace_back(--i, --j);
            else
                --j;
        }
        std::ranges::reverse(found);
        return found;
    }

private:
    struct Row {
        std::size_t first = 0;    // of the target cues that the band reaches
        std::vector<double> best; // up to the cue before each
    };

    void fill_row(std::size_t i)
    {
        auto count = static_cast<std::ptrdiff_t>(m_target.size());
        auto middle = static_cast<std::ptrdiff_t>(std::llround(
            static_cast<double>(i) * static_cast<double>(count) / static_cast<double>(m_source.size())));
        std::ptrdiff_t first = std::clamp<std::ptrdiff_t>(middle - BAND, 0, count);
        std::ptrdiff_t last = std::min(count, middle + BAND);
        m_rows[i].first = static_cast<std::size_t>(first);
        for (auto j = m_rows[i].first; j <= static_cast<std::size_t>(last); ++j) {
            double best = i > 0 ? std::max(at(i - 1, j), at_pair(i, j)) : 0;
            if (j > m_rows[i].first)
                best = std::max(best, m_rows[i].best.back());
            m_rows[i].best.push_back(best);
        }
    }

    double at(std::size_t i, std::size_t j) const
    {
        const Row& row = m_rows[i];
        return row.best[std::clamp(j, row.first, row.first + row.best.size() - 1) - row.first];
    }

    // With the last cue of each side as a pair; 0 where that is none.
    double at_pair(std::size_t i, std::size_t j) const
    {
        if (i == 0 || j == 0)
            return 0;
        const SrtCue &source = m_source[i - 1], &target = m_target[j - 1];
        double common = overlap(source, target);
        if (common <= 0)
            return 0;
        return at(i - 1, j - 1) + PAIR + common + (source.start == target.start ? COMMON_START : 0);
    }

    std::span<const SrtCue> m_source, m_target;
    std::vector<Row> m_rows;
};

bool times_fit(std::span<const CuePair> pairs, std::span<const SrtCue> source, std::span<const SrtCue> target)
{
    if (2 * pairs.size() < std::min(source.size(), target.size()))
        return false;
    // A film of which one half was merged drifts too, but begins and ends with its lines.
    if (overlap(source.front(), target.front()) > 0 && overlap(source.back(), target.back()) > 0)
        return true;
    std::vector<double> drift;
    for (auto [line, cue] : pairs)
        drift.push_back(static_cast<double>(cue) - static_cast<double>(line) *
                                                       static_cast<double>(target.size()) /
                                                       static_cast<double>(source.size()));
    auto middle = drift.begin() + static_cast<std::ptrdiff_t>(drift.size() / 2);
    std::ranges::nth_element(drift, middle);
    return std::abs(*middle) <= MOST_DRIFT;
}

// The line with which a cue shares most time; `otherwise` when it shares none.
std::size_t best_line(std::span<const SrtCue> source, const SrtCue& cue, std::size_t otherwise)
{
    double most = 0;
    for (std::size_t line = 0; line < source.size(); ++line)
        if (double common = overlap(source[line], cue); common > most) {
            most = common;
            otherwise = line;
        }
    return otherwise;
}

}

std::vector<std::optional<std::size_t>> pair_cues(std::span<const SrtCue> source,
                                                  std::span<const SrtCue> target)
{
    std::vector<std::optional<std::size_t>> lines(target.size());
    if (source.empty() || target.empty())
        return lines;
    std::vector<CuePair> pairs = Alignment(source, target).pairs();
    if (times_fit(pairs, source, target)) {
        for (auto [line, cue] : pairs)
            lines[cue] = line;
    } else {
        for (std::size_t place = 0; place < std::min(source.size(), target.size()); ++place)
            lines[place] = place;
    }
    return lines;
}

std::vector<CueOrigin> find_cue_lines(const fs::path& project_folder, std::span<const SrtCue> target,
                                      EditState state)
{
    fs::path file = original_srt_path(srt_dir(project_folder));
    if (is_missing(file))
        file = project_folder / "original.srt"; // of old projects
    const std::vector<SrtCue> source =
        read_srt_file(file_in_state(file, state)).value_or(std::vector<SrtCue>());
    std::vector<CueOrigin> lines(target.size());
    if (source.empty()) // nothing says otherwise
        return read_cue_origins(project_folder, target.size()).value_or(lines);
    const std::vector<CueOrigin> origins =
        read_cue_origins_from(file_in_state(gender_split_map_path(project_folder), state), source.size())
            .value_or(std::vector<CueOrigin>(source.size()));

    std::vector<std::optional<std::size_t>> pairs = pair_cues(source, target);
    for (std::size_t i = 0; i < target.size(); ++i) {
        std::size_t place = pairs[i] ? *pairs[i] : best_line(source, target[i], source.size());
        if (place < source.size())
            lines[i] = origins[place];
    }
    return lines;
}
