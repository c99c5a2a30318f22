#include "media/probe.h"

#include <fstream>

#include "support/media_files.h"
#include "support/temporary_folder.h"

TEST_CASE("What ffmpeg says about a file")
{
    MediaInfo phone = parse_media_info(R"(Input #0, mov,mp4,m4a, from '/films/a
  Duration: 99:00:00.00, start: 0
  Stream #0:0: Video: h264, yuv420p, 640x480, 10 fps.mov':
  Metadata:
    title           : Duration: 01:00:00.00
                    : Stream #0:9: Video: h264, 320x240, 5 fps
  Duration: 00:01:02.50, start: 0.000000, bitrate: 1997 kb/s
  Stream #0:0[0x0]: Video: mjpeg (Baseline), yuvj420p(pc), 300x300 [SAR 1:1 DAR 1:1], 90k tbr, 90k tbn (attached pic)
  Stream #0:1[0x1](und): Video: hevc (Main 10) (hvc1 / 0x31637668), yuv420p10le(tv, bt2020nc/bt2020/arib-std-b67), 1920x1080 [SAR 4:3 DAR 64:27], 1916 kb/s, 29.97 fps, 30 tbr, 15360 tbn (default)
    Side data:
      displaymatrix: rotation of -90.00 degrees
  Stream #0:2: Audio: mp2 ([3][0][0][0] / 0x0003), 0 channels
  Stream #0:3(eng): Audio: ac3, 48000 Hz, 5.1(side), fltp, 448 kb/s
  Stream #0:4[0x2](und): Audio: aac (LC) (mp4a / 0x6134706D), 44100 Hz, mono, fltp, 69 kb/s (default)
  Stream #0:5(deu): Audio: aac (LC), 48000 Hz, 5.1, fltp (default)
)");
    CHECK(phone.duration == 62.5);
    CHECK(phone.has_audio);
    CHECK(phone.sound == "0:a:2");
    REQUIRE(phone.video);
    CHECK(phone.video->width == 1080); // upright
    CHECK(phone.video->height == 1920);
    CHECK(phone.video->fps == 29.97);
    CHECK(phone.video->pixel_shape.numerator == 3);
    CHECK(phone.video->pixel_shape.denominator == 4);
    CHECK(phone.video->color_matrix == "bt2020nc");
    CHECK(phone.video->color_transfer == "arib-std-b67");

    MediaInfo stream =
        parse_media_info("  Duration: N/A, start: 0.0\n"
                         "  Stream #0:0: Video: vp8, yuv420p, 640x360, SAR 1:1 DAR 16:9, 1k tbr");
    CHECK_FALSE(stream.duration);
    CHECK_FALSE(stream.has_audio);
    CHECK(stream.video->fps == 1000);
}

TEST_CASE("Probing files")
{
    TemporaryFolder folder;
    fs::path film = make_media(folder / "it's 100%d;\n  Duration: 09:00:00.00, \"x\".mp4",
                               "-f lavfi -i testsrc2=s=320x240:r=30:d=1.5 -c:v libx264 -preset ultrafast");
    CHECK(probe_media_duration(film).value() == doctest::Approx(1.5));
    CHECK(probe_duration_secs(film).value() == 1);
    CHECK(probe_video_resolution(film).value().width == 320);
    fs::rename(make_media(folder / "new.wav", "-f lavfi -i sine=d=2"), film);
    CHECK(probe_media_duration(film).value() == 2); // the file's, not what was known of the name

    std::ofstream(folder / "text.mp4") << "no film at all";
    std::ofstream(folder / "empty.mp4");
    for (const char* name : {"text.mp4", "empty.mp4"}) {
        CAPTURE(name);
        CHECK(probe_media_duration(folder / name)
                  .error()
                  .starts_with("Cannot parse duration. ffmpeg stderr: "));
        CHECK(probe_video_resolution(folder / name).error() == "Cannot parse resolution");
        CHECK(demux_preflight(folder / name)); // cannot be decided; the real run will say
    }
    CHECK(probe_media(folder / "none.mp4").error().starts_with("[ERR_FILE_NOT_FOUND] "));
}

TEST_CASE("An interrupted download is refused, a whole file is not")
{
    TemporaryFolder folder;
    fs::path film =
        make_media(folder / "film.mp4", "-f lavfi -i testsrc2=s=160x120:r=10:d=40 -f lavfi -i sine=440:d=40 "
                                        "-c:v libx264 -preset ultrafast -movflags +faststart");
    CHECK(demux_preflight(film));
    fs::resize_file(film, fs::file_size(film) / 2);
    std::string refusal = demux_preflight(film).error();
    CAPTURE(refusal);
    CHECK(refusal.starts_with("[ERR_PIPELINE_FAILED] "));
    CHECK(refusal.contains("but declares 40.0"));

    // Silence first: its low bit rate makes ffmpeg guess four minutes.
    fs::path guessed = make_media(folder / "song.mp3", "-f lavfi -i anoisesrc=d=60:r=8000 -af "
                                                       "volume='if(lt(t,12),0,1)':eval=frame -q:a 4 "
                                                       "-write_xing 0");
    CHECK(probe_media_duration(guessed).value() > 70);
    CHECK(demux_preflight(guessed));

    // Cut out of a longer film with its times.
    fs::path cut = make_media(folder / "cut.mkv", "-f lavfi -i sine=d=12 -output_ts_offset 60");
    CHECK(probe_media_duration(cut).value() > 70);
    CHECK(demux_preflight(cut));
}
