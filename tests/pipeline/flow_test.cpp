#include "account/service.h"
#include "run_fixture.h"
#include "support/media_files.h"
#include "support/shortage.h"

namespace {

using Story = std::vector<std::string>;

// The flow of subtitle projects with bodies that only write the step's file.
struct FakeFlow {
    Flow flow = flow_of(ProjectType::VideoSubtitle);
    std::vector<std::string> worked;
    std::string fails_at, cancelled_at;
    std::stop_source stop;

    FakeFlow()
    {
        for (FlowStep& step : flow.steps)
            step.body = [this](const StepContext& context) { return work(context); };
    }

    FakeFlow(const FakeFlow&) = delete;

    FlowStep& step(std::string_view key) { return *std::ranges::find(flow.steps, key, &FlowStep::key); }

    Result<> work(const StepContext& context)
    {
        constexpr std::pair<std::string_view, const char*> FILES[] = {
            {"audio_extract", "voice/original.wav"},
            {"subtitle_recognition", "srt/original.srt"},
            {"subtitle_correction", "srt/original_corrected.srt"},
            {"subtitle_burn", "video/target.mp4"},
        };
        worked.emplace_back(context.step);
        context.report(50);
        for (auto [step, file] : FILES)
            if (step == context.step) {
                fs::create_directories((context.project_dir / file).parent_path());
                write_file(context.project_dir / file, "made").value();
            }
        if (context.step == fails_at)
            return failure("it broke");
        if (context.step == cancelled_at) {
            stop.request_stop();
            return failure("cancelled"); // as ffmpeg says it
        }
        return {};
    }

    Result<RunOutcome> run(RunFixture& project)
    {
        worked.clear();
        stop = {};
        return run_flow(flow, project.id, stop.get_token(), project.surroundings);
    }
};

const Story ALL_STEPS = {"audio_extract", "subtitle_recognition", "subtitle_correction", "subtitle_burn"};

}

TEST_CASE("A run walks all steps once")
{
    RunFixture project;
    FakeFlow flow;
    fs::path abandoned = project.folder / "voice/speakers/Ann.wav.temp_1_234.tmp";
    fs::path kept = project.folder / "video/holiday.temp_cut.mp4";
    fs::create_directories(abandoned.parent_path());
    write_file(abandoned, "half").value();
    write_file(kept, "the user's own").value();
    REQUIRE(flow.run(project));
    CHECK_FALSE(fs::exists(abandoned));
    CHECK(fs::exists(kept));
    CHECK(flow.worked == ALL_STEPS);
    CHECK(project.status() == ProjectStatus::Completed);
    CHECK(project.mark() == 16);
    CHECK(project.record()["progress_pct"] == 100);
    CHECK(project.synced == ProjectStatus::Completed);
    CHECK(project.story() == Story{"audio_extract running", "audio_extract completed",
                                   "subtitle_recognition running", "subtitle_recognition completed",
                                   "subtitle_correction running", "subtitle_correction completed",
                                   "subtitle_burn running", "subtitle_burn completed"});

    std::vector<int> percents;
    for (const PipelineEvent& event : project.events)
        if (event["event"] == "step_progress")
            percents.push_back(event["percent"]);
    CHECK(percents == std::vector<int>{1, 5, 25, 46, 55, 63, 81, 100, 100});

    REQUIRE(flow.run(project));
    CHECK(flow.worked.empty());
    CHECK(project.status() == ProjectStatus::Completed);

    fs::remove(project.folder / "srt/original.srt"); // whatever the record says, there is nothing to burn
    REQUIRE(flow.run(project));
    CHECK(flow.worked == Story{"subtitle_recognition", "subtitle_correction", "subtitle_burn"});
}

TEST_CASE("Cancelled or failed in any step, the next run goes on there")
{
    for (const std::string& step : ALL_STEPS)
        for (bool cancel : {true, false}) {
            if (!cancel && step == "subtitle_correction")
                continue; // its failure ends no run
            CAPTURE(step);
            CAPTURE(cancel);
            RunFixture project;
            FakeFlow flow;
            (cancel ? flow.cancelled_at : flow.fails_at) = step;
            auto ended = flow.run(project);
            REQUIRE_FALSE(ended);
            CHECK((ended.error().kind == ErrorKind::Cancelled) == cancel);
            CHECK(project.status() == (cancel ? ProjectStatus::Cancelled : ProjectStatus::Failed));
            CHECK(project.synced == project.status());
            CHECK(project.record()["failed_step"] == (cancel ? Json(nullptr) : Json(step)));
            CHECK(fs::exists(project.folder / "video/talk.mp4"));
            CHECK(project.story().back() == (cancel ? step + " cancelled" : "step_retry_available"));

            flow.cancelled_at = flow.fails_at = "";
            REQUIRE(flow.run(project));
            CHECK(flow.worked == Story(std::ranges::find(ALL_STEPS, step), ALL_STEPS.end()));
        }
}

