/*
 * Makes sound from a text in two stages: the text becomes ids and then speech tokens, and the
 * tokens become samples in the reference voice. A failure in either stage goes straight back to
 * the caller, while a run without tokens comes back as a `Speech` that names its trouble. The
 * judging is separate and looks at how long an attempt is for its window and whether it came to
 * its own end.
 */
#include "voices/chatterbox/synthesis.h"

#include <chrono>

#include "base/log.h"
#include "voices/chatterbox/language_model.h"
#include "voices/chatterbox/tokenizer.h"

Result<Speech> chatterbox_generate(const ChatterboxSessions& sessions, const EncodedReference& reference,
                                   std::string_view language, const SpeechTask& task, std::stop_token stop)
{
    // Taken before the tokenizer is fetched, so the time logged for the first call also holds the
    // parsing of the tokenizer.
    const auto begin = std::chrono::steady_clock::now();
    const std::vector<std::int64_t> text_ids =
        encode_chatterbox_text(load_chatterbox_tokenizer(), language, task.text);
    const SpeechTokens spoken =
        TRY(generate_speech_tokens(sessions, reference.audio_features, text_ids, task.seed, stop));
    // This is a successful result with `trouble` set, not a failure, and it keeps the decoder from
    // being run on nothing.
    if (spoken.tokens.empty())
        return Speech{.trouble = "produced no speech tokens"};
    std::vector<float> samples = TRY(decode_speech_tokens(sessions, reference, spoken.tokens, stop));
    const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - begin;
    log_info("lumastra_lib::services::tts_chatterbox::engine",
             "[TtsChatterbox] Generated {} speech tokens, {:.2f}s audio in {:.1f}s (LM={}, stop_token={})",
             spoken.tokens.size() + 1, static_cast<double>(samples.size()) / CHATTERBOX_RATE, taken.count(),
             sessions.lm_precision, spoken.hit_stop_token);
    // No text is too long for it: what goes on for so long repeats itself.
    return Speech{std::move(samples), spoken.hit_stop_token ? SpeechEnd::Spoken : SpeechEnd::Stopped};
}

Verdict judge_chatterbox_segment(const Attempt& attempt)
{
    constexpr double SHORTEST = 0.4; // seconds
    const double least = 0.5 * attempt.window;
    // The second value ranks rejected attempts. One of 4 s that ended by itself gets 0.0025 and
    // one of 5 s gets 0.002, so the shorter wins; one that was cut off gets 0.
    if (attempt.spoken > attempt.longest()) // the shortest is heard, unless none comes to an end
        return {fmt::format("too_long: generated {:.2f}s but window is only {:.2f}s", attempt.spoken,
                            attempt.window),
                attempt.end == SpeechEnd::Spoken ? 0.01 / attempt.spoken : 0};
    // Half the window is needed, unless the speech ended by itself and lasts 0.4 s. For a window
    // of 3 s, 0.9 s passes if it was spoken to its end and is too short if it was stopped.
    if (attempt.spoken < least && (attempt.end != SpeechEnd::Spoken || attempt.spoken < SHORTEST))
        return {fmt::format("too_short: generated {:.2f}s but need at least {:.2f}s", attempt.spoken, least),
                attempt.spoken}; // the longest is heard
    return {};
}
