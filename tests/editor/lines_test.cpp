#include "editor/subtitle_lines.h"

#include "base/text.h"
#include "editor/clip_line.h"
#include "editor/edit_copy.h"
#include "editor/project_fixture.h"
#include "editor/speaker_check.h"
#include "pipeline/pipeline.h"
#include "projects/project_edit.h"
#include "support/out_of_reach.h"
#include "translation/machine_wording.h"

namespace {

struct SpokenFilm : EditedFilm {
    SpokenFilm()
    {
        write("srt/original.srt", srt("0-2 Hello|2-4 Are you|4-6 there?|6-8 Yes"));
        write("srt/target.srt", srt("0-2 Hola|2-4 Estás|4-6 ahí?|6-8 Sí"));
        write("srt/speakers.json",
              R"({"model": "m", "own": 1, "turns": [{"start": 0, "end": 8, "speaker": "A"}],
            "segment_speakers": {"1": "A", "2": "B", "3": "B", "4": "A"}})");
        write("srt/emotions.json",
              R"([{"index": 1, "start": 0.0, "end": 2.0, "emotion": "happy", "event": "Speech"},
            {"index": 4, "start": 6.0, "end": 8.0, "emotion": "sad", "event": "BGM"}])");
        write("voice/clips/clips_metadata.json",
              R"({"1": {"speed": 1.1}, "2": {"speed": 1.2}, "4": {"speed": 1.4}})");
    }

    std::vector<EditedLine> load(Track track) const { return load_subtitles(id, track)->value(); }
    void save(const EditedSubtitles& subtitles) const
    {
        Result<int> saved = save_subtitles(id, subtitles);
        REQUIRE_MESSAGE(saved.has_value(), saved.error());
    }
    // "Hello/A/happy|..."
    std::string lines() const
    {
        std::string all;
        for (const EditedLine& line : load(Track::Source))
            all += fmt::format("{}{}/{}/{}", all.empty() ? "" : "|", line.cue.text, *line.speaker,
                               *line.emotion);
        return all;
    }
    ClipLine clip_line(int index) const
    {
        return find_clip_line(*open_edited_project(id), Track::Target, index).value();
    }
    void merge_second_and_third() const
    {
        auto merged = [&](Track track) {
            std::vector<EditedLine> lines = load(track);
            lines[1].cue.text += " " + lines[2].cue.text;
            lines[1].cue.end = lines[2].cue.end;
            lines.erase(lines.begin() + 2);
            return lines;
        };
        save({merged(Track::Source), merged(Track::Target)});
    }
};

}

TEST_CASE_FIXTURE(SpokenFilm,
                  "Every line keeps its speaker and emotion through a merge, and a discard brings all back")
{
    const std::string before = lines();
    REQUIRE(before == "Hello/A/happy|Are you/B/|there?/B/|Yes/A/sad");
    write("voice/clips/clip_0004.wav", "old");
    merge_second_and_third();

    CHECK(lines() == "Hello/A/happy|Are you there?/B/|Yes/A/sad");
    CHECK(read_json("srt/speakers.json")["segment_speakers"] == Json{{"1", "A"}, {"2", "B"}, {"3", "A"}});
    CHECK(read_json("srt/speakers.json")["own"] == 1);
    CHECK(read_json("srt/emotions.json")[1]["event"] == "BGM");
    CHECK(read_json("voice/clips/clips_metadata.json") == Json{{"1", {{"speed", 1.1}}}});
    CHECK_FALSE(fs::exists(folder / "voice/clips/clip_0004.wav"));
    CHECK(read("srt/target.srt") == srt("0-2 Hola|2-4 Estás|4-6 ahí?|6-8 Sí"));

    CHECK(*read_edit_flags(id) == EditFlags{.srt = true, .source = true, .speakers = true, .emotions = true});
    CHECK(discard_edits(id)->edits.source);
    CHECK(lines() == before);
    CHECK(load(Track::Target).size() == 4);
    CHECK(read_json("voice/clips/clips_metadata.json").size() == 3);
    CHECK_FALSE(discard_edits(id)->edits.source);

    merge_second_and_third();
    REQUIRE(apply_edit_srt(id));
    CHECK(read("srt/target.srt") == srt("0-2 Hola|2-6 Estás ahí?|6-8 Sí"));
    CHECK(*read_edit_flags(id) == EditFlags{});
    CHECK_FALSE(discard_edits(id)->edits.speakers);
    CHECK(lines() == "Hello/A/happy|Are you there?/B/|Yes/A/sad");
}

