/*
 * Runs the speech synthesis step on twelve seconds of sine tones and judges the dub by its pitch,
 * so a wrong voice or a wrong place shows as a wrong frequency. Dub lays out the models, vocals,
 * subtitles and speaker analysis; a test then changes settings or files, calls run and looks at
 * the track, the manifest and the Shortcoming handed over. Files and settings stay from one run to
 * the next within a Dub, so the order of the blocks matters in the longer tests.
 */
#include "media/wav.h"
#include "pipeline/steps/steps.h"
#include "run_fixture.h"
#include "settings/config.h"
#include "speakers/speaker.h"
#include "subtitles/srt.h"
#include "voices/moss_model.h"
#include "voices/system_roles.h"

using namespace std::chrono_literals;

namespace {

// Two people, told apart by the pitch of their voices, which the tiny engine imitates.
struct Dub {
    // Declared first because the two paths below are built from its folder.
    RunFixture project;
    fs::path voice = project.folder / "voice", srt = project.folder / "srt";
    std::optional<double> film_length;

    // The given settings are laid over the defaults, so a test can replace them. The model hub
    // addresses are set to a port on this machine before a step runs, so that a voice that is not
    // in place cannot come from the network.
    explicit Dub(const Json& settings)
        : project([&] {
              Json data{{"project_type", 1}, {"target_language", "fr"}, {"original_lang", "en"}};
              data.update(settings);
              return data;
          }())
    {
        ::setenv("LUMASTRA_MODEL_HUB_URL", "http://127.0.0.1:9", 1);
        ::setenv("LUMASTRA_MODEL_HUB_MIRROR_URL", "http://127.0.0.1:9", 1);
        make_moss_model(app_data_dir() / "models");
        fs::create_directories(app_data_dir() / "models/silero-vad");
        fs::copy_file(SILERO, app_data_dir() / "models/silero-vad/silero_vad.onnx",
                      fs::copy_options::overwrite_existing);
        fs::create_directories(voice);
        fs::create_directories(srt);
        // A tone of 200 Hz for 4 s and then one of 400 Hz for 8 s match the default turns: the
        // first person has 0 to 4 s, the second 4 to 12 s.
        ffmpeg({"-f", "lavfi", "-i", "sine=200:d=4:r=44100", "-f", "lavfi", "-i", "sine=400:d=8:r=44100",
                "-filter_complex", "[0][1]concat=n=2:v=0:a=1,volume=3", (voice / "vocals.wav").string()});
        write_lines("original.srt", {"Good day", "How are you", "Fine"});
        write_lines("target.srt", {"Bonjour", "Comment allez vous", "Bien"});
        save_turns();
    }

    void save_turns(std::vector<SpeakerTurn> turns = {{0, 4, "SPEAKER_00"}, {4, 12, "SPEAKER_01"}},
                    const std::string& first = "SPEAKER_00", const std::string& second = "SPEAKER_01")
    {
        SpeakerAnalysis analysis;
        analysis.turns = std::move(turns);
        analysis.segment_speakers = {{"1", first}, {"2", second}, {"3", second}};
        save_speaker_analysis(project.folder, analysis).value();
    }

    void write_lines(const char* name, const std::vector<std::string>& texts)
    {
        std::vector<SrtCue> cues;
        for (const std::string& text : texts) {
            int index = static_cast<int>(cues.size()) + 1;
            cues.push_back(
                {.index = index, .start = (index - 1) * 4s, .end = index * 4s - 500ms, .text = text});
        }
        write_srt_file(srt / name, cues).value();
    }

    Result<> run(std::stop_token stop = {})
    {
        StepContext context = project.context("tts_synthesis", stop);
        // Stays unset unless the test gives a length.
        context.film.duration = film_length;
        return run_tts_synthesis_step(context);
    }

    // Of the speech in the quarter second from there; 0 for silence.
    double pitch(double from)
    {
        WavReader wav = WavReader::open(voice / "target.wav").value();
        std::uint32_t rate = wav.format().sample_rate;
        auto samples = wav.read_mono(static_cast<std::uint64_t>(from * rate), rate / 4).value();
        int rises = 0;
        // Counts where the wave rises through zero: at 200 Hz a quarter second holds about 50
        // rises, and times 4 that is 200 again, so results move in steps of 4. A rise of no more
        // than 0.001 between two samples is not counted, which lets faint noise pass for silence.
        for (std::size_t i = 1; i < samples.size(); ++i)
            rises += samples[i - 1] < 0 && samples[i] >= 0 && samples[i] - samples[i - 1] > 1e-3;
        return rises * 4;
    }
    Json manifest() { return read_json_file(voice / "tts_run.json").value(); }
};

}

