#include "pipeline/steps/speaker_voices.h"

#include "pipeline/voice_groups.h"
#include "run_fixture.h"
#include "speech/fixtures.h"
#include "voices/system_roles.h"

using namespace std::chrono_literals;

namespace {

// "SPEAKER_00: 1 2, UNKNOWN: 3"
std::string told(const std::vector<VoiceGroup>& groups)
{
    std::string text;
    for (const VoiceGroup& group : groups) {
        text += fmt::format("{}{}:", text.empty() ? "" : ", ", group.speaker);
        for (const SrtCue& cue : group.cues)
            text += fmt::format(" {}", cue.index);
    }
    return text;
}

// One cue for each letter: "m" and "f" are heard so, "u" is unclear, "-" has no text.
std::vector<SrtCue> cues_of(std::string_view voices)
{
    std::vector<SrtCue> cues;
    for (char voice : voices) {
        int index = static_cast<int>(cues.size()) + 1;
        cues.push_back(
            {.index = index, .start = index * 1s, .text = voice == '-' ? " " : std::string(1, voice)});
    }
    return cues;
}

Result<std::vector<Gender>> hear(std::span<const SrtCue> cues)
{
    std::vector<Gender> genders;
    for (const SrtCue& cue : cues)
        genders.push_back(cue.text == "m"   ? Gender::Male
                          : cue.text == "f" ? Gender::Female
                                            : Gender::Unknown);
    return genders;
}

}

TEST_CASE("Built-in voices have one gender: speakers who are heard with two become two")
{
    struct Case {
        const char* voices;
        std::vector<std::string> speakers; // fewer than cues: the last one goes on
        const char* groups;
    };
    for (const auto& [voices, speakers, groups] : {
             Case{
                 "mmfu-", {"A"}, "__MALE__: 1 2, __FEMALE__: 3 4"}, // the smaller group takes what is unclear
             Case{"mmmm", {"A"}, "A: 1 2 3 4"},
             Case{"mmfmmmmmmfu", {"B", "A"}, "B: 1, A__MALE__: 2 4 5 6 7 8 9, A__FEMALE__: 3 10 11"},
             Case{"mmmmmmmf", {"B", "A"}, "B: 1, A: 2 3 4 5 6 7 8"}, // a slip of the ear
             Case{"mfmu", {"A__MALE", "A__FEMALE", "A"}, "A__MALE: 1 3 4, A__FEMALE: 2"},
             Case{"ffmf", {"A__FEMALE", "A", "B", ""}, "A__FEMALE: 1 2, B: 3, UNKNOWN: 4"},
         }) {
        std::vector<SrtCue> cues = cues_of(voices);
        std::vector<std::string> labels = speakers;
        labels.resize(cues.size(), speakers.back());
        CHECK(told(separate_genders(group_by_speaker(cues, labels), hear)) == groups);
    }
}

