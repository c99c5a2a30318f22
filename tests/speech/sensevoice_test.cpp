#include "speech/sensevoice_asr.h"

#include "base/log.h"
#include "speech/fixtures.h"
#include "speech/sensevoice_lines.h"
#include "speech/sherpa_onnx.h"
#include "support/temporary_folder.h"

namespace {

std::string text_of(const std::vector<SpeechSegment>& chunks)
{
    std::string text;
    for (auto [start, end] : chunks)
        text += fmt::format("{}{}-{}", text.empty() ? "" : " ", start, end);
    return text;
}

std::string text_of(const std::vector<TimedSegment>& lines)
{
    std::string text;
    for (const TimedSegment& line : lines)
        text += fmt::format("{}{} {}-{}", text.empty() ? "" : " | ", line.text, line.start.count(),
                            line.end.count());
    return text;
}

}

TEST_CASE("Long sound is cut in the pauses")
{
    CHECK(text_of(fixed_chunks(45)) == "0-20 20-40 40-45");
    struct Case {
        std::vector<SpeechSegment> speech;
        const char* chunks;
    };
    for (const auto& [speech, chunks] : {
             Case{{{0, 5}, {6, 12}, {14, 22}}, "0-12 13.5-22"},
             Case{{{10, 55}}, "9.5-25 25.05-40 40.05-55"}, // three equal pieces
             Case{{{58, 70}, {80, 90}}, "57.5-60"},        // the sound ends at 60 s
             Case{{{61, 70}}, ""},
         })
        CHECK(text_of(pack_chunks(speech, 60)) == chunks);
}

TEST_CASE("Tokens become lines")
{
    struct Case {
        std::vector<TimedToken> tokens;
        const char* lines;
    };
    for (const auto& [tokens, lines] : {
             Case{{{1, "你"}, {2, "好，"}, {2.1, "世"}, {3, "界"}}, "你好， 1000-2050 | 世界 2100-3300"},
             Case{{{5, "a"}, {5.05, "."}, {5.1, " b"}, {6, "c"}}, "a. 5000-5200 | bc 5200-6300"},
             Case{{{0, "a"}, {1.2, "b"}, {2.5, "c"}}, "ab 0-1500 | c 2500-2800"}, // 1.2 s is no pause yet
             Case{{{0, ","}, {1, " "}, {2, "a"}}, "a 2000-2300"},
             Case{{{0, "3"}, {0.2, "."}, {0.4, "5"}, {0.6, "公"}, {0.8, "斤"}, {3, "。"}},
                  "3.5公斤。 0-3300"},
             Case{{{0, " one"},
                   {1, " two"},
                   {2, " three"},
                   {3, " four"},
                   {4, " five"},
                   {5, " six"},
                   {9, " ?"}},
                  "one two three 0-3000 | four five six ? 3000-9300"},
             Case{{}, ""},
         })
        CHECK(text_of(build_lines(tokens)) == lines);

    LogCapture log;
    std::vector<std::string> tokens = {"<|en|>", "▁a", "b", "<unk>", "c"};
    std::vector<float> times = {0, 1};
    auto placed = place_tokens(tokens, times, {10, 20});
    REQUIRE(placed.size() == 3);
    CHECK(placed[0].text == " a");
    CHECK(placed[1].time == 15);
    CHECK(placed[2].time == 20);
    CHECK(log.contains("length mismatch (5 vs 2)"));
}

TEST_CASE("A recording is recognised chunk by chunk")
{
    TemporaryFolder folder;
    make_model("speech/make_sensevoice_model.py", {folder.path(), "yue", "0.6:▁我們", "1.2:說", "1.8:。"});
    ffmpeg({"-stream_loop", "2", "-i", SPEECH, "-t", "30", folder / "a.wav"});
    const Speech speech = load_speech(folder / "a.wav", {}).value();
    auto recognizer = SenseVoiceRecognizer::create(folder.path()).value();

    std::vector<int> percents;
    auto progress = [&](int percent) { percents.push_back(percent); };
    const Recognition heard = recognize_with_sensevoice(speech, *recognizer, SILERO, progress, {}).value();
    CHECK(heard.language == "zh");
    REQUIRE(heard.lines.size() == 2);
    CHECK(heard.lines[0].text == "我們說。");
    CHECK(percents == std::vector{0, 50});

    fs::remove(folder / "tokens.txt");
    CHECK(SenseVoiceRecognizer::create(folder.path())
              .error()
              .starts_with("[ERR_FILE_NOT_FOUND] SenseVoice tokens not found: "));
}

// A member missing in our declarations would shift all that follow it.
TEST_CASE("Our declarations fit the library")
{
    CHECK(std::string(SherpaOnnxGetVersionStr()) == "1.13.8");
    TemporaryFolder folder;
    make_model("speech/make_sensevoice_model.py", {folder.path(), "en"});
    std::string model = folder / "model.int8.onnx", tokens = folder / "tokens.txt";
    SherpaOnnxOfflineRecognizerConfig options{};
    options.features = {16000, 80};
    options.model.tokens = tokens.c_str();
    options.model.sense_voice.model = model.c_str();
    options.rule_fars = "/none.far"; // near the end
    CHECK(SherpaOnnxCreateOfflineRecognizer(&options) == nullptr);
    options.rule_fars = nullptr;
    const SherpaOnnxOfflineRecognizer* recognizer = SherpaOnnxCreateOfflineRecognizer(&options);
    CHECK(recognizer != nullptr);
    SherpaOnnxDestroyOfflineRecognizer(recognizer);
}
