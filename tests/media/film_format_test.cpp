/*
 * Checks the codecs that finished films end up with. Films in older or rarer formats go through
 * mux_final_video() or process_video_frames(), and ffmpeg's own description of the result is
 * searched for the expected streams. Pictures are checked in the first test, sound tracks in the
 * second.
 */
#include "media/film_format.h"

#include "media/frames.h"
#include "media/mux.h"
#include "support/media_files.h"
#include "support/temporary_folder.h"

TEST_CASE("A dub has pictures that every player shows, and names its language")
{
    TemporaryFolder folder;
    const fs::path speech = make_media(folder / "speech.wav", "-f lavfi -i sine=d=0.4");
    struct Case {
        const char* film;
        std::string encoder;
        const char *dub, *drawn_on; // the pictures of the dub, and of one that gets subtitles next
    };
    // Each film is dubbed twice. As a finished dub, MPEG-2, Motion JPEG and RGB pictures become
    // plain H.264, while HEVC and VP9 stay. If subtitles are drawn on next, the pictures keep the
    // form of the source.
    for (const auto& [film, encoder, dub, drawn_on] : {
             Case{"dvd.mpg", "mpeg2video", "h264 ", "mpeg2video "},
             Case{"camera.avi", "mjpeg", "h264 ", "mjpeg "},
             Case{"screen.mp4", "libx264rgb", "h264 (High) (avc1 / 0x31637661), yuv420p(tv, bt709", "gbrp"},
             Case{"phone.mkv", "libx265", "hevc (Main) (hvc1 ", "hevc (Main) (hvc1 "},
             Case{"web.webm", "libvpx-vp9 -cpu-used 8", "vp9 ", "vp9 "},
         }) {
        const fs::path source =
            make_media(folder / film, "-f lavfi -i testsrc2=s=320x240:r=25:d=0.4 -c:v " + encoder);
        for (bool is_drawn_on : {false, true}) {
            CAPTURE(film);
            CAPTURE(is_drawn_on);
            // Both rounds write to the same dub.mp4, so each one also replaces an earlier result.
            const Result<> mixed = mux_final_video({.source_video = source,
                                                    .target_audio = speech,
                                                    .output_video = folder / "dub.mp4",
                                                    .language = "zh-CN",
                                                    .is_drawn_on_next = is_drawn_on},
                                                   [](int, auto) {}, {});
            REQUIRE_MESSAGE(mixed.has_value(), mixed.error());
            const std::string text = describe_media(folder / "dub.mp4").value();
            CAPTURE(text);
            CHECK(text.contains(is_drawn_on ? drawn_on : dub));
            // The language "zh-CN" is stored as the three-letter code "zho" on the sound track.
            CHECK(text.contains("(zho): Audio: aac"));
        }
    }
}

TEST_CASE("The sounds of a film are ones that every player knows")
{
    TemporaryFolder folder;
    const fs::path film =
        make_media(folder / "film.mkv",
                   "-f lavfi -i testsrc2=s=128x96:r=25:d=0.4 -f lavfi -i anoisesrc=r=96000:d=0.4 -f lavfi -i "
                   "aevalsrc=0|0|0|0|0|0:c=5.1:d=0.4 -map 0 -map 1 -map 2 -map 2 -map 1 "
                   "-c:a:0 flac -c:a:1 dca -strict -2 -c:a:2 aac -c:a:3 libopus");
    const VideoStream video = probe_media(film).value().video.value();
    // The routine changes nothing, so differences in the result come from the writing alone.
    REQUIRE(process_video_frames(film, folder / "out.mp4", video.width, video.height, video.fps, {},
                                 [](auto) -> Result<> { return {}; }, {}));
    const std::string text = describe_media(folder / "out.mp4").value();
    CAPTURE(text);
    const MediaInfo after = parse_media_info(text);
    std::vector<std::string> codecs;
    for (const SoundTrack& sound : after.sounds)
        codecs.push_back(fmt::format("{} {}", sound.codec, sound.is_surround));
    // FLAC and DTS have become AAC, AAC and Opus stay as they were. The order of the tracks and
    // their surround channels are kept.
    CHECK(codecs == std::vector<std::string>{"aac false", "aac true", "aac true", "opus false"});
    CHECK(text.contains("48000 Hz, mono"));
}
