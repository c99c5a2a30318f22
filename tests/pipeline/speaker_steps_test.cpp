#include <set>

#include "account/signed_in.h"
#include "pipeline/steps/steps.h"
#include "projects/project_edit.h"
#include "run_fixture.h"
#include "settings/config.h"
#include "speakers/voices.h"
#include "subtitles/gender_split_map.h"
#include "subtitles/srt.h"

namespace {

constexpr const char* QUESTION = "Did you remember the keys for the harbour house?";
constexpr const char* ANSWER = "No, I thought that you had taken them this morning.";

std::chrono::milliseconds at(double seconds)
{
    return std::chrono::milliseconds(std::llround(seconds * 1000));
}

std::string joined(const std::vector<SrtCue>& lines)
{
    std::string text;
    for (const SrtCue& line : lines)
        text += (text.empty() ? "" : " ") + line.text;
    return text;
}

// Three people talk; the recogniser took a question and its answer for one line.
struct Talk {
    RunFixture project;
    fs::path subtitles;
    std::vector<SrtCue> lines;

    explicit Talk(const Json& settings = Json::object()) : project(settings)
    {
        make_model("speakers/make_speaker_models.py", {app_data_dir() / "models"});
        TemporaryFolder folder;
        Scene scene;
        using enum Actor;
        for (auto [actor, text] :
             {std::pair{Man, QUESTION}, {Woman, ANSWER}, {Child, QUESTION}, {Man, ANSWER}})
            scene.add(actor, speak(actor, text, folder.path()), 0.3);
        fs::create_directories(project.folder / "voice");
        fs::create_directories(project.folder / "srt");
        scene.write(project.folder / "voice/original.wav");

        const auto& turns = scene.turns;
        lines = {{1, at(turns[0].start), at(turns[1].end), fmt::format("{} {}", QUESTION, ANSWER)},
                 {2, at(turns[2].start), at(turns[2].end), QUESTION},
                 {3, at(turns[3].start), at(turns[3].end), ANSWER}};
        subtitles = project.folder / "srt/original.srt";
        REQUIRE(write_srt_file(subtitles, lines));
    }
    Result<> run(std::stop_token stop = {})
    {
        return run_speaker_diarize_step(project.context("speaker_diarize", std::move(stop)));
    }
    SpeakerAnalysis analysis() const { return load_speaker_analysis(project.folder).value().value(); }
};

}

TEST_CASE("Every line of a talk gets its speaker, and no word is lost")
{
    Talk talk;
    const fs::path emotions = talk.project.folder / "srt/emotions.json";
    REQUIRE(write_file(emotions, "[]"));
    REQUIRE(write_file(gender_split_map_path(talk.project.folder), "[]"));
    REQUIRE(write_file(pre_edit_path(speaker_analysis_path(talk.project.folder)), "{}"));
    for (int run = 1; run <= 2; run++) { // a second one finds nothing to split, and the same speakers
        CAPTURE(run);
        REQUIRE(talk.run());
        const std::vector<SrtCue> split = read_srt_file(talk.subtitles).value();
        CHECK(joined(split) == joined(talk.lines));
        REQUIRE(split.size() == 4);
        CHECK(split[0].text == QUESTION);
        const SpeakerAnalysis found = talk.analysis();
        CHECK(found.speaker_of(1) == "SPEAKER_00"); // speaks twice
        CHECK(found.speaker_of(4) == "SPEAKER_00");
        CHECK(std::set{found.speaker_of(1), found.speaker_of(2), found.speaker_of(3)}.size() == 3);
        CHECK(found.segment_speakers.size() == 4);
        CHECK(found.source_audio == talk.project.folder / "voice/original.wav");
    }
    CHECK(talk.project.record()["speaker_count"] == 3);
    CHECK(!path_exists(emotions)); // all that told of the lines before they were split
    CHECK(!path_exists(gender_split_map_path(talk.project.folder)));
    CHECK(!path_exists(pre_edit_path(speaker_analysis_path(talk.project.folder))));
}

TEST_CASE("The lines of a remix are corrected once, when they have been split")
{
    FreshStart start;
    const Json remix{{"project_type", 4}, {"lines_corrected", false}};
    Talk without_account(remix);
    REQUIRE(without_account.run());
    CHECK(joined(read_srt_file(without_account.subtitles).value()) == joined(without_account.lines));

    REQUIRE(save_auth_token(start.service.sign_in("ann@example.org"), "ann@example.org"));
    Talk talk(remix);
    for (int run = 1; run <= 2; run++) {
        REQUIRE(talk.run());
        CHECK(read_srt_file(talk.subtitles).value().front().text == std::string(QUESTION) + " (corrected)");
    }
}

TEST_CASE("Speakers that the user counted are found in the voices alone")
{
    Talk talk(Json{{"num_speakers", 3}});
    fs::rename(talk.project.folder / "voice/original.wav", talk.project.folder / "voice/roformer_vocals.wav");
    REQUIRE(write_wav(talk.project.folder / "voice/original.wav", std::vector<std::int16_t>(16000), 16000));
    REQUIRE(talk.run());
    CHECK(talk.analysis().model.ends_with("+roformer-vocals"));
    CHECK(talk.project.record()["speaker_count"] == 3);
}

TEST_CASE("Films without speakers, and runs that end early")
{
    Talk talk;
    std::stop_source stop;
    stop.request_stop();
    CHECK(!talk.run(stop.get_token()));
    CHECK(!load_speaker_analysis(talk.project.folder).value());

    REQUIRE(
        write_wav(talk.project.folder / "voice/original.wav", std::vector<std::int16_t>(16000 * 12), 16000));
    REQUIRE(talk.run());
    CHECK(talk.analysis().turns.empty());
    CHECK(talk.analysis().speaker_of(1).empty());
    CHECK(read_srt_file(talk.subtitles).value().size() == 3);
}

TEST_CASE("Damaged speaker models are fetched anew")
{
    ::setenv("LUMASTRA_MODEL_HUB_URL", "http://127.0.0.1:9", 1); // nobody there: that it was tried is enough
    ::setenv("LUMASTRA_MODEL_HUB_MIRROR_URL", "http://127.0.0.1:9", 1);
    Talk talk;
    for (const char* model : {"sherpa-onnx-pyannote-segmentation-3.0/segmentation.onnx",
                              "3dspeaker-eres2net-onnx/speaker_embedding.onnx"}) {
        CAPTURE(model);
        make_model("speakers/make_speaker_models.py", {app_data_dir() / "models"});
        fs::resize_file(app_data_dir() / "models" / model, 1000);
        CHECK(talk.run().error().starts_with("[ERR_MODEL_DOWNLOAD] "));
    }
}

TEST_CASE("The feelings of all lines are kept beside the subtitles")
{
    Talk talk;
    const fs::path model = app_data_dir() / "models/sherpa-onnx-sense-voice-zh-en-ja-ko-yue-2024-07-17";
    fs::create_directories(model);
    make_model("speech/make_sensevoice_model.py", {model, "en"});
    REQUIRE(run_emotion_step(talk.project.context("emotion_recognition")));
    const Json emotions = read_json_file(talk.project.folder / "srt/emotions.json").value();
    REQUIRE(emotions.size() == 3);
    CHECK(emotions[2]["index"] == 3);
    CHECK(emotions[2]["emotion"] == "happy");
}
