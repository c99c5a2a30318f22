#include "removal/subtitle_box.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include <opencv2/imgproc.hpp>

#include "removal/opencv.h"

namespace {

// Where a box may end, in parts of a line's height: the place of a line covers a little more than its
// letters.
constexpr double WITHIN_LINE = 0.2, BEYOND_LINE = 0.8;
constexpr int EDGES[] = {2, 6, 12};      // pixels from inside to outside: a sharp edge, soft ones
constexpr double NOISE = 40;             // grey levels, squared
constexpr double MOST_UNEXPLAINED = 480; // all three colours, squared: where no edge is seen
constexpr double LEAST_CLARITY = 2, LEAST_MEAN_CLARITY = 7.5, SOFTER_IS_CLEARER = 1.2;
constexpr double MOST_TRANSPARENT = 0.85;
constexpr double LEAST_OPEN = 0.2; // part of a side that other text leaves free

// What a box makes of each colour behind it.
struct Veil {
    double shown = 0; // part of that colour
    cv::Vec3d added;
};

// Pixels on a line beside those a little further inside, on average.
struct Step {
    cv::Vec3d outer, inner;
    double outer_square = 0, inner_square = 0, product = 0, weight = 0;

    void add(const cv::Vec3d& out, const cv::Vec3d& in)
    {
        add({out, in, out.dot(out), in.dot(in), out.dot(in), 1}, 1);
    }
    void add(const Step& other, double part)
    {
        outer += part * other.outer;
        inner += part * other.inner;
        outer_square += part * other.outer_square;
        inner_square += part * other.inner_square;
        product += part * other.product;
        weight += part * other.weight;
    }

