// An hour at the editor, as the page calls it: with a dub by the tiny engine, which says every text at the
// pitch of its speaker's voice.
#include "account/signed_in.h"
#include "base/tasks.h"
#include "commands/caller.h"
#include "commands/tables.h"
#include "media/wav.h"
#include "pipeline/run_fixture.h"
#include "pipeline/steps/steps.h"
#include "settings/config.h"
#include "speakers/speaker.h"
#include "subtitles/srt.h"
#include "voices/moss_model.h"

using namespace std::chrono_literals;

namespace {

struct Editor {
    FreshStart start;
    RunFixture project{Json{{"project_type", 1},
                            {"target_language", "fr"},
                            {"original_lang", "en"},
                            {"enable_multi_speaker", true}}};
    Caller caller{editor_commands()};

    Editor()
    {
        ::setenv("LUMASTRA_MODEL_HUB_URL", "http://127.0.0.1:9", 1);
        ::setenv("LUMASTRA_MODEL_HUB_MIRROR_URL", "http://127.0.0.1:9", 1);
        REQUIRE(save_auth_token(start.service.sign_in("ann@example.org"), "ann@example.org"));
        fs::path models = app_data_dir() / "models";
        make_moss_model(models);
        fs::create_directories(models / "silero-vad");
        fs::copy_file(SILERO, models / "silero-vad/silero_vad.onnx", fs::copy_options::overwrite_existing);
        for (const char* folder : {"voice", "srt"})
            fs::create_directories(project.folder / folder);
        ffmpeg({"-f", "lavfi", "-i", "sine=200:d=4:r=44100", "-f", "lavfi", "-i", "sine=400:d=12:r=44100",
                "-filter_complex", "[0][1]concat=n=2:v=0:a=1,volume=3",
                (project.folder / "voice/vocals.wav").string()});
        write("original.srt", {"Good day", "How are you", "Fine", "Thanks"});
        write("target.srt", {"Bonjour", "Comment allez vous", "Bien", "Merci"});
        SpeakerAnalysis analysis;
        analysis.turns = {{0, 4, "SPEAKER_00"}, {4, 16, "SPEAKER_01"}};
        analysis.segment_speakers = {
            {"1", "SPEAKER_00"}, {"2", "SPEAKER_01"}, {"3", "SPEAKER_01"}, {"4", "SPEAKER_01"}};
        REQUIRE(save_speaker_analysis(project.folder, analysis));
        REQUIRE(run_tts_synthesis_step(project.context("tts_synthesis")));
    }

    void write(const char* name, const std::vector<std::string>& texts) const
    {
        std::vector<SrtCue> cues;
        for (const std::string& text : texts) {
            int index = static_cast<int>(cues.size()) + 1;
            cues.push_back(
                {.index = index, .start = (index - 1) * 4s, .end = index * 4s - 500ms, .text = text});
        }
        REQUIRE(write_srt_file(project.folder / "srt" / name, cues));
    }

    std::future<std::string> start_call(const char* name, Json arguments = Json::object())
    {
        arguments["projectId"] = project.id;
        return caller.call(name, json_text(arguments));
    }
    Json call(const char* name, Json arguments = Json::object())
    {
        std::string answer = start_call(name, std::move(arguments)).get();
        Result<Json> json = parse_json(answer);
        REQUIRE_MESSAGE(json.has_value(), answer);
        return *json;
    }
    Json load(const char* track) { return call("editor_load_srt", {{"srtType", track}})["entries"]; }
    void save(const char* track, const Json& entries)
    {
        call("editor_save_srt", {{"srtType", track}, {"entries", entries}});
    }
    bool has_clip(int line) { return call("editor_get_clip_audio", {{"index", line}})["exists"]; }
    double pitch(const char* command, int line)
    {
        WavReader wav = WavReader::open(call(command, {{"index", line}})["path"].get<std::string>()).value();
        std::uint32_t rate = wav.format().sample_rate;
        auto samples = wav.read_mono(rate / 10, rate / 10).value();
        int rises = 0;
        for (std::size_t i = 1; i < samples.size(); ++i)
            rises += samples[i - 1] < 0 && samples[i] >= 0;
        return rises * 10;
    }
};

void merge(Json& entries, std::size_t place)
{
    entries[place]["text"] =
        entries[place]["text"].get<std::string>() + " " + entries[place + 1]["text"].get<std::string>();
    entries[place]["end"] = entries[place + 1]["end"];
    entries.erase(place + 1);
}

}

