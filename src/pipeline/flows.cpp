#include "pipeline/flow.h"

#include <algorithm>

#include "pipeline/cached_sessions.h"
#include "pipeline/steps/steps.h"

namespace {

using enum ProjectStatus;

constexpr const char* GENERIC = "pipeline.generic.failed";

const std::vector<std::string_view> SPEECH = {
    "voice/target.wav",
    "voice/clips/",
    "srt/target_adjusted.srt",
    "srt/target_adjusted.srt.tts_snapshot",
    "srt/target.srt.tts_snapshot",
    "srt/target_speaker_*.srt",
    "voice/_tts_*tmp/",
    "voice/vad_offsets.json",
    "voice/tts_run.json",
    // Old projects have no subfolders.
    "target_adjusted.srt",
    "target_adjusted.srt.tts_snapshot",
    "target.srt.tts_snapshot",
    "_tts_*tmp/",
};

// Only projects that the user wanted to look at half way; never one that the queue processes unattended.
const PauseRule REVIEW_OF_TRANSLATION{
    .marker = "translation_complete",
    .message_id = "pipeline.msg.translation_complete_pause",
    .wanted =
        [](const Json& project) {
            return project_type_of(project) == ProjectType::VideoTrans &&
                   project.value("batch_unattended", Json()) != true;
        },
};

// A remix speaks what the user makes of the recognised subtitles.
const PauseRule EDITING_OF_REMIX{
    .marker = "phase1_complete",
    .message_id = "pipeline.msg.phase1_complete",
    .wanted = [](const Json&) { return true; },
    .rests_as = SubtitlesRecognized,
};

// clang-format off
// key, ordinal, weight, status while it runs and when it is done, what does it,
//     outputs, rules

const Flow DUBBING{.tag = "Pipeline", .start_report = "Pipeline execution started", .step_report = "Step", .steps = {
    {"audio_extract", 4, 3, ExtractingAudio, AudioExtracted, extract_audio_step,
        {"voice/original.wav"}},
    {"subtitle_remove", 5, 25, RemovingSubtitles, SubtitlesRemoved, run_subtitle_remove_step,
        {"video/cleaned.mp4"}, {.setting = "enable_subtitle_remove", .result = "video/cleaned.mp4"}},
    {"vocals_separate", 6, 15, SeparatingVocals, VocalsSeparated, run_vocals_separate_step,
        {"voice/vocals.wav", "voice/background.wav"}, {.ready = can_separate_vocals}},
    {"subtitle_recognition", 8, 15, RecognizingSubtitles, SubtitlesRecognized, run_speech_recognition_step,
        {"srt/original.srt"}, {.result = "srt/original.srt"}},
    {"speaker_diarize", 9, 10, SubtitlesRecognized, SubtitlesRecognized, run_speaker_diarize_step,
        {"srt/speakers.json"}, {.setting = "enable_multi_speaker", .result = "srt/speakers.json"}},
    {"emotion_recognition", 10, 4, RecognizingEmotions, EmotionsRecognized, run_emotion_step,
        {}, {.setting = "enable_emotion_recognition", .result = "srt/emotions.json", .failed_message = GENERIC}},
    {"translation", 11, 6, TranslatingSubtitles, SubtitlesTranslated, run_translation_step,
        {"srt/target.srt"}, {.result = "srt/target.srt", .pause = &REVIEW_OF_TRANSLATION, .ready = can_translate}},
    {"tts_synthesis", 12, 20, GeneratingAudio, AudioGenerated, run_tts_synthesis_step,
        SPEECH, {.setting = "enable_tts", .runs_when_missing = true, .result = "voice/target.wav",
                 .afterwards = release_tts_sessions, .ready = can_speak}},
    {"subtitle_position", 13, 2, AudioGenerated, AudioGenerated, position_subtitles_step},
    {"video_merge", 14, 10, ReplacingAudio, AudioReplaced, run_video_merge_step,
        {}, {.result = "video/target.mp4", .copies_pictures = true}},
}};

const Flow REMIX{.tag = "VideoDub", .start_report = "VideoDub pipeline execution started", .step_report = "VideoDub step", .steps = {
    {"audio_extract", 4, 3, ExtractingAudio, AudioExtracted, extract_audio_step,
        {"voice/original.wav"}},
    {"subtitle_remove", 5, 25, RemovingSubtitles, SubtitlesRemoved, run_subtitle_remove_step,
        {"video/cleaned.mp4"}, {.setting = "enable_subtitle_remove", .result = "video/cleaned.mp4"}},
    {"vocals_separate", 6, 15, SeparatingVocals, VocalsSeparated, run_vocals_separate_step,
        {"voice/vocals.wav", "voice/background.wav"}, {.ready = can_separate_vocals}},
    {"subtitle_recognition", 8, 15, RecognizingSubtitles, SubtitlesRecognized, run_speech_recognition_step,
        {"srt/original.srt"}, {.result = "srt/original.srt"}},
    {"speaker_diarize", 9, 10, TranslatingSubtitles, TranslatingSubtitles, run_speaker_diarize_step,
        {"srt/speakers.json"}, {.setting = "enable_multi_speaker", .runs_when_missing = true,
                                .result = "srt/speakers.json", .pause = &EDITING_OF_REMIX}},
    {"emotion_recognition", 10, 4, RecognizingEmotions, EmotionsRecognized, run_emotion_step,
        {}, {.setting = "enable_emotion_recognition", .result = "srt/emotions.json", .failed_message = GENERIC}},
    {"tts_synthesis", 12, 20, GeneratingAudio, AudioGenerated, run_tts_synthesis_step,
        SPEECH, {.setting = "enable_tts", .runs_when_missing = true, .result = "voice/target.wav",
                 .wording = "_voice", .afterwards = release_tts_sessions, .ready = can_speak}},
    {"video_merge", 14, 10, ReplacingAudio, AudioReplaced, run_video_merge_step,
        {}, {.result = "video/target.mp4", .copies_pictures = true}},
}};

const Flow SUBTITLES{.tag = "SubtitleBurn", .start_report = "VideoSubtitle pipeline execution started",
                     .step_report = "SubtitleBurn step", .shows_steps = false, .steps = {
    {"audio_extract", 11, 3, ExtractingAudio, AudioExtracted, extract_audio_step,
        {"voice/original.wav"}},
    {"subtitle_remove", 12, 30, RemovingSubtitles, SubtitlesRemoved, run_subtitle_remove_step,
        {"video/cleaned.mp4"}, {.setting = "enable_subtitle_remove"}},
    {"subtitle_recognition", 13, 25, RecognizingSubtitles, SubtitlesRecognized, recognize_subtitles_step,
        {"srt/original.srt"}, {.result = "srt/original.srt"}},
    {"speaker_diarize", 14, 10, IdentifyingSpeakers, SpeakersIdentified, run_speaker_diarize_step,
        {"srt/speakers.json"}, {.setting = "enable_multi_speaker", .result = "srt/speakers.json", .result_is_enough = true}},
    {"subtitle_correction", 15, 10, CorrectingSubtitles, SubtitlesCorrected, correct_subtitles_step,
        {"srt/original_corrected.srt"}, {.setting = "enable_srt_correction", .runs_when_missing = true,
                                         .result = "srt/original_corrected.srt", .result_is_enough = true,
                                         .failed_fallback = "pipeline.subtitle_correction.failed_fallback"}},
    {"subtitle_burn", 16, 22, BurningSubtitles, SubtitlesBurned, burn_subtitles_step,
        {"srt/subtitles.ass"}, {.result = "video/target.mp4"}},
}};
// clang-format on

}

const Flow& flow_of(ProjectType type)
{
    switch (type) {
    case ProjectType::VideoSubtitle:
        return SUBTITLES;
    case ProjectType::VideoDub:
        return REMIX;
    default:
        return DUBBING;
    }
}

const FlowStep* find_step(const Flow& flow, std::string_view key)
{
    auto found = std::ranges::find(flow.steps, key, &FlowStep::key);
    return found == flow.steps.end() ? nullptr : &*found;
}
