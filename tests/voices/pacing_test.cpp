/*
 * Checks how spoken clips are fitted into the time of their lines. Samples are sped up without a
 * change of pitch, the room of a line is found from the cues around it, and whole lists of clips
 * are paced together. The clips are mostly tones of known length and frequency, so that expected
 * speeds can be worked out by hand. Pacing sorts the list it is given, fills in its fields and
 * rewrites the sound files, so what is needed from before must be read first.
 */
#include "voices/pacing.h"

#include <doctest/doctest.h>

#include "base/process.h"
#include "media/wav.h"
#include "speakers/gender_native.h"
#include "support/temporary_folder.h"
#include "tone_engine.h"
#include "voices/time_stretch.h"

using namespace std::chrono_literals;

namespace {

std::vector<std::int16_t> tone16(double seconds, double frequency = 440)
{
    std::vector<std::int16_t> samples;
    for (float sample : tone(seconds, frequency))
        samples.push_back(to_sample16(sample));
    return samples;
}

// `speech` is the length of the sound that is written, while `start` and `end` are only noted. A
// clip can therefore be longer than its slot, which is what pacing has to solve.
ClipTiming make_clip(const fs::path& folder, int index, double start, double end, double speech)
{
    ClipTiming clip;
    clip.index = index, clip.path = folder / fmt::format("{}.wav", index);
    clip.start = start, clip.end = end;
    REQUIRE(write_wav(clip.path, tone16(speech), 24000));
    return clip;
}

}

TEST_CASE("a faster voice is no higher, and has no clicks")
{
    // Two seconds are 48000 samples. Divided by 1.3 and 1.5 they would be 36923 and 32000, so the
    // result is slightly longer than the exact quotient.
    for (auto [speed, length] : {std::pair{1.3, 37146u}, {1.5, 32256u}}) {
        std::vector<std::int16_t> faster = wsola_stretch(tone16(2), speed, 24000);
        CHECK(faster.size() == length);
        int crossings = 0, largest_step = 0;
        for (std::size_t i = 961; i + 960 < faster.size(); ++i) { // its very ends fade
            crossings += (faster[i - 1] < 0) != (faster[i] < 0);
            largest_step = std::max(largest_step, std::abs(faster[i] - faster[i - 1]));
        }
        // A wave crosses zero twice, hence the half. The loop runs from 961 up to 960 before the
        // end, which makes `length` - 1921 steps, and at 24000 steps a second this gives the time
        // they cover.
        double frequency = crossings / 2.0 / (static_cast<double>(length - 1921) / 24000);
        CHECK(frequency == doctest::Approx(440).epsilon(0.01));
        CHECK(largest_step < 2200); // the tone's own steepest is 1886
    }
    // 0.03 s are 720 samples, and they come back unchanged although a speed of 1.5 was asked for.
    CHECK(wsola_stretch(tone16(0.03), 1.5, 24000) == tone16(0.03)); // shorter than a frame
}

TEST_CASE("a deep voice is not rough when it is faster")
{
    const std::vector<std::int16_t> faster = wsola_stretch(tone16(2, 75), 1.3, 24000);
    int largest_change = 0; // from one wave to the next, 320 samples later
    // One wave of 75 Hz lasts 24000 / 75 = 320 samples, so a clean tone differs little from itself
    // 320 samples earlier. Starting at 1280 keeps even the earlier sample, at 960, out of the fade
    // at the beginning.
    for (std::size_t i = 1280; i + 960 < faster.size(); ++i)
        largest_change = std::max(largest_change, std::abs(faster[i] - faster[i - 320]));
    CHECK(largest_change < 1000);
}

