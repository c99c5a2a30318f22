#include "removal/subtitle_remover.h"

#include <opencv2/imgproc.hpp>

#include "removal/pictures.h"
#include "speech/fixtures.h"
#include "support/temporary_folder.h"

namespace {

const fs::path REAL_DETECTOR = THIRD_PARTY / "ocr-models/assets/ch_PP-OCRv4_det_infer.onnx";

struct Models {
    TemporaryFolder folder;
    fs::path detector = folder / "subtitle-remove/det_v3.onnx",
             inpainter = folder / "subtitle-remove/inpainting_lama_2025jan.onnx";
    Models() { make_model("removal/make_removal_models.py", {folder.path(), REAL_DETECTOR}); }
};

// A noisy picture with the text that `style` draws.
cv::Mat draw(const fs::path& file, const std::string& size, const std::string& style)
{
    ffmpeg({"-f", "lavfi", "-i", "color=0x405060:s=" + size + ",noise=alls=8:all_seed=1,drawtext=" + style,
            "-frames:v", "1", file});
    return read_picture(file).value().colors;
}

}

TEST_CASE("Burned-in subtitles are found and painted over; nothing else changes")
{
    Models models;
    const SubtitleRemover remover = load_subtitle_remover(models.detector, models.inpainter).value();
    struct Look {
        const char* size;
        const char* text;
        const char* style;
    };
    for (auto [size, text, style] : {
             Look{"1280x720", "The train leaves at seven", "fontcolor=white:fontsize=40:borderw=2"},
             Look{"640x360", "Where have you been?", "fontcolor=yellow:fontsize=22"},
             Look{"720x1280", "我们明天再见", "fontcolor=white:fontsize=48:borderw=3"},
         }) {
        CAPTURE(text);
        const std::string drawn = fmt::format("text='{}':{}:x=(w-tw)/2:y=h*0.85", text, style);
        const fs::path file = models.folder / "picture.png";
        const cv::Mat before = draw(file, size, drawn), clean = draw(file, size, drawn + ":alpha=0");
        cv::Mat after = before.clone(), letters, changed;
        RemovedText removed = remove_subtitles_from_image(remover, after, 0.2f).value();
        CHECK(removed.boxes >= 1);
        cv::absdiff(before, clean, letters);
        cv::absdiff(after, clean, changed);
        const cv::Mat above = changed.rowRange(0, clean.rows * 3 / 4);
        CHECK(cv::countNonZero(above.reshape(1)) == 0);
        cv::Mat remains = changed > 60, written = letters > 60;
        CHECK(cv::countNonZero(remains.reshape(1)) * 50 < cv::countNonZero(written.reshape(1)));
    }

    cv::Mat plain = draw(models.folder / "plain.png", "1280x720", "text=' '"), untouched = plain.clone();
    CHECK(remove_subtitles_from_image(remover, plain, 0.2f).value().boxes == 0);
    CHECK(cv::norm(plain, untouched) == 0);
}

TEST_CASE("Frames between two searches take the inpainting of the last")
{
    Models models;
    const SubtitleRemover remover = load_subtitle_remover(models.detector, models.inpainter).value();
    cv::Mat frame(360, 640, CV_8UC3, cv::Scalar(90, 60, 30));
    cv::putText(frame, "Good evening", {200, 320}, cv::FONT_HERSHEY_SIMPLEX, 1, cv::Scalar::all(255), 2);
    cv::Mat next = frame.clone();
    SubtitleFrameState state(frame.cols, frame.rows);
    blend_inpainted_frame(state, next);
    CHECK(cv::norm(next, frame) == 0);
    REQUIRE(inpaint_subtitle_frame(remover, state, frame, 0.2f).value().boxes > 0);
    blend_inpainted_frame(state, next);
    CHECK(cv::norm(next, frame, cv::NORM_INF) <= 1);

    cv::Mat dark(360, 640, CV_8UC3, cv::Scalar::all(20)), dark_too = dark.clone();
    REQUIRE(inpaint_subtitle_frame(remover, state, dark, 0.2f).value().boxes == 0);
    blend_inpainted_frame(state, dark_too);
    CHECK(cv::norm(dark_too, dark) == 0);
}

TEST_CASE("Missing and damaged models are told apart")
{
    Models models;
    CHECK(load_subtitle_remover(models.folder / "a.onnx", models.inpainter).error() ==
          "[ERR_FILE_NOT_FOUND] Detection model not found: " + (models.folder / "a.onnx").string());
    CHECK(load_subtitle_remover(models.detector, models.folder / "b.onnx")
              .error()
              .contains("Inpainting model not found: "));
    CHECK(load_subtitle_remover(models.inpainter, models.inpainter).error().kind == ErrorKind::UnusableModel);
    CHECK(load_subtitle_remover(models.detector, models.detector).error().kind == ErrorKind::UnusableModel);
}