TEST_CASE("Which voice a speaker gets")
{
    struct Case {
        const char* assigned; // the entry in speaker_voice_map
        int mode;
        bool crosses;
        const char *speaker, *voice, *reference;
    };
    SpeakerAnalysis analysis;
    VoiceFinder finder;
    finder.own_or_role = [](const SpeakerVoiceRequest& request, std::stop_token) {
        if (request.speaker == "MUTE")
            return Result<std::optional<SpeakerVoice>>(std::nullopt);
        return Result<std::optional<SpeakerVoice>>(request.clone ? SpeakerVoice{"own", "__clone__"}
                                                                 : SpeakerVoice{"role", "en-ann"});
    };
    finder.role = [](auto&&, auto&&, auto&&, std::string_view gender, auto&&, auto&&) {
        return std::optional(SpeakerVoice{gender, "en-" + std::string(gender)});
    };
    finder.recording_of_role = [](auto&&, const Json& settings, auto&&) {
        return std::optional<fs::path>(settings["target_role"].get<std::string>());
    };
    for (auto [assigned, mode, crosses, speaker, voice, reference] : {
             Case{"null", 1, true, "A", "__clone__", "own"},
             Case{R"({"role": "en-bob"})", 1, true, "A", "en-bob", "en-bob"},
             Case{R"({"role": "en-bob", "auto": true})", 1, true, "A", "__clone__", "own"},
             Case{R"({"role": "en-bob", "auto": true})", 0, true, "A", "en-bob", "en-bob"},
             Case{R"({"role": "__clone__"})", 0, false, "A", "__clone__", "own"},
             Case{"null", 0, true, "A", "en-ann", "role"},
             Case{R"({"role": "", "ref_audio": null})", 0, true, "A", "en-ann", "role"}, // set back
             Case{"null", 0, false, "A", "", "project"}, // within one language all share one
             Case{"null", 0, true, "A__FEMALE__", "en-female", "female"},
             Case{R"({"role": "en-bob"})", 0, true, "A__FEMALE", "en-bob", "en-bob"}, // the user's choice
             Case{R"({"role": "en-bob", "auto": true})", 0, true, "A__FEMALE", "en-female", "female"},
             Case{"null", 0, true, "MUTE", "", "project"},
             Case{"null", 1, true, "UNKNOWN", "", "project"},
             Case{"null", 1, true, "MUTE", "ERR_CLONE_REFERENCE_MISSING", ""},
             Case{R"({"role": "en|gone"})", 1, true, "A", "ERR_OWN_VOICE_MISSING", ""}, // deleted since
             Case{R"({"role": "BV700"})", 1, true, "A", "ERR_BYTEDANCE_VOICE_REQUIRES_PROFESSIONAL", ""},
         }) {
        CAPTURE(assigned);
        CAPTURE(speaker);
        CAPTURE(mode);
        RunFixture project(Json{{"project_type", 1},
                                {"voice_clone_mode", mode},
                                {"original_lang", crosses ? "fr" : "en"},
                                {"target_language", "en"},
                                {"speaker_voice_map", {{"A", *parse_json(assigned)}}}});
        const Json record = project.record();
        SpeakerVoices voices(project.folder, record, analysis, {}, finder);
        Result<std::optional<ChosenVoice>> chosen = voices.choose(speaker, "file");
        if (!chosen) {
            CHECK(chosen.error().contains(voice));
            continue;
        }
        const ChosenVoice own = chosen->value_or(ChosenVoice{"", "project"});
        CHECK(own.voice == voice);
        CHECK(own.reference == reference);
        voices.store(project.id);
        const Json stored = project.record();
        if (!own.voice.empty()) // whatever voices the others are given or lose meanwhile
            CHECK(voice_of_speaker(stored, speaker) == voice);
        Json entry = stored["speaker_voice_map"]["A"];
        if (entry.is_object() && std::string_view(voice) == "en-ann")
            CHECK(entry["auto"] == true); // so that another voice mode still reaches them
        else
            CHECK(entry == *parse_json(assigned));
    }
}

namespace {

// A film of lines of two seconds: "m" and "f" are tones as low and as high as those voices.
struct HeardFilm {
    RunFixture project{Json{{"voice_clone_mode", 0}, {"original_lang", "fr"}, {"target_language", "en"}}};
    std::vector<SrtCue> cues;
    SpeakerAnalysis analysis;
    VoiceFinder finder;

    // `recognized` and `corrected`: a speaker for each line.
    HeardFilm(std::string_view voices, std::string_view recognized, std::string_view corrected)
    {
        fs::create_directories(project.folder / "voice");
        fs::create_directories(project.folder / "srt");
        std::string sound;
        for (std::size_t i = 0; i < voices.size(); ++i) {
            const int index = static_cast<int>(i) + 1;
            cues.push_back({.index = index, .start = i * 2s, .end = index * 2s, .text = "x"});
            sound += fmt::format("{}lt(t,{})*{}*", i ? "+" : "", index * 2, voices[i] == 'm' ? 110 : 220);
            sound += fmt::format("gte(t,{})", i * 2);
            analysis.recognized_lines.push_back({i * 2.0, i * 2.0 + 2, std::string(1, recognized[i])});
            analysis.segment_speakers[std::to_string(index)] = corrected[i];
        }
        analysis.turns = analysis.recognized_lines;
        ffmpeg({"-f", "lavfi", "-i",
                fmt::format("aevalsrc='0.5*sin(2*PI*t*({}))':d={}", sound, voices.size() * 2),
                (project.folder / "voice/vocals.wav").string()});
        for (const char* name : {"srt/original.srt", "srt/target.srt"})
            write_srt_file(project.folder / name, cues).value();
        save_speaker_analysis(project.folder, analysis).value();
        finder.own_or_role = [](const SpeakerVoiceRequest& request, std::stop_token) {
            return Result<std::optional<SpeakerVoice>>(
                SpeakerVoice{"role", "en-" + std::string(gender_text(request.gender))});
        };
        finder.role = [](auto&&, auto&&, auto&&, std::string_view gender, auto&&, auto&&) {
            return std::optional(SpeakerVoice{gender, "en-" + std::string(gender)});
        };
        finder.recording_of_role = [](auto&&...) { return std::optional<fs::path>("role"); };
    }

