/*
 * Turns one text into samples and decides whether the outcome may be heard. synthesize_segment
 * sets a limit of frames from the length of the text, lets the talker choose codes within it and
 * has them decoded to sound. judge_qwen3_segment later compares the length of an attempt with the
 * time it has.
 */
#include "voices/qwen3/synthesis.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "voices/qwen3/talker.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_qwen3::synthesis";

constexpr std::size_t MOST_FRAMES = 512;

}

std::size_t frame_budget(std::string_view text)
{
    constexpr double FRAMES_PER_SECOND = 13;
    const std::u32string characters = to_code_points(text);
    // A single character above this bound, Hangul included, makes the whole text count as slow to
    // speak.
    const bool has_ideographs = std::ranges::any_of(characters, [](char32_t c) { return c > 0x4E00; });
    const double seconds = static_cast<double>(characters.size()) / (has_ideographs ? 3.5 : 15.0);
    // The 50 frames are headroom, and all that an empty text gets. 30 Latin letters make 2
    // seconds, so 26 + 50 = 76 frames; 35 ideographs make 10 seconds, so 180. Latin text reaches
    // the cap at 534 characters.
    return std::min(static_cast<std::size_t>(seconds * FRAMES_PER_SECOND) + 50, MOST_FRAMES);
}

Result<Speech> synthesize_segment(const Qwen3Sessions& sessions, const Qwen3Tokenizer& tokenizer,
                                  const Qwen3Speaker& speaker, const SpeechTask& task, std::stop_token stop)
{
    const std::size_t budget = frame_budget(task.text);
    Result<SpokenCodes> spoken = run_talker(sessions, tokenizer,
                                            {.text = task.text,
                                             .language = speaker.language,
                                             .speaker = speaker.embedding,
                                             .max_new_frames = budget,
                                             .seed = task.seed},
                                            stop);
    // A failed talker or an empty result is reported inside a successful Result, as trouble with
    // this attempt; a failure to decode is passed on as an error.
    if (!spoken)
        return Speech{.trouble = fmt::format("generate_codes failed: {}", spoken.error())};
    if (spoken->frames.empty())
        return Speech{.trouble = "produced no codes"};
    Speech speech{.samples = TRY(decode_codes_to_audio(sessions, spoken->frames, stop))};
    // The talker used up its frames without an end code. The two cases tell apart whether the
    // fixed cap or the estimate for this text was the limit.
    if (!spoken->is_over)
        speech.end = budget == MOST_FRAMES ? SpeechEnd::CutOff : SpeechEnd::Stopped;
    log_info(LOG, "[TtsQwen3] Segment generated {} frames of at most {} for text: {}", spoken->frames.size(),
             budget, first_characters(task.text, 50));
    return speech;
}

Verdict judge_qwen3_segment(const Attempt& attempt)
{
    constexpr int LAST_ATTEMPT = 2; // is heard, whatever it is like
    // Without a window there is nothing to measure against. An empty verdict raises no objection.
    if (attempt.window <= 0 || attempt.number == LAST_ATTEMPT)
        return {};
    // For a window of 4 seconds, 1.9 are too short and exactly 2 will do, as both bounds are
    // themselves allowed.
    const double least = 0.5 * attempt.window, most = attempt.longest();
    if (attempt.trimmed < least)
        return {fmt::format("too short ({:.2f}s < {:.2f}s)", attempt.trimmed, least)};
    if (attempt.trimmed > most)
        return {fmt::format("too long ({:.2f}s > {:.2f}s, runaway repetition?)", attempt.trimmed, most)};
    return {};
}
