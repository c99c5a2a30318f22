// The kinds of projects and the states that one can be in, as project.json and the pages number them.
#pragma once

#include <array>
#include <string_view>

#include "base/json.h"

// A record may hold any other number too; its folder is then "Unknown".
enum class ProjectType : int {
    VideoTrans = 1,
    VideoTransQuick = 2,
    VideoSubtitle = 3,
    VideoDub = 4,
    // The tools: one file in, one file out.
    ImageWatermark = 100,
    VideoWatermark = 101,
    SubtitleRemove = 102,
    VideoDownload = 103,
};

// In the order in which projects are listed and searched.
inline constexpr std::array PROJECT_TYPES{
    ProjectType::VideoTrans,     ProjectType::VideoTransQuick, ProjectType::VideoSubtitle,
    ProjectType::VideoDub,       ProjectType::ImageWatermark,  ProjectType::VideoWatermark,
    ProjectType::SubtitleRemove, ProjectType::VideoDownload,
};

std::string_view project_type_folder(ProjectType type);
bool is_tool_project(ProjectType type);

// "project_type", else "type" (older records), else `fallback`.
ProjectType project_type_of(const Json& record, ProjectType fallback = ProjectType::VideoTrans);

enum class ProjectStatus : int {
    NotCreated = 0,
    Created = 1,
    VideoUploaded = 2,
    ExtractingAudio = 3,
    AudioExtracted = 4,
    SeparatingVocals = 5,
    VocalsSeparated = 6,
    RecognizingSubtitles = 7,
    SubtitlesRecognized = 8,
    TranslatingSubtitles = 9,
    SubtitlesTranslated = 10,
    GeneratingAudio = 11,
    AudioGenerated = 12,
    ReplacingAudio = 13,
    AudioReplaced = 14,
    GeneratingVideo = 15,
    VideoGenerated = 16,
    Completed = 17,
    Exported = 18,
    Cancelled = 19,
    Failed = 20,
    BurningSubtitles = 21,
    SubtitlesBurned = 22,
    CorrectingSubtitles = 23,
    SubtitlesCorrected = 24,
    IdentifyingSpeakers = 25,
    SpeakersIdentified = 26,
    RemovingSubtitles = 27,
    SubtitlesRemoved = 28,
    RecognizingEmotions = 29,
    EmotionsRecognized = 30,
    Processing = 31, // of the tools and downloads
    VideoInfoParsed = 32,
};

// "Extracting audio"; a number that names no state reads "Not created".
std::string_view project_status_text(int status);

// Completed, cancelled or failed: nothing works on the project any more, or only lets go of it.
bool has_ended(ProjectStatus status);
// A step of a pipeline project is at work. Not true of `Processing`, which belongs to the tools.
bool is_step_running(ProjectStatus status);
