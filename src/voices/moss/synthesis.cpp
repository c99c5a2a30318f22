/*
 * Turns one text into samples and rates finished attempts. The text becomes tokens, these and the
 * reference codes become one request tensor, the generator makes frames from it within a budget,
 * and the codec turns the frames into sound. How the generation ended is returned with the
 * samples, because the judge treats a short speech that ended by itself more kindly than one that
 * was stopped.
 */
#include "voices/moss/synthesis.h"

#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/system.h"
#include "base/text.h"
#include "voices/moss/global_llm.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::synthesis";
constexpr const char* REQUEST_LOG = "lumastra_lib::services::tts_native::global_llm";

// What the model reads: at each position a text token and a code for each codebook, or fillers.
class RequestRows
{
public:
    explicit RequestRows(const TtsMetaModelConfig& model) : m_model(model) {}

    void add(std::int32_t text_token)
    {
        m_ids.push_back(text_token);
        // The row is filled to its full width at once, so m_ids holds whole rows after each call
        // and count can divide. With a width of 4, token 5 becomes 5, pad, pad, pad.
        m_ids.resize(m_ids.size() + m_model.row_width - 1, m_model.audio_pad_token_id);
    }
    void add(const std::vector<std::int32_t>& text_tokens)
    {
        for (std::int32_t token : text_tokens)
            add(token);
    }
    void add_reference(const std::vector<std::int32_t>& codes)
    {
        // The row is added with fillers, then codes are written over them from the second column
        // on. With a width of 4 and an n_vq of 3, the codes 7 and 8 give slot, 7, 8, pad. Codes
        // past n_vq are dropped, and n_vq must be below row_width, as the copy has only that many
        // places.
        add(m_model.audio_user_slot_token_id);
        const std::size_t count = std::min<std::size_t>(codes.size(), m_model.n_vq);
        std::copy_n(codes.begin(), count, m_ids.end() - static_cast<std::ptrdiff_t>(m_model.row_width) + 1);
    }
    std::size_t count() const { return m_ids.size() / m_model.row_width; }
    Tensor tensor() &&
    {
        Shape shape{1, static_cast<std::int64_t>(count()), static_cast<std::int64_t>(m_model.row_width)};
        return Tensor::own(std::move(shape), std::move(m_ids));
    }

private:
    const TtsMetaModelConfig& m_model;
    std::vector<std::int32_t> m_ids;
};

// Lays out the user's prompt with the reference between audio start and end tokens, then the text,
// then the assistant's prompt. The last row is an audio start token, from which the model goes on.
Tensor build_request(const NativeConfig& config, const PromptCodes& reference,
                     const std::vector<std::uint32_t>& text_ids)
{
    const TtsMetaModelConfig& model = config.model;
    const PromptTemplates& templates = config.prompt_templates;
    RequestRows rows(model);
    rows.add(model.im_start_token_id);
    rows.add(templates.user_prompt_prefix_token_ids);
    rows.add(model.audio_start_token_id);
    const std::size_t prefix = rows.count();
    for (const std::vector<std::int32_t>& codes : reference)
        rows.add_reference(codes);
    rows.add(model.audio_end_token_id);
    rows.add(templates.user_prompt_after_reference_token_ids);
    for (std::uint32_t id : text_ids)
        rows.add(static_cast<std::int32_t>(id));
    rows.add(templates.assistant_prompt_prefix_token_ids);
    rows.add(model.audio_start_token_id);
    log_info(REQUEST_LOG, "[TtsNative] Built request rows: seq_len={}, prefix={}, audio={}, suffix={}",
             rows.count(), prefix, reference.size(), rows.count() - prefix - reference.size());
    return std::move(rows).tensor();
}

double frame_seconds(std::size_t frames)
{
    return static_cast<double>(frames) / FRAMES_PER_SECOND;
}

struct SpokenFrames {
    std::vector<AudioFrame> frames;
    SpeechEnd end = SpeechEnd::Spoken;
    const char* outcome = "eos"; // for the log
};

