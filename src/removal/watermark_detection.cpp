#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "media/probe.h"
#include "removal/opencv.h"
#include "removal/pictures.h"
#include "removal/removal_models.h"
#include "removal/watermarks.h"

namespace {

constexpr float THRESHOLD = 0.3f;
constexpr int FRAMES = 10;           // looked at in a film
constexpr double SAME_PLACE = 0.5;   // overlap over union
constexpr double STEADY_SHARE = 0.6; // of the frames

struct FoundBox {
    cv::Rect place;
    float confidence;
};

Result<std::vector<FoundBox>> find_boxes(TextDetector& detector, const cv::Mat& picture, std::stop_token stop)
{
    std::vector<FoundBox> found;
    for (const TextBox& box : TRY(detector.find(picture, THRESHOLD, std::move(stop))))
        found.push_back({box.place.boundingRect() & cv::Rect({}, picture.size()), box.confidence});
    return found;
}

DetectedRegion region_of(const cv::Rect& place, float confidence)
{
    return {place.x, place.y, place.x + place.width, place.y + place.height, confidence};
}

// Seen at one place again and again.
struct Sighting {
    cv::Rect first;
    int frames = 0;
    cv::Vec4d sum; // x, y, width, height
    double confidence = 0;

    void add(const FoundBox& box)
    {
        frames++;
        sum += cv::Vec4d(box.place.x, box.place.y, box.place.width, box.place.height);
        confidence += box.confidence;
    }
    DetectedRegion average() const
    {
        const cv::Vec4d mean = sum / frames;
        return region_of({cvRound(mean[0]), cvRound(mean[1]), cvRound(mean[2]), cvRound(mean[3])},
                         static_cast<float>(confidence / frames));
    }
};

void add_frame(std::vector<Sighting>& sightings, const std::vector<FoundBox>& boxes)
{
    std::vector<bool> seen(sightings.size()); // once in a frame
    for (const FoundBox& box : boxes) {
        std::size_t place = 0;
        while (place < seen.size() &&
               (seen[place] || overlap_over_union(sightings[place].first, box.place) <= SAME_PLACE))
            place++;
        if (place < seen.size())
            seen[place] = true;
        else
            place = sightings.size(), sightings.push_back({box.place});
        sightings[place].add(box);
    }
}

Result<std::vector<DetectedRegion>> detect_in_film(TextDetector& detector, const fs::path& film,
                                                   std::stop_token stop)
{
    const double duration = TRY(probe_media_duration(film));
    std::vector<Sighting> sightings;
    int readable = 0;
    for (int frame = 0; frame < FRAMES; frame++) {
        auto picture = read_film_frame(film, duration * (frame + 0.5) / FRAMES, stop);
        if (stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        if (!picture)
            continue;
        readable++;
        add_frame(sightings, TRY(find_boxes(detector, *picture, stop)));
    }
    std::vector<DetectedRegion> regions;
    for (const Sighting& sighting : sightings)
        if (readable >= 2 && sighting.frames >= STEADY_SHARE * readable)
            regions.push_back(sighting.average());
    return regions;
}

}

Result<std::vector<DetectedRegion>> watermark_detect(const fs::path& file, std::stop_token stop)
{
    if (!path_exists(file))
        return coded_failure("ERR_FILE_NOT_FOUND", "Image file not found");
    auto detector = TRY(cached_text_detector("Watermark removal", stop));
    if (!is_picture(file))
        return detect_in_film(*detector, file, stop);
    const Picture picture = TRY(read_picture(file, stop));
    std::vector<DetectedRegion> regions;
    for (const FoundBox& box : TRY(find_boxes(*detector, picture.colors, stop)))
        regions.push_back(region_of(box.place, box.confidence));
    return regions;
}
