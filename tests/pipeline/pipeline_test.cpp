#include "pipeline/pipeline.h"

#include <map>
#include <thread>

#include "base/error_text.h"
#include "pipeline/flow.h"
#include "pipeline/project_files.h"
#include "pipeline/step_marks.h"
#include "pipeline/take_edits.h"
#include "projects/project_edit.h"
#include "run_fixture.h"
#include "subtitles/srt.h"

using namespace std::chrono_literals;

namespace {

// A retry whose run ends at once: what it left in the project.
Result<> retry(RunFixture& project, const std::string& step)
{
    Tasks tasks;
    RunControl runs([](auto&&...) { return RunOutcome{}; }, project.surroundings, tasks);
    Result<> answer = retry_pipeline_step(runs, project.id, step);
    tasks.stop();
    return answer;
}

Result<> start(RunFixture& project)
{
    Tasks tasks;
    RunControl runs([](auto&&...) { return RunOutcome{}; }, project.surroundings, tasks);
    Result<> answer = start_pipeline(runs, project.id);
    tasks.stop();
    return answer;
}

void make_files(const RunFixture& project, std::initializer_list<const char*> files)
{
    for (const char* file : files) {
        fs::create_directories((project.folder / file).parent_path());
        write_file(project.folder / file, "made").value();
    }
}

std::string texts_of(const fs::path& subtitles)
{
    const std::vector<SrtCue> lines = read_srt_file(subtitles).value();
    std::vector<std::string> texts;
    for (const SrtCue& line : lines)
        texts.push_back(line.text);
    return fmt::format("{}", fmt::join(texts, ", "));
}

}

TEST_CASE("A retry runs from its step on, and calls nothing done that never ran")
{
    struct Case {
        int type, done;
        Json settings;
        const char* step;
        int mark;
    };
    for (auto& [type, done, settings, step, mark] : {
             Case{3, 16, {}, "audio_extract", 0}, Case{3, 16, {}, "subtitle_burn", 15},
             Case{3, 13, {}, "subtitle_burn", 13}, // the correction is still to come
             Case{1, 0, {}, "tts_synthesis", 0}, Case{1, 14, {}, "translation", 10},
             Case{1, 10, {}, "tts_synthesis", 10}, // not translated yet
             Case{4, 9, {{"enable_emotion_recognition", true}}, "tts_synthesis", 9},
             Case{4, 9, {}, "tts_synthesis", 10}, // emotions are switched off
         }) {
        CAPTURE(type);
        CAPTURE(step);
        Json data{{"project_type", type}};
        if (settings.is_object())
            data.update(settings);
        RunFixture project(data);
        project.set({{"complete_step", done}, {"status", 20}, {"failed_step", step}});
        REQUIRE(retry(project, step));
        CHECK(project.mark() == mark);
        CHECK(project.record()["failed_step"] == nullptr);
        CHECK(project.status() != ProjectStatus::Failed); // a page that opens now must follow the run
    }
}

TEST_CASE("A retry removes what the steps make anew")
{
    RunFixture project;
    auto all = {"srt/original.srt", "srt/original_corrected.srt", "srt/speakers.json", "video/target.mp4"};
    make_files(project, all);
    REQUIRE(retry(project, "subtitle_burn"));
    CHECK(fs::exists(project.folder / "srt/original_corrected.srt")); // holds the user's own edits
    REQUIRE(retry(project, "subtitle_recognition"));
    CHECK_FALSE(fs::exists(project.folder / "srt/original.srt"));
    CHECK(fs::exists(project.folder / "video/talk.mp4"));
    CHECK(fs::exists(project.folder / "video/target.mp4")); // until there is a new one
}

