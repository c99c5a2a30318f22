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
             Look{"1280x720", "On a box", "fontcolor=white:fontsize=40:box=1:boxborderw=12:boxcolor=black"},
             Look{"640x360", "Half transparent",
                  "fontcolor=black:fontsize=22:box=1:boxborderw=6:boxcolor=white@0.6"},
         }) {
        CAPTURE(text);
        const std::string drawn = fmt::format("text='{}':{}:x=(w-tw)/2:y=h*0.85", text, style);
        const fs::path file = models.folder / "picture.png";
        const cv::Mat before = draw(file, size, drawn), clean = draw(file, size, drawn + ":alpha=0");
        cv::Mat after = before.clone(), letters, changed;
        CHECK(remove_subtitles_from_image(remover, after, 0.2f).value() >= 1);
        cv::absdiff(before, clean, letters);
        cv::absdiff(after, clean, changed);
        const cv::Mat above = changed.rowRange(0, clean.rows * 3 / 4);
        CHECK(cv::countNonZero(above.reshape(1)) == 0);
        cv::Mat remains = changed > 60, written = letters > 60;
        CHECK(cv::countNonZero(remains.reshape(1)) * 50 < cv::countNonZero(written.reshape(1)));
    }

    // Where the end is shouted, the line does not fill its box.
    cv::Mat shout = draw(models.folder / "shout.png", "1280x720",
                         "text='and then he said to me':fontcolor=white:fontsize=36:x=300:y=600,"
                         "drawtext=text='NO!':fontcolor=white:fontsize=64:x=694:y=576");
    CHECK(remove_subtitles_from_image(remover, shout, 0.2f).value() >= 1);

    cv::Mat plain = draw(models.folder / "plain.png", "1280x720", "text=' '"), untouched = plain.clone();
    CHECK(remove_subtitles_from_image(remover, plain, 0.2f).value() == 0);
    CHECK(cv::norm(plain, untouched) == 0);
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
