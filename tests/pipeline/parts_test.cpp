#include <doctest/doctest.h>

#include <thread>

#include "base/files.h"
#include "base/tasks.h"
#include "media/ffmpeg.h"
#include "pipeline/pipeline_event.h"
#include "pipeline/steps/correct_subtitles.h"
#include "pipeline/subtitle_position.h"
#include "shell/notification.h"
#include "support/event_capture.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

TEST_CASE("Rapid progress is thinned out, nothing else")
{
    ProgressThinner thinner;
    ProgressThinner::Time start{};
    auto take = [&](std::string_view key, int percent) {
        std::string through;
        for (const PipelineEvent& event : thinner.take(step_progress("p", key, percent), start))
            through += fmt::format("{}{} ", event["ui_key"].get<std::string>(), event["percent"].get<int>());
        return through;
    };
    CHECK(take("a", 10) == "a10 ");
    CHECK(thinner.release_due() == start + 200ms);
    CHECK(take("a", 20) == "");
    CHECK(take("a", 30) == "");
    CHECK(take("b", 40) == "");
    CHECK(take("a", 100) == "b40 a100 ");
    CHECK_FALSE(thinner.release_due());
    CHECK(take("b", 50) == "b50 ");
    CHECK(take("b", 60) == "");
    auto through = thinner.take(flow_finished("p"), start);
    REQUIRE(through.size() == 2);
    CHECK(through[0]["percent"] == 60);
    CHECK(json_text(through[1]) == R"({"event":"flow_finished","project_id":"p"})");
}

TEST_CASE("Events reach the pages, the held ones too")
{
    EventCapture pages;
    Tasks tasks;
    send_pipeline_event(step_progress("p", "a", 1));
    tasks.spawn("forwarder", forward_pipeline_events);
    send_pipeline_event(step_progress("p", "a", 2));
    for (int tries = 0; tries < 500 && pages.payloads("pipeline-event").size() < 2; ++tries)
        std::this_thread::sleep_for(10ms);
    CHECK(pages.payloads("pipeline-event").size() == 2);
}

TEST_CASE("Subtitles go where the picture is calm")
{
    TemporaryFolder folder;
    auto film = [&](const char* name, const char* filter) {
        run_ffmpeg({"-f", "lavfi", "-i", filter, "-t", "3", (folder / name).string()}, 60s).value();
        return detect_subtitle_position(folder / name, {}).value();
    };
    CHECK(film("calm.mp4", "color=gray:s=160x120") == "bottom");
    // Noise in the bottom quarter alone.
    CHECK(film("busy.mp4", "color=gray:s=160x120,geq=lum='if(gt(Y,89),255*random(1),128)':cb=128:cr=128") ==
          "top");
    // Subtitles that are in the picture already, for half of the time.
    CHECK(film("subtitled.mp4",
               "color=gray:s=640x360,drawtext=text='Where are you going tonight?':fontsize=20:"
               "fontcolor=white:borderw=1:x=(w-tw)/2:y=h-40:enable='lt(t,1.6)'") == "top");
    std::stop_source stop;
    stop.request_stop();
    CHECK_FALSE(detect_subtitle_position(folder / "calm.mp4", stop.get_token()));
}

TEST_CASE("The language of subtitles by their script")
{
    auto detect = [](const char* text) {
        SrtCue cue{.text = text};
        return detect_subtitle_language({&cue, 1});
    };
    CHECK(detect("") == "en");
    CHECK(detect("今日はいい天気ですね") == "ja");
    CHECK(detect("안녕하세요 中文") == "ko");
    CHECK(detect("今天天气很好") == "zh");
    CHECK(detect("Only 天 here") == "en");
}

TEST_CASE("A notification's text is an argument, never a command")
{
    TemporaryFolder folder;
    fs::path program = folder / "notify-send";
    write_file(program, "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"$0.said\"\n", 0755).value();
    std::string path = ::getenv("PATH");
    ::setenv("PATH", folder.path().c_str(), 1);
    auto sent = send_os_notification("--help", "It's ‘$(touch x)’ <b>", NotificationKind::Error);
    ::setenv("PATH", path.c_str(), 1);
    REQUIRE(sent);
    std::string said = read_file(folder / "notify-send.said").value();
    CHECK(said.ends_with("--icon=dialog-error\n--\n--help\nIt's ‘$(touch x)’ &lt;b&gt;\n"));
}
