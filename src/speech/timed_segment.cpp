#include "speech/timed_segment.h"

#include <algorithm>

#include "base/text.h"
#include "language/words.h"

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds LONGEST_SUBTITLE{8000};

}

std::vector<TimedSegment>
readable_segments(std::u32string_view text,
                  const std::function<std::chrono::milliseconds(std::size_t)>& time_at)
{
    const std::chrono::milliseconds start = time_at(0), end = time_at(text.size());
    const auto pieces = static_cast<std::size_t>((end - start + LONGEST_SUBTITLE - 1ms) / LONGEST_SUBTITLE);
    std::vector<std::size_t> cut;
    if (pieces > 1)
        cut = likely_cuts(text, std::vector{text.size() / pieces}, word_starts(text).size() / (pieces + 1));
    if (cut.empty())
        return {{std::string(trim(to_utf8(text))), start, end}};
    std::vector<TimedSegment> segments = readable_segments(text.substr(0, cut[0]), time_at);
    std::ranges::move(readable_segments(text.substr(cut[0]),
                                        [&](std::size_t character) { return time_at(cut[0] + character); }),
                      std::back_inserter(segments));
    return segments;
}