TEST_CASE("Each speaker's lines are spoken with their own voice, where they belong")
{
    Dub dub(Json{{"enable_multi_speaker", true}});
    dub.run().value();
    CHECK(dub.pitch(0.3) == doctest::Approx(200).epsilon(0.15));
    CHECK(dub.pitch(4.3) == doctest::Approx(400).epsilon(0.15));
    CHECK(dub.pitch(8.1) == doctest::Approx(400).epsilon(0.15));
    CHECK(dub.pitch(3.6) == 0);
    CHECK(dub.manifest()["multi_speaker"] == true);
    CHECK(dub.manifest()["dropped_cues"].empty());
    CHECK(read_json_file(dub.voice / "clips/clips_metadata.json")->size() == 3);
    CHECK(folder_entries(dub.srt).size() == 5); // nothing of the work stays beside the subtitles
    CHECK(read_srt_file(dub.srt / "target_adjusted.srt.tts_snapshot")->size() == 3);

    // Made again, it is the same, and nobody has spoken.
    auto spoken = [&] {
        std::map<fs::path, std::optional<FileStamp>> files;
        for (const fs::path& file : folder_entries(dub.voice / "spoken"))
            files[file] = file_stamp(file);
        return files;
    };
    // Comparing stamps as well as names finds a file that was written again, even with the same
    // content.
    const auto before = spoken();
    const std::string track = read_file(dub.voice / "target.wav").value();
    dub.run().value();
    CHECK(before.size() == 3 * 2);
    CHECK(spoken() == before);
    CHECK(read_file(dub.voice / "target.wav").value() == track);

    // The user knows better who speaks than the recognition, which had exchanged the two, or heard but one.
    for (double change : {4, 12}) {
        dub.save_turns({{0, change, "SPEAKER_00"}, {change, 12, "SPEAKER_01"}}, "SPEAKER_01", "SPEAKER_00");
        dub.run().value();
        CHECK(dub.pitch(0.3) == doctest::Approx(200).epsilon(0.15));
        CHECK(dub.pitch(4.3) == doctest::Approx(400).epsilon(0.15));
    }

    std::stop_source stop;
    // Stopped before it starts, the run must end in an error, although a finished track from the
    // earlier runs is there.
    stop.request_stop();
    CHECK(dub.run(stop.get_token()).error().contains("user cancelled"));
}

TEST_CASE("Nobody speaks before the person in the film does, or when the film is over")
{
    for (bool has_speakers : {false, true}) {
        CAPTURE(has_speakers);
        Dub dub(Json{{"enable_multi_speaker", has_speakers}});
        // The third line starts at 8 s, so it has no room in 7.9 s. It is reported as missing,
        // while the run itself succeeds.
        dub.film_length = 7.9;
        ffmpeg({"-i", (dub.voice / "vocals.wav").string(), "-af", "volume=0:enable='lt(t,2)'",
                (dub.voice / "late.wav").string()});
        fs::rename(dub.voice / "late.wav", dub.voice / "vocals.wav");
        dub.run().value();
        CHECK(dub.pitch(1.7) == 0);
        CHECK(dub.pitch(2.1) > 0);
        const SrtCue heard = read_srt_file(dub.srt / "target_adjusted.srt.tts_snapshot")->front();
        // In milliseconds; the tolerance comes to about 40.
        CHECK(heard.start.count() == doctest::Approx(2000).epsilon(0.02));
        CHECK(wav_duration_secs(dub.voice / "target.wav") < 8);
        CHECK(dub.project.hand_over.take<Shortcoming>()->message_id ==
              "pipeline.tts_synthesis.lines_missing");
    }
}

TEST_CASE("The voice that a speaker was given says all their lines, also those that sound like somebody else")
{
    Dub dub(Json{{"enable_multi_speaker", true},
                 {"voice_clone_mode", 0},
                 {"speaker_voice_map", {{"SPEAKER_01", {{"role", "fr-bob"}}}}}});
    ffmpeg({"-f", "lavfi", "-i", "sine=110:d=8:r=44100", "-f", "lavfi", "-i", "sine=220:d=4:r=44100",
            "-filter_complex", "[0][1]concat=n=2:v=0:a=1", (dub.voice / "vocals.wav").string()});
    fs::create_directories(system_roles_dir() / "fr");
    // The role fr-bob belongs to bob.wav in the folder fr; with the file in place nothing has to
    // be fetched.
    ffmpeg({"-f", "lavfi", "-i", "sine=300:d=3", (system_roles_dir() / "fr/bob.wav").string()});
    dub.run().value();
    CHECK(dub.pitch(4.3) == doctest::Approx(300).epsilon(0.1));
    CHECK(dub.pitch(8.1) == doctest::Approx(300).epsilon(0.1));
}