TEST_CASE("Whatever the editor has changed is in the film after any later start")
{
    const std::string line = "1\n00:00:01,000 --> 00:00:02,000\n", old = line + "Old\n",
                      edited = line + "New\n";
    auto setting = [](const std::string& name, const std::string& value) {
        return std::map<std::string, std::string>{
            {"project_edit.json", fmt::format(R"({{"{0}": {1}, "_edited_fields": ["{0}"]}})", name, value)}};
    };
    struct Case {
        int type, done;
        std::map<std::string, std::string> files;
        int mark;
    };
    for (auto& [type, done, files, mark] : {
             Case{1, 14, setting("target_role", R"("amy")"), 11},
             Case{1, 14, setting("subtitle_position_mode", R"("top")"), 12},
             Case{1, 14, {{"srt/target.srt", old}, {"srt/target_edit.srt", edited}}, 11},
             Case{4,
                  14,
                  {{"srt/original.srt.pre_edit", old},
                   {"srt/original.srt", edited},
                   {"srt/target_edit.srt", edited}},
                  10}, // the lines that a remix says are those that were heard
             Case{3,
                  16,
                  {{"srt/original_corrected.srt.pre_edit", old}, {"srt/original_corrected.srt", edited}},
                  15},
             Case{4, 14, {{"srt/target.srt", edited}, {"srt/target.srt.tts_snapshot", old}}, 10}, // imported
             // An old project's own lines are those that were spoken.
             Case{1, 13, {{"target.srt", old}, {"srt/target.srt.tts_snapshot", old}}, 13},
             // Steps that were switched on.
             Case{1, 12, setting("enable_multi_speaker", "true"), 8},
             Case{1, 7, setting("enable_multi_speaker", "true"), 7}, // not passed yet
             Case{3, 14, setting("enable_subtitle_remove", "true"), 11},
         }) {
        CAPTURE(files.begin()->first);
        for (bool starts : {false, true}) {
            RunFixture project(Json{{"project_type", type}});
            project.set({{"complete_step", done}, {"status", 19}});
            make_files(project, {"srt/original.srt"});
            for (const auto& [file, text] : files)
                write_file(project.folder / file, text).value();
            const char* last = type == 3 ? "subtitle_burn" : "video_merge";
            if (starts &&
                done > mark) { // killed on the way, it leaves no film that seems to have the new words
                project.set({{"status", 17}});
                REQUIRE(take_edits(project.id));
                CHECK_FALSE(has_ended(project.status()));
            }
            REQUIRE((starts ? start(project) : retry(project, last)).has_value());
            CHECK(project.mark() == mark);
            CHECK(read_edit_flags(project.id).value() == EditFlags());
        }
    }
}

TEST_CASE("Lines that the user put right are burned as they are")
{
    for (bool starts : {false, true}) {
        RunFixture project;
        make_files(project, {"srt/original.srt.pre_edit"}); // the service had corrected nothing
        write_file(project.folder / "srt/original.srt", "edited").value();
        project.set({{"complete_step", 16}});
        REQUIRE((starts ? start(project) : retry(project, "subtitle_burn")).has_value());
        CHECK(read_file(project.folder / "srt/original_corrected.srt") == "edited");
        CHECK(project.mark() == 15);
    }
}

TEST_CASE("Without the correction a film shows what was recognised, and the user's own lines")
{
    auto lines = [](const char* first, const char* second) {
        return fmt::format("1\n00:00:01,000 --> 00:00:02,000\n{}\n\n2\n00:00:03,000 --> 00:00:04,000\n{}\n",
                           first, second);
    };
    RunFixture project;
    const fs::path srt = project.folder / "srt", corrected = srt / "original_corrected.srt";
    make_files(project, {"srt/original.srt"});
    write_file(srt / "original.srt", lines("helo", "ther")).value();
    write_file(pre_edit_path(corrected), lines("Hello", "there")).value();
    write_file(corrected, lines("Hi", "there")).value();
    project.set({{"complete_step", 16}});
    REQUIRE(start(project)); // the user's line in the film that the service has corrected
    CHECK(texts_of(corrected) == "Hi, there");

    write_file(project.folder / "project_edit.json",
               R"({"enable_srt_correction": false, "_edited_fields": ["enable_srt_correction"]})")
        .value();
    REQUIRE(start(project));
    CHECK_FALSE(path_exists(corrected));
    CHECK(texts_of(srt / "original.srt") == "Hi, ther");
    CHECK(project.mark() == 15);
    CHECK(read_edit_flags(project.id).value() == EditFlags());
}