    // "A: 1 2 en-male, B: 3 en-female"
    std::string cast()
    {
        const Json record = project.record();
        SpeakerVoices voices(project.folder, record, analysis, {}, finder);
        const std::vector<VoiceGroup> groups = voices.group_lines(cues).value();
        std::string cast;
        for (const VoiceGroup& group : groups)
            cast += fmt::format("{}{} {}", cast.empty() ? "" : ", ", told({group}),
                                voices.choose(group.speaker, "file").value().value().voice);
        voices.store(project.id);
        return cast;
    }
};

}

TEST_CASE("A built-in voice fits whoever the user says speaks")
{
    CHECK(HeardFilm("mmff", "AABB", "AABB").cast() == "A: 1 2 en-male, B: 3 4 en-female");
    CHECK(HeardFilm("mmff", "BBAA", "AABB").cast() == "A: 1 2 en-male, B: 3 4 en-female");
    // A line moved from a man to a woman is hers, however low it is.
    CHECK(HeardFilm("mmmf", "AAAB", "AABB").cast() == "A: 1 2 en-male, B: 3 4 en-female");

    // Voices that an earlier dub chose for exchanged speakers go with the error.
    HeardFilm film("mmff", "BBAA", "BBAA");
    fs::create_directories(system_roles_dir() / "en");
    write_file(system_roles_dir() / "en/metadata.json", R"({"roles": [
        {"id": "male", "name": "", "gender": "male"}, {"id": "female", "name": "", "gender": "female"}]})")
        .value();
    CHECK(film.cast() == "B: 1 2 en-male, A: 3 4 en-female");
    film.analysis.segment_speakers = {{"1", "A"}, {"2", "A"}, {"3", "B"}, {"4", "B"}};
    save_speaker_analysis(film.project.folder, film.analysis).value();
    CHECK(film.cast() == "A: 1 2 en-male, B: 3 4 en-female");
    fs::remove_all(system_roles_dir() / "en");
}

TEST_CASE("Speakers are heard in their own lines")
{
    // "0-4 5-6": the seconds where A is heard, who says the cues 1 and 3 of two seconds each.
    auto heard = [](std::vector<SpeakerTurn> turns, std::string_view speakers = "ABA") {
        std::vector<SrtCue> cues;
        std::vector<std::string> labels;
        for (char speaker : speakers) {
            labels.emplace_back(1, speaker);
            const int index = static_cast<int>(labels.size());
            cues.push_back({.index = index, .start = (index - 1) * 2s, .end = index * 2s, .text = "x"});
        }
        std::string spans;
        for (const SoundSpan& span : find_speech("A", group_by_speaker(cues, labels), turns))
            spans += fmt::format("{}{}-{}", spans.empty() ? "" : " ", span.start, span.end);
        return spans;
    };
    CHECK(heard({}) == "0-2 4-6");
    CHECK(heard({{0, 2, "B"}, {2, 4, "A"}, {4, 6, "B"}}) == "0-2 4-6");       // exchanged by the recognition
    CHECK(heard({{0, 6, "C"}, {1, 1.5, "B"}}) == "0-1 1.5-2 4-6");            // somebody says "Yes" meanwhile
    CHECK(heard({{0, 6, "C"}, {0.2, 1.1, "B"}, {4, 4.9, "B"}}) == "0-2 4-6"); // too little would be left
    CHECK(heard({{0, 3, "A"}, {3, 6, "B"}}, "BBB") == "0-3");                 // who has lost their lines
}