TEST_CASE("One voice speaks all lines")
{
    Dub dub(Json{{"volume_adjustment", -50}, {"loudness_normalize", false}});
    dub.run().value();
    // The film has 200 Hz at one place and 400 Hz at the other, but a single voice must give both
    // lines nearly the same pitch.
    CHECK(dub.pitch(0.3) == doctest::Approx(dub.pitch(4.3)).epsilon(0.05));
    CHECK(dub.manifest()["post_processing"]["volume_adjustment"] == -50);
    CHECK(dub.manifest()["vad_offsets_applied"] == true);
    CHECK(fs::exists(dub.srt / "target_adjusted.srt.tts_snapshot"));

    CHECK_FALSE(dub.project.hand_over.take<Shortcoming>());

    // The user's own voice is gone: nobody speaks in its place unasked.
    dub.project.set({{"voice_clone_mode", 0}, {"target_role", "fr|Ann"}});
    CHECK(dub.run().error().starts_with("[ERR_OWN_VOICE_MISSING] "));
    // The same lack is found from the record alone, without running the step.
    CHECK(can_speak(dub.project.record()).error().starts_with("[ERR_OWN_VOICE_MISSING] "));
    // A built-in one that cannot be fetched: the dub is made all the same, and says so.
    dub.project.set({{"target_role", "fr-ann"}});
    dub.run().value();
    CHECK(dub.project.hand_over.take<Shortcoming>()->message_id == "pipeline.tts_synthesis.voice_missing");
    // Put back, so that the next block does not report the missing voice instead of the other
    // engine.
    dub.project.set({{"voice_clone_mode", 1}});

    // The engine for quality lacks the language.
    dub.project.set({{"tts_model", "quality"}, {"target_language", "hu"}});
    dub.run().value();
    CHECK(dub.project.hand_over.take<Shortcoming>()->message_id == "pipeline.tts_synthesis.other_engine");
    dub.project.set({{"tts_model", "fast"}, {"target_language", "fr"}});

    // So are lines that could not be spoken, but not those without a word.
    dub.write_lines("target.srt", {"Bonjour", "Comment allez vous", "..."});
    dub.run().value();
    CHECK_FALSE(dub.project.hand_over.take<Shortcoming>());
    dub.project.set({{"enable_multi_speaker", true}});
    // All that the first speaker says, who is heard for too short a time to be cloned.
    dub.write_lines("target.srt", {"♪", "Comment allez vous", "Bien"});
    // Half a second is all that is heard of SPEAKER_00, whose one line has no word. Nothing has to
    // be spoken for it, so nothing is missing.
    dub.save_turns({{0, 0.5, "SPEAKER_00"}, {4, 12, "SPEAKER_01"}});
    dub.run().value();
    CHECK_FALSE(dub.project.hand_over.take<Shortcoming>());
    dub.write_lines("target.srt", {"...", "!"});
    CHECK(dub.run().error().starts_with("[ERR_NOTHING_SPOKEN] "));
    // Gives the first speaker the full 4 s again, which the pitch check further down needs.
    dub.save_turns();
    dub.project.set({{"enable_multi_speaker", false}});
    // Only the overlong second line is lost; the run goes on with the others and reports it.
    dub.write_lines("target.srt", {"Bonjour", std::string(20'000, 'a'), "Bien"});
    dub.run().value();
    CHECK(dub.project.hand_over.take<Shortcoming>()->message_id == "pipeline.tts_synthesis.lines_missing");

    dub.write_lines("target.srt", {"...", "!"});
    CHECK(dub.run().error().starts_with("[ERR_NOTHING_SPOKEN] "));
    // A file with no lines at all gives another error than lines without words.
    dub.write_lines("target.srt", {});
    CHECK(dub.run().error().starts_with("[ERR_NO_SPEECH] "));

    // The lines are what the user made of them.
    dub.write_lines("target.srt", {"Bonjour"});
    dub.project.set({{"enable_multi_speaker", true}});
    dub.run().value();
    CHECK(dub.pitch(0.3) == doctest::Approx(200).epsilon(0.15));

    // A voice of the cloud that cannot speak the language is not quietly replaced.
    dub.project.set({{"tts_model", "professional"}, {"bytedance_speaker", "en_grace"}});
    CHECK(dub.run().error().starts_with("[ERR_BYTEDANCE_VOICE_REQUIRES_PROFESSIONAL] "));
}
