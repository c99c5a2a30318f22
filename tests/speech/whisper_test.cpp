#include "speech/whisper_native.h"

#include "base/json.h"
#include "speech/fixtures.h"
#include "speech/whisper_postprocess.h"
#include "subtitles/srt.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

std::vector<std::string> texts(const std::vector<TimedSegment>& segments)
{
    std::vector<std::string> found;
    for (const TimedSegment& segment : segments)
        found.push_back(segment.text);
    return found;
}

bool survives(const std::string& text, std::chrono::milliseconds length = 2s)
{
    return !filter_hallucinations({{text, 0ms, length}}).empty();
}

// "A. 0-6000 | B. 6000-9000"
std::string pieces_of(const std::string& text, std::chrono::milliseconds length)
{
    std::string pieces;
    for (const TimedSegment& piece : split_long_segments({{text, 0ms, length}}))
        pieces += fmt::format("{}{} {}-{}", pieces.empty() ? "" : " | ", piece.text, piece.start.count(),
                              piece.end.count());
    return pieces;
}

}

TEST_CASE("What Whisper invents goes, what was said stays")
{
    for (const char* invented : {
             "[Music]",
             "(Birds chirping)",
             "(Music playing.)",
             "no, no, no, no.",
             "No, no, no, no.",
             "你好世界，你好世界啊，你好世界，你好世界啊",
             "one two three, two three one, three one two, one three two",
             "Thanks for watching!",
             "That was it. Thanks for watching.",
             "谢谢观看。",
         }) {
        CAPTURE(invented);
        CHECK_FALSE(survives(invented));
    }
    for (const char* said : {
             "[Speaker 1]",
             "Hello",
             "no, no.",
             "one two three, two three one, three one two",
             "I'm thanks for watching",
             "thanks for watching you",
             "!",
             "Turn the music on",
         }) {
        CAPTURE(said);
        CHECK(survives(said));
    }
    for (auto [length, kept] :
         {std::pair{0ms, false}, {299ms, false}, {300ms, true}, {30000ms, true}, {30001ms, false}})
        CHECK(survives("Hello", length) == kept);
    CHECK(texts(filter_hallucinations({{"a", 0s, 1s}, {"a", 1s, 2s}, {"b", 2s, 3s}, {"a", 3s, 4s}})) ==
          std::vector<std::string>{"a", "b", "a"});
}

TEST_CASE("Long segments are cut where a reader would pause")
{
    const std::string run(121, 'x');
    struct Case {
        std::string text;
        std::chrono::milliseconds length;
        std::string pieces;
    };
    for (const auto& [text, length, pieces] : {
             Case{"A. B. C.", 24s, "A. 0-6000 | B. 6000-15000 | C. 15000-24000"},
             Case{"A. B. C.", 8s, "A. B. C. 0-8000"},
             Case{"今天很好了明天再来吧", 16s, "今天很好了 0-8000 | 明天再来吧 8000-16000"},
             Case{run.substr(1), 9s, run.substr(1) + " 0-9000"},
             Case{run, 9s, run.substr(1) + " 0-8925 | x 8925-9025"},
             Case{run.substr(0, 100) + " " + run.substr(0, 99), 20s,
                  run.substr(0, 100) + " 0-10100 | " + run.substr(0, 99) + " 10100-20000"},
         }) {
        CAPTURE(text);
        CHECK(pieces_of(text, length) == pieces);
    }
}

TEST_CASE("Sound becomes subtitles")
{
    TemporaryFolder folder;
    fs::create_directories(folder / "models/whisper-ggml-small");
    fs::path model = folder / "models/whisper-ggml-small/ggml-small.bin";
    make_model("speech/make_whisper_model.py", {model, "zh", " 雖然他說", "2.5"});
    ffmpeg({"-f", "lavfi", "-i", "sine=d=2.5", "-ar", "16000", folder / "a.wav"});
    WhisperRequest request{folder / "a.wav", folder / "a.srt", "auto", "small", folder / "models"};

    std::vector<std::string> steps;
    auto progress = [&](int percent, std::string_view text) {
        steps.push_back(fmt::format("{} {}", percent, text));
    };
    CHECK(transcribe_with_whisper(request, progress, {}).value() == "zh");
    CHECK(*read_file(request.output) == "1\n00:00:00,000 --> 00:00:02,500\n虽然他说\n\n");
    Json raw = read_json_file(folder / "asr_raw.json").value();
    CHECK(raw["segments"] == Json{{{"start_ms", 0}, {"end_ms", 2500}, {"text", "雖然他說"}}});
    CHECK(raw["audio_duration_sec"] == 2.5);
    CHECK(steps == std::vector<std::string>{"5 Loading audio...", "10 Starting transcription...",
                                            "85 Transcribing: 雖然他說", "90 Writing subtitles...",
                                            "100 Transcription complete"});

    SUBCASE("The language as others write it")
    {
        for (auto [told, heard] : {std::pair{"en-US", "en"}, {"DE", "de"}, {"unknown", "zh"}, {"", "zh"}}) {
            request.language = told;
            CHECK(transcribe_with_whisper(request, progress, {}).value() == heard);
        }
    }
    SUBCASE("Nobody speaks behind the end")
    {
        ffmpeg({"-y", "-f", "lavfi", "-i", "sine=d=30", "-ar", "44100", request.input});
        REQUIRE(transcribe_with_whisper(request, progress, {}));
        CHECK(read_json_file(folder / "asr_raw.json").value()["segments"].size() == 1);
        ffmpeg({"-y", "-f", "lavfi", "-i", "sine=d=2", "-ar", "16000", request.input});
        REQUIRE(transcribe_with_whisper(request, progress, {}));
        CHECK(read_json_file(folder / "asr_raw.json").value()["segments"][0]["end_ms"] == 2000);
    }
    SUBCASE("Cancelling while it works")
    {
        std::stop_source stop;
        auto stop_at_ten = [&](int percent, std::string_view) { percent == 10 && stop.request_stop(); };
        fs::remove(request.output);
        CHECK(transcribe_with_whisper(request, stop_at_ten, stop.get_token()).error() ==
              "Whisper transcription cancelled by user");
        CHECK_FALSE(fs::exists(request.output));
    }
    SUBCASE("Damaged and missing models")
    {
        fs::resize_file(model, 4'000'000);
        CHECK(transcribe_with_whisper(request, progress, {}).error() ==
              "Failed to create Whisper context: Failed to create a new whisper context.");
        request.model = "../whisper-ggml-small/ggml-small";
        CHECK(transcribe_with_whisper(request, progress, {})
                  .error()
                  .starts_with("Whisper model not found at "));
    }
}
