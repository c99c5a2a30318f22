// What a project's record says, read in one place: where its files lie, which file it was made from, which
// languages it speaks, what is switched on.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace fs = std::filesystem;

// ---- Files ----

fs::path voice_dir(const fs::path& project_dir); // original.wav, vocals.wav, ...
fs::path srt_dir(const fs::path& project_dir);   // original.srt, target.srt, speakers.json, ...
fs::path video_dir(const fs::path& project_dir); // the source, cleaned.mp4, target.mp4

// Old projects hold their files without subfolders: such a file is found too. `subfolder` is one of the
// above.
fs::path resolve_with_legacy_path(const fs::path& project_dir, fs::path (*subfolder)(const fs::path&),
                                  std::string_view name);

// Where the film's people are heard: alone, or with all else while nobody has separated them. It may be
// missing.
fs::path film_voices(const fs::path& project_dir);

// The file that the project was made from: its copy in the project's folder, else where the user had it,
// which may be gone. Nothing when the record names none.
std::optional<fs::path> find_source_file(const Json& record, const fs::path& project_dir);

// The same for a run, which needs the very file: fails when it is gone, or named in a way that leads
// elsewhere.
Result<fs::path> find_source_video(const Json& record, const fs::path& project_dir);

// What a tool made, also after the project's folder was moved by hand or its disk got another name. Nothing
// when it is gone.
std::optional<fs::path> find_tool_output(const Json& record, const fs::path& project_dir);

// ---- Languages: a code such as "ja" or "zh-TW"; empty when not known ----

// Of the film, as the user said; empty when recognition is to find out.
std::string chosen_language(const Json& record);
// Of the film: as it was heard, else as the user said.
std::string spoken_language(const Json& record);
// Of the dub and its subtitles. A remix speaks the film's own language.
std::string target_language(const Json& record);

// ---- Switches ----

// True and integers but 0 are on, false and 0 off; anything else counts as missing.
std::optional<bool> read_bool_setting(const Json& record, std::string_view key);
// Each speaker is told apart, and dubbed with a voice of their own.
bool has_several_speakers(const Json& record);
