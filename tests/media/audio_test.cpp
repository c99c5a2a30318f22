/*
 * Checks the path of sound from a media file to samples and back: resampling, loading as mono,
 * cached analysis rows, extraction from films, and loudness. Most inputs are made by ffmpeg in a
 * temporary folder, so their pitch, length and level are known beforehand. Several tests also
 * count the entries of that folder, which shows that failed or repeated work leaves nothing
 * behind.
 */
#include "media/audio.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/log.h"
#include "media/probe.h"
#include "media/resample.h"
#include "media/wav.h"
#include "support/media_files.h"
#include "support/temporary_folder.h"

namespace {

// A sine that peaks at 0.5. The same tone made directly at another rate is what a resampled one
// has to match.
std::vector<float> tone(double frequency, std::uint32_t rate, std::size_t count)
{
    std::vector<float> samples(count);
    for (std::size_t index = 0; index < count; index++)
        samples[index] = static_cast<float>(
            0.5 * std::sin(2 * std::numbers::pi * frequency * static_cast<double>(index) / rate));
    return samples;
}

// Compares only as far as the shorter one goes, so a difference in length has to be checked apart.
float largest_difference(std::span<const float> one, std::span<const float> other)
{
    float largest = 0;
    for (std::size_t index = 0; index < std::min(one.size(), other.size()); index++)
        largest = std::max(largest, std::abs(one[index] - other[index]));
    return largest;
}

// Where sound follows on a tenth of a second of silence, in seconds of 16 kHz, to the hundredth.
std::vector<double> beeps(const std::vector<float>& samples)
{
    std::vector<double> found;
    // Starts with a full 1600 samples of silence, so that a beep at the very first sample counts
    // too. The zero crossings within a beep are far shorter than that and do not split it.
    for (std::size_t index = 0, silent = 1600; index < samples.size(); index++, silent++)
        if (std::abs(samples[index]) > 0.05F) {
            // 160 samples are a hundredth of a second: index 16000 gives 100, then 1.0.
            if (silent >= 1600)
                found.push_back(std::round(static_cast<double>(index) / 160) / 100);
            silent = 0;
        }
    return found;
}

std::ptrdiff_t entries(const fs::path& folder)
{
    // Counts files and folders directly inside, not what lies deeper.
    return std::distance(fs::directory_iterator(folder), {});
}

}

TEST_CASE("Linear resampling")
{
    using Samples = std::vector<float>;
    // At half the rate every second sample is taken.
    CHECK(resample_linear(Samples{0, 1, 2, 3, 4}, 48000, 24000) == Samples{0, 2, 4});
    // At double the rate the new samples lie midway, so 3 comes between 2 and 4. The last one has
    // no right neighbour and repeats the 4.
    CHECK(resample_linear(Samples{2, 4}, 24000, 48000) == Samples{2, 3, 4, 4});
    CHECK(resample_linear(tone(1, 16000, 16000), 16000, 24000).size() == 24000);
    CHECK(resample_linear({}, 16000, 24000).empty());
}

TEST_CASE("Band-limited resampling keeps what fits, where it is, and drops the rest")
{
    for (auto [from, to] :
         {std::pair(44100u, 16000u), {48000u, 16000u}, {16000u, 44100u}, {22050u, 48000u}}) {
        CAPTURE(from);
        CAPTURE(to);
        // The signal lasts one second, so the result must have as many samples as the new rate.
        std::vector<float> resampled = resample_sinc(tone(1000, from, from), from, to);
        REQUIRE(resampled.size() == to);
        std::vector<float> expected = tone(1000, to, to);
        // Near the ends the filter hears the silence around the signal.
        CHECK(largest_difference(std::span(resampled).subspan(500, to - 1000),
                                 std::span(expected).subspan(500, to - 1000)) < 0.001f);
    }
    // 11000 Hz lies above 8000, the highest that a rate of 16000 can hold. Without the filter it
    // would come back as a false tone at 5000 Hz.
    std::vector<float> above = resample_sinc(tone(11000, 48000, 48000), 48000, 16000);
    CHECK(largest_difference(std::span(above).subspan(500, 15000), std::vector<float>(15000)) < 0.001f);

    // In pieces as in one.
    std::vector<float> signal = tone(300, 44100, 5000), pieces;
    // Pieces of 7 samples are far shorter than the filter's work needs, so the resampler has to
    // carry its state from call to call. finish() hands out the rest, and the result must equal
    // the single pass to the bit.
    SincResampler resampler(44100, 16000);
    for (std::size_t at = 0; at < signal.size(); at += 7)
        resampler.process(std::span(signal).subspan(at, std::min<std::size_t>(7, signal.size() - at)),
                          pieces);
    resampler.finish(pieces);
    CHECK(pieces == resample_sinc(signal, 44100, 16000));
}