TEST_CASE("a line may take until somebody else goes on")
{
    struct Case {
        const char* name;
        std::vector<SrtCue> cues; // of which the first counts
        double end, film_end = 20;
    };
    // A cue that begins later ends the room. One that begins inside the line and outlasts it
    // leaves the line its own end, 3. One that lies wholly inside it, or began before it, does not
    // count. Without a follower the room lasts until the film ends.
    for (const Case& c : std::vector<Case>{
             {"an answer", {{1, 1s, 3s}, {2, 4s, 5s}}, 4},
             {"an answer whose cue begins before its voice", {{1, 1s, 3s}, {9, 4s, 6s}}, 5.5},
             {"people who overlap", {{1, 1s, 3s}, {2, 2s, 5s}}, 3},
             {"an interjection", {{1, 1s, 3s}, {2, 2s, 2500ms}, {3, 7s, 8s}}, 7},
             {"who spoke before", {{1, 1s, 3s}, {2, 0s, 5s}}, 20},
             {"the last line", {{1, 1s, 3s}}, 20},
             {"behind the film", {{1, 21s, 22s}, {2, 23s, 24s}}, 20},
         }) {
        CAPTURE(c.name);
        // The voice of cue 9 begins 1.5 s after its cue, so that line's room ends at 4 + 1.5 =
        // 5.5. The other rows have no cue 9 and go by the cues' own times.
        const LineRoom room = find_line_rooms(c.cues, {{9, 1.5}}, c.film_end).front();
        CHECK(room.end == c.end);
        CHECK(room.exists() == (room.start < 20));
    }
}

TEST_CASE("clips are fitted into their lines' room")
{
    TemporaryFolder folder;
    std::vector<ClipTiming> clips = {
        make_clip(folder.path(), 3, 10, 12, 4.5),     // would need more than it may
        make_clip(folder.path(), 1, 0, 5, 1.5),       // fits
        make_clip(folder.path(), 2, 5.5, 10, 6),      // into 4.5 s
        make_clip(folder.path(), 4, 12, 15, 2.6),     // begins a second late
        make_clip(folder.path(), 5, 16, 16.5, 0.504), // within what nobody hears
    };
    // The second line needs 6 / 4.5 = 1.33. The third would need 4.5 / 2 = 2.25 but is held at
    // 1.5, lasts 3 s and ends at 13. That leaves the fourth 2 of its 3 s, hence 2.6 / 2 = 1.3.
    Result<PacingSummary> summary = pace_clips(clips, 24000);
    REQUIRE(summary);
    CHECK(summary->clips == 5);
    CHECK(summary->base_rate == 1);
    CHECK(summary->paced == 4);
    CHECK(summary->capped == 1);
    CHECK(clips[0].index == 1); // in the order of their start
    CHECK_FALSE(clips[0].wsola);
    CHECK(clips[0].natural_speech == 1.5);
    CHECK(clips[1].wsola == "pace");
    CHECK(clips[1].speed == doctest::Approx(1.33).epsilon(0.02));
    CHECK(clips[1].final_duration == doctest::Approx(4.5).epsilon(0.02));
    CHECK(clips[2].wsola == "pace_capped");
    CHECK(clips[3].speed == doctest::Approx(1.3).epsilon(0.02));
    CHECK(clips[4].speed == 1);
}

TEST_CASE("the whole track speeds up only when it keeps falling behind")
{
    TemporaryFolder folder;
    std::vector<ClipTiming> clips;
    // This line would need twice the speed, but all the speech together is 19 s for 48 s of room,
    // so the others need not pay for it.
    clips.push_back(make_clip(folder.path(), 1, 0, 4, 8)); // one overlong line
    for (int i = 1; i < 12; ++i)
        clips.push_back(make_clip(folder.path(), i + 1, i * 4, i * 4 + 4, 1));
    Result<PacingSummary> summary = pace_clips(clips, 24000);
    REQUIRE(summary);
    CHECK(summary->base_rate == 1);
    CHECK(summary->paced == 1);

    clips.clear();
    // Ten of twelve lines need 4.8 / 4 = 1.2. The base rate then applies to the two short lines as
    // well, which is why all twelve count as paced.
    for (int i = 0; i < 12; ++i)
        clips.push_back(make_clip(folder.path(), i + 1, i * 4, i * 4 + 4, i < 10 ? 4.8 : 1));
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
    // At the right rate the second clip is usable: 2 s for 1 s of room is too much, so it is
    // capped. The missing first file is passed over without an error.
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
    // The pitch is measured before pacing, which overwrites the clip. The fallbacks 0 here and 1
    // below differ, so that two failed measurements do not pass as equal.
    double before = detect_file_gender(clip)->median_f0.value_or(0);
    std::vector<ClipTiming> clips(1);
    clips[0].path = clip;
    clips[0].end = *wav_duration_secs(clip) / 1.4;
    REQUIRE(pace_clips(clips, 22050));
    CHECK(*wav_duration_secs(clip) == doctest::Approx(clips[0].end).epsilon(0.02));
    CHECK(detect_file_gender(clip)->median_f0.value_or(1) == doctest::Approx(before).epsilon(0.04));
}