TEST_CASE_FIXTURE(SpokenFilm, "What cannot be read for a moment is neither begun anew nor taken for nothing")
{
    const std::string before = lines();
    write("srt/gender_split_map.json", "[]");
    REQUIRE(init_edit(id));
    REQUIRE(update_edited_settings(id, {{"tts_model", "quality"}}));
    EditedSubtitles edited{load(Track::Source), load(Track::Target)};
    edited.source->at(0).cue.text = "Hi";
    edited.source->at(0).emotion = "sad";
    edited.target->at(0).cue.text = "Buenas";
    save(edited);
    edited.source->at(1).speaker = "C";

    auto save_again = [&] { return save_subtitles(id, edited).has_value(); };
    struct Case {
        const char* file;
        std::function<bool()> action;
    };
    for (auto& [file, action] : {
             Case{"project_edit.json",
                  [&] {
                      return !!update_edited_settings(id, {{"target_role", "x"}});
                  }},
             Case{"project_edit.json", [&] { return !!set_speaker_voice(id, "A", "en-anna"); }},
             Case{"project_edit.json", [&] { return !!read_edit_flags(id); }},
             Case{"project_edit.json", [&] { return !!record_with_edits(*open_edited_project(id)); }},
             Case{"srt/target_edit.srt", [&] { return !!load_subtitles(id, Track::Target); }},
             Case{"srt/target_edit.srt", [&] { return !!read_edit_flags(id); }},
             Case{"srt/target_edit.srt", [&] { return !!apply_edit_srt(id); }},
             Case{"srt/target_machine_wording.json", [&] { return !!MachineWording::read(folder); }},
             Case{"srt/original.srt", [&] { return !!load_subtitles(id, Track::Source); }},
             Case{"srt/original.srt", [&] { return !!set_segment_speaker(id, 2, "C"); }},
             Case{"srt/emotions.json", save_again},
             Case{"srt/speakers.json", save_again},
             Case{"voice/clips/clips_metadata.json", save_again},
         }) {
        CAPTURE(file);
        OutOfReach trouble(folder / file);
        CHECK_FALSE(action());
    }
    for (const char* file : {"srt/original.srt.pre_edit", "srt/speakers.json.pre_edit"})
        if (fs::exists(folder / file)) {
            OutOfReach trouble(folder / file);
            save(edited);
        }
    CHECK(record_with_edits(*open_edited_project(id))->at("tts_model") == "quality");
    REQUIRE(discard_edits(id));
    CHECK(lines() == before);
}

TEST_CASE_FIXTURE(SpokenFilm, "A merge that was taken back is no change")
{
    const EditedSubtitles before{load(Track::Source), load(Track::Target)};
    std::vector<EditedLine> merged = *before.source;
    merged[2].cue.end = merged[3].cue.end;
    merged.pop_back();
    save({.source = merged});
    save(before);
    CHECK(*read_edit_flags(id) == EditFlags{});
}

TEST_CASE_FIXTURE(SpokenFilm, "An edited word changes nothing but its file")
{
    const std::string speakers = read("srt/speakers.json"), emotions = read("srt/emotions.json");
    std::vector<EditedLine> entries = load(Track::Source);
    entries[1].cue.text = "Are you\n\n--> really";
    save({.source = entries});
    CHECK(load(Track::Source)[1].cue.text == "Are you\n--> really");
    CHECK(read("srt/speakers.json") == speakers);
    CHECK(read("srt/emotions.json") == emotions);

    entries = load(Track::Target);
    entries[1].cue.text = ""; // stays a line: the next ones keep their places
    save({.target = entries});
    CHECK(load(Track::Target)[3].cue.text == "Sí");
    CHECK(load(Track::Target)[1].cue.text == "");
}

TEST_CASE_FIXTURE(SpokenFilm, "A line that two voices share can get one speaker")
{
    write("srt/original.srt", srt("0-2 Hello|2-3 Are|3-4 you|4-6 there?|6-8 Yes"));
    write("srt/gender_split_map.json", R"([{"original_index": 2, "lines": 5,
        "parts": [{"speaker": "B__MALE"}, {"speaker": "B__FEMALE"}]}])");
    REQUIRE(lines() == "Hello/A/happy|Are/B__MALE/|you/B__FEMALE/|there?/B/|Yes/A/sad");
    CHECK(load(Track::Source)[3].segment == 3);

    std::vector<EditedLine> entries = load(Track::Source);
    entries[2].speaker = "A";
    entries[2].emotion = "angry";
    save({.source = entries});
    CHECK(lines() == "Hello/A/happy|Are/B__MALE/|you/A/angry|there?/B/|Yes/A/sad");
    REQUIRE(discard_edits(id));
    REQUIRE(set_segment_speaker(id, 2, "C"));
    CHECK(lines() == "Hello/A/happy|Are/C/|you/C/|there?/B/|Yes/A/sad");
}

