/*
 * Runs the translation step on a six-line film against a service that the tests control, and
 * checks the subtitle files, what is sent and what is left behind. Film signs in and writes the
 * original, a recording with two pitches and the speaker turns; translate then runs the step as
 * often as a test wants. Tests make the service fail or answer wrongly, mend it, and count its
 * requests to see what was asked for again. The expected wording of a line comes from
 * stand_in_translation.
 */
#include <cmath>

#include "account/signed_in.h"
#include "media/wav.h"
#include "pipeline/steps/steps.h"
#include "pipeline/take_edits.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "run_fixture.h"
#include "service/wording.h"
#include "speakers/speaker.h"
#include "subtitles/gender_split_map.h"
#include "subtitles/srt.h"

using namespace std::chrono_literals;

namespace {

// Six lines in English, to become German; a woman and a man share the second one.
struct Film {
    FreshStart start;
    RunFixture project{Json{{"project_type", 1},
                            {"source_language", "auto"},
                            {"target_language", "de"},
                            {"enable_multi_speaker", true}}};
    fs::path original = project.folder / "srt/original.srt", target = project.folder / "srt/target.srt";
    std::vector<SrtCue> lines = {
        {1, 0s, 1s, "Good morning"},
        {2, 1s, 7s, "Have you seen it? No, not yet"},
        {3, 7s, 8s, "<i>Let's go</i>"},
        {4, 8s, 9s, "Where to?"},
        {5, 9s, 10s, "To the harbour,\nquickly"},
        {6, 10s, 11s, "All right"},
    };

    Film()
    {
        fs::create_directories(project.folder / "srt");
        fs::create_directories(project.folder / "voice");
        REQUIRE(write_srt_file(original, lines));
        REQUIRE(save_auth_token(start.service.sign_in("ann@example.org"), "ann@example.org"));
        std::vector<std::int16_t> voices;
        // Eleven seconds at 16000 samples a second: 220 Hz up to 4 s and 110 Hz after that, as the
        // factor is 2 pi / 16000.
        for (int i = 0; i < 11 * 16000; i++)
            voices.push_back(
                static_cast<std::int16_t>(16000 * std::sin(i * (i < 4 * 16000 ? 220 : 110) * 0.00039269908)));
        REQUIRE(write_wav(project.folder / "voice/original.wav", voices, 16000));
        REQUIRE(save_speaker_analysis(project.folder, {.turns = {{0, 4, "SPEAKER_00"}, {4, 11, "SPEAKER_01"}},
                                                       .segment_speakers = {{"2", "SPEAKER_00"}}}));
    }
    Result<> translate(std::stop_token stop = {})
    {
        return run_translation_step(project.context("translation", std::move(stop)));
    }
    static std::vector<std::string> texts(const fs::path& file)
    {
        const std::vector<SrtCue> cues = read_srt_file(file).value();
        std::vector<std::string> found;
        for (const SrtCue& cue : cues)
            found.push_back(cue.text);
        return found;
    }
};

}

TEST_CASE("A translation has the lines of the original, also where it splits one, and when it runs again")
{
    Film film;
    // Leftovers that belong to an earlier translation and must be gone after a new one.
    for (const char* old : {"srt/target_edit.srt", "target.srt", "srt/target.srt.tts_snapshot"})
        REQUIRE(write_file(film.project.folder / old, "old"));
    for (int run = 1; run <= 2; run++) {
        CAPTURE(run);
        REQUIRE(film.translate());
        auto original = read_srt_file(film.original).value(), target = read_srt_file(film.target).value();
        REQUIRE(original.size() == 7);
        REQUIRE(target.size() == 7);
        for (std::size_t i = 0; i < 7; i++) {
            CHECK(target[i].text == stand_in_translation(original[i].text, "German"));
            CHECK(target[i].start == original[i].start);
        }
        CHECK(original[1].text == "Have you seen it?");
        CHECK(original[2].start == 4s);
        auto origins = read_cue_origins(film.project.folder, 7).value();
        CHECK(origins[2] == CueOrigin{2, 1, "SPEAKER_00__MALE"});
        CHECK(origins[3] == CueOrigin{.line = 3});
    }
    CHECK_FALSE(path_exists(film.project.folder / "srt/target_edit.srt"));
    CHECK_FALSE(path_exists(film.project.folder / "target.srt"));
    CHECK_FALSE(path_exists(film.project.folder / "srt/target.srt.tts_snapshot"));

    // Without speakers the split has no use: the two parts become one line again with its full
    // text, and the map goes.
    film.project.set({{"enable_multi_speaker", false}});
    REQUIRE(film.translate());
    CHECK(film.texts(film.original) ==
          std::vector<std::string>{"Good morning", "Have you seen it? No, not yet", "<i>Let's go</i>",
                                   "Where to?", "To the harbour,\nquickly", "All right"});
    CHECK(film.texts(film.target).size() == 6);
    CHECK_FALSE(path_exists(gender_split_map_path(film.project.folder)));
}