TEST_CASE("A failed correction costs nothing, and a later one is burned")
{
    RunFixture project;
    FakeFlow flow;
    flow.fails_at = "subtitle_correction";
    flow.step("subtitle_correction").body = [&](const StepContext&) {
        return Result<>(failure("service gone"));
    };
    REQUIRE(flow.run(project));
    CHECK(std::ranges::count(project.story(), "subtitle_correction skipped") == 1);
    CHECK(flow.worked.back() == "subtitle_burn");
    CHECK(project.record()["skipped_steps"].size() == 1); // the run's page says so later, too

    REQUIRE(flow.run(project)); // fails again: the video is as good as before
    CHECK(flow.worked.empty());
    CHECK(project.mark() == 16);

    FakeFlow mended;
    REQUIRE(mended.run(project));
    CHECK(mended.worked == Story{"subtitle_correction", "subtitle_burn"});
    CHECK(project.record()["skipped_steps"].empty());

    // What works may lack something, too.
    project.set({{"complete_step", 15}});
    mended.step("subtitle_burn").body = [](const StepContext& context) -> Result<> {
        context.tell({"pale"});
        return {};
    };
    REQUIRE(mended.run(project));
    CHECK(project.record()["skipped_steps"] == Json{{"subtitle_burn", "pale"}});
}

TEST_CASE("What a run cannot start with")
{
    FakeFlow flow;
    flow.step("speaker_diarize").rules.ready = [](const Json&) { return Result<>(not_logged_in()); };
    struct Case {
        Json fields;
        const char* error;
    };
    for (auto& [fields, error] : {
             Case{{{"original_video_filename", "../../talk.mp4"}}, "Invalid video filename: ../../talk.mp4"},
             Case{{{"original_video_filename", nullptr}, {"source_file", "/a/../talk.mp4"}},
                  "Invalid source_file path: /a/../talk.mp4"},
             Case{{{"original_video_filename", nullptr}, {"source_file", nullptr}},
                  "[ERR_FILE_NOT_FOUND] Missing video file information"},
             Case{{{"original_video_filename", nullptr}, {"source_file", "/gone.mp4"}},
                  "[ERR_SOURCE_MISSING] /gone.mp4"},
             Case{{{"enable_multi_speaker", true}}, "[ERR_AUTH_REQUIRED] Not logged in"},
         }) {
        RunFixture project;
        project.set(fields);
        auto ended = flow.run(project);
        REQUIRE_FALSE(ended);
        CHECK(ended.error() == error);
        CHECK(flow.worked.empty());
        // The page that opens later tells the same, and offers to try again.
        CHECK(project.record()["error_message"] == error);
        CHECK(project.story().back() == "step_retry_available");
    }
    RunFixture project;
    project.surroundings.probe = [](auto&) -> Result<MediaInfo> { return MediaInfo{.has_audio = true}; };
    CHECK(flow.run(project).error().starts_with("[ERR_NO_PICTURES]"));
    project.surroundings.probe = [](auto&) -> Result<MediaInfo> { return MediaInfo{}; };
    CHECK(flow.run(project).error().starts_with("[ERR_MEDIA_UNREADABLE]"));
    CHECK(flow.worked.empty());

    RunFixture robbed; // the film goes away during the run
    flow.step("subtitle_burn").body = [](const StepContext& context) -> Result<> {
        fs::remove(context.video);
        return failure("ffmpeg failed");
    };
    CHECK(flow.run(robbed).error().starts_with("[ERR_SOURCE_MISSING]"));
}

