#include "translation/gender_split.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "language/words.h"

using std::chrono::milliseconds;

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

// In seconds.
constexpr double LEAST_LINE = 4;
constexpr double LEAST_OVERLAP = 0.5;
constexpr double LEAST_PART = 1;

constexpr std::u32string_view SPLIT_PUNCTUATION = U"，。？！、；：”…,.?!;:";
constexpr std::u32string_view CLOSING_MARKS = U"\"'”’」』）》】)]»";
constexpr std::u32string_view SENTENCE_ENDS = U".?!。？！…";
constexpr std::size_t PUNCTUATION_REACH = 6; // characters

double to_seconds(milliseconds time)
{
    return std::chrono::duration<double>(time).count();
}

milliseconds to_cue_time(double seconds)
{
    return milliseconds(std::llround(seconds * 1000));
}

// Korean has them.
bool is_written_without_blanks(std::u32string_view text)
{
    return std::ranges::any_of(text, [](char32_t c) {
        return (c >= 0x3040 && c <= 0x30FF) || (c >= 0x3400 && c <= 0x4DBF) || (c >= 0x4E00 && c <= 0x9FFF);
    });
}

// Where the text is cut of which `share` was spoken: behind a mark nearby, else between words.
std::size_t cut_between_characters(std::u32string_view text, double share)
{
    if (text.size() < 2)
        return text.size();
    auto middle = static_cast<std::size_t>(std::lround(share * static_cast<double>(text.size())));
    middle = std::clamp<std::size_t>(middle, 1, text.size() - 1);
    auto behind_mark = [&](std::size_t at) -> std::size_t {
        if (at == 0 || at >= text.size() || !SPLIT_PUNCTUATION.contains(text[at]))
            return 0;
        while (at < text.size() && (SPLIT_PUNCTUATION.contains(text[at]) || CLOSING_MARKS.contains(text[at])))
            at++;
        return at;
    };
    for (std::size_t distance = 0; distance <= PUNCTUATION_REACH; distance++)
        for (std::size_t at : {middle + distance, middle - std::min(distance, middle)})
            if (std::size_t cut = behind_mark(at))
                return cut;
    const std::vector<std::size_t> words = word_starts(text);
    auto nearest = std::ranges::min_element(
        words, {}, [&](std::size_t word) { return word > middle ? word - middle : middle - word; });
    return nearest == words.end() ? middle : *nearest;
}

bool ends_sentence(std::u32string_view word)
{
    while (!word.empty() && CLOSING_MARKS.contains(word.back()))
        word.remove_suffix(1);
    return !word.empty() && SENTENCE_ENDS.contains(word.back());
}

// The same for a text with blanks: behind the last sentence that ends before, else at a blank.
std::size_t cut_between_words(std::u32string_view text, double share)
{
    std::vector<std::size_t> starts; // of words
    for (std::size_t at = 0; at < text.size(); at++)
        if (!is_white_space(text[at]) && (at == 0 || is_white_space(text[at - 1])))
            starts.push_back(at);
    if (starts.size() < 2)
        return text.size();
    auto middle = static_cast<std::size_t>(std::lround(share * static_cast<double>(starts.size())));
    middle = std::clamp<std::size_t>(middle, 1, starts.size() - 1);
    for (std::size_t word = middle; word > 0; word--) {
        std::u32string_view before = text.substr(starts[word - 1], starts[word] - starts[word - 1]);
        while (is_white_space(before.back()))
            before.remove_suffix(1);
        if (ends_sentence(before))
            return starts[word];
    }
    return starts[middle];
}

struct Segment {
    std::size_t cue;
    SoundSpan span;
};

// The turns within each line that is long enough for two people.
std::vector<Segment> segments_of(std::span<const SrtCue> cues, std::span<const SpeakerTurn> turns)
{
    std::vector<Segment> segments;
    for (std::size_t i = 0; i < cues.size(); i++) {
        double start = to_seconds(cues[i].start), end = to_seconds(cues[i].end);
        if (end - start < LEAST_LINE)
            continue;
        for (const SpeakerTurn& turn : turns)
            if (SoundSpan span{std::max(start, turn.start), std::min(end, turn.end)};
                span.end - span.start >= LEAST_OVERLAP)
                segments.push_back({i, span});
    }
    return segments;
}

}

