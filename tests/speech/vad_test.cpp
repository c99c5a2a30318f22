#include "speech/vad_analyzer.h"

#include <cmath>

#include "base/json.h"
#include "media/wav.h"
#include "speech/fixtures.h"
#include "subtitles/srt.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

// Silence, then a tone: each entry is a loudness and how many seconds it lasts.
void write_tones(const fs::path& file, std::uint32_t rate, std::vector<std::pair<float, double>> parts)
{
    std::vector<std::int16_t> samples;
    for (auto [loudness, seconds] : parts)
        for (double left = seconds * rate; left > 0.5; left--)
            samples.push_back(to_sample16(loudness * std::sin(static_cast<float>(samples.size()))));
    REQUIRE(write_wav(file, samples, rate));
}

}

TEST_CASE("Speech is found in real recordings of any rate")
{
    TemporaryFolder folder;
    fs::path stereo = folder / "stereo.wav";
    ffmpeg({"-i", SPEECH, "-ac", "2", "-ar", "48000", stereo});
    auto spans = detect_speech_samples(SPEECH, SILERO).value();
    auto resampled = detect_speech_samples(stereo, SILERO).value();
    REQUIRE(spans.size() == resampled.size());
    REQUIRE(spans.size() > 1);
    for (std::size_t i = 0; i < spans.size(); i++) {
        CHECK(std::abs(spans[i].start - resampled[i].start) <= 2048);
        CHECK(std::abs(spans[i].length - resampled[i].length) <= 2048);
    }

    double seconds = extract_speech_wav(stereo, folder / "speech.wav", SILERO).value();
    CHECK(seconds > 5);
    CHECK(seconds < 11);
    CHECK(*wav_duration_secs(folder / "speech.wav") == doctest::Approx(seconds));
    CHECK(*read_wav_sample_rate(folder / "speech.wav") == 48000);
}

TEST_CASE("Files without speech, and no such files")
{
    TemporaryFolder folder;
    write_tones(folder / "silent.wav", 16000, {{0, 3}});
    REQUIRE(write_file(folder / "text.wav", "no sound"));
    CHECK(get_speech_segments(folder / "silent.wav", SILERO).error() == "No speech detected in audio");
    CHECK(get_speech_segments(folder / "text.wav", SILERO).error().starts_with("Failed to open WAV file: "));
    CHECK(get_speech_segments("/none.wav", SILERO).error() ==
          "[ERR_FILE_NOT_FOUND] Input WAV not found: /none.wav");
    CHECK(get_speech_segments(folder / "silent.wav", "/none.onnx").error() ==
          "[ERR_FILE_NOT_FOUND] Silero VAD model not found: /none.onnx");
    CHECK(get_speech_segments(folder / "silent.wav", folder / "text.wav").error() ==
          "Failed to create Silero VAD detector");
}

TEST_CASE("The voice's onset within each cue")
{
    TemporaryFolder folder;
    std::vector<SrtCue> cues = {
        {1, 0s, 1500ms, "a click, then speech"},
        {2, 1500ms, 2500ms, "silence"},
        {3, 2500ms, 2510ms, "too short"},
        {4, 1h, 2h, "behind the end"},
    };
    REQUIRE(write_srt_file(folder / "a.srt", cues));
    for (std::uint32_t rate : {16000, 44100}) {
        write_tones(folder / "a.wav", rate, {{0, 0.1}, {0.5, 0.05}, {0, 0.15}, {0.5, 1.2}, {0, 1.5}});
        OnsetMap onsets =
            analyze_voice_onsets(folder / "a.wav", folder / "a.srt", folder / "new/onsets.json").value();
        CHECK(onsets[1] == doctest::Approx(0.29).epsilon(0.03));
        onsets.erase(1);
        CHECK(onsets == OnsetMap{{2, 0}, {3, 0}, {4, 0}});
    }
    Json saved = read_json_file(folder / "new/onsets.json").value();
    CHECK(saved["onsets"].size() == 4);
    CHECK(saved["audio_file"] == "a.wav");

    // Only who waits long is moved, and gets a little time before the first sound.
    write_tones(folder / "b.wav", 16000, {{0, 9.6}, {0.5, 2}, {0, 0.4}, {0.5, 1}, {0.03F, 2}, {0.5, 1}});
    REQUIRE(write_srt_file(folder / "b.srt", std::vector<SrtCue>{{1, 400ms, 11600ms, "a long opening"},
                                                                 {2, 11600ms, 13s, "b"},
                                                                 {3, 13s, 16s, "softly, then LOUD"}}));
    REQUIRE(begin_lines_with_voices(folder / "b.wav", folder / "b.srt"));
    const std::vector<SrtCue> moved = read_srt_file(folder / "b.srt").value();
    CHECK(moved[0].start.count() == doctest::Approx(9500).epsilon(0.005));
    CHECK(moved[0].end == 11600ms);
    CHECK(moved[1].start == 11600ms);
    CHECK(moved[2].start == 13s);

    write_tones(folder / "c.wav", 16000,
                {{0, 0.3}, {0.5, 0.06}, {0, 0.09}, {0.5, 0.06}, {0, 0.09}, {0.5, 0.9}});
    REQUIRE(write_srt_file(folder / "c.srt", std::vector<SrtCue>{{1, 0s, 1500ms, "Pick up the tape"}}));
    CHECK(analyze_voice_onsets(folder / "c.wav", folder / "c.srt", folder / "c.json").value()[1] ==
          doctest::Approx(0.29).epsilon(0.03));

    write_tones(folder / "slow.wav", 40, {{0.5, 3}}); // less than one sample in a hundredth of a second
    CHECK(analyze_voice_onsets(folder / "slow.wav", folder / "a.srt", folder / "b.json"));
}
