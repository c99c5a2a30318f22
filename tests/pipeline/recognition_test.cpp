#include <cstdlib>

#include "pipeline/steps/speech_recognition.h"
#include "pipeline/steps/steps.h"
#include "run_fixture.h"
#include "settings/config.h"
#include "speech/fixtures.h"
#include "speech/sensevoice_asr.h"

namespace {

struct RecognitionRun {
    RunFixture project;
    fs::path audio = project.sources / "a.wav", subtitles = project.sources / "a.srt";

    Result<std::string> run(const char* language)
    {
        return run_asr_step(project.context("subtitle_recognition"), audio, subtitles, {language, "base"});
    }
};

// Whisper hears English words, SenseVoice what it is told; both in every sound.
fs::path make_models(const char* sensevoice_language)
{
    fs::path models = app_data_dir() / "models";
    fs::path whisper = models / "whisper-ggml-base";
    fs::path sensevoice = models / "sherpa-onnx-sense-voice-zh-en-ja-ko-yue-2024-07-17";
    fs::create_directories(whisper);
    fs::create_directories(sensevoice);
    fs::create_directories(models / "silero-vad");
    make_model("speech/make_whisper_model.py", {whisper / "ggml-base.bin", "en", " To the moon", "2"});
    make_model("speech/make_sensevoice_model.py", {sensevoice, sensevoice_language, "0.3:月", "0.6:球"});
    fs::copy_file(SILERO, models / "silero-vad/silero_vad.onnx", fs::copy_options::overwrite_existing);
    return whisper / "ggml-base.bin";
}

}

TEST_CASE("The engine that fits the language hears the speech")
{
    ::setenv("LUMASTRA_MODEL_HUB_URL", "http://127.0.0.1:9", 1);
    ::setenv("LUMASTRA_MODEL_HUB_MIRROR_URL", "http://127.0.0.1:9", 1);
    RecognitionRun recognition;
    ffmpeg({"-i", SPEECH, "-t", "4", recognition.audio});
    struct Case {
        const char *hint, *sensevoice_hears, *language, *text;
    };
    for (auto [hint, sensevoice_hears, language, text] : {
             Case{"en", "zh", "en", "To the moon"},
             Case{"zh-CN", "en", "en", "月"}, // what it was asked for stands
             Case{"zh-TW", "zh", "zh-TW", "月球"},
             Case{"auto", "zh", "zh", "月球"},
             Case{"auto", "en", "en", "To the moon"},
         }) {
        CAPTURE(hint);
        CAPTURE(sensevoice_hears);
        make_models(sensevoice_hears);
        CHECK(recognition.run(hint) == language);
        CHECK(read_file(recognition.subtitles)->contains(text));
    }

    // A damaged model is fetched anew; here that fails.
    fs::path model = make_models("zh");
    fs::resize_file(model, 4'000'000);
    CHECK(recognition.run("en").error().starts_with("[ERR_MODEL_DOWNLOAD] Model download failed"));
    CHECK(fs::exists(model)); // it may yet load another day
}

TEST_CASE("A remix that is recognised anew forgets what was made of its old lines")
{
    make_models("zh");
    RunFixture project(
        Json{{"project_type", 4}, {"source_language", "zh"}, {"enable_emotion_recognition", true}});
    const fs::path srt = project.folder / "srt", voice = project.folder / "voice";
    fs::create_directories(srt);
    fs::create_directories(voice);
    REQUIRE(write_file(voice / "original.wav", "never read when there are voices alone"));
    ffmpeg({"-i", SPEECH, "-t", "4", voice / "vocals.wav"});
    for (const char* old : {"target.srt", "gender_split_map.json"})
        REQUIRE(write_file(srt / old, "old"));

    REQUIRE(run_speech_recognition_step(project.context("subtitle_recognition")));
    CHECK(read_file(srt / "original.srt")->contains("月球"));
    CHECK(!path_exists(srt / "target.srt"));
    CHECK(!path_exists(srt / "gender_split_map.json"));
    CHECK(project.record()["original_lang"] == "zh");
    CHECK(project.hand_over.take<SenseVoiceRecognizer>()); // for the step that hears feelings
}

TEST_CASE("What recognition is told about a project")
{
    auto settings = resolve_asr_settings(
        {{"original_lang", "fr"}, {"source_language", "zh"}, {"whisper_model", "professional"}});
    CHECK(settings.language_hint == "zh"); // what was heard before may have been a mistake
    CHECK(settings.whisper_model == "large-v3-turbo");
    CHECK(resolve_asr_settings({{"original_lang", "fr"}, {"source_language", "auto"}}).language_hint ==
          "auto");
}
