#include "base/text.h"
#include "media/audio.h"
#include "media/wav.h"
#include "pipeline/steps/steps.h"
#include "run_fixture.h"
#include "subtitles/srt.h"

using namespace std::chrono_literals;

namespace {

// A dark film of 3 s with a dub of 2 s, whose project is as far as the last step.
struct DubbedFilm {
    RunFixture project;
    fs::path voice = project.folder / "voice", rendered = project.folder / "video/target.mp4";

    explicit DubbedFilm(const Json& settings, const char* codec = "libx264")
        : project([&] {
              Json data{{"project_type", 1}};
              data.update(settings);
              return data;
          }())
    {
        make("color=black:s=320x180:d=3", project.folder / "video/talk.mp4",
             {"-c:v", codec, "-f", "matroska"});
        make("sine=440:d=2:sample_rate=24000", voice / "target.wav", {"-af", "volume=4"});
        make("sine=1000:d=3:sample_rate=44100", voice / "background.wav", {"-ac", "2", "-af", "volume=4"});
        make("sine=300:d=3:sample_rate=44100", voice / "original.wav", {"-ac", "2"});
        make("sine=440:d=3:sample_rate=44100", voice / "vocals.wav", {"-af", "volume=2"});
        fs::create_directories(project.folder / "srt");
        for (const char* name : {"original", "target"})
            write_srt_file(project.folder / "srt" / (name + std::string(".srt")),
                           std::vector{SrtCue{.index = 1, .start = 0ms, .end = 3s, .text = "Hello"}})
                .value();
    }

    static void make(const char* source, const fs::path& file, std::vector<std::string> how)
    {
        fs::create_directories(file.parent_path());
        std::vector<std::string> arguments{"-y", "-f", "lavfi", "-i", source};
        arguments.insert(arguments.end(), how.begin(), how.end());
        arguments.push_back(file.string());
        run_ffmpeg(arguments, 60s).value();
    }

    Result<> render(std::stop_token stop = {})
    {
        return run_video_merge_step(project.context("video_merge", std::move(stop)));
    }

    // The loudest sample of one tone in the rendered film, full scale 1.
    double level(int tone, double from, double length)
    {
        fs::path wav = project.folder / "heard.wav";
        run_ffmpeg({"-y", "-ss", fmt::format("{}", from), "-t", fmt::format("{}", length), "-i",
                    rendered.string(), "-af", fmt::format("bandpass=f={}:width_type=h:w=50", tone), "-ac",
                    "1", wav.string()},
                   60s)
            .value();
        auto heard = read_wav_samples(wav).value();
        int loudest = 0;
        for (std::size_t i = heard.samples.size() / 2; i < heard.samples.size(); ++i)
            loudest = std::max(loudest, std::abs(int{heard.samples[i]}));
        return loudest / 32768.0;
    }

    int brightest()
    {
        fs::path frame = project.folder / "frame.raw";
        run_ffmpeg({"-y", "-ss", "1", "-i", rendered.string(), "-frames:v", "1", "-pix_fmt", "gray", "-f",
                    "rawvideo", frame.string()},
                   60s)
            .value();
        std::string pixels = read_file(frame).value();
        return *std::ranges::max_element(pixels, {}, [](char each) { return std::uint8_t(each); }) & 0xFF;
    }
};

}

TEST_CASE("A dub is mixed with its background, and shows its subtitles")
{
    DubbedFilm film(Json{{"subtitle_mode", 3}});
    REQUIRE(film.render());
    CHECK(film.level(440, 0, 1.5) > 0.3);
    CHECK(film.level(1000, 0, 1.5) > 0.3);
    CHECK(film.level(440, 2.3, 0.6) < 0.05); // the dub is over, the film goes on
    CHECK(film.level(1000, 2.3, 0.6) > 0.3);
    CHECK(film.brightest() > 100);
    auto info = probe_media(film.rendered).value();
    CHECK(info.duration.value() == doctest::Approx(3.05).epsilon(0.03));
    Json record = read_json_file(film.project.folder / "video/merge_debug.json").value();
    CHECK(record["mix_end"] == 3.05);
    CHECK(record["target_duration"] == 2.0);

    // Together the tones would pass full scale; nothing is cut off.
    fs::path wav = film.project.folder / "mix.wav";
    run_ffmpeg({"-y", "-i", film.rendered.string(), wav.string()}, 60s).value();
    auto mix = read_wav_samples(wav).value();
    CHECK(*std::ranges::max_element(mix.samples) < 32767);
}

TEST_CASE("Without a dub the film keeps its own sound, once")
{
    DubbedFilm film(Json{{"enable_tts", 0}, {"subtitle_mode", 0}}, "libvpx"); // no MP4 holds these pictures
    REQUIRE(film.render());
    CHECK(film.level(300, 0, 1.5) > 0.05);
    CHECK(film.level(1000, 0, 1.5) < 0.01);
    CHECK(film.brightest() < 40);
}

TEST_CASE("The background follows the dub's level, but not the user's own wish for it")
{
    double plain = 0;
    for (auto [balanced, volume] : {std::pair{false, 0}, {true, 0}, {true, 50}}) {
        CAPTURE(balanced);
        CAPTURE(volume);
        DubbedFilm film(Json{{"preserve_source_mix", balanced}, {"volume_adjustment", volume}});
        REQUIRE(film.render()); // the dub is 6 dB louder than the old voices were
        double level = film.level(1000, 2.3, 0.6);
        if (!balanced)
            plain = level;
        else
            CHECK(level / plain == doctest::Approx(volume ? 2 / 1.5 : 2).epsilon(0.08));
    }
}

TEST_CASE("The old film stays until a new one is whole")
{
    DubbedFilm film(Json{{"subtitle_mode", 1}});
    REQUIRE(write_file(film.rendered, "the old film"));
    std::stop_source stop;
    film.project.surroundings.taskbar = [&](std::optional<int> percent) {
        if (percent > 93) // the sound is in, the subtitles are not
            stop.request_stop();
    };
    CHECK_FALSE(film.render(stop.get_token()));
    CHECK(read_file(film.rendered) == "the old film");
    CHECK(folder_entries(film.rendered.parent_path()).size() == 3); // with the source and what was joined

    fs::remove(film.project.folder /
               "srt/target.srt"); // a film without its subtitles is not what was ordered
    CHECK_FALSE(film.render());
    CHECK(read_file(film.rendered) == "the old film");
}

TEST_CASE("A remix puts its subtitles where they disturb least")
{
    for (const char* picture :
         {"color=black:s=320x180:d=3", "nullsrc=s=320x180:d=3,geq=255*random(1):128:128"}) {
        CAPTURE(picture);
        DubbedFilm film(Json{{"project_type", 4}, {"subtitle_mode", 1}});
        DubbedFilm::make(picture, film.project.folder / "video/talk.mp4", {"-c:v", "libx264"});
        REQUIRE(film.render());
        std::string document = read_file(film.project.folder / "srt/subtitles.ass").value();
        document.erase(0, document.find("\nStyle:"));
        CHECK(split(document, ',').at(18) == (std::string_view(picture).starts_with("color") ? "2" : "8"));
    }
}
