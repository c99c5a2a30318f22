#include "speech/whisper_postprocess.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "language/scripts.h"
#include "language/words.h"

using std::chrono::milliseconds;

namespace {

constexpr const char* LOG = "lumastra_lib::services::whisper_native::postprocess";

constexpr milliseconds SHORTEST_SEGMENT{300};

// People say "Stop!" ten times and a refrain four times.
constexpr std::size_t ENDLESS_TIMES = 5, ENDLESS_WORDS = 30;
constexpr std::size_t LONGEST_LOOP = 40; // words

constexpr std::string_view NOISES[] = {
    "music",   "background", "applause", "clapping",  "laughter",  "laughing",
    "birds",   "chirping",   "wind",     "noise",     "static",    "silence",
    "playing", "ambient",    "crowd",    "cheering",  "footsteps", "thunder",
    "rain",    "musik",      "applaus",  "gelächter", "musique",   "applaudissements",
    "rires",   "música",     "aplausos", "risas",     "musica",    "applausi",
    "risate",  "muziek",     "muzyka",   "müzik",     "музыка",    "аплодисменты",
    "смех",    "موسيقى",     "संगीत",     "音乐",      "音樂",      "音楽",
    "掌声",    "掌聲",       "拍手",     "笑",        "음악",      "박수",
    "웃음",
};

// "(Birds chirping.)"
bool is_noise_caption(std::string_view text)
{
    std::string lower = replace_all(to_lower(text), "ġ", " "); // how some vocabularies write a blank
    std::string_view caption = trim(lower);
    bool bracketed = (caption.starts_with('[') && caption.ends_with(']')) ||
                     (caption.starts_with('(') && caption.ends_with(')')) ||
                     (caption.starts_with('*') && caption.ends_with('*')) ||
                     (caption.starts_with("（") && caption.ends_with("）"));
    return bracketed &&
           std::ranges::any_of(NOISES, [&](std::string_view noise) { return caption.contains(noise); });
}

struct Word {
    std::size_t segment;
    std::u32string written, letters;
};

std::vector<Word> words_of(std::span<const TimedSegment> segments)
{
    std::vector<Word> words;
    for (std::size_t i = 0; i < segments.size(); i++) {
        const std::u32string text = to_code_points(segments[i].text);
        std::vector<std::size_t> starts = word_starts(text);
        starts.push_back(text.size());
        for (std::size_t word = 0; word + 1 < starts.size(); word++) {
            std::u32string written = text.substr(starts[word], starts[word + 1] - starts[word]);
            words.push_back({i, written, plain_letters(to_utf8(written))});
        }
    }
    return words;
}

// How many words from `begin` on are the same as `period` words later.
std::size_t repeated_words(std::span<const Word> words, std::size_t begin, std::size_t period)
{
    std::size_t end = begin;
    while (end + period < words.size() && words[end].letters == words[end + period].letters)
        end++;
    return end - begin;
}

// The model sometimes says the same for minutes, within segments and across them. What it began with was
// heard.
std::vector<TimedSegment> without_endless_repetition(const std::vector<TimedSegment>& segments)
{
    const std::vector<Word> words = words_of(segments);
    std::vector<std::u32string> texts(segments.size());
    std::vector<bool> is_changed(segments.size());
    for (std::size_t at = 0; at < words.size();) {
        std::size_t kept = 1, repeated = 0;
        for (std::size_t period = 1; period <= LONGEST_LOOP && repeated == 0; period++)
            if (std::size_t count = repeated_words(words, at, period);
                count >= (ENDLESS_TIMES - 1) * period && count + period >= ENDLESS_WORDS) {
                kept = period;
                repeated = count;
            }
        for (std::size_t i = at; i < at + kept; i++)
            texts[words[i].segment] += words[i].written;
        for (std::size_t i = at + kept; i < at + kept + repeated; i++)
            is_changed[words[i].segment] = true;
        at += kept + repeated;
    }
    std::vector<TimedSegment> rest;
    for (std::size_t i = 0; i < segments.size(); i++) {
        rest.push_back(segments[i]);
        if (!is_changed[i])
            continue;
        const auto share =
            static_cast<double>(texts[i].size()) / static_cast<double>(character_count(segments[i].text));
        rest.back().text = trim(to_utf8(texts[i]));
        rest.back().end = segments[i].start + std::chrono::duration_cast<milliseconds>(
                                                  (segments[i].end - segments[i].start) * share);
        if (rest.back().text.empty())
            rest.pop_back();
    }
    return rest;
}

}

std::vector<TimedSegment> filter_hallucinations(const std::vector<TimedSegment>& segments)
{
    std::vector<TimedSegment> kept = without_endless_repetition(segments);
    std::erase_if(kept, [](const TimedSegment& segment) { return is_noise_caption(segment.text); });
    for (TimedSegment& segment : kept) // some are given no time at all
        segment.end = std::max(segment.end, segment.start + SHORTEST_SEGMENT);
    if (kept.size() < segments.size())
        log_info(LOG, "[Whisper Native] Hallucination filter: {} → {} segments (removed {})", segments.size(),
                 kept.size(), segments.size() - kept.size());
    return kept;
}

std::vector<TimedSegment> split_long_segments(const std::vector<TimedSegment>& segments)
{
    std::vector<TimedSegment> pieces;
    for (const TimedSegment& segment : segments) {
        const std::u32string text = to_code_points(segment.text);
        const auto size = static_cast<std::int64_t>(std::max<std::size_t>(text.size(), 1));
        auto spoken_evenly = [&](std::size_t character) {
            return segment.start +
                   (segment.end - segment.start) * static_cast<std::int64_t>(character) / size;
        };
        std::ranges::move(readable_segments(text, spoken_evenly), std::back_inserter(pieces));
    }
    if (pieces.size() != segments.size())
        log_info(LOG, "[Whisper Native] Long-segment split: {} → {} segments", segments.size(),
                 pieces.size());
    return pieces;
}
