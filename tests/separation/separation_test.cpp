#include <doctest/doctest.h>

#include <algorithm>
#include <thread>

#include "base/log.h"
#include "media/wav_source.h"
#include "separation/separation.h"
#include "separation/stems.h"
#include "speech/fixtures.h"
#include "support/temporary_folder.h"

namespace {

// Both engines' models, tiny; see make_separation_models.py.
struct Separation {
    explicit Separation(const char* voices = "center", int work = 0)
    {
        make_model("separation/make_separation_models.py", {folder.path(), voices, std::to_string(work)});
    }
    Result<> run(bool demucs = false, std::stop_token stop = {})
    {
        auto separate = demucs ? separate_demucs : separate_roformer;
        return separate(input, stems, demucs ? htdemucs : roformer, progress, stop);
    }
    std::vector<std::string> files() const // beside the input and the models
    {
        std::vector<std::string> names;
        for (const fs::path& file : folder_entries(folder.path()))
            if (fs::is_regular_file(file) && file != input)
                names.push_back(file.filename());
        std::ranges::sort(names);
        return names;
    }

    TemporaryFolder folder;
    fs::path roformer = folder / "roformer_models_4s/melband_roformer_vocals_int8_4s.onnx";
    fs::path htdemucs = folder / "demucs_models/htdemucs.onnx";
    fs::path input = folder / "original.wav";
    Stems stems{folder / "vocals.wav", folder / "background.wav"};
    MediaProgress progress = [](int, std::string_view) {};
};

using Stereo = std::array<std::vector<float>, 2>;

// Noise in the middle and tones at the sides.
void make_sound(const fs::path& file, int frames, int rate = 44100, int channels = 2)
{
    std::string sound = "aevalsrc=(random(0)-0.5)/3+sin(400*t)/3|(random(0)-0.5)/3-cos(300*t)/3";
    ffmpeg({"-f", "lavfi", "-i", fmt::format("{}:s={}:d={}", sound, rate, frames / rate + 1), "-af",
            fmt::format("atrim=end_sample={}", frames), "-ac", std::to_string(channels), file});
}

Stereo read_stereo(const fs::path& file)
{
    WavSource source = WavSource::open(file).value();
    Stereo sound{std::vector<float>(source.frames()), std::vector<float>(source.frames())};
    REQUIRE(source.read(0, sound[0], sound[1]));
    return sound;
}

}

TEST_CASE("Voices and background add up to the original")
{
    Separation separation;
    struct Case {
        int frames, rate, channels;
    };
    for (bool demucs : {false, true})
        for (auto [frames, rate, channels] : {
                 Case{1, 44100, 2},
                 Case{176400, 44100, 2}, // one window
                 Case{176401, 44100, 2}, // a second one that begins a frame later
                 Case{601965, 44100, 2},
                 Case{300001, 44100, 1},
                 Case{100003, 8000, 2},
                 Case{800001, 96000, 1},
             }) {
            CAPTURE(demucs);
            CAPTURE(frames);
            make_sound(separation.input, frames, rate, channels);
            REQUIRE(separation.run(demucs));
            CHECK(separation.files() == std::vector<std::string>{"background.wav", "vocals.wav"});
            Stereo original = read_stereo(separation.input);
            Stereo vocals = read_stereo(separation.stems.vocals);
            Stereo background = read_stereo(separation.stems.background);
            REQUIRE(vocals[0].size() == original[0].size());
            REQUIRE(background[0].size() == original[0].size());
            float sum_error = 0, voice_error = 0;
            // Demucs fades in from nothing: its first frame is silent.
            for (std::size_t frame = demucs; frame < original[0].size(); frame++)
                for (int channel : {0, 1}) {
                    float voice = (original[0][frame] + original[1][frame]) / 2;
                    sum_error =
                        std::max(sum_error, std::abs(vocals[channel][frame] + background[channel][frame] -
                                                     original[channel][frame]));
                    voice_error = std::max(voice_error, std::abs(vocals[channel][frame] - voice));
                }
            CHECK(sum_error < 4.0f / 32768);
            CHECK(voice_error < 3.0f / 32768);
        }
}

TEST_CASE("A run that died goes on and ends with the same bytes")
{
    Separation separation;
    make_sound(separation.input, 12 * 110250 + 1);
    REQUIRE(separation.run());
    std::string vocals = read_file(separation.stems.vocals).value();
    std::string background = read_file(separation.stems.background).value();

    struct Died {};
    // Windows done when it died; heard by the next run, which needs those before that reach into the rest.
    for (auto [windows, heard] : {std::pair{1, 12}, {7, 6}, {11, 3}}) {
        CAPTURE(windows);
        fs::remove(separation.stems.vocals);
        int seen = 0, done = windows;
        separation.progress = [&](int, std::string_view text) {
            if (text.starts_with("Separating") && seen++ == done)
                throw Died();
        };
        CHECK_THROWS_AS((void)separation.run(), Died);
        CHECK_FALSE(fs::exists(separation.stems.vocals));
        // What came after the last checkpoint counts nothing.
        fs::resize_file(partial_stem_path(separation.stems.vocals),
                        fs::file_size(partial_stem_path(separation.stems.vocals)) + 1001);

        seen = 0;
        separation.progress = [&](int, std::string_view text) { seen += text.starts_with("Separating"); };
        LogCapture log;
        REQUIRE(separation.run());
        CHECK(log.contains(fmt::format("continuing at {}/12", windows)));
        CHECK(seen == heard);
        CHECK(read_file(separation.stems.vocals) == vocals);
        CHECK(read_file(separation.stems.background) == background);
    }
}