TEST_CASE_FIXTURE(SpokenFilm, "Subtitles from elsewhere replace the translation, but not with nothing")
{
    write("mine.srt", srt("4-8 Dos|0-4 Uno") + "3\n00:00:O8,000 --> 00:00:09,000\nTres\n");
    CHECK(import_subtitles(id, folder / "mine.srt").value() == 1); // left out
    REQUIRE(load(Track::Target).size() == 2);
    CHECK(load(Track::Target)[0].cue.text == "Uno");
    CHECK(lines() == "Hello/A/happy|Are you/B/|there?/B/|Yes/A/sad");
    write("mine.srt", "no subtitles");
    CHECK_FALSE(import_subtitles(id, folder / "mine.srt"));
    REQUIRE(discard_edits(id));
    CHECK(load(Track::Target).size() == 2);
    CHECK(get_clips_metadata(id)->empty());
}

TEST_CASE_FIXTURE(SpokenFilm,
                  "The user's own wording is known as that after it was committed, and after a discard")
{
    std::vector<EditedLine> lines = load(Track::Target);
    auto reword = [&](std::size_t place, const char* text) {
        lines[place].cue.text = text;
        save({.target = lines});
    };
    reword(0, "Buenos días");
    REQUIRE(apply_edit_srt(id));
    reword(1, "Está usted");
    REQUIRE(discard_edits(id));
    using Lines = std::vector<std::string>;
    using Places = std::vector<std::size_t>;
    const MachineWording wording = MachineWording::read(folder).value();
    CHECK(wording.find_lines_by_hand(Lines{"Buenos días", "Estás", "ahí?", "Sí"}) == Places{0});
    CHECK(wording.find_lines_by_hand(Lines{"Sí", "Estás", "ahí?", "Sí"}) == Places{0}); // a correction
    CHECK(wording.find_lines_by_hand(Lines{"Estás ahí?", "Sí"}, {0}).empty());          // merged

    write("srt/target.srt", srt("0-2 Buenos días")); // all translated anew
    CHECK(MachineWording::read(folder)->find_lines_by_hand(Lines{"Buenos días"}).empty());
}

TEST_CASE("A remix that was not reworded says what it heard, line by line")
{
    const EditedFilm remix(Json{{"project_type", 4}});
    remix.write("srt/original.srt", srt("0-2 Hello|2-4 Are you|4-6 there?"));
    std::vector<EditedLine> lines = load_subtitles(remix.id, Track::Target)->value();
    REQUIRE(lines.size() == 3);
    REQUIRE(save_subtitles(remix.id, {.target = lines}));
    CHECK(*read_edit_flags(remix.id) == EditFlags{});
    lines[1].cue.text = "Is anybody";
    REQUIRE(save_subtitles(remix.id, {.target = lines}));
    REQUIRE(apply_edit_srt(remix.id));
    CHECK(remix.read("srt/target.srt") == srt("0-2 Hello|2-4 Is anybody|4-6 there?"));
}

TEST_CASE_FIXTURE(EditedFilm, "Settings are changed in a copy, until they are thrown away")
{
    REQUIRE(change_project(id, [](Json& record) { record["tts_model"] = "fast"; }));
    CHECK_FALSE(init_edit(id)->existed);
    // What a run writes meanwhile is no change of the user's.
    REQUIRE(change_project(id, [](Json& record) { record.update({{"status", 17}, {"skipped", true}}); }));
    CHECK(init_edit(id)->settings.empty());
    REQUIRE(apply_edit_settings(id));
    CHECK(load_project_record(id)->at("skipped") == true);
    REQUIRE(update_edited_settings(
        id, {{"tts_model", "fast"}, {"name", "x"}, {"subtitle_style", {{"font_size", 40}, {"odd", 1}}}}));
    REQUIRE(set_edited_font(id, "Noto Sans"));
    REQUIRE(set_speaker_voice(id, "A", "en-anna"));
    CHECK(*get_changed_keys(id) == std::vector<std::string>{"subtitle_style.font_size",
                                                            "subtitle_style.target_font_family",
                                                            "speaker_voice_map"});
    EditCopy copy = *init_edit(id);
    CHECK(copy.existed);
    CHECK(copy.settings["subtitle_style"] == Json{{"font_size", 40}, {"target_font_family", "Noto Sans"}});
    CHECK_FALSE(copy.settings.contains("name"));

    write("project_edit.json", "{"); // the power went
    CHECK_FALSE(init_edit(id)->existed);
    REQUIRE(update_edited_settings(id, {{"tts_model", "quality"}}));

    CHECK(discard_edits(id)->edits.settings);
    CHECK(get_changed_keys(id)->empty());
    CHECK_FALSE(load_project_record(id)->contains("speaker_voice_map"));
    REQUIRE(set_speaker_voice(id, "A", "en-anna"));
    CHECK(load_project_record(id)->at("speaker_voice_map")["A"]["role"] == "en-anna");
}