    // The one that makes the inner pixels of the outer ones best.
    Veil veil() const
    {
        const double together = product - outer.dot(inner) / weight,
                     alone = outer_square - outer.dot(outer) / weight;
        const double shown = std::clamp(together / std::max(alone, weight), 0.0, MOST_TRANSPARENT);
        return {shown, (inner - shown * outer) / weight};
    }
    double unexplained(const Veil& veil) const
    {
        const auto& [shown, added] = veil;
        return (inner_square - 2 * shown * product + shown * shown * outer_square -
                2 * added.dot(inner - shown * outer)) /
                   weight +
               added.dot(added);
    }
    // How much better the veil explains the inner pixels than their neighbours do.
    double clarity(const Veil& veil) const
    {
        const double change = (outer_square + inner_square - 2 * product) / weight;
        return (change + 3 * NOISE) / (unexplained(veil) + 3 * NOISE);
    }
};

// What lies on one side of a line.
struct Side {
    std::vector<Step> steps; // from row to row outwards; none where other text is in the way
    bool has_border = false; // the picture's, so near that the box may end there
};
using Sides = std::array<Side, 4>; // above, left, below, right

// `picture` lies so that the side is the upper one.
Side upper_side(const cv::Mat& picture, const cv::Mat& others, const cv::Rect& line, int height, int edge)
{
    const int innermost = line.y + cvRound(WITHIN_LINE * height),
              outermost = line.y - cvRound(BEYOND_LINE * height);
    Side side{{}, outermost <= 0};
    const cv::Rect searched(line.x, std::max(outermost, 0), line.width, innermost - std::max(outermost, 0));
    if (searched.empty())
        return side;
    cv::Mat hidden;
    cv::reduce(others(searched), hidden, 0, cv::REDUCE_MAX);
    const int open = line.width - cv::countNonZero(hidden);
    if (open < LEAST_OPEN * line.width)
        return side;
    for (int row = innermost; row >= searched.y; row--) {
        const auto* outer = picture.ptr<cv::Vec3f>(row) + line.x;
        const auto* inner = picture.ptr<cv::Vec3f>(std::min(row + edge, picture.rows - 1)) + line.x;
        Step sum;
        for (int x = 0; x < line.width; x++)
            if (hidden.at<std::uint8_t>(x) == 0)
                sum.add(outer[x], inner[x]);
        side.steps.emplace_back().add(sum, 1.0 / open); // each side has the same say, however long
    }
    return side;
}

Sides sides_of(cv::Mat picture, cv::Mat others, cv::Rect line, int height, int edge)
{
    Sides sides;
    for (Side& side : sides) {
        side = upper_side(picture, others, line, height, edge);
        line = {picture.rows - line.br().y, line.x, line.height, line.width};
        cv::Mat turned, turned_others; // `rotate` cannot work in place
        cv::rotate(picture, turned, cv::ROTATE_90_CLOCKWISE);
        cv::rotate(others, turned_others, cv::ROTATE_90_CLOCKWISE);
        picture = turned;
        others = turned_others;
    }
    return sides;
}

// The step where a side shows the veil best, or any veil.
const Step* clearest_step(const Side& side, const std::optional<Veil>& veil = {})
{
    const Step* clearest = nullptr;
    double most = LEAST_CLARITY;
    for (const Step& step : side.steps)
        if (const double clarity = step.clarity(veil ? *veil : step.veil()); clarity > most) {
            most = clarity;
            clearest = &step;
        }
    return clearest;
}

// One veil on all sides.
struct Outline {
    Veil veil;
    std::array<const Step*, 4> edges{}; // null where the veil does not show
    double clarity = 0;
};

Outline outline_under(const Sides& sides, const Veil& veil)
{
    Outline outline{veil};
    for (std::size_t i = 0; i < sides.size(); i++)
        if (const Step* edge = outline.edges[i] = clearest_step(sides[i], veil))
            outline.clarity += std::log(edge->clarity(veil));
    return outline;
}

Outline clearest_outline(const Sides& sides)
{
    Outline clearest;
    for (const Side& side : sides) {
        const Step* begin = clearest_step(side);
        if (!begin)
            continue;
        Step all;
        for (const Step* edge : outline_under(sides, begin->veil()).edges)
            if (edge)
                all.add(*edge, 1);
        if (Outline outline = outline_under(sides, all.veil()); outline.clarity > clearest.clarity)
            clearest = outline;
    }
    return clearest;
}

// How far a box reaches beyond each side of the line. Three of its edges must be seen. The fourth may lie
// where the picture has the box's own colour; at the picture's border and at other text there is none.
std::optional<std::array<int, 4>> reach_of(const Sides& sides, const Outline& outline, int height)
{
    std::array<int, 4> reach{};
    int seen = 0, open = 0;
    auto reach_at = [&](std::size_t side) {
        const Step* edge = outline.edges[side];
        return edge ? static_cast<int>(edge - sides[side].steps.data()) - cvRound(WITHIN_LINE * height) - 1
                    : 0;
    };
    for (std::size_t i = 0; i < sides.size(); i++) {
        const auto& [steps, has_border] = sides[i];
        reach[i] = reach_at(i);
        if (outline.edges[i]) {
            seen++;
        } else if (has_border) {
            reach[i] = cvRound(BEYOND_LINE * height);
            open++;
        } else if (!steps.empty()) {
            reach[i] = reach_at((i + 2) % 4);
            const int step = reach[i] + cvRound(WITHIN_LINE * height) + 1;
            if (steps[std::min<std::size_t>(step, steps.size() - 1)].unexplained(outline.veil) >
                MOST_UNEXPLAINED)
                return {};
        }
    }
    if (seen < (open == 2 ? 2 : 3) || outline.clarity < seen * std::log(LEAST_MEAN_CLARITY))
        return {};
    return reach;
}

std::optional<cv::Rect> box_around(const cv::Mat& picture, const cv::Mat& others, const cv::Rect& line,
                                   int height)
{
    const cv::Rect all({}, picture.size());
    const cv::Rect place = grown(line, cvRound(BEYOND_LINE * height) + 1) & all;
    cv::Mat colors;
    picture(place).convertTo(colors, CV_32F);
    std::optional<cv::Rect> box;
    double clarity = 0;
    for (int edge : EDGES) {
        const Sides sides = sides_of(colors, others(place), line - place.tl(), height, edge);
        const Outline outline = clearest_outline(sides);
        const auto reach = reach_of(sides, outline, height);
        if (!reach)
            break;
        if (outline.clarity <= SOFTER_IS_CLEARER * clarity)
            continue;
        clarity = outline.clarity;
        const auto [above, left, below, right] = *reach;
        box = cv::Rect(line.tl() - cv::Point(left, above), line.br() + cv::Point(right, below)) & all;
    }
    return box;
}

int height_of(const cv::Rect& line)
{
    return std::min(line.width, line.height); // some languages write downwards
}

}

std::vector<cv::Rect> subtitle_boxes(const cv::Mat& picture, const std::vector<cv::Rect>& lines)
{
    std::vector<cv::Rect> boxes;
    auto add_box = [&](const std::vector<cv::Rect>& inside) {
        cv::Mat others = cv::Mat::zeros(picture.size(), CV_8U);
        cv::Rect place;
        int height = 0;
        for (const cv::Rect& line : lines)
            others(line) = 255;
        for (const cv::Rect& line : inside) {
            others(line) = 0;
            place |= line;
            height = std::max(height, height_of(line));
        }
        const auto box = box_around(picture, others, place, height);
        if (box)
            boxes.push_back(*box);
        return box.has_value();
    };
    for (const cv::Rect& group :
         joined_neighbours(lines, [](const cv::Rect& line) { return grown(line, height_of(line) / 2); })) {
        std::vector<cv::Rect> inside;
        std::copy_if(lines.begin(), lines.end(), std::back_inserter(inside),
                     [&](const cv::Rect& line) { return (line & group) == line; });
        if (!add_box(inside) && inside.size() > 1)
            for (const cv::Rect& line : inside)
                add_box({line});
    }
    return boxes;
}