TEST_CASE("A flow pauses, hands things over, and tidies up behind a step")
{
    struct Recognizer {
        explicit Recognizer(int& alive_) : alive(alive_) { ++alive; }
        ~Recognizer() { --alive; }
        int& alive;
    };
    static int tidied;
    static constexpr PauseRule LOOK{"looked", "pipeline.msg.phase1_complete",
                                    [](const Json& project) { return !project.contains("batch_unattended"); },
                                    ProjectStatus::SubtitlesRecognized};
    int alive = 0;
    std::vector<std::string> found;
    bool fails = true;
    Flow flow{.tag = "Test", .start_report = "Started", .step_report = "Step"};
    flow.steps = {
        {"listen", 1, 50, ProjectStatus::ExtractingAudio, ProjectStatus::AudioExtracted,
         [&](const StepContext& context) -> Result<> {
             context.hand_over.leave(std::make_shared<Recognizer>(alive));
             return {};
         }},
        {"look",
         2,
         25,
         ProjectStatus::IdentifyingSpeakers,
         ProjectStatus::SpeakersIdentified,
         [&](const StepContext& context) -> Result<> {
             found.push_back(context.hand_over.take<Recognizer>() ? "recognizer" : "nothing");
             context.hand_over.leave(std::make_shared<Recognizer>(alive));
             return {};
         },
         {},
         {.pause = &LOOK}},
        {"speak",
         3,
         25,
         ProjectStatus::GeneratingAudio,
         ProjectStatus::AudioGenerated,
         [&](const StepContext& context) -> Result<> {
             found.push_back(context.hand_over.take<Recognizer>() ? "recognizer" : "nothing");
             return fails ? Result<>(failure("no voice")) : Result<>{};
         },
         {},
         {.wording = "_voice", .afterwards = [] { ++tidied; }}},
    };
    auto run = [&](RunFixture& project) { return run_flow(flow, project.id, {}, project.surroundings); };

    RunFixture project(Json{{"project_type", 4}});
    CHECK(run(project).value().paused);
    CHECK(project.status() == ProjectStatus::SubtitlesRecognized);
    CHECK(project.story() == Story{"active_steps", "listen running", "listen completed", "look running",
                                   "look completed", "looked paused"});
    CHECK(alive == 0);

    project.events.clear();
    CHECK_FALSE(run(project)); // goes on, and finds nothing of the run before
    CHECK(tidied == 1);
    fails = false;
    CHECK_FALSE(run(project).value().paused);
    CHECK(tidied == 2);
    CHECK(found == Story{"recognizer", "nothing", "nothing"});
    CHECK(project.status() == ProjectStatus::Completed);
    CHECK(std::ranges::count(project.events, "pipeline.speak.done_voice",
                             [](const PipelineEvent& event) { return event.value("message_id", ""); }) == 1);
    CHECK(project.events[1]["percent"] == 50); // of a step that was done before

    RunFixture unattended(Json{{"project_type", 4}, {"batch_unattended", true}});
    CHECK_FALSE(run(unattended).value().paused);
    CHECK(found.back() == "recognizer");
    CHECK(alive == 0);
}

TEST_CASE("A full disk is named as such, and the run has ended for whoever asks")
{
    RunFixture project;
    std::optional<FullDisk> disk;
    FakeFlow flow;
    flow.flow.steps[0].body = [&](const StepContext&) {
        disk.emplace();
        return Result<>(failure("Failed to write the sound: {}", system_error(ENOSPC)));
    };
    CHECK(flow.run(project).error().starts_with("[ERR_DISK_FULL] "));
    auto stored = [&] { return read_json_file(project.folder / "project.json").value(); };
    CHECK(stored()["status"] == ProjectStatus::ExtractingAudio);
    CHECK(project.status() == ProjectStatus::Failed);
    CHECK(project.record()["error_message"].get<std::string>().starts_with("[ERR_DISK_FULL] "));
    disk.reset();
    project.set({{"volume_adjustment", 10}}); // whatever is written next
    CHECK(stored()["status"] == ProjectStatus::Failed);
    CHECK(stored()["failed_step"] == "audio_extract");
}

TEST_CASE("Only what cannot fit is refused, however large the source")
{
    RunFixture project;
    const double free = static_cast<double>(fs::space(project.folder).available);
    const fs::path source = project.folder / "video/talk.mp4";
    make_media(source, "-f lavfi -i testsrc2=s=64x64:d=1");
    fs::resize_file(source, static_cast<std::uintmax_t>(free * 4)); // with nothing behind the film
    double hours = 1;
    project.surroundings.probe = [&](auto&) -> Result<MediaInfo> {
        return MediaInfo{.duration = hours * 3600,
                         .video = VideoStream{.width = 1920, .height = 1080, .fps = 25, .codec = "h264"},
                         .has_audio = true};
    };
    FakeFlow flow;
    FlowStep& last = flow.flow.steps.back();
    last.rules.copies_pictures = true;
    CHECK(flow.run(project).error().starts_with("[ERR_DISK_FULL] "));
    last.rules.copies_pictures = false;
    CHECK(flow.run(project));
    CHECK(flow.worked == ALL_STEPS);

    fs::remove(project.folder / last.rules.result);
    hours = free; // bytes
    CHECK(flow.run(project).error().starts_with("[ERR_DISK_FULL] "));
}

TEST_CASE("A step that ends by an exception has failed with its reason")
{
    RunFixture project;
    FakeFlow flow;
    flow.flow.steps[0].body = [](const StepContext&) -> Result<> { throw std::runtime_error("bad table"); };
    CHECK_FALSE(flow.run(project));
    CHECK(project.record()["failed_step"] == "audio_extract");
    CHECK(project.record()["error_message"] == "[ERR_PIPELINE_PANIC] Internal error: bad table");
}
