// Which voice and which reference each of a film's speakers has.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "pipeline/steps/speech_plan.h"
#include "speakers/gender_native.h"
#include "speakers/speaker.h"
#include "voices/speaker_reference.h"

// Who finds recordings for voices; tests hand in their own.
struct VoiceFinder {
    std::function<Result<std::optional<SpeakerVoice>>(const SpeakerVoiceRequest&, std::stop_token)>
        own_or_role = run_voice_clone_step;
    std::function<std::optional<SpeakerVoice>(const fs::path& project_folder, const Json& settings,
                                              std::string_view language, std::string_view gender,
                                              std::span<const std::string> used, std::stop_token)>
        role = apply_role_voice_settings;
    std::function<std::optional<fs::path>(const fs::path& project_folder, const Json& settings,
                                          std::stop_token)>
        recording_of_role;

    VoiceFinder();
};

struct ChosenVoice {
    std::string voice; // as voices/role_choice.h says; empty: the project's one voice
    std::optional<fs::path> reference;
};

class SpeakerVoices
{
public:
    SpeakerVoices(const StepContext& context, const SpeechPlan& plan, const SpeakerAnalysis& analysis,
                  VoiceFinder finder = {});

    // `file_name`: see speaker_file_names().
    Result<ChosenVoice> choose(const std::string& speaker, const std::string& file_name);

    // Built-in voices that were given out here are the speakers' own from now on, until the user or another
    // voice mode decides otherwise.
    void store() const;

private:
    Result<ChosenVoice> use_given(const std::string& speaker, const std::string& voice);
    Result<ChosenVoice> find_one(const std::string& speaker, const std::string& file_name, bool clone);
    ChosenVoice project_voice() const;
    Gender hear_gender(const std::string& speaker);

    const StepContext& m_context;
    const SpeechPlan& m_plan;
    const SpeakerAnalysis& m_analysis;
    VoiceFinder m_finder;
    std::map<std::string, std::string> m_chosen; // by speaker
    std::optional<GenderAudio> m_sound;          // loaded when the first speaker is listened to
};