TEST_CASE("Any sound as mono samples")
{
    TemporaryFolder folder;
    std::vector<std::int16_t> samples(100000, 1000);
    REQUIRE(write_wav(folder / "a.WAV", samples, 44100));
    // The last block is completed with silence.
    CHECK(load_audio_mono_f32(folder / "a.WAV", 16000).value().size() == 47554);
    // At the file's own rate nothing is added, and a 16-bit sample is only divided by 32768.
    CHECK(load_audio_mono_f32(folder / "a.WAV", 44100).value() ==
          std::vector<float>(samples.size(), 1000 / 32768.0f));

    LogCapture log;
    std::stop_source stopped;
    // Stopped before the load begins. Being cancelled must not count as a failed read, which would
    // start ffmpeg as the second try.
    stopped.request_stop();
    CHECK(load_audio_mono_f32(folder / "a.WAV", 16000, stopped.get_token()).error().kind ==
          ErrorKind::Cancelled);
    CHECK_FALSE(log.contains("ffmpeg"));
    fs::path deep = make_media(folder / "deep.wav", "-f lavfi -i sine=440:d=1:r=16000 -c:a pcm_s24le");
    CHECK(load_audio_mono_f32(deep, 16000).value().size() == 16000);
    CHECK(log.contains("WAV read failed (Unsupported bit depth: 24), trying ffmpeg fallback"));

    REQUIRE(write_file(folder / "text.mp3", "no sound"));
    CHECK(load_audio_mono_f32(folder / "text.mp3", 16000).error().starts_with("ffmpeg failed: "));
}

TEST_CASE("An analysis row is made once for each source and rate")
{
    TemporaryFolder folder;
    fs::path source = make_media(folder / "film.mp4", "-f lavfi -i sine=440:d=1 -c:a aac");
    // Begins with "analysis_" as the rows do, but belongs to no source, so the clean-up has to
    // leave it alone.
    REQUIRE(write_file(folder / "analysis_mine.wav", "a user's own file"));
    auto rows = [&] {
        std::vector<fs::path> found;
        for (const auto& entry : fs::directory_iterator(folder.path()))
            if (entry.path().filename().string().starts_with("analysis_film_") &&
                entry.path().extension() == ".wav")
                found.push_back(entry.path());
        return found;
    };
    LogCapture log;
    std::vector<float> samples = load_analysis_row(source, 16000).value();
    CHECK_FALSE(log.contains("Reusing"));
    CHECK(load_analysis_row(source, 16000).value() == samples);
    CHECK(log.contains("Reusing"));

    // doctest runs the whole case anew for each subcase, so both start with a fresh folder and a
    // single row at 16000 Hz.
    SUBCASE("a damaged row is made again")
    {
        // Cut to 1000 bytes, the row still exists under its name but no longer holds the whole
        // sound.
        fs::resize_file(rows().at(0), 1000);
        CHECK(load_analysis_row(source, 16000).value() == samples);
        CHECK(log.contains("it was rebuilt"));
    }
    SUBCASE("old rows go, the user's files stay")
    {
        for (std::uint32_t rate : {8000, 11025, 22050, 24000})
            REQUIRE(load_analysis_row(source, rate));
        // Five rates were asked for, counting the 16000 above, and three rows remain.
        CHECK(rows().size() == 3);
        // The film and the user's file, then two entries for each of the three rows.
        CHECK(entries(folder.path()) == 2 + 2 * 3);
    }
}

TEST_CASE("Taking the sound out of a video")
{
    TemporaryFolder folder;
    fs::path film = make_media(folder / "film.mkv",
                               "-f lavfi -i testsrc2=s=160x120:r=10:d=2 -f lavfi -i sine=440:d=2:r=48000 "
                               "-c:v libx264 -preset ultrafast");
    std::vector<int> percents;
    // The folder "voice" does not exist yet; the extraction has to make it.
    Result<> extracted = extract_audio_wav(film, folder / "voice" / "original.wav",
                                           [&](int percent, auto) { percents.push_back(percent); }, {});
    REQUIRE_MESSAGE(extracted.has_value(), extracted.error());
    CHECK(wav_duration_secs(folder / "voice" / "original.wav").value() == doctest::Approx(2).epsilon(0.02));
    CHECK(percents.front() == 0);
    CHECK(percents.back() == 100);

    fs::path silent = make_media(folder / "silent.mp4", "-f lavfi -i testsrc2=s=160x120:r=10:d=1");
    CHECK(extract_audio_wav(silent, folder / "a.wav", {}, {}).error().contains("no audio track"));
    CHECK(extract_audio_wav(folder / "none", folder / "a.wav", {}, {}).error() ==
          "[ERR_FILE_NOT_FOUND] Video file not found");

    // The good result comes first, so that the failing run onto the same path can show that it
    // leaves the earlier file whole. Its length is checked below.
    REQUIRE(decode_to_wav(film, folder / "decoded.wav"));
    REQUIRE(write_file(folder / "text.mp3", "no sound"));
    CHECK_FALSE(decode_to_wav(folder / "text.mp3", folder / "decoded.wav"));
    CHECK(extract_audio_wav(folder / "text.mp3", folder / "a.wav", {}, {})
              .error()
              .starts_with("[ERR_MEDIA_UNREADABLE]"));
    CHECK(wav_duration_secs(folder / "decoded.wav").value() == doctest::Approx(2).epsilon(0.02));
    // film.mkv, voice, silent.mp4, decoded.wav and text.mp3. The failed runs leave no a.wav.
    CHECK(entries(folder.path()) == 5); // nothing half done

    // Sound that begins late and has gaps keeps its place: a beep at every odd second.
    fs::path gaps = make_media(folder / "gaps.mkv",
                               "-f lavfi -i testsrc2=s=160x120:r=10:d=9 -itsoffset 1 -f lavfi -i "
                               "aevalsrc=0.5*sin(3000*t)*lt(mod(t\\,2)\\,0.5):d=8:s=48000 -af "
                               "aselect=not(between(mod(t\\,2)\\,0\\,0.8)) -c:v libx264 -preset ultrafast "
                               "-c:a pcm_s16le");
    REQUIRE(extract_audio_wav(gaps, folder / "gaps.wav", {}, {}));
    // The sound starts a second late, and the filter drops samples only where it is silent, from 2
    // to 2.8 seconds for instance. Were the pieces simply put end to end, the later beeps would
    // come too early. Both the extracted file and the direct load must keep the places.
    for (const fs::path& file : {folder / "gaps.wav", gaps})
        CHECK(beeps(load_audio_mono_f32(file, 16000).value()) == std::vector{1.0, 3.0, 5.0, 7.0});

    // The front channels of a film with six are as loud as those of one with two.
    fs::path six = make_media(folder / "six.mkv", "-f lavfi -i sine=440:d=2 -af volume=4,pan=5.1|FL=c0|FR=c0 "
                                                  "-c:a pcm_s16le");
    REQUIRE(extract_audio_wav(six, folder / "six.wav", {}, {}));
    // The tone peaks at 0.5 in both front channels and the other four are silent. A mix that
    // turned the front down to make room for the others would fall short of this.
    CHECK(std::ranges::max(load_audio_mono_f32(folder / "six.wav", 44100).value()) ==
          doctest::Approx(0.5).epsilon(0.01));
}

