/*
 * Checks how clips become one sound track with matching subtitles. One path places clips one after
 * another, joins them and writes the adjusted times. The other serves several speakers: each takes
 * turns with himself but may overlap others, and the clips are mixed. The last case covers the
 * metadata file beside the clips.
 */
#include "voices/clip_track.h"

#include <doctest/doctest.h>

#include <sys/resource.h>

#include "base/files.h"
#include "media/wav.h"
#include "support/temporary_folder.h"
#include "voices/clip_mix.h"

namespace {

// The constant level of 10000 lets a fade be read straight from a sample: 5000 is halfway. The
// file is named after the index alone, so two clips with the same index in one folder would
// overwrite each other.
ClipTiming flat_clip(const TemporaryFolder& folder, int index, double start, double seconds)
{
    ClipTiming clip;
    clip.index = index, clip.start = start, clip.path = folder / std::to_string(index);
    REQUIRE(write_wav(clip.path, std::vector<std::int16_t>(static_cast<std::size_t>(seconds * 48000), 10000),
                      48000));
    return clip;
}

}

TEST_CASE("clips on a track: silence between them, fades where they meet, none on top of another")
{
    TemporaryFolder folder;
    std::vector<ClipTiming> clips = {flat_clip(folder, 1, 0.5, 1), flat_clip(folder, 2, 1, 1),
                                     flat_clip(folder, 3, 2, 0), flat_clip(folder, 4, 3, 1)};
    // Replaces the fourth clip with something that is not sound, after its timing was made.
    REQUIRE(write_file(clips[3].path, "no sound"));
    std::vector<DroppedCue> dropped;
    std::vector<PlacedClip> placed = place_clips(clips, 48000, dropped);
    REQUIRE(dropped.size() == 1); // its line, not the track
    CHECK(dropped[0].index == 4);

    REQUIRE(concat_clips_to_track(placed, folder / "track.wav", 48000));
    std::vector<std::int16_t> track = read_wav_samples(folder / "track.wav")->samples;
    // Clip 1 fills 0.5 to 1.5 s. Clip 2 wanted 1 s but is pushed to 1.5 s and ends at 2.5 s, which
    // is 120000 samples.
    REQUIRE(track.size() == 120000);
    CHECK(track[23999] == 0);
    CHECK(track[24000] == 10000); // nothing before it to fade from
    // Where the clips meet at 72000, the first fades out over 480 samples (10 ms) and the second
    // fades in over the next 480.
    CHECK(track[72000 - 481] == 10000);
    CHECK(track[72000 - 240] == 5000);
    CHECK(track[72000] == 0);
    CHECK(track[72000 + 240] == doctest::Approx(5000).epsilon(0.001));
    CHECK(track[72000 + 480] == 10000);

    std::vector<SrtCue> cues = {{.index = 1, .text = "one"}, {.index = 2, .text = "two"}};
    for (auto [name, adjusted] : {std::pair{"target.srt", "target_adjusted.srt"},
                                  {"target.srt.tts_snapshot", "target_adjusted.srt.tts_snapshot"},
                                  {"lines", "lines_adjusted"}}) {
        // The folder's own name contains ".srt", so the place for "_adjusted" must be sought in
        // the file name, not in the whole path.
        fs::path folder_named_alike = folder / "film.srt";
        fs::create_directories(folder_named_alike);
        CHECK(write_adjusted_srt(folder_named_alike / name, cues, placed, 48000) ==
              folder_named_alike / adjusted);
    }
    // No cue has index 3, but the placed clip still gets its row, with empty text and no duration.
    CHECK(read_file(folder / "film.srt/target_adjusted.srt") == "1\n00:00:00,500 --> 00:00:01,500\none\n\n"
                                                                "2\n00:00:01,500 --> 00:00:02,500\ntwo\n\n"
                                                                "3\n00:00:02,500 --> 00:00:02,500\n\n\n");
    REQUIRE(concat_clips_to_track({}, folder / "none.wav", 48000));
    CHECK(read_wav_samples(folder / "none.wav")->samples.empty());
}

