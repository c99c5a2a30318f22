/*
 * Plugs the MOSS model into the speech engine interface through one table of settings and
 * functions. Loading a folder gives a model that owns all sessions, cloning turns a recording into
 * prompt codes, and a voice passes its codes with each task to synthesize_segment. The voices only
 * borrow the sessions, so the model must outlive every voice made from it.
 */
#include "voices/moss/moss.h"

#include "base/files.h"
#include "voices/moss/synthesis.h"
#include "voices/spoken_text.h"

namespace {

class MossVoice : public ClonedVoice
{
public:
    MossVoice(const NativeSessions& sessions, PromptCodes reference)
        : m_sessions(sessions), m_reference(std::move(reference))
    {}
    Result<Speech> speak(const SpeechTask& task, std::stop_token stop) override
    {
        return synthesize_segment(m_sessions, m_reference, task, stop);
    }

private:
    const NativeSessions& m_sessions;
    PromptCodes m_reference;
};

class MossModel : public SpeechModel
{
public:
    explicit MossModel(NativeSessions sessions) : m_sessions(std::move(sessions)) {}

    std::uint32_t sample_rate() const override { return m_sessions.config.codec_config.sample_rate; }
    Result<std::size_t> count_tokens(std::string_view text) override
    {
        return TRY(sentencepiece_encode(m_sessions.tokenizer, text)).size();
    }
    Result<std::unique_ptr<ClonedVoice>> clone_voice(const std::optional<fs::path>& reference,
                                                     const std::string&, std::stop_token stop) override
    {
        // Without a reference the codes stay empty, and the request then has no reference rows
        // between its audio start and end tokens.
        PromptCodes codes;
        if (reference)
            codes = TRY(prepare_prompt_codes(*reference, m_sessions, stop));
        return std::make_unique<MossVoice>(m_sessions, std::move(codes));
    }

private:
    NativeSessions m_sessions;
};

Result<std::unique_ptr<SpeechModel>> load_moss(const fs::path& model_folder, std::stop_token stop)
{
    Result<NativeSessions> sessions = load_native_sessions(model_folder, std::move(stop));
    if (sessions)
        return std::make_unique<MossModel>(*std::move(sessions));
    // Only an error of no special kind is relabelled; one that already has a kind keeps it for the
    // caller.
    if (sessions.error().kind == ErrorKind::Other) // the graphs' errors tell theirs
        sessions.error().kind = ErrorKind::UnusableModel;
    return std::unexpected(std::move(sessions).error());
}

}

SpeechEngine MOSS_ENGINE{{
    .tag = "TtsNative",
    .log = "lumastra_lib::services::tts_native::synthesis",
    .scratch_folder = "_tts_tmp",
    .tokens_at_once = 75,
    .reports_before_cue = false,
    .prepare_text = prepare_spoken_text,
    .judge = judge_segment,
    .load = load_moss,
}};
