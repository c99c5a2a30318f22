#include "pipeline/steps/vocal_separation.h"

#include <cstdlib>

#include "pipeline/engine_progress.h"
#include "pipeline/steps/steps.h"
#include "run_fixture.h"
#include "settings/config.h"
#include "speech/fixtures.h"

namespace {

// A project with a second of sound, and both separation models in place.
struct Talk : RunFixture {
    explicit Talk(Json data = Json::object()) : RunFixture(std::move(data))
    {
        ::setenv("LUMASTRA_MODEL_HUB_URL", "http://127.0.0.1:9", 1);
        ::setenv("LUMASTRA_MODEL_HUB_MIRROR_URL", "http://127.0.0.1:9", 1);
        make_model("separation/make_separation_models.py", {models});
        fs::create_directories(voice);
        ffmpeg({"-f", "lavfi", "-i", "sine=d=1", "-ac", "2", voice / "original.wav"});
    }
    void choose(const char* engine) { set_config_value("vocal_separation_engine", engine).value(); }
    std::vector<std::string> sounds() const
    {
        std::vector<std::string> names;
        for (const fs::path& file : folder_entries(voice))
            if (!file.filename().string().starts_with("analysis_")) // kept for whoever hears it next
                names.push_back(file.filename());
        std::ranges::sort(names);
        return names;
    }

    fs::path models = app_data_dir() / "models", voice = folder / "voice";
};

using Names = std::vector<std::string>;

}

TEST_CASE("The voices of a film are taken out of its sound")
{
    Talk talk({{"project_type", 1}, {"num_speakers", 2}});
    talk.choose("roformer");
    REQUIRE(run_vocals_separate_step(talk.context("vocals_separate")));
    CHECK(talk.sounds() == Names{"background.wav", "original.wav", "vocals.wav"});

    // Speakers are told apart by RoFormer's voices.
    talk.choose("DEMUCS");
    REQUIRE(run_vocals_separate_step(talk.context("vocals_separate")));
    CHECK(talk.sounds() == Names{"background.wav", "original.wav", "roformer_vocals.wav", "vocals.wav"});

    // Sound that was deleted since its step is extracted anew.
    fs::remove(talk.voice / "original.wav");
    ffmpeg({"-f", "lavfi", "-i", "sine=d=1", "-c:a", "aac", talk.folder / "video/talk.mp4"});
    REQUIRE(run_vocals_separate_step(talk.context("vocals_separate")));
    CHECK(fs::exists(talk.voice / "original.wav"));
}

TEST_CASE("Recognition hears the voices alone where it can")
{
    Talk talk;
    talk.choose("roformer");
    const auto ask = [&](std::stop_token stop = {}) {
        return separate_vocals_for_asr(talk.context("subtitle_recognition", stop), 40);
    };
    std::stop_source stop;
    stop.request_stop();
    CHECK(ask(stop.get_token()).error().kind == ErrorKind::Cancelled);

    // A damaged model is fetched anew; here that fails.
    fs::path model = talk.models / "roformer_models_4s/melband_roformer_vocals_int8_4s.onnx";
    REQUIRE(write_file(model, "no model"));
    CHECK(ask());
    CHECK(talk.sounds() == Names{"original.wav"});

    make_model("separation/make_separation_models.py", {talk.models});
    CHECK(ask());
    CHECK(talk.sounds() == Names{"background.wav", "original.wav", "vocals.wav"});

    // A dub needs the background, too, also when its record skipped the separation.
    for (const char* stem : {"background.wav", "vocals.wav"})
        fs::remove(talk.voice / stem);
    CHECK(!run_speech_recognition_step(talk.context("subtitle_recognition"))); // no model for that here
    CHECK(talk.sounds() == Names{"background.wav", "original.wav", "vocals.wav"});
}

TEST_CASE("Engines' progress in the pages' words")
{
    struct Case {
        const char *text, *id;
        std::vector<std::string> params;
    };
    for (const auto& [text, id, params] : {
             Case{"Separating vocals (42%)...", "pipeline.vocals_separate.percent", {"42"}},
             Case{"Separating vocals (42%%)", "pipeline.vocals_separate.percent", {"42"}},
             Case{"Separating vocals (%)...", "pipeline.engine.progress", {"Separating vocals (%)...", "5"}},
             Case{"Loading audio...", "pipeline.engine.loading_audio_pct", {"5"}},
             Case{"", "pipeline.engine.progress", {"", "5"}},
         }) {
        CAPTURE(text);
        EngineMessage message = engine_progress_ui_key(text, 5);
        CHECK(message.id == id);
        CHECK(message.params == params);
    }
}
