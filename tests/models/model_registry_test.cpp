#include "models/model_registry.h"

#include <algorithm>
#include <cmath>

#include <doctest/doctest.h>

#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "models/model_progress.h"
#include "models/onnx_util.h"
#include "settings/config.h"
#include "support/event_capture.h"
#include "support/file_server.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

// One server is the object storage, the hub and the mirror. The program reads its addresses once.
FileServer& sources()
{
    static FileServer server;
    static const int once = [] {
        ::setenv("S3_ENDPOINT_URL", server.address().c_str(), 1);
        ::setenv("S3_ACCESS_KEY_ID", "ID", 1);
        ::setenv("S3_SECRET_ACCESS_KEY", "SECRET", 1);
        ::setenv("LUMASTRA_MODEL_HUB_URL", (server.address() + "/hub").c_str(), 1);
        ::setenv("LUMASTRA_MODEL_HUB_MIRROR_URL", (server.address() + "/mirror").c_str(), 1);
        return 0;
    }();
    (void)once;
    return server;
}

struct Fixture {
    Fixture()
    {
        fs::remove_all(get_models_dir());
        sources().forget_requests();
    }
    FileServer& server = sources();
    EventCapture capture;

    std::vector<std::string> states() const
    {
        std::vector<std::string> found;
        for (const JsonRecord& event : capture.payloads("model-progress"))
            if (found.empty() || found.back() != event["state"])
                found.push_back(event["state"]);
        return found;
    }
};

const std::string SENSE_VOICE =
    "/csukuangfj/sherpa-onnx-sense-voice-zh-en-ja-ko-yue-2024-07-17/resolve/main/";
const std::string WHISPER = "/ggerganov/whisper.cpp/resolve/main/ggml-base.bin";

std::string third_party(const std::string& file)
{
    return *read_file(fs::path(THIRD_PARTY) / file);
}

// The numbers that an ffmpeg command writes to its output.
template <class T>
std::vector<T> numbers_of(std::vector<std::string> arguments)
{
    arguments.insert(arguments.begin(), {"ffmpeg", "-v", "error"});
    arguments.emplace_back("-");
    std::string bytes = run_process({.arguments = arguments, .output = ChildStream::Pipe})->output;
    std::vector<T> numbers(bytes.size() / sizeof(T));
    std::memcpy(numbers.data(), bytes.data(), numbers.size() * sizeof(T));
    return numbers;
}

}

