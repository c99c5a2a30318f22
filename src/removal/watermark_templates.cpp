#include <algorithm>
#include <cmath>
#include <mutex>

#include <opencv2/imgproc.hpp>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/random.h"
#include "base/time.h"
#include "removal/opencv.h"
#include "removal/pictures.h"
#include "removal/watermarks.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::watermark_remove";
constexpr double SAME_MATCH = 0.5;                     // overlap over union
constexpr double SAME_SIZE = 0.1, SAME_PICTURE = 0.95; // of a template that is there already
constexpr int SMALLEST_SIDE = 4;                       // pixels; less looks like anything
constexpr double LEAST_CONTRAST = 2;                   // grey levels; a flat area is like any other
constexpr std::size_t MOST_CANDIDATES = 500;

std::mutex library_lock; // held from reading templates.json to writing it

fs::path library_folder()
{
    return app_data_dir() / "watermark_templates";
}

// {"templates": [...]}: each with its picture beside the list.
Result<Json> load_library()
{
    std::optional<Json> stored = TRY(read_json_or_set_aside(library_folder() / "templates.json"));
    if (!stored || !stored->is_object())
        stored = Json::object();
    Json& templates = (*stored)["templates"];
    if (!templates.is_array())
        templates = Json::array();
    std::erase_if(templates.get_ref<Json::array_t&>(),
                  [](const Json& entry) { return member_or(entry, "id", "").empty(); });
    return *std::move(stored);
}

Result<> save_library(const Json& library)
{
    return write_file_atomic(library_folder() / "templates.json", pretty_json_text(library));
}

Result<Json::iterator> find_template(Json& library, const std::string& id)
{
    Json& templates = library["templates"];
    auto found = std::ranges::find_if(templates, [&](const Json& entry) { return entry["id"] == id; });
    if (found == templates.end())
        return coded_failure("ERR_FILE_NOT_FOUND", "Watermark template not found");
    return found;
}

Result<> change_template(const std::string& id,
                         const std::function<void(Json& templates, Json::iterator)>& change)
{
    std::lock_guard held(library_lock);
    Json library = TRY(load_library());
    change(library["templates"], TRY(find_template(library, id)));
    return save_library(library);
}

Result<Json> load_template(const std::string& id)
{
    std::lock_guard held(library_lock);
    Json library = TRY(load_library());
    return *TRY(find_template(library, id));
}

Result<cv::Mat> read_grey(const fs::path& file, std::stop_token stop = {})
{
    const Picture picture = TRY(read_picture(file, std::move(stop)));
    cv::Mat grey;
    cv::cvtColor(picture.colors, grey, cv::COLOR_BGR2GRAY);
    return grey;
}

double contrast(const cv::Mat& grey)
{
    cv::Scalar mean, deviation;
    cv::meanStdDev(grey, mean, deviation);
    return deviation[0];
}

struct Match {
    cv::Rect place;
    float likeness;
};

// The best first, none upon another.
std::vector<Match> drop_overlaps(std::vector<Match> matches)
{
    std::ranges::sort(matches, std::greater{}, &Match::likeness);
    matches.resize(std::min(matches.size(), MOST_CANDIDATES));
    std::vector<Match> kept;
    for (const Match& match : matches)
        if (std::ranges::none_of(kept, [&](const Match& better) {
                return overlap_over_union(better.place, match.place) > SAME_MATCH;
            }))
            kept.push_back(match);
    return kept;
}

void find_at_scale(const cv::Mat& grey, const cv::Mat& watermark, double scale, float threshold,
                   std::vector<Match>& matches)
{
    const cv::Size size(cvRound(watermark.cols * scale), cvRound(watermark.rows * scale));
    if (std::min(size.width, size.height) < SMALLEST_SIDE || size.width > grey.cols ||
        size.height > grey.rows)
        return;
    cv::Mat scaled, likeness, highest;
    cv::resize(watermark, scaled, size, 0, 0, scale < 1 ? cv::INTER_AREA : cv::INTER_LINEAR);
    if (contrast(scaled) < LEAST_CONTRAST)
        return;
    cv::matchTemplate(grey, scaled, likeness, cv::TM_CCOEFF_NORMED);
    cv::dilate(likeness, highest, {});
    std::vector<cv::Point> peaks;
    cv::findNonZero((likeness >= threshold) & (likeness >= highest), peaks);
    for (const cv::Point& peak : peaks)
        if (cv::Rect place(peak, size); contrast(grey(place)) >= LEAST_CONTRAST)
            matches.push_back({place, std::min(likeness.at<float>(peak), 1.0f)});
}

// Watermarks are mostly as wide in proportion to the picture as they were where the user marked them.
Result<std::vector<DetectedRegion>> find_watermark(const cv::Mat& grey, const Json& entry, float threshold)
{
    const cv::Mat watermark = TRY(read_grey(library_folder() / (member_or(entry, "id", "") + ".png")));
    return with_opencv([&]() -> Result<std::vector<DetectedRegion>> {
        std::vector<Match> matches;
        const int source_width = member_or(entry, "source_width", grey.cols);
        find_at_scale(grey, watermark, 1, threshold, matches);
        if (source_width > 0 && source_width != grey.cols)
            find_at_scale(grey, watermark, static_cast<double>(grey.cols) / source_width, threshold, matches);
        std::vector<DetectedRegion> regions;
        for (const auto& [place, likeness] : drop_overlaps(std::move(matches)))
            regions.push_back({place.x, place.y, place.x + place.width, place.y + place.height, likeness});
        return regions;
    });
}

