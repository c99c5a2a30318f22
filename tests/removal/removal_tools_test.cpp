#include "removal/removal_tools.h"

#include <cstdlib>
#include <fstream>
#include <thread>

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "base/jobs.h"
#include "projects/project.h"
#include "removal/pictures.h"
#include "removal/removal_models.h"
#include "removal/watermarks.h"
#include "settings/config.h"
#include "speech/fixtures.h"
#include "support/event_capture.h"
#include "support/shortage.h"
#include "support/temporary_folder.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

struct ToolProject {
    TemporaryFolder folder;
    fs::path source;
    std::string id;

    ToolProject(int type, const char* name, const std::string& filter)
    {
        ::setenv("LUMASTRA_MODEL_HUB_URL", "http://127.0.0.1:9", 1);
        ::setenv("LUMASTRA_MODEL_HUB_MIRROR_URL", "http://127.0.0.1:9", 1);
        make_model("removal/make_removal_models.py", {app_data_dir() / "models"});
        source = folder / name;
        ffmpeg({"-f", "lavfi", "-i", filter, source});
        static int count = 0;
        id = create_project_files({{"name", fmt::format("Tool {}", ++count)},
                                   {"project_type", type},
                                   {"source_file", source.string()}})
                 .value()["id"];
    }
    ToolRequest request(std::stop_token stop = {}) const { return {source, id, stop}; }
    Json record() const { return load_project_record(id).value(); }
};

Bytes mask_png(cv::Size size, cv::Rect marked)
{
    cv::Mat picture(size, CV_8UC3, cv::Scalar());
    picture(marked) = cv::Scalar(0, 0, 255); // red
    Bytes bytes;
    cv::imencode(".png", picture, bytes);
    return bytes;
}

}

TEST_CASE("A subtitle tool writes its film and says how far it is")
{
    ToolProject project(102, "talk.mp4", "color=blue:s=640x360:r=10:d=2,drawbox=200:300:240:24:white:fill");
    EventCapture capture;
    const std::string output = subtitle_remove_video(project.request(), {}).value();
    CHECK(output == project.record()["project_dir"].get<std::string>() + "/output/talk_no_sub.mp4");
    CHECK(project.record()["output_path"] == output);
    CHECK(project.record()["status"] == 17);
    const cv::Mat frame = read_film_frame(output, 1.5, {}).value();
    CHECK(cv::norm(frame.at<cv::Vec3b>(312, 320) - frame.at<cv::Vec3b>(100, 100)) < 12);
    CHECK(capture.payloads("subtitle-remove-progress").back() ==
          JsonRecord{{"frame", 20}, {"total", 20}, {"project_id", project.id}});

    const auto earlier = file_stamp(output);
    {
        Job running("tool", project.id);
        CHECK(subtitle_remove_video(project.request(), {}).error() ==
              "[ERR_PIPELINE_BUSY] This project is already being processed");
        CHECK(project.record()["status"] == 17);
    }
    std::jthread cancel([&] {
        while (!cancel_tool_operation(project.id))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    });
    Result<std::string> cancelled = subtitle_remove_video(project.request(), {.interval = 0});
    CHECK(cancelled.error() == "Subtitle removal cancelled");
    CHECK(file_stamp(output) == earlier);
    CHECK(project.record()["status"] == 17); // by the earlier output
    fs::remove(output);
    std::stop_source stopped;
    stopped.request_stop();
    CHECK_FALSE(subtitle_remove_video({project.source, project.id, stopped.get_token()}, {}));
    CHECK(project.record()["status"] == 19);

    const fs::path broken = project.folder / "broken.mp4";
    std::ofstream(broken) << "no film";
    const std::string reason = subtitle_remove_video({broken, project.id, {}}, {}).error();
    CHECK(project.record()["status"] == 20);
    CHECK(project.record()["error_message"] == reason);

    CHECK(subtitle_remove_video({project.folder / "gone.mp4", project.id, {}}, {}).error() ==
          "[ERR_FILE_NOT_FOUND] Video file not found");
    CHECK(subtitle_remove_video({project.source, "nobody", {}}, {}).error() ==
          "[ERR_PROJECT_NOT_FOUND] Project not found");
}