TEST_CASE_FIXTURE(SpokenFilm, "A clip is stored only for the line that it was made for")
{
    ClipLine line = clip_line(3);
    CHECK(line.speaker == "B");
    write("new.wav", "sound");
    std::vector<EditedLine> entries = load(Track::Source);
    entries[2].speaker = "A";
    save({.source = entries});
    CHECK(store_clip(id, Track::Target, line, folder / "new.wav").error() ==
          "[ERR_LINE_CHANGED] The line was changed while its sound was made");
    line = clip_line(3);
    REQUIRE(store_clip(id, Track::Target, line, folder / "new.wav"));
    CHECK(read("voice/clips/clip_0003.wav") == "sound");
    write("new.wav", "more sound");
    REQUIRE(set_speaker_voice(id, "B", "en-max")); // who does not say it
    CHECK(store_clip(id, Track::Target, line, folder / "new.wav"));
    write("new.wav", "in the former voice");
    REQUIRE(init_edit(id));
    REQUIRE(set_speaker_voice(id, "A", "en-anna"));
    CHECK_FALSE(store_clip(id, Track::Target, line, folder / "new.wav"));
    CHECK_FALSE(fs::exists(folder / "voice/clips/clip_0003.wav"));
    line = clip_line(3);
    merge_second_and_third();
    CHECK_FALSE(store_clip(id, Track::Target, line, folder / "new.wav"));
}

TEST_CASE_FIXTURE(SpokenFilm, "What a run works on is not edited")
{
    write("voice/clips/clip_0001.wav", "spoken a moment ago");
    write("mine.srt", srt("0-4 Uno"));
    write("new.wav", "sound");
    const std::vector<EditedLine> entries = load(Track::Target);
    const ClipLine line = clip_line(1);
    auto error_of = [](const auto& result) { return result ? ErrorText("none") : result.error(); };
    const std::function<ErrorText()> changes[] = {
        [&] { return error_of(save_subtitles(id, {.target = entries})); },
        [&] { return error_of(import_subtitles(id, folder / "mine.srt")); },
        [&] { return error_of(set_segment_speaker(id, 1, "B")); },
        [&] { return error_of(save_emotions(id, Json::array())); },
        [&] { return error_of(store_clip(id, Track::Target, line, folder / "new.wav")); },
        [&] { return error_of(init_edit(id)); },
        [&] {
            return error_of(update_edited_settings(id, {{"tts_model", "fast"}}));
        },
        [&] { return error_of(set_speaker_voice(id, "A", "en-anna")); },
        [&] { return error_of(discard_edits(id)); },
    };
    auto while_running = [](const std::string& project, const std::function<ErrorText()>& change) {
        return pipeline_runs().open_pipeline_run(project, [&] { return failure("{}", change()); }).error();
    };
    for (const auto& change : changes)
        CHECK(while_running(id, change).starts_with("[ERR_PIPELINE_BUSY]"));
    CHECK(read("voice/clips/clip_0001.wav") == "spoken a moment ago");
    CHECK_FALSE(fs::exists(folder / "project_edit.json"));
    CHECK_FALSE(fs::exists(folder / "srt/target_edit.srt"));
    CHECK(while_running("another", changes[0]) == "none");
}

TEST_CASE_FIXTURE(SpokenFilm, "Speakers who say too little to be imitated are named")
{
    auto silent = [&](const Json& voices) {
        REQUIRE(change_project(id, [&](Json& record) {
            record["enable_multi_speaker"] = true;
            record["speaker_voice_map"] = voices;
        }));
        return *check_clone_references(id);
    };
    const Json clone{{"role", "__clone__"}};
    CHECK(silent({{"B", clone}}).empty());                          // whom nobody has heard, but the user
    for (const char* file : {"srt/original.srt", "srt/target.srt"}) // twice 0.4 s
        write(file, replace_all(replace_all(read(file), "--> 00:00:04,000", "--> 00:00:02,400"),
                                "--> 00:00:06,000", "--> 00:00:04,400"));
    CHECK(silent({{"A", clone}, {"B", clone}, {"B__MALE", clone}, {"C", {{"role", "en-anna"}}}}) ==
          std::vector<std::string>{"B"});
    CHECK(silent(nullptr) == std::vector<std::string>{"B"}); // says lines, and everybody is cloned
    CHECK(silent({{"B", {{"role", "en-anna"}}}}).empty());
    fs::remove(folder / "srt/speakers.json");
    CHECK(silent({{"A", clone}}) == std::vector<std::string>{"A"});
}
