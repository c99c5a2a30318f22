#include "pipeline/steps/speaker_voices.h"

#include "pipeline/voice_groups.h"
#include "run_fixture.h"
#include "speech/fixtures.h"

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

    // A built-in voice has the gender of most turns, whatever the first and longest one sounds like.
    RunFixture project(Json{{"voice_clone_mode", 0}, {"original_lang", "fr"}, {"target_language", "en"}});
    fs::create_directories(project.folder / "voice");
    ffmpeg({"-f", "lavfi", "-i", "sine=220:d=6", "-f", "lavfi", "-i", "sine=110:d=4", "-filter_complex",
            "[0][1]concat=n=2:v=0:a=1", (project.folder / "voice/vocals.wav").string()});
    analysis.turns = {{0, 6, "A"}, {6, 8, "A"}, {8, 10, "A"}};
    const Json record = project.record();
    finder.own_or_role = [](const SpeakerVoiceRequest& request, std::stop_token) {
        return Result<std::optional<SpeakerVoice>>(
            SpeakerVoice{"role", std::string(gender_text(request.gender))});
    };
    CHECK(SpeakerVoices(project.folder, record, analysis, {}, finder).choose("A", "file").value()->voice ==
          "male");
}
