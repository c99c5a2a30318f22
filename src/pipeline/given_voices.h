// Whose voice speaks, as the project's record says it: one rule for the whole dub and for a line spoken
// alone. Voices are written as voices/role_choice.h says.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "subtitles/srt.h"

// The dub speaks another language than the film.
bool crosses_languages(const Json& project);

// Everybody speaks with their own voice, unless they were given another. Across languages the settings may
// forbid it; built-in voices speak then.
bool clones_voices(const Json& project);

// What the user decided for a speaker, whatever their lines sound like; "": nothing.
std::string chosen_voice(const Json& project, std::string_view speaker);

// The same, else the built-in voice that an earlier run gave this speaker, or this part of one whose lines
// are split by gender.
std::string voice_of_speaker(const Json& project, std::string_view speaker);

// Fails when the user has deleted a voice of their own that is to speak: nobody else does so unasked.
Result<> check_own_voice(std::string_view voice);
// The same for the voice of all who have none of their own.
Result<> check_project_voice(const Json& project);

// What the engine imitates for all who have no voice of their own: the film's voices, the one that the
// project names, or the built-in one that fits the film best. Nothing when there is none.
Result<std::optional<std::filesystem::path>> recording_for_all(const std::filesystem::path& project_folder,
                                                               const Json& project, std::stop_token stop);

struct ChosenVoice {
    std::string voice;                              // as voices/role_choice.h says
    std::optional<std::filesystem::path> reference; // what the engine imitates
};
// What the next dub will give the speaker of one line. Nothing: the voice for all. `cues` are all lines of
// the dub.
Result<std::optional<ChosenVoice>> voice_of_line(const std::filesystem::path& project_folder,
                                                 const Json& project, std::span<const SrtCue> cues, int index,
                                                 std::stop_token stop);

// "fast", "quality" or "professional"; what a project leaves open, the settings decide.
std::string wanted_quality(const Json& project);
std::string dub_language(const Json& project);

// Whether the speaker's lines sound alike with both records; an empty speaker: everybody's.
bool has_same_voice(const Json& one, const Json& other, const std::string& speaker = {});
