#include "voices/chatterbox/chatterbox.h"

#include <algorithm>

#include "base/files.h"
#include "voices/chatterbox/spoken_text.h"
#include "voices/chatterbox/synthesis.h"
#include "voices/chatterbox/tokenizer.h"
#include "voices/routing.h"

namespace {

class ChatterboxVoice : public ClonedVoice
{
public:
    ChatterboxVoice(const ChatterboxSessions& sessions, EncodedReference reference, std::string language)
        : m_sessions(sessions), m_reference(std::move(reference)), m_language(std::move(language))
    {}
    Result<Speech> speak(const SpeechTask& task, std::stop_token stop) override
    {
        return chatterbox_generate(m_sessions, m_reference, m_language, task, stop);
    }

private:
    const ChatterboxSessions& m_sessions;
    EncodedReference m_reference;
    std::string m_language;
};

class ChatterboxModel : public SpeechModel
{
public:
    explicit ChatterboxModel(ChatterboxSessions sessions) : m_sessions(std::move(sessions)) {}

    std::uint32_t sample_rate() const override { return CHATTERBOX_RATE; }
    Result<std::size_t> count_tokens(std::string_view text) override
    {
        return encode_chatterbox_text(load_chatterbox_tokenizer(), "en", text).size();
    }
    Result<std::unique_ptr<ClonedVoice>> clone_voice(const std::optional<fs::path>& reference,
                                                     const std::string& language,
                                                     std::stop_token stop) override
    {
        std::string base = base_language(language);
        if (std::ranges::find(CHATTERBOX_LANGUAGES, base) == std::end(CHATTERBOX_LANGUAGES))
            return failure("Chatterbox Multilingual does not cover language '{}'", language);
        EncodedReference encoded = TRY(encode_reference(m_sessions, reference.value(), stop));
        return std::make_unique<ChatterboxVoice>(m_sessions, std::move(encoded), std::move(base));
    }

private:
    ChatterboxSessions m_sessions;
};

Result<std::unique_ptr<SpeechModel>> load_chatterbox(const fs::path& model_folder, std::stop_token stop)
{
    return std::make_unique<ChatterboxModel>(TRY(load_chatterbox_sessions(model_folder, std::move(stop))));
}

}

SpeechEngine CHATTERBOX_ENGINE{{
    .tag = "TtsChatterbox",
    .log = "lumastra_lib::services::tts_chatterbox::synthesis",
    .scratch_folder = "_tts_chatterbox_tmp",
    .needs_reference = "Chatterbox TTS requires reference audio but none was found",
    .seed_per_cue = 7919,
    .release_waits = false,
    .first_percent = 5,
    .last_percent = 85,
    .prepare_text = prepare_chatterbox_text,
    .judge = judge_chatterbox_segment,
    .load = load_chatterbox,
}};