TEST_CASE_FIXTURE(Fixture, "a model is fetched whole from the first source that has all of it")
{
    const std::string half =
        "/pellridge/models/sherpa-onnx-sense-voice-zh-en-ja-ko-yue-2024-07-17/tokens.txt";
    server.serve(half, {.bytes = "of another version"});
    server.serve("/hub" + SENSE_VOICE + "model.int8.onnx",
                 {.bytes = std::string(90'000, 'm'), .etag = "\"1\""});
    server.serve("/hub" + SENSE_VOICE + "tokens.txt", {.bytes = "tokens", .etag = "\"2\""});

    REQUIRE(ensure_model("sense-voice"));
    fs::path folder = model_folder(*find_model("sense-voice"));
    CHECK(*read_file(folder / "model.int8.onnx") == std::string(90'000, 'm'));
    CHECK(*read_file(folder / "tokens.txt") == "tokens");
    CHECK(std::distance(fs::directory_iterator(folder), {}) == 3); // and the record of the sizes

    CHECK(states() ==
          std::vector<std::string>{"start", "file_start", "progress", "file_start", "progress", "done"});
    JsonRecord last = capture.payloads("model-progress").back();
    CHECK(json_text(last) ==
          R"({"model":"sense-voice","label":"SenseVoice - speech and emotion recognition","source":"hub",)"
          R"("state":"done","file":"tokens.txt","fileIndex":2,"fileCount":2,"received":6,"total":6,)"
          R"("modelReceived":90006,"modelTotal":90006})");
    CHECK(LAST_MODEL_DOWNLOAD_MS == 0); // so that quitting does not ask

    // Complete: nobody is asked. One damaged file: only that one is fetched.
    server.forget_requests();
    server.remove(half);
    CHECK(ensure_model("sense-voice"));
    CHECK(server.requests().empty());
    fs::resize_file(folder / "tokens.txt", 3);
    CHECK(ensure_model("sense-voice"));
    CHECK(server.requests().size() == 1);
    CHECK(*read_file(folder / "tokens.txt") == "tokens");

    // So is a file of which the record says nothing that can be read.
    write_file(folder / ".sizes.json", R"({"files":{"tokens.txt":{"size":"six"}}})").value();
    server.forget_requests();
    CHECK(ensure_model("sense-voice"));
    CHECK(server.requests().size() == 1);
}

TEST_CASE_FIXTURE(Fixture, "sources with faults")
{
    const std::string good(50'000, 'g');
    server.serve("/mirror" + WHISPER, {.bytes = good, .etag = "\"1\""});
    fs::path file = get_models_dir() / "whisper-ggml-base" / "ggml-base.bin";

    SUBCASE("one that sends another size than it promised is left for the next")
    {
        server.serve("/hub" + WHISPER, {.bytes = "<html>Sign in</html>", .promised_size = 50'000});
        REQUIRE(ensure_model("whisper-ggml-base"));
        CHECK(*read_file(file) == good);
    }
    SUBCASE("none has it")
    {
        server.remove("/hub" + WHISPER);
        server.remove("/mirror" + WHISPER);
        CHECK_FALSE(ensure_model("whisper-ggml-base"));
        CHECK(states() == std::vector<std::string>{"start", "failed"});
        CHECK_FALSE(fs::exists(file));
    }
    SUBCASE("one that answers with its own page is left for the next")
    {
        server.serve("/hub" + WHISPER, {.bytes = "\n<!DOCTYPE html><html>Sign in</html>"});
        REQUIRE(ensure_model("whisper-ggml-base"));
        CHECK(*read_file(file) == good);
    }
    SUBCASE("an unknown model")
    {
        CHECK_FALSE(ensure_model("whisper-ggml-huge"));
    }
    server.remove("/hub" + WHISPER);
}

TEST_CASE_FIXTURE(Fixture, "stopping a download, and those that wait for it")
{
    server.serve("/hub" + WHISPER, {.bytes = std::string(100'000, 'w'), .etag = "\"1\"", .stalls = true});
    server.serve("/hub" + SENSE_VOICE + "tokens.txt", {.bytes = "tokens"});
    fs::create_directories(get_models_dir() / "silero-vad");
    REQUIRE(write_file(get_models_dir() / "silero-vad" / "silero_vad.onnx", "put there by hand"));

    std::stop_source stop, stop_waiting;
    std::atomic<int> ended = 0;
    auto fetch = [&](const char* id, std::stop_token token) {
        CHECK_FALSE(ensure_model(id, token));
        ++ended;
    };
    std::jthread downloads(fetch, "whisper-ggml-base", stop.get_token());
    const fs::path part = get_models_dir() / "whisper-ggml-base/ggml-base.bin.part";
    while (!fs::exists(part) || fs::file_size(part) < 50'000)
        std::this_thread::sleep_for(1ms);
    std::jthread waits(fetch, "sense-voice", stop_waiting.get_token());
    CHECK(ensure_model("silero-vad")); // a complete model waits for nobody
    stop_waiting.request_stop();
    waits.join();
    CHECK(ended == 1);
    stop.request_stop();
    downloads.join();

    // The next call goes on with what came.
    server.forget_requests();
    server.serve("/hub" + WHISPER, {.bytes = std::string(100'000, 'w'), .etag = "\"1\""});
    CHECK(ensure_model("whisper-ggml-base"));
    CHECK(server.requests().front().range == "bytes=50000-");
    server.remove("/hub" + WHISPER);
}

TEST_CASE_FIXTURE(Fixture, "where the catalogue knows a file's sum, that decides")
{
    const std::string good(50'000, 'g');
    const ModelSpec model{.id = "summed",
                          .folder = "models/summed",
                          .files = {{"a.onnx", "some/repository", "a.onnx", hex_encode(sha256(good))}}};
    const std::string address = "/some/repository/resolve/main/a.onnx";
    fs::path file = get_models_dir() / "summed/a.onnx";
    fs::create_directories(file.parent_path());

    REQUIRE(write_file(file, good)); // put there by hand
    REQUIRE(ensure_model(model));
    CHECK(server.requests().empty());

    fs::remove_all(file.parent_path());
    server.serve("/hub" + address, {.bytes = std::string(50'000, 'b')});
    server.serve("/mirror" + address, {.bytes = good});
    REQUIRE(ensure_model(model));
    CHECK(*read_file(file) == good);

    server.serve("/mirror" + address, {.bytes = std::string(50'000, 'b')});
    fs::remove_all(file.parent_path());
    Result<fs::path> refused = ensure_model(model);
    REQUIRE_FALSE(refused);
    CHECK(refused.error().ends_with("it is not the file with the known SHA-256 sum"));
    CHECK_FALSE(fs::exists(file));
}

TEST_CASE_FIXTURE(Fixture, "a model that does not load is fetched anew once")
{
    const ModelSpec model{
        .id = "reloaded", .folder = "models/reloaded", .files = {{"a.onnx", "some/repository", "b.onnx"}}};
    const std::string address = "/hub/some/repository/resolve/main/b.onnx";
    fs::path file = get_models_dir() / "reloaded/a.onnx";
    fs::create_directories(file.parent_path());
    REQUIRE(write_file(file, "damaged"));

    int loads = 0;
    auto load = [&](ErrorKind kind) {
        loads = 0;
        return with_model(model, {}, [&](const fs::path& folder) -> Result<std::string> {
            ++loads;
            std::string bytes = *read_file(folder / "a.onnx");
            if (bytes != "whole")
                return failure(kind, "it does not load");
            return bytes;
        });
    };
    // Not for other reasons, and nothing is lost while no source has new files.
    CHECK(load(ErrorKind::OutOfMemory).error() == "it does not load");
    CHECK(loads == 1);
    CHECK(load(ErrorKind::UnusableModel).error().starts_with("[ERR_MODEL_DOWNLOAD]"));
    CHECK(*read_file(file) == "damaged");

    server.serve(address, {.bytes = "whole"});
    CHECK(load(ErrorKind::UnusableModel) == "whole");
    CHECK(loads == 2);
    REQUIRE(write_file(file, "damage")); // as long as the record says, so only loading tells
    fs::remove(file.parent_path() / ".sizes.json");
    CHECK(load(ErrorKind::UnusableModel).error() == "it does not load");
    CHECK(loads == 1);
}

TEST_CASE_FIXTURE(Fixture, "a fetched model hears where a recording has speech")
{
    server.serve("/hub/onnx-community/silero-vad/resolve/main/onnx/model.onnx",
                 {.bytes = third_party("vad-web/dist/silero_vad_v5.onnx"), .etag = "\"1\""});
    REQUIRE(ensure_model("silero-vad"));
    auto session = create_cpu_session(get_models_dir() / "silero-vad/silero_vad.onnx", 1, "Test", Arena::On);
    REQUIRE(session);

    auto share_of_speech = [&](const std::vector<float>& samples) {
        constexpr std::size_t WINDOW = 512;
        const std::int64_t rate = 16000;
        Tensor state = Tensor::zeros(TensorType::Float32, {2, 1, 128});
        int windows = 0, speech = 0;
        for (std::size_t at = 0; at + WINDOW <= samples.size(); at += WINDOW, ++windows) {
            std::span<const float> window(samples.data() + at, WINDOW);
            auto results = (*session)->run({{"input", Tensor::borrow<float>({1, WINDOW}, window)},
                                            {"state", state},
                                            {"sr", Tensor::borrow<std::int64_t>({}, std::span(&rate, 1))}},
                                           {"output", "stateN"});
            REQUIRE(results);
            speech += (*results)[0].values<float>()[0] > 0.5F;
            state = (*results)[1];
        }
        return static_cast<double>(speech) / windows;
    };
    const std::string recording = THIRD_PARTY "/nodejs-whisper/cpp/whisper.cpp/bindings/go/samples/jfk.wav";
    CHECK(share_of_speech(numbers_of<float>({"-i", recording, "-f", "f32le"})) > 0.5);
    CHECK(share_of_speech(numbers_of<float>(
              {"-f", "lavfi", "-i", "anoisesrc=d=3:r=16000:a=0.02:seed=1", "-f", "f32le"})) < 0.1);
}

TEST_CASE_FIXTURE(Fixture, "a fetched model sees where a picture has text")
{
    server.serve("/hub/deepghs/paddleocr/resolve/main/det/ch_PP-OCRv4_det/model.onnx",
                 {.bytes = third_party("ocr-models/assets/ch_PP-OCRv4_det_infer.onnx")});
    ModelSpec detector = *find_model("subtitle-remove");
    std::erase_if(detector.files, [](const ModelFile& file) { return file.name != "det_v3.onnx"; });
    auto session = with_model(detector, {}, [](const fs::path& folder) {
        return create_cuda_session(folder / "det_v3.onnx", 4, "Test");
    });
    REQUIRE(session);

    constexpr int WIDTH = 640, HEIGHT = 320;
    std::vector<float> picture =
        numbers_of<float>({"-f", "lavfi", "-i",
                           "color=0x305080:s=640x320:d=1,drawtext=text='Where is the station?':fontsize=40:"
                           "fontcolor=white:x=(w-tw)/2:y=240",
                           "-frames:v", "1", "-f", "rawvideo", "-pix_fmt", "gbrpf32le"});
    REQUIRE(picture.size() == 3 * WIDTH * HEIGHT);
    for (float& value : picture)
        value = value * 2 - 1;
    auto results = (*session)->run({{"x", Tensor::own<float>({1, 3, HEIGHT, WIDTH}, std::move(picture))}});
    REQUIRE(results);
    REQUIRE(results->front().shape() == Shape{1, 1, HEIGHT, WIDTH});
    std::span<const float> text = results->front().values<float>();
    auto count_in_rows = [&](int first, int last) {
        return std::count_if(text.begin() + first * WIDTH, text.begin() + last * WIDTH,
                             [](float probability) { return probability > 0.3F; });
    };
    CHECK(count_in_rows(230, 290) > 3000);
    CHECK(count_in_rows(0, 220) == 0);
}
