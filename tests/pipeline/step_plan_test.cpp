#include "pipeline/step_plan.h"

#include <doctest/doctest.h>

#include "pipeline/flow.h"

TEST_CASE("The plan of a run follows the project's switches")
{
    struct Case {
        ProjectType type;
        const char* record;
        const char* steps;
        int total;
    };
    for (auto [type, record, steps, total] : {
             Case{ProjectType::VideoTrans, "{}",
                  "audio_extract vocals_separate subtitle_recognition translation tts_synthesis "
                  "subtitle_position video_merge ",
                  71},
             Case{ProjectType::VideoDub, R"({"enable_tts": 0, "enable_subtitle_remove": 1})",
                  "audio_extract subtitle_remove vocals_separate subtitle_recognition speaker_diarize "
                  "video_merge ",
                  78},
             // Neither a text nor 1.0 is a switch.
             Case{ProjectType::VideoSubtitle,
                  R"({"enable_srt_correction": "no", "enable_subtitle_remove": 1.0})",
                  "audio_extract subtitle_recognition subtitle_correction subtitle_burn ", 60},
         }) {
        PipelineProgress progress(flow_of(type), *parse_json(record));
        std::string found;
        int weight = 0;
        for (const FlowStep* step : progress.steps()) {
            found.append(step->key) += ' ';
            weight += step->weight;
        }
        CHECK(found == steps);
        CHECK(weight == total);
        CHECK(progress.overall_percent(progress.steps().back()->key, 250) == 100);
    }
    PipelineProgress progress(flow_of(ProjectType::VideoTrans), Json::object());
    CHECK(progress.overall_percent("translation", 50) == (33 + 3) * 100 / 71);
    CHECK(progress.overall_percent("speaker_diarize", 50) == 0);
}

TEST_CASE("How far a project is")
{
    struct Case {
        int status;
        ProjectType type;
        int complete_step;
        std::optional<int> percent;
    };
    for (auto [status, type, complete_step, percent] : {
             Case{17, ProjectType::VideoTrans, 0, 100},
             Case{9, ProjectType::VideoTrans, 8, std::nullopt}, // a step runs: its reports count
             Case{10, ProjectType::VideoTrans, 11, 39 * 100 / 71},
             Case{20, ProjectType::VideoTrans, 11, 39 * 100 / 71}, // a failure undoes nothing
             Case{8, ProjectType::VideoSubtitle, 13, 28 * 100 / 60},
             Case{8, ProjectType::VideoSubtitle, 8, 28 * 100 / 60}, // the same, written by an older version
             Case{31, ProjectType::SubtitleRemove, 0, 50},
             Case{32, ProjectType::VideoDownload, 0, 25},
         }) {
        CAPTURE(status);
        CHECK(compute_progress_pct(
                  {{"status", status}, {"project_type", type}, {"complete_step", complete_step}}) == percent);
    }
}