TEST_CASE("Lines are edited, heard, given away, merged, translated again, thrown away and kept")
{
    Editor editor;
    CHECK(editor.call("editor_init_edit")["has_edit"] == false);
    CHECK(editor.call("editor_preload_tts") == Json{{"success", true}});
    CHECK(editor.pitch("editor_get_original_clip_audio", 2) == doctest::Approx(400).epsilon(0.1));
    CHECK(editor.pitch("editor_get_clip_audio", 2) == doctest::Approx(400).epsilon(0.15));
    CHECK(editor.call("editor_get_original_clip_audio", {{"index", 9}})["error"] ==
          "[ERR_SUBTITLE_PARSE] Subtitle entry not found");

    // An edited line has to be spoken anew, and the others have not.
    Json target = editor.load("target");
    target[1]["text"] = "Comment ça va";
    editor.save("target", target);
    CHECK(editor.has_clip(1));
    CHECK_FALSE(editor.has_clip(2));
    CHECK(editor.call("editor_generate_clip", {{"index", 2}})["success"] == true);
    CHECK(editor.has_clip(2));
    CHECK(editor.pitch("editor_get_clip_audio", 2) == doctest::Approx(400).epsilon(0.15));
    CHECK(editor.call("editor_get_clips_metadata")["metadata"].contains("2"));

    // So has one that somebody else says now. The voices are found also before there is a dub, and
    // one that an earlier run chose has gone with the built-in voices.
    const fs::path role = app_data_dir() / "assets/system_roles/fr/anna.wav";
    fs::create_directories(role.parent_path());
    ffmpeg({"-f", "lavfi", "-i", "sine=200:d=4:r=44100", role.string()});
    editor.project.set({{"speaker_voice_map", {{"SPEAKER_01", {{"role", "fr-anna"}, {"auto", true}}}}}});
    fs::remove_all(editor.project.folder / "voice/speakers");
    fs::remove(editor.project.folder / "voice/tts_run.json");
    Json source = editor.load("source");
    editor.call("editor_generate_clip", {{"index", 2}});
    CHECK(editor.pitch("editor_get_clip_audio", 2) == doctest::Approx(400).epsilon(0.15));
    source[1]["speaker"] = "SPEAKER_00";
    editor.save("source", source);
    CHECK_FALSE(editor.has_clip(2));
    editor.call("editor_generate_clip", {{"index", 2}});
    CHECK(editor.pitch("editor_get_clip_audio", 2) == doctest::Approx(200).epsilon(0.15));

    // The last line moves up and keeps its voice.
    merge(source, 1);
    merge(target, 1);
    editor.save("both", {{"source", source}, {"target", target}});
    CHECK_FALSE(editor.has_clip(2));
    CHECK(editor.has_clip(3));
    CHECK(editor.load("source")[2]["speaker"] == "SPEAKER_01");

    // What the user worded stays, what was merged alone does not.
    auto texts = [](const Json& entries) {
        std::vector<std::string> list;
        for (const Json& entry : entries)
            list.push_back(entry["text"]);
        return list;
    };
    target[2]["text"] = "Merci bien";
    auto retranslate = [&](const Json& current, const Json& merged) {
        return editor.call("editor_retranslate_all", {{"texts", texts(source)},
                                                      {"current", texts(current)},
                                                      {"structural", merged},
                                                      {"includeEdited", false}});
    };
    Json again = retranslate(target, {1});
    CHECK(again["locked"] == Json{1, 2}); // the merged line holds typed words
    CHECK(again["translated"][0] != "Bonjour");
    CHECK(again["translated"][2] == "Merci bien");
    target[1]["text"] = "Comment allez vous Bien";
    CHECK(retranslate(target, {1})["locked"] == Json{2});
    target[0]["text"] = again["translated"][0]; // the machine's, also after it said something else
    CHECK(retranslate(target, {1})["locked"] == Json{2});

    // Of two quick saves the later one stays.
    std::vector<std::future<std::string>> saves;
    for (int i = 0; i < 20; ++i) {
        target[0]["text"] = std::to_string(i);
        saves.push_back(editor.start_call("editor_save_srt", {{"srtType", "target"}, {"entries", target}}));
    }
    CHECK(editor.load("target")[0]["text"] == "19");

    CHECK(editor.call("editor_release_tts") == Json{{"success", true}});
    Json discarded = editor.call("editor_discard_edits");
    for (const char* flag : {"discarded_settings", "discarded_srt", "discarded_source", "discarded_speakers"})
        CHECK(discarded[flag] == true);
    CHECK(editor.load("source").size() == 4);
    CHECK(editor.load("target")[1]["text"] == "Comment allez vous");
    CHECK(editor.has_clip(2));

    target = editor.load("target");
    target[3]["text"] = "Merci beaucoup";
    editor.save("target", target);
    editor.call("editor_apply_settings");
    editor.call("editor_apply_srt");
    const Json flags = editor.call("editor_has_edits");
    for (const auto& [flag, value] : flags.items())
        CHECK_MESSAGE(value == false, flag);
    CHECK(read_srt_file(editor.project.folder / "srt/target.srt")->at(3).text == "Merci beaucoup");

    // Where voices may not be cloned across languages, a line alone has a built-in one, as the dub will.
    REQUIRE(set_config_value("voice_clone_cross_language", false));
    editor.project.set({{"enable_multi_speaker", false}, {"target_role", "fr-ben"}});
    ffmpeg({"-f", "lavfi", "-i", "sine=300:d=4:r=44100", role.parent_path() / "ben.wav"});
    editor.call("editor_generate_clip", {{"index", 2}});
    CHECK(editor.pitch("editor_get_clip_audio", 2) == doctest::Approx(300).epsilon(0.1));
}