TEST_CASE("A marked watermark goes from pictures and films")
{
    const cv::Rect logo(400, 40, 120, 30);
    ToolProject picture(100, "photo.png",
                        "color=0x205080:s=640x360:d=0.04,drawbox=400:40:120:30:yellow:fill,format=rgba,"
                        "colorchannelmixer=aa=0.5");
    // The page may send the mask at another size.
    const Bytes mask = mask_png({320, 180}, {200, 20, 60, 15});
    const Picture result = read_picture(watermark_remove_inpaint(picture.request(), mask).value()).value();
    CHECK(cv::norm(result.colors.at<cv::Vec3b>(55, 460) - cv::Vec3b(0x80, 0x50, 0x20)) < 5);
    CHECK(result.alpha.at<std::uint8_t>(0, 0) == 128);
    CHECK(watermark_remove_inpaint(picture.request(), mask_png({320, 180}, {})).error() ==
          "[ERR_INVALID_PARAM] Mask is empty");
    CHECK(watermark_remove_inpaint(picture.request(), {}).error() == "[ERR_INVALID_PARAM] Mask is empty");
    CHECK(read_file(watermark_save_mask(picture.id, mask).value()).value().size() == mask.size());
    Job running("tool", picture.id); // whose mask stays
    CHECK(watermark_save_mask(picture.id, mask).error().contains("ERR_PIPELINE_BUSY"));

    ToolProject film(101, "film.mp4", "color=0x205080:s=640x360:r=10:d=1,drawbox=400:40:120:30:yellow:fill");
    const cv::Mat frame =
        read_film_frame(watermark_remove_video_inpaint(film.request(), mask).value(), 0.5, {}).value();
    CHECK(cv::norm(frame.at<cv::Vec3b>(55, 460) - cv::Vec3b(0x80, 0x50, 0x20)) < 12);
    CHECK(fs::exists(watermark_first_frame(film.id, {}).value()));

    CHECK(release_cached_removal_models() >= 1);
    CHECK(release_cached_removal_models() == 0);
}

TEST_CASE("A tool that fails on a full disk has ended for whoever asks")
{
    ToolProject photo(100, "photo.png", "color=0x205080:s=64x64:d=0.04");
    std::optional<FullDisk> full(std::in_place);
    const std::string reason =
        watermark_remove_inpaint(photo.request(), mask_png({64, 64}, {10, 10, 20, 20})).error();
    CHECK(photo.record()["status"] == 20);
    CHECK(photo.record()["error_message"] == reason);
    full.reset();
    CHECK(watermark_remove_inpaint(photo.request(), mask_png({64, 64}, {10, 10, 20, 20})));
    CHECK(photo.record()["status"] == 17);
}

TEST_CASE("A photo keeps the meaning of its colours")
{
    std::string profile(132, '\0'); // no more than what a reader must have
    profile.replace(0, 4, {0, 0, 0, static_cast<char>(profile.size())}).replace(16, 4, "RGB ");
    ToolProject photo(100, "plain.png", "color=0x205080:s=64x64:d=0.04");
    const Picture plain = read_picture(photo.source).value();
    CHECK(plain.color_profile.empty());
    write_png(photo.source, {plain.colors, {}, profile}).value();
    const std::string output =
        watermark_remove_inpaint(photo.request(), mask_png({64, 64}, {10, 10, 20, 20})).value();
    CHECK(read_picture(output).value().color_profile == profile);
}