TEST_CASE("Retries that are refused change nothing")
{
    RunFixture project, other;
    project.set({{"complete_step", 16}});
    CHECK(retry(project, "translation").error() == "[ERR_INVALID_STEP] Unknown pipeline step: translation");
    Tasks tasks;
    RunControl runs(
        [](const std::string&, std::stop_token stop) -> Result<RunOutcome> {
            wait_for(stop, 1min);
            return RunOutcome{};
        },
        project.surroundings, tasks);
    CHECK(retry_pipeline_step(runs, "unknown", "audio_extract").error() == "Project unknown not found");
    REQUIRE(start_pipeline(runs, other.id));
    CHECK(retry_pipeline_step(runs, project.id, "audio_extract").error() ==
          "[ERR_PIPELINE_BUSY] Pipeline is already running");
    CHECK(start_pipeline(runs, project.id).error() == "[ERR_PIPELINE_BUSY] Pipeline is already running");
    CHECK(project.mark() == 16);

    CHECK(retry_pipeline_step(runs, other.id, "audio_extract")); // its own run makes way
    CHECK(runs.running_project() == other.id);
    tasks.stop();
}

TEST_CASE("A run whose record tells its end makes way for the next")
{
    RunFixture project, other;
    Tasks tasks;
    RunControl runs(
        [](const std::string& id, std::stop_token) -> Result<RunOutcome> {
            record_run_end(id, ProjectStatus::Cancelled);
            std::this_thread::sleep_for(100ms);
            return std::unexpected(user_cancelled_error());
        },
        project.surroundings, tasks);
    for (const std::string& id : {project.id, project.id, other.id}) {
        REQUIRE(start_pipeline(runs, id));
        while (ProjectStatus{load_project_record(id)->at("status")} != ProjectStatus::Cancelled)
            std::this_thread::sleep_for(1ms);
    }
    tasks.stop();
}

TEST_CASE("Clean-up never takes the source video")
{
    RunFixture project;
    constexpr std::string_view OUTPUTS[] = {"video/*.mp4"};
    make_files(project, {"video/cleaned.mp4"});
    clean_outputs(OUTPUTS, project.folder, project.record());
    CHECK(read_file(project.folder / "video/talk.mp4") == "a film");
    CHECK_FALSE(fs::exists(project.folder / "video/cleaned.mp4"));
}

TEST_CASE("Projects that a crash left running can be continued")
{
    struct Case {
        int type, status, done, recovered;
    };
    std::vector<std::pair<std::unique_ptr<RunFixture>, Case>> projects;
    for (const Case& given : {
             Case{1, 9, 8, 8}, Case{3, 21, 15, 24}, Case{3, 21, 0, 1}, Case{3, 7, 11, 4},
             Case{1, 31, 8, 31}, // a tool's
             Case{1, 20, 8, 20}, // ended
         }) {
        auto project = std::make_unique<RunFixture>(Json{{"project_type", given.type}});
        project->set({{"status", given.status}, {"complete_step", given.done}});
        projects.emplace_back(std::move(project), given);
    }
    Tasks tasks;
    RunControl runs([](auto&&...) { return RunOutcome{}; }, {}, tasks);
    recover_stale_projects(runs);
    for (auto& [project, given] : projects) {
        CAPTURE(given.status);
        CAPTURE(given.done);
        CHECK(std::to_underlying(project->status()) == given.recovered);
    }
}

TEST_CASE("Of what was moved aside the newest five stay")
{
    TemporaryFolder folder;
    for (int i = 1; i <= 7; i++)
        REQUIRE(write_file(
            folder / fmt::format("a.wav.{}-{}-{}", i % 2 ? "rejected" : "unpublished", 9 - i, 98 + i), ""));
    for (const char* other : {"a.wav", "a.wav.bak", "a.wav.rejected-1-x", "b.wav.rejected-1-1"})
        REQUIRE(write_file(folder / other, ""));
    prune_preserved_outputs(folder.path(), "a.wav");
    CHECK(folder_entries(folder.path()).size() == 9);
    CHECK_FALSE(path_exists(folder / "a.wav.rejected-8-99"));
    CHECK_FALSE(path_exists(folder / "a.wav.unpublished-7-100"));
}
