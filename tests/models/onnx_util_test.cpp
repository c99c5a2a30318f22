#include "models/onnx_util.h"

#include <thread>

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log.h"
#include "support/temporary_folder.h"

TEST_CASE("model files that cannot be loaded")
{
    TemporaryFolder folder;
    fs::path broken = folder / "broken.onnx";
    REQUIRE(write_file(broken, "no model"));
    for (const fs::path& file : {broken, folder / "none.onnx"}) {
        LogCapture log;
        auto session = create_cpu_session(file, 4, "RoFormer", Arena::Off);
        REQUIRE_FALSE(session);
        CHECK(session.error().starts_with("Failed to load ONNX model " + file.string() + ": "));
        CHECK(
            log.contains("[RoFormer CPU] Loading " + file.filename().string() + " (CPU only, arena=false)"));
    }

    // Large ones take long, and a cancel ends that; they are none the worse for it.
    std::stop_source stop;
    stop.request_stop();
    const fs::path good = THIRD_PARTY "/ocr-models/assets/ch_PP-OCRv4_det_infer.onnx";
    CHECK(create_cuda_session(good, 1, "Test", stop.get_token()).error().kind == ErrorKind::Cancelled);
}

TEST_CASE("runs that fail and runs that are stopped")
{
    LogCapture log;
    auto session =
        create_cuda_session(THIRD_PARTY "/ocr-models/assets/ch_PP-OCRv4_det_infer.onnx", 1, "Test");
    REQUIRE(session);
    CHECK(log.contains("[Test CUDA] ")); // why it is on the CPU, or that it is not
    CHECK((*session)->inputs().front().name == "x");
    CHECK((*session)->inputs().front().shape == Shape{-1, 3, -1, -1});

    auto picture = [](std::int64_t side) { return Tensor::zeros(TensorType::Float32, {1, 3, side, side}); };
    CHECK_FALSE((*session)->run({{"picture", picture(32)}}));
    CHECK_FALSE((*session)->run({{"x", Tensor::zeros(TensorType::Int64, {1, 3, 32, 32})}}));
    CHECK((*session)->run({{"x", picture(32)}}));

    std::stop_source stop;
    auto begin = std::chrono::steady_clock::now();
    std::jthread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        stop.request_stop();
    });
    CHECK_FALSE((*session)->run({{"x", picture(2048)}}, {}, stop.get_token())); // whole, it takes seconds
    CHECK(std::chrono::steady_clock::now() - begin < std::chrono::seconds(2));
}

TEST_CASE("tensors hold what their shape says")
{
    CHECK_THROWS(Tensor::own<float>({2, 3}, {1, 2, 3}));
    CHECK_THROWS(Tensor::own<float>({1}, {1}).values<std::int64_t>());
    CHECK(Tensor::zeros(TensorType::Float16, {1, 16, 0, 64}).values<Float16>().empty());
}

TEST_CASE("the same folder, written differently")
{
    CHECK(same_path("/models/X", "/models//./X/"));
    CHECK_FALSE(same_path("/models/X", "/models/x"));
    CHECK_FALSE(same_path("/models/X", "/models/Y/../X"));
}