TEST_CASE("After a crash no tool counts as working")
{
    ToolProject project(102, "a.png", "color=red:s=64x64:d=0.04");
    update_project_status(project.id, ProjectStatus::Processing).value();
    {
        Job running("tool", project.id);
        recover_interrupted_tools();
        CHECK(project.record()["status"] == 31);
    }
    const fs::path output = fs::path(project.record()["project_dir"]) / "output";
    fs::create_directories(output);
    const fs::path half = output / "a_no_sub.mp4.temp_1_2.mp4", whole = output / "a.temp_no_sub.mp4";
    std::ofstream(half) << "half a film";
    std::ofstream(whole) << "a film";
    recover_interrupted_tools();
    CHECK(project.record()["status"] == 20);
    CHECK(!fs::exists(half));
    CHECK(fs::exists(whole));

    update_project_fields(project.id, {{"output_path", whole.string()}}).value();
    update_project_status(project.id, ProjectStatus::Processing).value();
    recover_interrupted_tools();
    CHECK(project.record()["status"] == 17);
}

TEST_CASE("Text that stays in a film is a watermark, subtitles are not")
{
    // A white bar in all of it, another in a third of it.
    ToolProject film(101, "film.mp4",
                     "color=gray:s=640x360:r=10:d=3,drawbox=500:20:100:16:white:fill,"
                     "drawbox=200:300:240:20:white:fill:enable='lt(t,1)'");
    const auto regions = watermark_detect(film.source, {}).value();
    REQUIRE(regions.size() == 1);
    CHECK(regions[0].x1 <= 500);
    CHECK(regions[0].x2 >= 600);
    CHECK(regions[0].y2 < 100);
}

TEST_CASE("A watermark is found again in another picture at another size")
{
    TemporaryFolder folder;
    auto draw = [&](const char* name, cv::Size size, int background, cv::Point place) {
        cv::Mat picture(size, CV_8UC3);
        cv::randu(picture, background, background + 40);
        cv::GaussianBlur(picture, picture, {5, 5}, 0);
        const double scale = size.width / 640.0;
        cv::circle(picture, place, cvRound(14 * scale), cv::Scalar(40, 200, 250), cv::FILLED);
        cv::putText(picture, "ACME", place + cv::Point(cvRound(20 * scale), cvRound(8 * scale)),
                    cv::FONT_HERSHEY_SIMPLEX, 0.8 * scale, cv::Scalar::all(255), cvRound(2 * scale));
        write_png(folder / name, {picture, {}}).value();
        return folder / name;
    };
    const fs::path first = draw("first.png", {640, 360}, 60, {480, 40});
    const std::string id = watermark_extract_template(first, {460, 20, 590, 60}, {}).value();
    CHECK(watermark_extract_template(first, {592, 61, 463, 19}, {}).value() ==
          id); // the same, dragged backwards
    CHECK(watermark_extract_template(first, {700, 20, 900, 60}, {}).error() ==
          "[ERR_INVALID_PARAM] Region is empty");

    const fs::path second = draw("second.png", {1280, 720}, 20, {200, 600});
    const auto matches = watermark_auto_match(second, 0.7f, {}).value();
    REQUIRE(matches.size() == 1);
    CHECK(matches[0].template_id == id);
    CHECK(std::abs(matches[0].region.x1 - 160) <= 4);
    CHECK(std::abs(matches[0].region.y2 - 640) <= 4);

    cv::Mat empty(360, 640, CV_8UC3, cv::Scalar::all(128));
    write_png(folder / "empty.png", {empty, {}}).value();
    const auto batch =
        watermark_batch_match(id, {second, folder / "empty.png", folder / "gone.png"}, 0.7f, {}).value();
    CHECK(batch.at(second).size() == 1);
    CHECK(batch.at(folder / "empty.png").empty());
    CHECK(batch.at(folder / "gone.png").empty());

    watermark_update_template(id, "ACME", true).value();
    const Json entry = watermark_list_templates().value()[0];
    CHECK(entry["name"] == "ACME");
    CHECK(entry["use_count"] == 1);
    watermark_delete_template(id).value();
    CHECK(watermark_list_templates().value().empty());
    CHECK(watermark_match_template(id, first, 0.7f, {}).error() ==
          "[ERR_FILE_NOT_FOUND] Watermark template not found");
}
