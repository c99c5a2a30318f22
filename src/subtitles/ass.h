// Subtitles as ASS documents, which ffmpeg draws into the picture; and the look they get.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "media/probe.h"
#include "subtitles/srt.h"

// Sizes are meant for a picture 1080 pixels high. Colours are ASS texts: "&H", then two hexadecimal digits
// each for alpha (FF is transparent), blue, green and red.
struct SubtitleStyle {
    std::string font_family = "Source Han Sans SC";
    std::string source_font_family;        // of the source language's lines; empty: the same
    std::string language, source_language; // codes, of the lines and of the source language's
    std::string color_transfer;            // of the film, as ffmpeg names it: HDR films mean other colours
    std::string primary_color = "&H00FFFFFF";
    std::string outline_color = "&H00000000"; // only seen when the back colour is transparent
    std::string back_color = "&H80000000";
    double outline_width = 2;
    double shadow_width = 0;
    int font_size = 32;
    int alignment = 2; // as on a number pad: 2 bottom centre, 8 top centre
};

// For videos whose size is unknown: `probe_video_resolution(video).value_or(USUAL_VIDEO_SIZE)`.
inline constexpr VideoSize USUAL_VIDEO_SIZE{1920, 1080};

// A project's "subtitle_style"; nothing when that is not an object.
std::optional<SubtitleStyle> resolve_subtitle_style(const Json& wishes);

// One language: a line for each cue.
Result<> convert_srt_to_ass(std::span<const SrtCue> cues, const std::filesystem::path& ass, VideoSize picture,
                            const SubtitleStyle& style = {});
Result<> convert_srt_to_ass(const std::filesystem::path& srt, const std::filesystem::path& ass,
                            VideoSize picture, const SubtitleStyle& style = {});

// Which language stands above the other.
enum class LanguageOrder { SourceTop, TargetTop };

// Two languages: every target cue, with the source cue that belongs to it.
Result<> convert_bilingual_srt_to_ass(std::span<const SrtCue> source, std::span<const SrtCue> target,
                                      LanguageOrder order, const SubtitleStyle& style, VideoSize picture,
                                      const std::filesystem::path& ass);
