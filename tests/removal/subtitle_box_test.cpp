#include "removal/subtitle_box.h"

#include <doctest/doctest.h>
#include <opencv2/imgproc.hpp>

#include "removal/opencv.h"

namespace {

const cv::Rect FIRST(200, 200, 240, 30), SECOND(260, 234, 120, 30);

cv::Mat scene()
{
    cv::Mat picture(360, 640, CV_8UC3);
    cv::RNG(7).fill(picture, cv::RNG::UNIFORM, 0, 256);
    cv::GaussianBlur(picture, picture, {}, 6);
    cv::normalize(picture, picture, 60, 230, cv::NORM_MINMAX);
    return picture;
}

void veil(cv::Mat& picture, const cv::Rect& place, const cv::Scalar& color, double share)
{
    cv::Mat part = picture(place & cv::Rect({}, picture.size()));
    cv::addWeighted(part, 1 - share, cv::Mat(part.size(), part.type(), color), share, 0, part);
}

void write(cv::Mat& picture, const cv::Rect& line)
{
    for (int x = line.x + 4; x < line.br().x - 8; x += 12)
        cv::rectangle(picture, {x, line.y + 5, 5, line.height - 10}, {250, 250, 250}, cv::FILLED);
}

}

TEST_CASE("A box behind text is found to its edges")
{
    struct Look {
        const char* name;
        cv::Rect box;
        cv::Scalar color;
        double share;
        std::vector<cv::Rect> lines;
    };
    for (const auto& [name, box, color, share, lines] : {
             Look{"black", grown(FIRST, 8), {0, 0, 0}, 1, {FIRST}},
             Look{"tight", grown(FIRST, 1), {90, 20, 20}, 1, {FIRST}},
             Look{"half transparent", grown(FIRST, 12), {0, 0, 0}, 0.5, {FIRST}},
             Look{"behind two lines", grown(FIRST | SECOND, 8), {0, 0, 0}, 0.6, {FIRST, SECOND}},
             Look{"at the picture's border", {192, 322, 256, 38}, {0, 0, 0}, 1, {FIRST + cv::Point(0, 130)}},
         }) {
        CAPTURE(name);
        cv::Mat picture = scene();
        veil(picture, box, color, share);
        for (const cv::Rect& line : lines)
            write(picture, line);
        const std::vector<cv::Rect> found = subtitle_boxes(picture, lines);
        REQUIRE(found.size() == 1);
        CHECK((found[0] & box) == box);
        CHECK((grown(box, 2) & found[0]) == found[0]);
    }
}

TEST_CASE("An even part of the scene is no box")
{
    for (const cv::Rect& even : {
             cv::Rect(),                  // none
             cv::Rect(0, 0, 640, 360),    // a studio
             cv::Rect(0, 190, 640, 170),  // a letterbox bar
             cv::Rect(0, 190, 640, 50),   // a band
             cv::Rect(190, 0, 260, 360),  // a pillar
             cv::Rect(100, 190, 540, 170) // a wall's upper edge
         }) {
        CAPTURE(even.width);
        CAPTURE(even.height);
        cv::Mat picture = scene();
        veil(picture, even, {40, 40, 40}, 1);
        write(picture, FIRST);
        CHECK(subtitle_boxes(picture, {FIRST, {0, 0, 2, 2}, {630, 357, 10, 3}}).empty());
    }
}
