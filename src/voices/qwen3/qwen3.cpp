/*
 * Ties the Qwen3 parts together into an engine that the rest of the program reaches through one
 * table of settings and functions. load_qwen3 builds a model that owns the sessions and the
 * tokenizer; clone_voice turns a reference recording into a speaker, and the voice it returns
 * hands each task to synthesize_segment. The voices share the sessions and the tokenizer of their
 * model by reference.
 */
#include "voices/qwen3/qwen3.h"

#include "base/files.h"
#include "voices/qwen3/synthesis.h"
#include "voices/routing.h"
#include "voices/spoken_text.h"

namespace {

class Qwen3Voice : public ClonedVoice
{
public:
    Qwen3Voice(const Qwen3Sessions& sessions, const Qwen3Tokenizer& tokenizer, Qwen3Speaker speaker)
        : m_sessions(sessions), m_tokenizer(tokenizer), m_speaker(std::move(speaker))
    {}
    Result<Speech> speak(const SpeechTask& task, std::stop_token stop) override
    {
        return synthesize_segment(m_sessions, m_tokenizer, m_speaker, task, stop);
    }

private:
    // References into the Qwen3Model that made this voice: the model must outlive its voices and
    // stay where it is in memory.
    const Qwen3Sessions& m_sessions;
    const Qwen3Tokenizer& m_tokenizer;
    Qwen3Speaker m_speaker;
};

class Qwen3Model : public SpeechModel
{
public:
    Qwen3Model(Qwen3Sessions sessions, Qwen3Tokenizer tokenizer)
        : m_sessions(std::move(sessions)), m_tokenizer(std::move(tokenizer))
    {}

    std::uint32_t sample_rate() const override { return m_sessions.config.output_sample_rate; }
    Result<std::size_t> count_tokens(std::string_view text) override
    {
        // Counts the bare text, without the template that the talker puts around it.
        return encode(m_tokenizer, text).size();
    }
    Result<std::unique_ptr<ClonedVoice>> clone_voice(const std::optional<fs::path>& reference,
                                                     const std::string& language,
                                                     std::stop_token stop) override
    {
        Qwen3Speaker speaker{.language = base_language(language)};
        // The caller must have a reference at hand, because value() throws on an empty optional.
        // The embedding is worked out once here and then serves all that this voice speaks.
        speaker.embedding = TRY(extract_speaker_embedding(m_sessions, reference.value(), stop));
        return std::make_unique<Qwen3Voice>(m_sessions, m_tokenizer, std::move(speaker));
    }

private:
    Qwen3Sessions m_sessions;
    Qwen3Tokenizer m_tokenizer;
};

Result<std::unique_ptr<SpeechModel>> load_qwen3(const fs::path& model_folder, std::stop_token stop)
{
    // The config comes first because it holds the paths for the other two steps. A fault in it or
    // in the tokenizer's files ends the load before a graph is opened.
    const Qwen3Config config = TRY(load_qwen3_config(model_folder));
    Qwen3Tokenizer tokenizer =
        TRY(load_qwen3_tokenizer({config.vocab_path, config.merges_path, config.tokenizer_config_path}));
    Qwen3Sessions sessions = TRY(load_qwen3_sessions(config, std::move(stop)));
    return std::make_unique<Qwen3Model>(std::move(sessions), std::move(tokenizer));
}

}

SpeechEngine QWEN3_ENGINE{{
    .tag = "TtsQwen3",
    .log = "lumastra_lib::services::tts_qwen3::synthesis",
    .scratch_folder = "_tts_qwen3_tmp",
    .needs_reference = "Qwen3-TTS requires a reference audio for voice cloning",
    .text_limit = TextLimit::CharactersAsSpoken,
    .tokens_at_once = 75,
    .lost_piece_leaves_gap = true,
    .seed_per_cue = 7919,
    .error_ends = ErrorEnds::Call,
    .dithered = true,
    .needs_adjusted_srt = false,
    .prepare_text = prepare_spoken_text,
    .judge = judge_qwen3_segment,
    .load = load_qwen3,
}};
