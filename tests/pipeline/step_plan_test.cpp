/*
 * Checks which steps a run gets from its project type and switches, how their weights make up an
 * overall percentage, and how a stored record is turned into progress. The first test builds a
 * PipelineProgress from a flow and a record and walks its steps; the second gives read_progress
 * whole records, which it changes in place. Both go through tables of cases, so a new rule can be
 * covered by a new row.
 */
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
            // Each key is followed by a blank, which is why the expected texts end in one.
            found.append(step->key) += ' ';
            weight += step->weight;
        }
        CHECK(found == steps);
        CHECK(weight == total);
        // A report above 100 on the last step must not push the total past 100.
        CHECK(progress.overall_percent(progress.steps().back()->key, 250) == 100);
    }
    PipelineProgress progress(flow_of(ProjectType::VideoTrans), Json::object());
    // 33 is the weight of the three steps before the translation and 3 is half of its own 6, so
    // 3600 / 71 gives 50 in whole numbers.
    CHECK(progress.overall_percent("translation", 50) == (33 + 3) * 100 / 71);
    // This plan has no such step, so a report from it counts for nothing.
    CHECK(progress.overall_percent("speaker_diarize", 50) == 0);
}

TEST_CASE("How far a project is")
{
    struct Case {
        ProjectType type;
        int status, stored;
        Json percent;
        int mark;
    };
    using enum ProjectType;
    for (const auto& [type, status, stored, percent, mark] : {
             Case{VideoTrans, 17, 0, 100, 0},
             Case{VideoTrans, 9, 8, nullptr, 8}, // a step runs: its reports count
             Case{VideoTrans, 10, 11, 39 * 100 / 71, 11},
             Case{VideoTrans, 20, 11, 39 * 100 / 71, 11}, // a failure undoes nothing
             Case{VideoSubtitle, 8, 13, 28 * 100 / 60, 13},
             // Written by older versions.
             Case{VideoSubtitle, 8, 8, 28 * 100 / 60, 13},
             Case{VideoSubtitle, 1, 3, 0, 0},
             Case{VideoSubtitle, 19, 21, 38 * 100 / 60, 15},
             Case{VideoSubtitle, 18, 99, 100, 16},
             Case{SubtitleRemove, 31, 0, 50, 0},
             Case{VideoDownload, 32, 0, 25, 0},
         }) {
        Json record{{"status", status}, {"project_type", type}, {"complete_step", stored}};
        CAPTURE(record);
        read_progress(record);
        // The expected values use whole-number division, so 39 * 100 / 71 is 54. A missing
        // percentage reads as null, as the row with status 9 wants it.
        CHECK(record.value("progress_pct", Json()) == percent);
        CHECK(record["complete_step"] == mark);
    }
}
