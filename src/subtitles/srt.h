// Subtitles as SRT files. Reading is lenient: it takes what other programs, machine translations and careless
// editors write, and logs and skips a cue whose times make no sense. One that ends where it begins, or
// before, gets a few seconds. A cue without text stays a cue, since speakers, clips and emotions go by its
// place.
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

struct SrtCue {
    int index = 0;                            // after reading: its place in the file, from 1
    std::chrono::milliseconds start{}, end{}; // from the start of the media; end > start after reading
    std::string text;                         // lines joined by "\n", none at the end
    std::optional<std::string> speaker;       // for those who know it; files do not hold it
    std::int64_t number = 0; // that the file gives it; only our own files can be relied on for that
};

// Never fails: a text without a valid cue gives an empty list. `left_out` is set to how many were skipped.
std::vector<SrtCue> parse_srt(std::string_view text, int* left_out = nullptr);
Result<std::vector<SrtCue>> read_srt_file(const std::filesystem::path& file, int* left_out = nullptr);
// None when there is no such file, or a damaged one. Fails when it cannot be read just now.
Result<std::vector<SrtCue>> read_srt_file_if_any(const std::filesystem::path& file);

// Writes each cue under its own `index`. Glossary markers ("[TERM:...]") and blank lines inside a text are
// left out, so that every cue is read back as one.
Result<> write_srt_file(const std::filesystem::path& file, std::span<const SrtCue> cues);
std::string srt_file_text(std::span<const SrtCue> cues); // what that writes

Result<std::chrono::milliseconds> parse_srt_timestamp(std::string_view text);
std::string format_srt_timestamp(std::chrono::milliseconds time); // "01:02:03,004"

// Removes the markers "[TERM:...]" that a translation carries for its glossary, and one blank with each.
enum class MarkerBlank { Before, After };
std::string strip_term_markers(std::string_view text, MarkerBlank blank);

// What of a cue's text is shown and spoken: neither glossary markers nor simple tags such as "<i>", "<font
// ...>" and "{\\an8}".
std::string visible_subtitle_text(std::string_view text);
bool has_words(std::string_view text); // "..." and "♪" give nobody anything to say