std::vector<PresplitPlan> detect_gender_for_presplit(std::span<const SrtCue> cues,
                                                     const SpeakerAnalysis& speakers,
                                                     const std::filesystem::path& audio, std::stop_token stop)
{
    const std::vector<Segment> segments = segments_of(cues, speakers.turns);
    std::vector<PresplitPlan> plans;
    if (segments.empty())
        return plans;
    std::vector<SoundSpan> spans;
    for (const Segment& segment : segments)
        spans.push_back(segment.span);
    auto heard = detect_segment_genders(audio, spans, stop);
    if (!heard) {
        log_warn(LOG, "[Pipeline] Gender segment detection failed for pre-split: {}", heard.error());
        return plans;
    }

    for (std::size_t next = 1; next < segments.size(); next++) {
        std::size_t cue = segments[next].cue;
        Gender before = (*heard)[next - 1].gender, after = (*heard)[next].gender;
        if (segments[next - 1].cue != cue || before == after || before == Gender::Unknown ||
            after == Gender::Unknown)
            continue;
        bool is_first = plans.empty() || plans.back().position != cue;
        double last = is_first ? to_seconds(cues[cue].start) : plans.back().split_times.back();
        double time = segments[next].span.start;
        if (time - last < LEAST_PART || to_seconds(cues[cue].end) - time < LEAST_PART)
            continue;
        if (is_first) {
            std::string speaker = speakers.speaker_of(cues[cue].index);
            plans.push_back({cue, {}, {before}, speaker.empty() ? "UNKNOWN" : speaker});
        }
        plans.back().split_times.push_back(time);
        plans.back().genders.push_back(after);
    }
    return plans;
}

std::vector<SrtCue> gender_split_subtitles(const SrtCue& cue, const PresplitPlan& plan)
{
    const std::u32string text = to_code_points(cue.text);
    const double start = to_seconds(cue.start), length = to_seconds(cue.end) - start;
    auto cut_at = is_written_without_blanks(text) ? cut_between_characters : cut_between_words;

    std::vector<SrtCue> parts;
    std::size_t from = 0;
    milliseconds begin = cue.start;
    for (std::size_t i = 0; i < plan.genders.size(); i++) {
        bool is_last = i == plan.split_times.size();
        double share = is_last || length <= 0 ? 1 : (plan.split_times[i] - start) / length;
        std::size_t to = is_last ? text.size() : cut_at(text, share);
        if (to <= from) { // each part gets a word at least
            const std::vector<std::size_t> words = word_starts(text);
            auto next = std::ranges::upper_bound(words, from);
            to = next == words.end() ? text.size() : *next;
        }
        std::string piece(trim(to_utf8(std::u32string_view(text).substr(from, to - from))));
        if (std::ranges::none_of(to_code_points(piece), is_alphanumeric)) {
            log_warn(LOG,
                     "[Pipeline] Gender split for subtitle {} produced an empty part — keeping it unsplit",
                     cue.index);
            return {cue};
        }
        milliseconds end = is_last ? cue.end : to_cue_time(plan.split_times[i]);
        parts.push_back({cue.index * 1000 + static_cast<int>(i), begin, end, std::move(piece),
                         plan.speaker + (plan.genders[i] == Gender::Male ? "__MALE" : "__FEMALE")});
        from = to;
        begin = end;
    }
    return parts;
}

Json gender_split_entry(const SrtCue& cue, const PresplitPlan& plan, std::span<const SrtCue> parts,
                        std::size_t line_count)
{
    Json entry{{"original_index", cue.index},     {"split", true},
               {"split_times", plan.split_times}, {"lines", line_count},
               {"genders", Json::array()},        {"parts", Json::array()}};
    for (Gender gender : plan.genders)
        entry["genders"].push_back(gender_text(gender));
    for (const SrtCue& part : parts)
        entry["parts"].push_back({{"index", part.index},
                                  {"speaker", part.speaker ? Json(*part.speaker) : Json()},
                                  {"text", part.text}});
    return entry;
}

std::vector<SrtCue> merge_presplit_children(std::span<const SrtCue> cues, std::span<const CueOrigin> origins)
{
    std::vector<SrtCue> lines;
    for (std::size_t i = 0; i < cues.size(); i++) {
        if (origins[i].part == 0) {
            lines.push_back(cues[i]);
            lines.back().index = origins[i].line;
            continue;
        }
        SrtCue& line = lines.back();
        bool blankless = is_written_without_blanks(to_code_points(line.text + cues[i].text));
        line.text += (blankless ? "" : " ") + cues[i].text;
        line.end = cues[i].end;
    }
    return lines;
}
