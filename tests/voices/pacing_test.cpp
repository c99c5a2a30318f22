#include "voices/pacing.h"

#include <doctest/doctest.h>

#include "base/process.h"
#include "media/wav.h"
#include "speakers/gender_native.h"
#include "support/temporary_folder.h"
#include "tone_engine.h"
#include "voices/time_stretch.h"

namespace {

std::vector<std::int16_t> tone16(double seconds, double frequency = 440)
{
    std::vector<std::int16_t> samples;
    for (float sample : tone(seconds, frequency))
        samples.push_back(to_sample16(sample));
    return samples;
}

ClipTiming make_clip(const fs::path& folder, int index, double start, double end, double speech,
                     double onset = 0)
{
    std::vector<std::int16_t> samples(static_cast<std::size_t>(onset * 24000));
    std::vector<std::int16_t> voice = tone16(speech);
    samples.insert(samples.end(), voice.begin(), voice.end());
    fs::path file = folder / fmt::format("{}.wav", index);
    REQUIRE(write_wav(file, samples, 24000));
    ClipTiming clip;
    clip.index = index, clip.path = file, clip.start = start, clip.end = end, clip.onset = onset;
    clip.original_duration = clip.effective_duration = end - start;
    return clip;
}

}

TEST_CASE("a faster voice is no higher, and has no clicks")
{
    for (auto [speed, length] : {std::pair{1.3, 37146u}, {1.5, 32256u}}) {
        std::vector<std::int16_t> faster = wsola_stretch(tone16(2), speed, 24000);
        CHECK(faster.size() == length);
        int crossings = 0, largest_step = 0;
        for (std::size_t i = 961; i + 960 < faster.size(); ++i) { // its very ends fade
            crossings += (faster[i - 1] < 0) != (faster[i] < 0);
            largest_step = std::max(largest_step, std::abs(faster[i] - faster[i - 1]));
        }
        double frequency = crossings / 2.0 / (static_cast<double>(length - 1921) / 24000);
        CHECK(frequency == doctest::Approx(440).epsilon(0.01));
        CHECK(largest_step < 2200); // the tone's own steepest is 1886
    }
    CHECK(wsola_stretch(tone16(0.03), 1.5, 24000) == tone16(0.03)); // shorter than a frame
}

TEST_CASE("a deep voice is not rough when it is faster")
{
    const std::vector<std::int16_t> faster = wsola_stretch(tone16(2, 75), 1.3, 24000);
    int largest_change = 0; // from one wave to the next, 320 samples later
    for (std::size_t i = 1280; i + 960 < faster.size(); ++i)
        largest_change = std::max(largest_change, std::abs(faster[i] - faster[i - 320]));
    CHECK(largest_change < 1000);
}

TEST_CASE("clips are fitted into their cues' time")
{
    TemporaryFolder folder;
    std::vector<ClipTiming> clips = {
        make_clip(folder.path(), 3, 10, 12, 3),       // too long by half and more: capped
        make_clip(folder.path(), 1, 0, 2, 1.5),       // fits
        make_clip(folder.path(), 2, 5, 7, 6, 0.5),    // into 4.5 s
        make_clip(folder.path(), 4, 12, 12.5, 0.504), // within what nobody hears
    };
    Result<PacingSummary> summary = pace_clips(clips, 24000);
    REQUIRE(summary);
    CHECK(summary->clips == 4);
    CHECK(summary->base_rate == 1);
    CHECK(summary->paced == 3);
    CHECK(summary->capped == 1);
    CHECK(clips[0].index == 1); // in the order of their start
    CHECK_FALSE(clips[0].wsola);
    CHECK(clips[0].natural_speech == 1.5);
    CHECK(clips[1].wsola == "pace");
    CHECK(clips[1].speed == doctest::Approx(1.33).epsilon(0.02));
    CHECK(clips[1].final_duration == doctest::Approx(5).epsilon(0.02));
    CHECK(clips[2].wsola == "pace_capped");
    CHECK(clips[3].speed == 1);

    Result<WavSamples> late = read_wav_samples(clips[1].path);
    REQUIRE(late);
    CHECK(std::ranges::all_of(std::span(late->samples).first(12000), [](int sample) { return sample == 0; }));
    CHECK(std::abs(late->samples[12100]) + std::abs(late->samples[12110]) > 0);
}

TEST_CASE("the whole track speeds up only when it keeps falling behind")
{
    TemporaryFolder folder;
    std::vector<ClipTiming> clips;
    clips.push_back(make_clip(folder.path(), 1, 0, 2, 8)); // one overlong line
    for (int i = 1; i < 12; ++i)
        clips.push_back(make_clip(folder.path(), i + 1, i * 4, i * 4 + 3, 1));
    Result<PacingSummary> summary = pace_clips(clips, 24000);
    REQUIRE(summary);
    CHECK(summary->base_rate == 1);
    CHECK(summary->paced == 1);

    clips.clear();
    for (int i = 0; i < 12; ++i)
        clips.push_back(make_clip(folder.path(), i + 1, i * 4, i * 4 + 3, i < 10 ? 4.8 : 1));
    summary = pace_clips(clips, 24000);
    REQUIRE(summary);
    CHECK(summary->base_rate == doctest::Approx(1.2));
    CHECK(summary->paced == 12);
}

TEST_CASE("clips that cannot be paced keep their pace")
{
    TemporaryFolder folder;
    std::vector<ClipTiming> clips = {make_clip(folder.path(), 1, 0, 1, 2),
                                     make_clip(folder.path(), 2, 4, 5, 2)};
    fs::remove(clips[0].path);
    Result<PacingSummary> summary = pace_clips(clips, 48000); // and the other has another rate
    REQUIRE(summary);
    CHECK(summary->clips == 0);
    CHECK(pace_clips(clips, 24000)->capped == 1);
    std::vector<ClipTiming> none;
    CHECK(pace_clips(none, 24000)->base_rate == 1);
}

TEST_CASE("real speech, spoken faster, keeps its voice")
{
    TemporaryFolder folder;
    const fs::path spoken = folder / "spoken.wav", clip = folder / "clip.wav";
    Result<ProcessResult> said =
        run_process({.arguments = {"espeak-ng", "-v", "en", "-w", spoken,
                                   "The quick brown fox jumps over the lazy dog, and nobody knows why."}});
    REQUIRE((said && said->exit_code == 0));
    REQUIRE(write_wav(clip, read_wav_samples(spoken)->samples, 22050));
    double before = detect_file_gender(clip)->median_f0.value_or(0);
    std::vector<ClipTiming> clips(1);
    clips[0].path = clip;
    clips[0].end = *wav_duration_secs(clip) / 1.4;
    REQUIRE(pace_clips(clips, 22050));
    CHECK(*wav_duration_secs(clip) == doctest::Approx(clips[0].end).epsilon(0.02));
    CHECK(detect_file_gender(clip)->median_f0.value_or(1) == doctest::Approx(before).epsilon(0.04));
}