TEST_CASE("What the user wrote while the service had failed stays, and is not asked for")
{
    Film film;
    const fs::path edited = film.project.folder / "srt/target_edit.srt";
    const std::vector<SrtCue> own = {{1, 1s, 7s, "Schon gesehen? Nein"}, {2, 9s, 10s, "Zum Hafen"}};
    REQUIRE(write_srt_file(edited, own));
    snapshot_pre_edit_file(film.original);
    // The first run fails at the service and must leave the user's file for the second.
    film.start.service.answer("translate/async", 401, "{}");
    REQUIRE_FALSE(film.translate());
    film.start.service.mend();
    REQUIRE(film.translate());
    const std::vector<std::string> texts = film.texts(film.target);
    REQUIRE(texts.size() == 6);
    CHECK(texts[0] == stand_in_translation("Good morning", "German"));
    CHECK(texts[1] == own[0].text);
    CHECK(texts[4] == own[1].text);
    // Six lines less the two that the user wrote.
    CHECK(film.start.service.requests("translate/async").back().json()["texts"].size() == 4);
    CHECK(*read_json_file(film.project.folder / MACHINE_WORDING) ==
          Json({texts[0], "", texts[2], texts[3], "", texts[5]}));
    CHECK_FALSE(path_exists(edited));
    CHECK_FALSE(path_exists(pre_edit_path(film.original))); // a discard would tear the two files apart
}

TEST_CASE("Edits of an old translation, from a version that kept no machine wording, do not stop a new one")
{
    Film film;
    // The old target and the edit hold the same two lines, with no machine wording beside them to
    // compare with.
    const std::vector<SrtCue> old = {{1, 0s, 1s, "Guten Tag"}, {2, 9s, 10s, "Zum Hafen"}};
    for (const char* file : {"srt/target.srt", "srt/target_edit.srt"})
        REQUIRE(write_srt_file(film.project.folder / file, old));
    REQUIRE(
        take_edits(film.project.id, EditedLines::Leave)); // as a retry does, before it clears the old output
    fs::remove(film.target);
    REQUIRE(film.translate());
    // The line is translated anew; the old "Guten Tag" must not pass for the user's own words.
    CHECK(film.texts(film.target)[0] == stand_in_translation("Good morning", "German"));
}

