#include "speech/timed_segment.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "language/sentences.h"
#include "language/words.h"

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds LONGEST_SUBTITLE{8000};

// Near `place`: between two sentences, else within one.
std::optional<std::size_t> find_cut(std::u32string_view text, std::size_t place, std::size_t reach)
{
    std::vector<std::size_t> ends = sentence_ends(text);
    auto has_no_word = [](std::u32string_view part) { return std::ranges::none_of(part, is_alphanumeric); };
    std::erase_if(ends, [&](std::size_t end) { // "... And then"
        return has_no_word(text.substr(0, end)) || has_no_word(text.substr(end));
    });
    if (ends.empty())
        ends = likely_cuts(text, std::vector{place}, reach);
    auto nearest = std::ranges::min_element(
        ends, {}, [&](std::size_t end) { return std::max(end, place) - std::min(end, place); });
    return nearest == ends.end() ? std::nullopt : std::optional(*nearest);
}

}

std::vector<TimedSegment>
readable_segments(std::u32string_view text,
                  const std::function<std::chrono::milliseconds(std::size_t)>& time_at)
{
    const std::chrono::milliseconds start = time_at(0), end = time_at(text.size());
    const auto pieces = static_cast<std::size_t>((end - start + LONGEST_SUBTITLE - 1ms) / LONGEST_SUBTITLE);
    std::optional<std::size_t> cut;
    if (pieces > 1)
        cut = find_cut(text, text.size() / pieces, word_starts(text).size() / (pieces + 1));
    if (!cut)
        return {{std::string(trim(to_utf8(text))), start, end}};
    std::vector<TimedSegment> segments = readable_segments(text.substr(0, *cut), time_at);
    std::ranges::move(readable_segments(text.substr(*cut),
                                        [&](std::size_t character) { return time_at(*cut + character); }),
                      std::back_inserter(segments));
    return segments;
}