TEST_CASE("Loudness")
{
    // Only a number counts, and the last one wins: -30.0 is a running value, "loud" and "x" are no
    // numbers, so -20.5 remains.
    CHECK(parse_integrated_loudness("[ebur128] t: 1 I: -30.0 LUFS LRA: 0.0 LU\r\n"
                                    "  title: I: loud LUFS\n    I:         -20.5 LUFS\r\n  I: x\n") == -20.5);
    CHECK_FALSE(parse_integrated_loudness("size=N/A"));

    TemporaryFolder folder;
    fs::path quiet = make_media(folder / "a.wav", "-f lavfi -i sine=1000:d=5:r=24000 -af volume=-20dB");
    fs::path out = folder / "b.wav";
    const double before = measure_loudness(quiet).value();
    REQUIRE(adjust_wav_gain(quiet, 6, out));
    CHECK(measure_loudness(out).value() == doctest::Approx(before + 6).epsilon(0.01));
    // The volume is a change in percent: -50 halves the samples, and 20 * log10(0.5) is -6.02 dB.
    REQUIRE(adjust_wav_volume(quiet, -50, out));
    CHECK(measure_loudness(out).value() == doctest::Approx(before - 6.02).epsilon(0.01));
    REQUIRE(normalize_loudness(quiet, out, -16));
    CHECK(measure_loudness(out).value() == doctest::Approx(-16).epsilon(0.05));
    CHECK(read_wav_sample_rate(out) == 24000);
    // Lines of one level stay so, the first one too.
    fs::path lines =
        make_media(folder / "lines.wav", "-f lavfi -i aevalsrc=0.1*sin(3000*t)*lt(mod(t\\,4)\\,1):d=20");
    REQUIRE(normalize_loudness(lines, out, -16));
    std::vector<float> levelled = load_audio_mono_f32(out, 44100).value();
    // Looks at a quarter of a second from the middle of a tone, away from its edges. Tones last
    // one second and begin every four, so 0 and 16 are both starts of one.
    auto peak = [&](int second) {
        return std::ranges::max(std::span(levelled).subspan(second * 44100uz + 22050, 11025));
    };
    CHECK(peak(0) == doctest::Approx(peak(16)).epsilon(0.01));

    // What gets too loud is held back, not cut off.
    for (bool in_percent : {false, true}) {
        // The tones peak at 0.1. A gain of 30 dB is about 31.6 times and 3000 percent more is 31
        // times, so both ways aim at over three times full scale.
        Result<> louder = in_percent ? adjust_wav_volume(lines, 3000, out) : adjust_wav_gain(lines, 30, out);
        REQUIRE(louder);
        levelled = load_audio_mono_f32(out, 44100).value();
        auto at_full_scale = [](float sample) { return std::abs(sample) > 0.9999F; };
        CHECK(std::ranges::count_if(levelled, at_full_scale) < 5000); // cut off: 180,000
    }
    // Pure silence has no loudness to start from, so this is an error and not a huge gain.
    CHECK(normalize_loudness(make_media(folder / "silence.wav", "-f lavfi -i anullsrc=d=2"), out, -16)
              .error()
              .starts_with("there is too little sound"));
    CHECK(measure_loudness(folder / "none.wav").error().starts_with("[ERR_FILE_NOT_FOUND] "));
}