// A model that still speaks when its frames are used up gets twice as many. When that is not enough either,
// it no longer speaks the text, and of the shorter speech less is made up.
Result<SpokenFrames> generate_speech(const NativeSessions& sessions, const Tensor& request,
                                     std::size_t wanted_budget, std::uint64_t seed, std::stop_token stop)
{
    const std::size_t most = sessions.config.max_new_frames;
    const std::size_t budget = std::min(wanted_budget, most);
    auto generator = TRY(FrameGenerator::start(sessions, request, seed, stop));
    if (TRY(generator.generate_frames(budget)))
        return SpokenFrames{generator.frames()};
    // The first pass already had the model's limit, so there is no larger budget to try.
    if (wanted_budget >= most)
        return SpokenFrames{generator.frames(), SpeechEnd::CutOff, "capped"};

    // Comparing with half the limit keeps the doubling within it: with a limit of 300, a budget of
    // 100 grows to 200 and one of 200 to 300.
    const std::size_t larger = budget > most / 2 ? most : 2 * budget;
    log_warn(LOG,
             "[TtsNative] Segment truncated: model still speaking at the {}-frame budget ({:.1f}s of audio), "
             "retrying with budget {}",
             budget, frame_seconds(budget), larger);
    // The same generator goes on, so this number is a total that includes the frames of the first
    // pass.
    const bool is_over = TRY(generator.generate_frames(larger));
    std::vector<AudioFrame> frames = generator.frames();
    if (is_over) {
        log_info(LOG,
                 "[TtsNative] Budget self-heal recovered the ending: end token at frame {} ({:.1f}s of raw "
                 "audio)",
                 frames.size(), frame_seconds(frames.size()));
        return SpokenFrames{std::move(frames), SpeechEnd::Spoken, "recovered"};
    }
    log_warn(LOG,
             "[TtsNative] Budget self-heal declined: still no end token at {} frames, keeping the first "
             "{}-frame pass",
             larger, budget);
    frames.resize(budget);
    // CutOff means that the model's limit was reached, Stopped that the doubled budget still lay
    // below it.
    return SpokenFrames{std::move(frames), larger == most ? SpeechEnd::CutOff : SpeechEnd::Stopped,
                        "declined"};
}

}

Result<Speech> synthesize_segment(const NativeSessions& sessions, const PromptCodes& reference,
                                  const SpeechTask& task, std::stop_token stop)
{
    const std::vector<std::uint32_t> text_ids = TRY(sentencepiece_encode(sessions.tokenizer, task.text));
    const Tensor request = build_request(sessions.config, reference, text_ids);
    // Six frames for each token or the frames that fit the task's seconds, whichever is more: 20
    // tokens ask for at least 120. An empty text has no tokens, and the 1 keeps its budget above
    // zero.
    const std::size_t budget = std::max(
        {std::size_t{1}, 6 * text_ids.size(), saturate<std::size_t>(FRAMES_PER_SECOND * task.seconds)});
    SpokenFrames spoken = TRY(generate_speech(sessions, request, budget, task.seed, stop));
    if (environment_variable("TTS_NATIVE_DIAG"))
        log_info(LOG, "[TtsNative] [DIAG] gate budget={} result={} frames={}",
                 std::min<std::size_t>(budget, sessions.config.max_new_frames), spoken.outcome,
                 spoken.frames.size());
    if (spoken.frames.empty())
        return failure("No frames generated");
    log_info(LOG, "[TtsNative] Segment generated {} frames for text: {}", spoken.frames.size(),
             first_characters(task.text, 50));

    std::vector<float> samples = TRY(decode_frames_to_audio(sessions, spoken.frames, stop));
    if (samples.empty())
        return failure("Codec decode produced no audio");
    log_info(LOG, "[TtsNative] Codec decoded {} frames -> {} audio samples ({:.2f}s)", spoken.frames.size(),
             samples.size(), static_cast<double>(samples.size()) / sessions.config.codec_config.sample_rate);
    return Speech{std::move(samples), spoken.end};
}

// A short attempt scores below 1 and a quiet one 1 plus its number, which ranks quiet above short.
// With a window of 4 s at least 2 s are wanted: 1.5 s that ended by itself passes the length test,
// but the same 1.5 s cut off is refused with a score of 0.75.
Verdict judge_segment(const Attempt& attempt)
{
    constexpr double SHORTEST = 0.4; // seconds
    constexpr int QUIETEST_PEAK = 6000;
    const double least = 0.5 * attempt.window;
    if (attempt.spoken < least && (attempt.end != SpeechEnd::Spoken || attempt.spoken < SHORTEST))
        return {fmt::format("too_short: generated {:.2f}s but need at least {:.2f}s", attempt.spoken, least),
                attempt.spoken / least}; // the longest is heard, where none is only quiet
    if (attempt.peak < QUIETEST_PEAK)    // the last of several is heard
        return {fmt::format("near-silent (peak {})", attempt.peak), 1.0 + attempt.number};
    return {};
}