TEST_CASE("A line alone has the voice that the film gives it, also where nobody chose one")
{
    Editor editor;
    const fs::path roles = app_data_dir() / "assets/system_roles/fr", voice = editor.project.folder / "voice";
    fs::create_directories(roles);
    Json library = Json::array();
    for (auto [id, gender, hertz] : {std::tuple{"adam", "male", 150},
                                     {"anna", "female", 300},
                                     {"bella", "female", 350},
                                     {"carla", "female", 250}}) {
        library.push_back({{"id", id}, {"name", id}, {"gender", gender}});
        ffmpeg({"-f", "lavfi", "-i", fmt::format("sine={}:d=4:r=44100", hertz),
                roles / (std::string(id) + ".wav")});
    }
    REQUIRE(write_file(roles / "metadata.json", json_text(Json{{"roles", library}})));

    // A man, a woman, and two people whom nobody has told apart.
    ffmpeg({"-f", "lavfi", "-i", "sine=110:d=4:r=44100", "-f", "lavfi", "-i", "sine=220:d=8:r=44100", "-f",
            "lavfi", "-i", "sine=110:d=4:r=44100", "-filter_complex", "[0][1][2]concat=n=3:v=0:a=1,volume=3",
            voice / "vocals.wav"});
    SpeakerAnalysis analysis;
    analysis.turns = {{0, 4, "MAN"}, {4, 8, "WOMAN"}, {8, 16, "BOTH"}};
    analysis.segment_speakers = {{"1", "MAN"}, {"2", "WOMAN"}, {"3", "BOTH"}, {"4", "BOTH"}};
    REQUIRE(save_speaker_analysis(editor.project.folder, analysis));
    editor.project.set({{"voice_clone_mode", 0}});
    fs::remove(voice / "tts_run.json");

    auto hear = [&] {
        std::string pitches;
        for (int line : {1, 2, 3, 4})
            pitches += fmt::format(" {}", std::round(editor.pitch("editor_get_clip_audio", line) / 50) * 50);
        return pitches;
    };
    auto speak_alone = [&] {
        for (int line : {4, 3, 2, 1})
            editor.call("editor_generate_clip", {{"index", line}});
        return hear();
    };
    const std::string alone = speak_alone();
    CHECK(alone == " 150 300 350 150");
    fs::remove_all(voice / "clips");
    REQUIRE(run_tts_synthesis_step(editor.project.context("tts_synthesis")));
    CHECK(hear() == alone);

    // "-- Select voice --"
    editor.call("set_speaker_voice_command", {{"speaker", "WOMAN"}, {"role", ""}});
    CHECK(speak_alone() == alone);
    REQUIRE(run_tts_synthesis_step(editor.project.context("tts_synthesis")));
    CHECK(editor.project.record()["speaker_voice_map"]["WOMAN"]["role"] == "fr-anna");
}

TEST_CASE("A cloud voice speaks a line alone as the settings now say, and is paid once for the same words")
{
    Editor editor;
    editor.project.set({{"enable_multi_speaker", false},
                        {"target_language", "en"},
                        {"tts_model", "professional"},
                        {"voice_clone_mode", 0},
                        {"bytedance_speaker", "en_grace"}});
    auto play = [&] {
        editor.call("editor_generate_clip", {{"index", 2}});
        return editor.start.service.requests("tts/professional");
    };
    CHECK(play().back().json()["speaker"] == "en_grace");
    fs::remove_all(editor.project.folder / "voice/clips");
    CHECK(play().size() == 1);

    editor.call("editor_init_edit");
    editor.call("editor_update_settings", {{"settings", {{"bytedance_speaker", "en_henry"}}}});
    CHECK(play().back().json()["speaker"] == "en_henry");
    editor.call("editor_update_settings",
                {{"settings", {{"bytedance_speaker", nullptr}, {"voice_clone_mode", 1}}}});
    CHECK(play().back().json().contains("audio_data"));

    // Within one language all speakers share it.
    editor.call("editor_discard_edits");
    editor.project.set({{"enable_multi_speaker", true}, {"original_lang", "en"}});
    editor.write("target.srt", {"Good day", "Good evening"});
    CHECK(play().back().json()["speaker"] == "en_grace");
    editor.write("target.srt", {"Good night"});
    REQUIRE(run_tts_synthesis_step(editor.project.context("tts_synthesis")));
    CHECK(editor.start.service.requests("tts/professional").back().json() ==
          Json{{"speaker", "en_grace"}, {"text", "Good night"}});
}
