#include "pipeline/subtitle_position.h"

#include <algorithm>
#include <cmath>
#include <future>
#include <optional>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "media/probe.h"
#include "removal/opencv.h"
#include "removal/pictures.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::subtitle_position";
constexpr int FRAMES = 12;
constexpr int FRAMES_AT_ONCE = 4;
constexpr double OBSTACLE_DENSITY = 0.08;
constexpr double TOP_SHARE = 0.6;
constexpr int FRAMES_WITH_TEXT = 3;                 // nobody speaks all the time
constexpr double STEEPEST_EDGE = 721.2489168102785; // 510 x sqrt(2)

// How much of a picture is edges: 0 for one colour, up to 1.
double edge_density(const cv::Mat& light)
{
    cv::Mat across, down, steepness;
    cv::Sobel(light, across, CV_32F, 1, 0);
    cv::Sobel(light, down, CV_32F, 0, 1);
    cv::magnitude(across, down, steepness);
    return cv::mean(steepness)[0] / STEEPEST_EDGE;
}

// Letters turn from dark to bright and back more often in a row than anything else: in grass, no edge is as
// steep.
bool has_text(const cv::Mat& bottom)
{
    constexpr int STEEP = 80, TURNS = 12, ROWS = 6;
    cv::Mat small;
    const bool is_upright = bottom.rows * 4 > bottom.cols;
    cv::resize(bottom, small, is_upright ? cv::Size(360, 160) : cv::Size(640, 90), 0, 0, cv::INTER_AREA);
    int text_rows = 0;
    for (int y = 0; y < small.rows; y++) {
        const std::uint8_t* row = small.ptr(y);
        int turns = 0;
        bool rises = false;
        for (int x = 1; x < small.cols - 1; x++)
            if (int step = row[x + 1] - row[x - 1]; std::abs(step) > STEEP && (step > 0) != rises) {
                rises = !rises;
                turns++;
            }
        text_rows += turns >= TURNS;
    }
    return text_rows >= ROWS;
}

struct Bottom {
    double density;
    bool has_text;
};

// The bottom quarter of the frame at `seconds`.
Result<Bottom> look_at_bottom(const fs::path& video, double seconds, std::stop_token stop)
{
    const cv::Mat frame = TRY(read_film_frame(video, seconds, std::move(stop)));
    return with_opencv([&]() -> Result<Bottom> {
        cv::Mat light;
        cv::cvtColor(frame.rowRange(frame.rows * 3 / 4, frame.rows), light, cv::COLOR_BGR2GRAY);
        const Bottom bottom{edge_density(light), has_text(light)};
        log_debug(LOG, "[SubtitlePosition] At {:.1f} s: bottom edge density = {:.4f}{}", seconds,
                  bottom.density, bottom.has_text ? ", with text" : "");
        return bottom;
    });
}

}

Result<std::string> detect_subtitle_position(const fs::path& video, std::stop_token stop)
{
    double duration = TRY(probe_duration_secs(video));
    if (duration <= 0)
        return failure("Invalid video duration");
    log_info(LOG, "[SubtitlePosition] Video duration: {:.1f}s, extracting {} frames", duration, FRAMES);
    double interval = std::max(duration / (FRAMES + 1), 0.5);

    int analyzed = 0, obstacles = 0, with_text = 0;
    for (int first = 1; first <= FRAMES; first += FRAMES_AT_ONCE) {
        std::vector<std::future<Result<Bottom>>> bottoms;
        for (int frame = first; frame < first + FRAMES_AT_ONCE; ++frame)
            bottoms.push_back(std::async(std::launch::async, look_at_bottom, video, frame * interval, stop));
        for (auto& waiting : bottoms) {
            const Result<Bottom> bottom = waiting.get();
            if (stop.stop_requested())
                return std::unexpected(user_cancelled_error());
            if (!bottom) { // a short video ends before
                log_debug(LOG, "[SubtitlePosition] {}", bottom.error());
                continue;
            }
            analyzed++;
            obstacles += bottom->density > OBSTACLE_DENSITY;
            with_text += bottom->has_text;
        }
    }
    if (analyzed == 0)
        return failure("No frame of {} can be read", video.string());
    const char* position =
        obstacles > TOP_SHARE * analyzed || with_text >= FRAMES_WITH_TEXT ? "top" : "bottom";
    log_info(LOG, "[SubtitlePosition] Bottom obstacles: {}/{}, text: {}, subtitle position = {}", obstacles,
             analyzed, with_text, position);
    return position;
}