TEST_CASE("What is no whole translation leaves no file, and says why")
{
    Film film;
    Service& service = film.start.service;
    std::stop_source stop;
    struct Case {
        const char* error;
        std::function<void()> fault;
    };
    // The order of the rows matters. Settings and files that one row changes stay for the next,
    // and the stop, once requested, holds to the end. The last row therefore also shows that a
    // missing original is reported rather than the cancellation.
    for (const Case& each : {
             Case{"[ERR_AUTH_REQUIRED]", [&] { service.answer("translate/async", 401, "{}"); }},
             Case{"Translation appears untranslated", [&] { service.answer_with({.echoes = 1}); }},
             Case{"source language instead of the target",
                  [&] {
                      // The service will answer in Latin letters where Korean is wanted.
                      film.project.set({{"target_language", "ko"}});
                      REQUIRE(write_srt_file(film.original, std::vector<SrtCue>{{1, 0s, 1s, "Hello!"},
                                                                                {2, 1s, 2s, "Come in!"}}));
                      service.write_results([](Json result) {
                          for (Json& text : result)
                              text = "Hallo";
                          return json_text(result);
                      });
                  }},
             Case{"Cannot determine source language",
                  [&] {
                      // Digits alone give no hint of a language, and the source language is set to
                      // auto.
                      REQUIRE(write_srt_file(film.original, std::vector<SrtCue>{{1, 0s, 1s, "123"}}));
                  }},
             Case{"cancelled",
                  [&] {
                      // Puts the six lines back, as the digits of the row above would still be
                      // there.
                      REQUIRE(write_srt_file(film.original, film.lines));
                      stop.request_stop();
                  }},
             Case{"Missing original subtitle file", [&] { fs::remove(film.original); }},
         }) {
        CAPTURE(each.error);
        service.mend();
        // An earlier target must not outlive a failure, or it would pass for the new translation.
        REQUIRE(write_file(film.target, "earlier"));
        each.fault();
        Result<> translated = film.translate(stop.get_token());
        REQUIRE_FALSE(translated);
        CHECK_MESSAGE(translated.error().contains(each.error), translated.error());
        // In the last row the original is gone, and there the old target may stay. The extra
        // brackets are needed because CHECK cannot take an expression with || apart.
        CHECK((!path_exists(film.target) || !path_exists(film.original)));
        CHECK_FALSE(path_exists(film.project.folder / "srt/translated_batches.json")); // it would fail again
    }
}

TEST_CASE("A film whose last lines failed does not pay for the others again; a finished one keeps nothing")
{
    Film film;
    Service& service = film.start.service;
    std::vector<SrtCue> lines;
    for (int i = 1; i <= 220; i++)
        lines.push_back({i, i * 1s, (i + 1) * 1s, fmt::format("Line number {}", i)});
    REQUIRE(write_srt_file(film.original, lines));
    // Results are keyed by the line's place in the film, counted from 0, so only the first batch
    // has "0". A batch without it gets an empty object back and fails.
    service.write_results([](const Json& result) { return result.contains("0") ? json_text(result) : "{}"; });
    REQUIRE_FALSE(film.translate());
    service.mend();
    // Counted after the failure, so it does not matter how many requests the failing run made.
    const std::size_t before = service.requests("translate/async").size();
    REQUIRE(film.translate());
    // The 220 lines make two batches. The first was kept from the failed run, so only the second
    // is sent.
    CHECK(service.requests("translate/async").size() == before + 1);
    CHECK(film.texts(film.target).front() == stand_in_translation("Line number 1", "German"));
    // Success clears what was kept, so a new run sends both batches: 1 + 2 = 3 more than before.
    REQUIRE(film.translate()); // wished anew
    CHECK(service.requests("translate/async").size() == before + 3);
}

TEST_CASE("One language under two names is copied, and a silent film has no subtitles")
{
    Film film;
    // The settings count and not the words: zh and zh-CN are one language, so these English lines
    // are copied byte for byte.
    film.project.set({{"original_lang", "zh"}, {"target_language", "zh-CN"}});
    REQUIRE(film.translate());
    CHECK(read_file(film.target).value() == read_file(film.original).value());
    fs::remove(film.target);
    REQUIRE(write_srt_file(film.project.folder / "srt/target_edit.srt",
                           std::vector<SrtCue>{{1, 9s, 10s, "To the port"}}));
    REQUIRE(film.translate());
    CHECK(film.texts(film.target)[4] == "To the port"); // what the user wrote before
    REQUIRE(write_file(film.original, ""));
    // With ja the two languages differ, so the empty target has to come from the empty original
    // and not from the copying.
    film.project.set({{"target_language", "ja"}});
    REQUIRE(film.translate());
    CHECK(read_file(film.target).value().empty());
    // Holds for all three runs: neither copying nor a silent film asks the service.
    CHECK(film.start.service.requests("translate/async").empty());
}