TEST_CASE("What an earlier run left is only used by the same run")
{
    TemporaryFolder folder;
    const Stems stems{folder / "vocals.wav", folder / "background.wav"};
    const StemJob job{.total_frames = 1000, .n_chunks = 2, .input_bytes = 7};
    CHECK(check_stem_checkpoint(stems, job).error().starts_with("no checkpoint sidecar ("));

    StemOutputs outputs = StemOutputs::open(stems, job, 0).value();
    CHECK(check_stem_checkpoint(stems, job).error() == "checkpoint holds no finalized frames");
    for (int frame = 0; frame < 10; frame++)
        REQUIRE(outputs.write_frame({1.5f, -1.5f}, {0.5f, -0.5f}));
    REQUIRE(outputs.finalize_header());
    CHECK(check_stem_checkpoint(stems, job) == 10);
    std::string vocals = read_file(partial_stem_path(stems.vocals)).value();
    CHECK(vocals.size() == 84);
    CHECK(vocals.substr(44, 4) == "\xFF\x7F\x01\x80"); // 32767, -32767

    StemJob other = job;
    other.total_frames = 1001;
    other.model_bytes = 5;
    CHECK(check_stem_checkpoint(stems, other).error() ==
          "checkpoint is for another run: frames 1000 vs 1001, model changed");
    fs::resize_file(partial_stem_path(stems.background), 40);
    CHECK(check_stem_checkpoint(stems, job).error().ends_with(".part is shorter than its header"));

    // Another engine's run, which keeps no record, must not be continued either.
    REQUIRE(StemOutputs::open(stems, {}, 0));
    CHECK(check_stem_checkpoint(stems, job).error().starts_with("no checkpoint sidecar ("));
}

TEST_CASE("A link in the place of a half-written stem leads to no other file")
{
    TemporaryFolder folder;
    const Stems stems{folder / "vocals.wav", folder / "background.wav"};
    REQUIRE(write_file(folder / "diary", "mine"));
    fs::create_symlink(folder / "diary", partial_stem_path(stems.vocals));
    CHECK_FALSE(StemOutputs::open(stems, {}, 0));
    CHECK(read_file(folder / "diary") == "mine");
}

TEST_CASE("Both stems come from one run, or none is replaced")
{
    TemporaryFolder folder;
    const Stems stems{folder / "vocals.wav", folder / "background.wav"};
    REQUIRE(write_file(stems.background, "earlier"));
    fs::create_directories(stems.vocals / "in the way");
    StemOutputs outputs = StemOutputs::open(stems, {}, 0).value();
    CHECK(outputs.publish().error().starts_with("Failed to publish vocals stem: "));
    CHECK(read_file(stems.background) == "earlier");
    CHECK(folder_entries(folder.path()).size() == 2);
}

TEST_CASE("A cancelled separation ends at once and leaves nothing")
{
    Separation separation("center", 400); // a window takes much longer than a second
    make_sound(separation.input, 400000);
    for (bool demucs : {false, true}) {
        std::stop_source stop;
        std::chrono::steady_clock::time_point stopped;
        std::jthread canceller;
        separation.progress = [&](int, std::string_view text) {
            if (text.starts_with("Separating"))
                canceller = std::jthread([&] {
                    std::this_thread::sleep_for(std::chrono::milliseconds(300));
                    stopped = std::chrono::steady_clock::now();
                    stop.request_stop();
                });
        };
        CHECK_FALSE(separation.run(demucs, stop.get_token()));
        REQUIRE(stop.stop_requested());
        CHECK(std::chrono::steady_clock::now() - stopped < std::chrono::seconds(1));
        CHECK(separation.files().empty());
    }
}

TEST_CASE("A separation that cannot begin leaves nothing")
{
    Separation separation;
    make_sound(separation.input, 1000);
    fs::resize_file(separation.roformer, 100);
    CHECK(separation.run().error().starts_with("Failed to load ONNX model "));
    fs::copy_file(separation.htdemucs, separation.roformer, fs::copy_options::overwrite_existing);
    CHECK(separation.run().error().starts_with("ONNX inference failed at window 0/1: "));
    fs::remove(separation.htdemucs);
    CHECK(separation.run(true).error().starts_with("[ERR_FILE_NOT_FOUND] Demucs model not found: "));
    CHECK(separation.files().empty());
    constexpr std::uint64_t LONGEST = (1 << 30) - 10; // frames that a WAV file can hold
    CHECK(check_stem_space(separation.stems, LONGEST, LONGEST));
    CHECK_FALSE(check_stem_space(separation.stems, LONGEST + 1, LONGEST));
    const Stems nowhere{"/proc/vocals.wav", "/proc/background.wav"}; // which never has room
    CHECK(check_stem_space(nowhere, 1000, 0).error().kind == ErrorKind::DiskFull);
}
