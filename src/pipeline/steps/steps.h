// What the steps do. Each blocks until its work is done, failed or cancelled.
#pragma once

#include "pipeline/step_context.h"

// The video's sound as voice/original.wav.
Result<> extract_audio_step(const StepContext& context);
// For the steps after it: the first of these files of voice/ that is there. When all were deleted since, it
// is original.wav, extracted anew.
Result<fs::path> find_sound(const StepContext& context, std::initializer_list<std::string_view> names);

// The video without its burned-in subtitles: video/cleaned.mp4.
Result<> run_subtitle_remove_step(const StepContext& context);

// The sound as voice/vocals.wav and voice/background.wav.
Result<> run_vocals_separate_step(const StepContext& context);
Result<> can_separate_vocals(const Json& project);

// The service gave nothing for some lines, which stay as they were.
inline constexpr Shortcoming LINES_LEFT_OUT{"pipeline.lines_left_out"};

// Stores where on the picture the subtitles go.
Result<> position_subtitles_step(const StepContext& context);

// What is said, as srt/original.srt.
Result<> run_speech_recognition_step(const StepContext& context);
// Who speaks when, and which line: srt/speakers.json. Cuts the lines of srt/original.srt where another voice
// goes on.
Result<> run_speaker_diarize_step(const StepContext& context);
// The feeling of each line: srt/emotions.json.
Result<> run_emotion_step(const StepContext& context);
// srt/original.srt in the target language: srt/target.srt. Splits lines that a woman and a man share.
Result<> run_translation_step(const StepContext& context);
Result<> can_translate(const Json& project);

// The lines of a dub, spoken.
Result<> run_tts_synthesis_step(const StepContext& context);
Result<> can_speak(const Json& project);
// The rendered video of a dub, with its subtitles.
Result<> run_video_merge_step(const StepContext& context);

// For subtitle projects.
Result<> recognize_subtitles_step(const StepContext& context);
Result<> correct_subtitles_step(const StepContext& context);
Result<> burn_subtitles_step(const StepContext& context);