TEST_CASE("nobody says two sentences at once, but people may talk over each other")
{
    std::vector<SpeakerClip> clips = {{{}, 2, 1, "Ann", {.index = 2}},
                                      {{}, 0.5, 3, "Ann", {.index = 1}},
                                      {{}, 2.5, 1, "Bob", {.index = 3}}};
    take_turns(clips);
    CHECK(srt_file_text(heard_lines(clips)) == "1\n00:00:00,500 --> 00:00:03,500\n\n\n"
                                               "2\n00:00:03,500 --> 00:00:04,500\n\n\n"
                                               "3\n00:00:02,500 --> 00:00:03,500\n\n\n");
}

TEST_CASE("a speaker's clip that begins and ends in speech does not click")
{
    TemporaryFolder folder;
    const std::vector<SpeakerClip> clips = {{flat_clip(folder, 1, 0, 1).path, 0.5, 1, "Ann", {}}};
    REQUIRE(merge_clips_with_timing(clips, folder / "track.wav"));
    const std::vector<std::int16_t> track = read_wav_samples(folder / "track.wav").value().samples;
    // Starts with the last sample, the jump to silence when the track ends. An edge without a fade
    // would jump by the full level, far above the hundredth allowed below.
    int largest_step = std::abs(track.back());
    for (std::size_t i = 1; i < track.size(); ++i)
        largest_step = std::max(largest_step, std::abs(track[i] - track[i - 1]));
    CHECK(largest_step < *std::ranges::max_element(track) / 100);
}

TEST_CASE("a film may have more lines than a process may have files open")
{
    TemporaryFolder folder;
    std::vector<SpeakerClip> clips;
    for (int line = 0; line < 100; ++line)
        clips.push_back(
            {flat_clip(folder, line, 0, 0.1).path, line * 0.2, 0.1, line % 2 ? "Ann" : "Bob", {}});
    rlimit usual;
    REQUIRE(::getrlimit(RLIMIT_NOFILE, &usual) == 0);
    // Lowers only the soft limit. The hard limit stays, so the process may raise it again.
    const rlimit few{50, usual.rlim_max};
    REQUIRE(::setrlimit(RLIMIT_NOFILE, &few) == 0);
    Result<> merged = merge_clips_with_timing(clips, folder / "track.wav");
    // Restored before the result is checked, or a failure would leave the remaining cases with 50
    // files.
    REQUIRE(::setrlimit(RLIMIT_NOFILE, &usual) == 0);
    REQUIRE_MESSAGE(merged, merged.error());
    // The last line starts at 99 * 0.2 = 19.8 s and lasts 0.1 s.
    CHECK(wav_duration_secs(folder / "track.wav") == doctest::Approx(19.9));
}

TEST_CASE("clips_metadata.json keeps the rows of other lines, and the bytes of a damaged file")
{
    TemporaryFolder folder;
    const fs::path file = folder / "clips_metadata.json";
    std::vector<ClipTiming> clips(3);
    // Two clips share index 10, and the later one wins. Keys are ordered as text, so "10" comes
    // before "2".
    clips[0].index = 2, clips[1].index = 10, clips[2].index = 10;
    clips[2].wsola = "none";
    REQUIRE(write_clips_metadata(folder.path(), clips, MetadataFile::Replace));
    CHECK(
        read_file(file)->starts_with("{\n  \"10\": {\n    \"effective_duration\": 0.0,\n    \"index\": 10,"));
    clips[0].speed = 1.25;
    REQUIRE(write_clips_metadata(folder.path(), std::span(clips).first(1), MetadataFile::Merge));
    CHECK((*read_json_file(file))["2"]["speed"] == 1.25);
    CHECK((*read_json_file(file))["10"]["wsola"] == "none");

    // The first is valid JSON but no object, the second is cut short. Merging starts afresh from
    // the given clips and sets the old bytes aside, so the folder ends with the new file and two
    // copies.
    for (const char* damaged : {"[]", "{\"1\": "}) {
        REQUIRE(write_file(file, damaged));
        REQUIRE(write_clips_metadata(folder.path(), clips, MetadataFile::Merge));
        CHECK(read_json_file(file)->size() == 2);
    }
    CHECK(folder_entries(folder.path()).size() == 3);
}