// Nobody marks the same watermark twice to the very pixel: the middle of one must lie in the other.
bool is_same_watermark(const cv::Mat& one, const cv::Mat& other)
{
    auto close = [](int a, int b) { return std::abs(a - b) <= SAME_SIZE * std::max(a, b); };
    const int left = one.cols / 8, top = one.rows / 8;
    const cv::Mat middle = one(cv::Rect(left, top, one.cols - 2 * left, one.rows - 2 * top));
    if (!close(one.cols, other.cols) || !close(one.rows, other.rows) || middle.cols > other.cols ||
        middle.rows > other.rows || contrast(middle) < LEAST_CONTRAST)
        return false;
    cv::Mat likeness;
    cv::matchTemplate(other, middle, likeness, cv::TM_CCOEFF_NORMED);
    double best = 0;
    cv::minMaxLoc(likeness, nullptr, &best);
    return best >= SAME_PICTURE;
}

}

Result<std::string> watermark_extract_template(const fs::path& file, const DetectedRegion& region,
                                               std::stop_token stop)
{
    if (!path_exists(file))
        return coded_failure("ERR_FILE_NOT_FOUND", "Image file not found");
    const Picture picture = TRY(read_picture(file, stop));
    const cv::Rect place = cv::Rect(cv::Point(region.x1, region.y1), cv::Point(region.x2, region.y2)) &
                           cv::Rect({}, picture.colors.size());
    if (place.empty())
        return coded_failure("ERR_INVALID_PARAM", "Region is empty");
    const Picture watermark{picture.colors(place).clone(), {}};
    cv::Mat grey;
    cv::cvtColor(watermark.colors, grey, cv::COLOR_BGR2GRAY);

    std::lock_guard held(library_lock);
    Json library = TRY(load_library());
    Json& templates = library["templates"];
    for (const Json& entry : templates)
        if (auto stored = read_grey(library_folder() / (member_or(entry, "id", "") + ".png"));
            stored && is_same_watermark(grey, *stored))
            return member_or(entry, "id", "");

    const std::string id = random_uuid(), now = utc_timestamp_text();
    std::error_code ignored; // writing tells it better
    fs::create_directories(library_folder(), ignored);
    TRY(write_png(library_folder() / (id + ".png"), watermark));
    templates.push_back({{"id", id},
                         {"name", fmt::format("Watermark {}", templates.size() + 1)},
                         {"image", id + ".png"},
                         {"width", place.width},
                         {"height", place.height},
                         {"source_width", picture.colors.cols},
                         {"source_height", picture.colors.rows},
                         {"created_at", now},
                         {"last_used_at", now},
                         {"use_count", 0}});
    TRY(save_library(library));
    return id;
}

Result<Json> watermark_list_templates()
{
    std::lock_guard held(library_lock);
    return TRY(load_library())["templates"];
}

Result<> watermark_update_template(const std::string& id, const std::optional<std::string>& name,
                                   bool was_used)
{
    return change_template(id, [&](Json&, Json::iterator entry) {
        if (name)
            (*entry)["name"] = *name;
        if (was_used) {
            (*entry)["use_count"] = member_or(*entry, "use_count", 0) + 1;
            (*entry)["last_used_at"] = utc_timestamp_text();
        }
    });
}

Result<> watermark_delete_template(const std::string& id)
{
    TRY(change_template(id, [](Json& templates, Json::iterator entry) { templates.erase(entry); }));
    std::error_code ignored; // nothing refers to the picture any more
    fs::remove(library_folder() / (id + ".png"), ignored);
    return {};
}

Result<std::vector<DetectedRegion>> watermark_match_template(const std::string& id, const fs::path& file,
                                                             float threshold, std::stop_token stop)
{
    const Json entry = TRY(load_template(id));
    if (!path_exists(file))
        return coded_failure("ERR_FILE_NOT_FOUND", "Image file not found");
    const cv::Mat grey = TRY(read_grey(file, stop));
    return find_watermark(grey, entry, threshold);
}

Result<std::map<std::string, std::vector<DetectedRegion>>>
watermark_batch_match(const std::string& id, const std::vector<std::string>& files, float threshold,
                      std::stop_token stop)
{
    const Json entry = TRY(load_template(id));
    std::map<std::string, std::vector<DetectedRegion>> found;
    for (const std::string& file : files) {
        if (stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        std::vector<DetectedRegion>& regions = found[file];
        if (auto grey = read_grey(file, stop))
            regions = TRY(find_watermark(*grey, entry, threshold));
    }
    return found;
}

Result<std::vector<AutoMatchResult>> watermark_auto_match(const fs::path& file, float threshold,
                                                          std::stop_token stop)
{
    if (!path_exists(file))
        return coded_failure("ERR_FILE_NOT_FOUND", "Image file not found");
    const cv::Mat grey = TRY(read_grey(file, stop));
    std::vector<AutoMatchResult> found;
    for (const Json& entry : TRY(watermark_list_templates())) {
        if (stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        auto regions = find_watermark(grey, entry, threshold);
        if (!regions)
            log_warn(LOG, "[WatermarkRemove] Template {} left out: {}", member_or(entry, "id", ""),
                     regions.error());
        else if (!regions->empty())
            found.push_back({member_or(entry, "id", ""), member_or(entry, "name", ""), regions->front()});
    }
    return found;
}
