// A voice for one of a film's speakers: their own, cut out of the film, or the built-in one that fits best.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "speakers/gender_native.h"

struct SpeakerVoiceRequest {
    std::filesystem::path project_folder;
    std::string speaker;
    std::string file_name;              // of the speaker's recording; see speaker_file_names()
    std::filesystem::path source_audio; // where they are heard
    std::vector<SoundSpan> speech;      // when
    std::string language;               // that will be spoken
    Json settings;                      // of the project
    bool clone = true;                  // false: a built-in role
    Gender gender = Gender::Unknown;    // when it is known already
    std::vector<std::string> used;      // voices that other speakers have
};

struct SpeakerVoice {
    std::filesystem::path reference; // what the engine imitates
    std::string voice;               // as role_choice.h says
};

// Nothing when the speaker says too little, or no role is to be had; the caller then has a voice for all.
Result<std::optional<SpeakerVoice>> run_voice_clone_step(const SpeakerVoiceRequest& request,
                                                         std::stop_token stop);

// The recording without its pauses and its music, which an engine would imitate too; it is written to
// `cleaned`. The recording itself where less than a second of speech is found.
std::filesystem::path only_speech(const std::filesystem::path& recording,
                                  const std::filesystem::path& cleaned, std::stop_token stop);

// A built-in role for whoever has no recording to tell the voice by.
std::optional<SpeakerVoice> apply_role_voice_settings(const std::filesystem::path& project_folder,
                                                      const Json& settings, std::string_view language,
                                                      std::string_view gender,
                                                      std::span<const std::string> used,
                                                      std::stop_token stop);

// A file name for each speaker, all different: labels may hold any character.
std::vector<std::string> speaker_file_names(std::span<const std::string> speakers);
