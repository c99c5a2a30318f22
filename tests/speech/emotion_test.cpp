#include "speech/emotion_recognition.h"

#include "speech/fixtures.h"
#include "subtitles/srt.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

TEST_CASE("Each line gets the feeling that is heard in it")
{
    TemporaryFolder folder;
    make_model("speech/make_sensevoice_model.py", {folder.path(), "en"}); // hears nobody but happy people
    const std::vector<SrtCue> lines = {
        {1, 0s, 1s, "a"}, {2, 1s, 1150ms, "short"}, {3, 2s, 3s, "c"}, {4, 1h, 2h, "behind the end"}};
    REQUIRE(write_srt_file(folder / "a.srt", lines));
    EmotionRequest request{SPEECH, folder / "a.srt", folder.path(), {}};

    std::vector<int> percents;
    std::stop_source stop;
    auto progress = [&](int percent, std::string_view) { percents.push_back(percent); };
    auto emotions = recognize_emotions(request, progress, stop.get_token()).value();
    CHECK(percents == std::vector{0, 25, 50, 75, 100});
    CHECK(json_text(JsonRecord(emotions[0])) ==
          R"({"index":1,"start":0.0,"end":1.0,"emotion":"happy","event":"Speech","lang":"en"})");
    std::vector<std::string> heard;
    for (const SegmentEmotion& emotion : emotions)
        heard.push_back(emotion.emotion);
    CHECK(heard == std::vector<std::string>{"happy", "unknown", "happy", "unknown"});

    stop.request_stop();
    CHECK(!recognize_emotions(request, progress, stop.get_token()));
    REQUIRE(write_file(folder / "a.srt", ""));
    request.model_dir = "/none";
    CHECK(recognize_emotions(request, progress, {}).value().empty());
}
