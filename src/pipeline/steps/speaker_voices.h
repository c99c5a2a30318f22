// Which voice and which reference each of a film's speakers has.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "pipeline/film_ear.h"
#include "pipeline/given_voices.h"
#include "pipeline/voice_groups.h"
#include "projects/project_facts.h"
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

class SpeakerVoices
{
public:
    // `project` and `analysis` must outlive this.
    SpeakerVoices(fs::path project_folder, const Json& project, const SpeakerAnalysis& analysis,
                  std::stop_token stop, VoiceFinder finder = {});

    // Who speaks which of the dub's lines.
    Result<std::vector<VoiceGroup>> group_lines(std::span<const SrtCue> cues);

    // The voice that the speaker has already, from the user or from an earlier run; "": none.
    std::string given_voice(const std::string& speaker);

    // For those who say the lines above. Nothing: the speaker shares the project's one voice. `file_name`:
    // see speaker_file_names().
    Result<std::optional<ChosenVoice>> choose(const std::string& speaker, const std::string& file_name);

    // Built-in voices that were given out here are the speakers' own from now on, until the user or another
    // voice mode decides otherwise.
    void store(const std::string& project_id) const;

private:
    Result<ChosenVoice> use_given(const std::string& speaker, const std::string& voice);
    Result<std::optional<ChosenVoice>> find_one(const std::string& speaker, const std::string& file_name,
                                                bool clone);
    std::vector<std::string> voices_of_others(const std::string& speaker);
    Result<std::vector<Gender>> hear_genders(std::span<const SrtCue> cues);
    Gender hear_gender(const std::string& speaker);

    fs::path m_folder;
    const Json& m_project;
    const SpeakerAnalysis& m_analysis;
    std::stop_token m_stop;
    VoiceFinder m_finder;
    FilmEar m_ear;
    std::vector<VoiceGroup> m_groups;
    std::set<int> m_given;                       // cues that the user gave to another speaker
    std::map<std::string, std::string> m_chosen; // by speaker
};

// For choose(): one for each group.
std::vector<std::string> file_names_of(std::span<const VoiceGroup> groups);
