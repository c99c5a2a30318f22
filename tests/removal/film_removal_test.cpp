#include "removal/film_removal.h"

#include <opencv2/imgproc.hpp>

#include "base/files.h"
#include "base/process.h"
#include "removal/pictures.h"
#include "speech/fixtures.h"
#include "support/temporary_folder.h"

namespace {

// The inpainter gives the average of its surroundings, as make_removal_models.py does, and counts.
struct AveragingInpainter : InferenceSession {
    explicit AveragingInpainter(int& count) : runs(count) {}
    const std::vector<TensorInfo>& inputs() const override
    {
        static const std::vector<TensorInfo> all{{"mask", TensorType::Float32, {1, 1, 512, 512}},
                                                 {"image", TensorType::Float32, {1, 3, 512, 512}}};
        return all;
    }
    const std::vector<TensorInfo>& outputs() const override
    {
        static const std::vector<TensorInfo> all{{"output", TensorType::Float32, {1, 3, 512, 512}}};
        return all;
    }
    Result<std::vector<Tensor>> run(const std::vector<NamedTensor>& given, const std::vector<std::string>&,
                                    std::stop_token) override
    {
        runs++;
        if (fails)
            return failure("no memory");
        REQUIRE(given[0].name == "image");
        return std::vector{Tensor::own<float>({1, 3, 512, 512}, std::vector<float>(3 * 512 * 512, 100))};
    }
    int& runs;
    bool fails = false;
};

struct Film {
    TemporaryFolder folder;
    fs::path file = folder / "film.mp4", output = folder / "out.mp4";
    explicit Film(const std::string& picture)
    {
        ffmpeg({"-f", "lavfi", "-i", picture, "-f", "lavfi", "-i", "sine=d=2", "-c:v", "libx264", "-crf", "5",
                file});
    }
    SubtitleRemover load_remover() const
    {
        make_model("removal/make_removal_models.py", {folder.path()});
        const fs::path models = folder / "subtitle-remove";
        return load_subtitle_remover(models / "det_v3.onnx", models / "inpainting_lama_2025jan.onnx").value();
    }
    FilmJob job() const { return {file, output, *probe_media(file).value().video, {}, {}}; }
};

}

TEST_CASE("A watermark goes from every frame, and a still picture is painted but once")
{
    int runs = 0;
    auto session = std::make_unique<AveragingInpainter>(runs);
    AveragingInpainter& model = *session;
    Inpainter inpainter(std::move(session), 1, {512, 512});
    cv::Mat mask = cv::Mat::zeros(180, 320, CV_8U);
    mask(cv::Rect(200, 20, 80, 20)) = 255;

    Film still("testsrc2=s=320x180:r=10:d=0.1,loop=19:1:0,setpts=N/10/TB");
    REQUIRE(paint_over_film(still.job(), inpainter, mask));
    CHECK(runs <= 2);
    Film moving("testsrc2=s=320x180:r=10:d=2");
    runs = 0;
    REQUIRE(paint_over_film(moving.job(), inpainter, mask));
    CHECK(runs > 10);

    const cv::Mat before = read_film_frame(moving.file, 1.5, {}).value(),
                  after = read_film_frame(moving.output, 1.5, {}).value();
    CHECK(cv::norm(after.at<cv::Vec3b>(30, 240) - cv::Vec3b(100, 100, 100)) < 20);
    cv::Mat difference;
    cv::absdiff(before, after, difference);
    cv::Mat beyond = mask == 0;
    cv::erode(beyond, beyond, {}, {-1, -1}, 4); // where the encoder smears it
    CHECK(cv::mean(difference, beyond)[1] < 2);

    // A film of which nothing succeeds is no result, and the earlier one stays.
    const auto earlier = file_stamp(moving.output);
    model.fails = true;
    CHECK(paint_over_film(moving.job(), inpainter, mask).error() ==
          "[ERR_PIPELINE_FAILED] WatermarkRemove: 10 inference frames failed in a row, last at frame 9: no "
          "memory");
    CHECK(file_stamp(moving.output) == earlier);
}

TEST_CASE("A line is gone from its first frame to its last, and frames without one stay as they were")
{
    // On a grid, which what is painted has not; and something that only one search sees, here and at the
    // ends.
    Film film("color=0x204060:s=640x360:r=10:d=3,drawgrid=w=8:h=8:color=black,"
              "drawbox=200:300:240:20:white:fill:enable='between(n,7,16)+eq(n,24)+eq(n,0)'");
    const SubtitleRemover remover = film.load_remover();
    REQUIRE(remove_subtitles_from_film(film.job(), remover, {}));
    for (int number = 0; number < 30; number++) {
        CAPTURE(number);
        const cv::Mat frame = read_film_frame(film.output, number / 10.0, {}).value();
        cv::Scalar mean, deviation;
        cv::meanStdDev(frame(cv::Rect(220, 304, 200, 12)), mean, deviation);
        const bool is_seen_once = number == 0 || number == 24;
        CHECK((mean[2] > 200) == is_seen_once);
        if (!is_seen_once)
            CHECK((deviation[0] > 10) == (number < 7 || number > 16));
    }
}

TEST_CASE("A line that stays over a scene cut shows nothing of the other scene")
{
    Film film("color=0x202020:s=640x360:r=10:d=2,drawbox=c=0xa0a0a0:t=fill:enable='between(n,4,7)',"
              "drawbox=200:300:240:20:white:fill");
    const SubtitleRemover remover = film.load_remover();
    REQUIRE(remove_subtitles_from_film(film.job(), remover, {}));
    for (int number = 0; number < 20; number++) { // the cuts lie one and two frames behind a search
        CAPTURE(number);
        const cv::Mat frame = read_film_frame(film.output, number / 10.0, {}).value();
        const double painted = cv::mean(frame(cv::Rect(220, 304, 200, 12)))[0];
        CHECK((painted > 100) == (number >= 4 && number <= 7));
    }
}

TEST_CASE("A fifth of the frames may fail")
{
    for (int failures : {1, 2}) {
        FrameInferPolicy policy("Test");
        for (int frame = 0; frame < 5; frame++)
            if (frame < failures)
                CHECK(policy.record_frame_failure(frame, "busy"));
            else
                policy.record_success();
        CHECK(policy.finish_frame_policy().has_value() == (failures == 1));
    }
}
