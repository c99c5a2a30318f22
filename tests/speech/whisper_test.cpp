#include "speech/whisper_native.h"

#include "speech/fixtures.h"
#include "speech/whisper_postprocess.h"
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

std::vector<std::string> filtered(const std::string& text)
{
    return texts(filter_hallucinations({{text, 0s, 2s}}));
}

std::string repeated(std::string_view text, int times)
{
    std::string all;
    while (times-- > 0)
        all += text;
    return all;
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
    for (const char* invented : {"[Music]", "(Birds chirping)", "(Music playing.)", "[Musik]", "（音乐）"})
        CHECK(filtered(invented).empty());
    for (const std::string said :
         {"[Speaker 1]", "Stop! Stop! Stop!", "네, 네, 네.", "no, no, no, no.", "I have to go now. Bye bye!",
          "Thanks for watching!", "Go! Go! Go! Go! Go! Go! Go! Go! Go! Go!", "哈哈哈哈哈哈",
          "Turn the music on"})
        CHECK(filtered(said) == std::vector{said});

    CHECK(filtered("I said: " + repeated("let me go, ", 20) + "please") ==
          std::vector<std::string>{"I said: let me go, please"});
    CHECK(filtered(repeated("我们走吧，", 20)) == std::vector<std::string>{"我们走吧，"});
    std::vector<TimedSegment> loop(30, {"So we go on.", 0s, 2s});
    loop.push_back({"Yes.", 60s, 60s});
    loop.push_back({"Yes.", 120s, 121s});
    CHECK(texts(filter_hallucinations(loop)) == std::vector<std::string>{"So we go on.", "Yes.", "Yes."});
    CHECK(filter_hallucinations(loop)[1].end == 60300ms);
}

TEST_CASE("Long segments are cut where a reader would pause")
{
    struct Case {
        std::string text;
        std::chrono::milliseconds length;
        std::string pieces;
    };
    for (const auto& [text, length, pieces] : {
             Case{"A. B. C.", 24s, "A. 0-9000 | B. 9000-18000 | C. 18000-24000"},
             Case{"A. B. C.", 8s, "A. B. C. 0-8000"},
             Case{"They were wrong. On the first morning of spring, she saw the boat in the bay.", 9s,
                  "They were wrong. 0-1870 | On the first morning of spring, she saw the boat in the bay. "
                  "1870-9000"},
             Case{"... And Bo.", 9s, "... And 0-6545 | Bo. 6545-9000"},
             Case{"It costs 3.5 million, but Mr. Lee can pay.", 10s,
                  "It costs 3.5 million, 0-5238 | but Mr. Lee can pay. 5238-10000"},
             Case{"然后我去了海边的老房子我告诉他我们已经把它卖给了城里的一些人他们明年夏天想在那里开一家小旅"
                  "馆",
                  18s,
                  "然后我去了海边的老房子我告诉他 0-5869 | 我们已经把它卖给了城里的一些人 5869-11739 | "
                  "他们明年夏天想在那里开一家小旅馆 11739-18000"},
             Case{"彼は昨日東京で新しい仕事を始めたと言っていましたけど本当かどうかは分かりません", 18s,
                  "彼は昨日東京で新しい仕事を 0-6000 | 始めたと言っていましたけど 6000-12000 | "
                  "本当かどうかは分かりません 12000-18000"},
             Case{"so then I went down to the old house by the sea and I told him that we had sold it to "
                  "some people from the city who wanted to open a small hotel there next summer",
                  18s,
                  "so then I went down to the old house by the sea 0-5333 | and I told him that we had sold "
                  "it to some people from the city 5333-12444 | who wanted to open a small hotel there next "
                  "summer 12444-18000"},
             Case{std::string(120, 'x'), 9s, std::string(120, 'x') + " 0-9000"},
         }) {
        CAPTURE(text);
        CHECK(pieces_of(text, length) == pieces);
    }
}

TEST_CASE("Whisper hears a sound")
{
    TemporaryFolder folder;
    fs::create_directories(folder / "models/whisper-ggml-small");
    fs::path model = folder / "models/whisper-ggml-small/ggml-small.bin";
    make_model("speech/make_whisper_model.py", {model, "zh", " 雖然他說", "2.5"});
    auto sound = [&](const char* duration) {
        ffmpeg({"-f", "lavfi", "-i", fmt::format("sine=d={}", duration), "-ar", "16000", folder / "a.wav"});
        return load_speech(folder / "a.wav", {}).value();
    };
    Speech speech = sound("2.5");
    WhisperRequest request{"auto", "small", folder / "models"};

    std::vector<int> steps;
    auto progress = [&](int percent) { steps.push_back(percent); };
    const Recognition heard = recognize_with_whisper(speech, request, progress, {}).value();
    CHECK(heard.language == "zh");
    CHECK(heard.lines == std::vector<TimedSegment>{{"雖然他說", 0ms, 2500ms}});
    CHECK(steps == std::vector{100});

    SUBCASE("The language as others write it")
    {
        for (auto [told, language] :
             {std::pair{"en-US", "en"}, {"DE", "de"}, {"unknown", "zh"}, {"", "zh"}}) {
            request.language = told;
            CHECK(recognize_with_whisper(speech, request, progress, {}).value().language == language);
        }
    }
    SUBCASE("A film that opens with silence")
    {
        std::vector<float>& samples = speech.samples;
        samples.insert(samples.begin(), 31 * Speech::SAMPLE_RATE, 0);
        CHECK(recognize_with_whisper(speech, request, progress, {}).value().language == "zh");
    }
    SUBCASE("Nobody speaks behind the end")
    {
        CHECK(recognize_with_whisper(sound("30"), request, progress, {}).value().lines.size() == 1);
        CHECK(recognize_with_whisper(sound("2"), request, progress, {}).value().lines[0].end == 2s);
    }
    SUBCASE("Cancelling while it works")
    {
        std::stop_source stop;
        auto stop_at_once = [&](int) { stop.request_stop(); };
        CHECK(recognize_with_whisper(sound("90"), request, stop_at_once, stop.get_token()).error().kind ==
              ErrorKind::Cancelled);
    }
    SUBCASE("Damaged and missing models")
    {
        fs::resize_file(model, 4'000'000);
        CHECK(recognize_with_whisper(speech, request, progress, {}).error() ==
              "Failed to create Whisper context: Failed to create a new whisper context.");
        request.model = "../whisper-ggml-small/ggml-small";
        CHECK(recognize_with_whisper(speech, request, progress, {})
                  .error()
                  .starts_with("Whisper model not found at "));
    }
}
