#include "removal/film_removal.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <optional>

#include <opencv2/imgproc.hpp>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "removal/opencv.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::subtitle_remove";
constexpr std::uint64_t LONGEST_STREAK = 10, FRAMES_PER_LOG_LINE = 25;
constexpr std::uint64_t LARGEST_INTERVAL = 10; // the frames between two searches wait in memory
constexpr double SAME_TEXT = 0.7, SAME_BOX = 0.5, STEADY_BOX = 0.85; // overlap over union

using FrameUse = std::function<Result<>(cv::Mat& frame, std::uint64_t number)>;

// Each frame is looked at `preview` frames before it is changed. The old output stays until it is known that
// enough of the new one succeeded.
Result<> change_film(const FilmJob& job, const FrameInferPolicy& policy, const FrameUse& change,
                     std::size_t preview = 0, const FrameUse& look = {})
{
    const auto& [film, output, video, stop, progress] = job;
    StagingGuard staged(staging_path_beside(output, "mp4"));
    auto in_turn = [&video = video](const FrameUse& use) -> FrameRoutine {
        if (!use)
            return {};
        return [&use, &video, number = std::uint64_t{0}](std::span<std::uint8_t> bgr) mutable {
            cv::Mat frame(video.height, video.width, CV_8UC3, bgr.data());
            return with_opencv([&] { return use(frame, number++); });
        };
    };
    TRY(process_video_frames(film, staged.path(), video.width, video.height, video.fps, stop, in_turn(change),
                             progress, {preview, in_turn(look)}));
    TRY(policy.finish_frame_policy());
    return rename_into_place(staged.path(), output);
}

// Where a film's frames have text, from a search in some of them. A single search errs now and then, so a
// place counts when two of three in a row agree, at the film's ends both of two. Frames between two searches
// take what covers the text of the one that they look like, since a line may begin or end there.
class FilmSubtitles
{
public:
    FilmSubtitles(const SubtitleRemover& remover, const SubtitleSearch& search, FrameInferPolicy& policy,
                  std::stop_token stop)
        : m_remover(remover), m_threshold(search.threshold),
          m_interval(std::clamp<std::uint64_t>(search.interval, 1, LARGEST_INTERVAL)), m_policy(policy),
          m_stop(std::move(stop))
    {}

    // Up to the search after the next.
    std::size_t preview() const { return 2 * m_interval - 1; }

    Result<> look(const cv::Mat& frame, std::uint64_t number)
    {
        if (number % m_interval != 0)
            return {};
        const auto begun = std::chrono::steady_clock::now();
        Result<FoundText> found = find_text(m_remover, frame, m_threshold, m_stop);
        const std::chrono::duration<double, std::milli> elapsed = std::chrono::steady_clock::now() - begun;
        if (!found) { // taken to have what the frames around it have
            m_searches.push_back({frame.clone(), m_searches.empty() ? cv::Mat::zeros(frame.size(), CV_8U)
                                                                    : m_searches.back().text});
            m_searches.back().has_failed = true;
            return m_policy.record_frame_failure(number, found.error());
        }
        if (number % FRAMES_PER_LOG_LINE == 0)
            log_info(LOG, "[SubtitleRemove] Frame {}: removed={}, bboxes={}, elapsed={:.1f}ms", number,
                     found->boxes > 0, found->boxes, elapsed.count());
        m_searches.push_back({frame.clone(), found->mask, found->backgrounds});
        return {};
    }

    Result<> change(cv::Mat& frame, std::uint64_t number)
    {
        const std::uint64_t last = number / m_interval, past = number % m_interval;
        for (; m_first + 1 < last; m_first++) // the one before still has a say
            m_searches.pop_front();
        TRY(cover(last));
        const bool is_between = past > 0 && last + 1 < m_first + m_searches.size();
        if (is_between)
            TRY(cover(last + 1));
        const bool takes_next = is_between && looks_like_next(frame, at(last), at(last + 1), past);
        at(takes_next ? last + 1 : last).cover->lay_over(frame);
        return {};
    }

private:
    struct Search {
        cv::Mat frame, text;
        std::vector<cv::Rect> backgrounds = {};
        bool has_failed = false;
        cv::Mat steady = {}; // the text that counts
        std::optional<TextCover> cover = {};
    };

    Search& at(std::uint64_t number)
    {
        const std::uint64_t end = m_first + m_searches.size() - 1;
        return m_searches[std::clamp(number, m_first, end) - m_first];
    }

    Result<> cover(std::uint64_t number)
    {
        Search& search = at(number);
        if (search.cover)
            return {};
        const Search &before = at(std::max<std::uint64_t>(number, 1) - 1), &after = at(number + 1);
        if (&before == &search || &after == &search)
            search.steady = before.text & after.text;
        else
            search.steady = (before.text & after.text) | (search.text & (before.text | after.text));
        search.backgrounds = steady_backgrounds(search, before, after);
        for (const cv::Rect& background : search.backgrounds)
            search.steady(background) = 255;
        search.cover.emplace();
        if (cv::countNonZero(search.steady) == 0) {
            m_areas.clear();
        } else {
            Result<TextCover> cover = cover_text(m_remover, search.frame, search.steady, &m_areas, m_stop);
            if (!cover)
                return m_policy.record_frame_failure(number * m_interval, cover.error());
            search.cover = *std::move(cover);
        }
        if (!search.has_failed)
            m_policy.record_success();
        return {};
    }

    // A box stays as long as its text does, also where a search misses it or sees it a little larger.
    static std::vector<cv::Rect> steady_backgrounds(const Search& search, const Search& before,
                                                    const Search& after)
    {
        auto same_box = [](const std::vector<cv::Rect>& boxes, const cv::Rect& box, double least) {
            const auto same = std::find_if(boxes.begin(), boxes.end(), [&](const cv::Rect& other) {
                return overlap_over_union(other, box) > least;
            });
            return same == boxes.end() ? nullptr : &*same;
        };
        std::vector<cv::Rect> steady;
        for (const Search* seen : {&search, &before, &after})
            for (const cv::Rect& box : seen->backgrounds) {
                const cv::Mat here = search.steady(box), there = seen->text(box);
                if (same_box(steady, box, SAME_BOX) ||
                    cv::countNonZero(here & there) <= SAME_TEXT * cv::countNonZero(here | there))
                    continue;
                const cv::Rect* earlier = same_box(before.backgrounds, box, STEADY_BOX);
                steady.push_back(earlier ? *earlier : box);
            }
        return steady;
    }

    // Where a line begins or ends between the two searches, its own place tells. Else the nearer one is
    // taken, unless the text stays while the scene around it changes.
    bool looks_like_next(const cv::Mat& frame, const Search& last, const Search& next,
                         std::uint64_t past) const
    {
        constexpr double OTHER_SCENE = 2; // so many times as far off
        cv::Mat compared = last.steady ^ next.steady;
        cv::Rect place = cv::boundingRect(compared);
        const bool is_same_text = place.empty();
        if (is_same_text) {
            const cv::Rect text = cv::boundingRect(last.steady);
            if (text.empty())
                return false;
            place = grown(text, text.height) & cv::Rect({}, frame.size());
            compared = last.steady == 0;
        }
        auto difference = [&](const Search& search) {
            return cv::norm(frame(place), search.frame(place), cv::NORM_L1, compared(place));
        };
        const double to_last = difference(last), to_next = difference(next);
        if (is_same_text && std::max(to_last, to_next) <= OTHER_SCENE * std::min(to_last, to_next))
            return 2 * past > m_interval;
        return to_next < to_last;
    }

    const SubtitleRemover& m_remover;
    const float m_threshold;
    const std::uint64_t m_interval;
    FrameInferPolicy& m_policy;
    const std::stop_token m_stop;
    std::deque<Search> m_searches; // the first is number m_first
    std::uint64_t m_first = 0;
    PaintedAreas m_areas;
};

}

Result<> remove_subtitles_from_film(const FilmJob& job, const SubtitleRemover& remover,
                                    const SubtitleSearch& search)
{
    FrameInferPolicy policy("SubtitleRemove");
    FilmSubtitles subtitles(remover, search, policy, job.stop);
    return change_film(
        job, policy, [&](cv::Mat& frame, std::uint64_t number) { return subtitles.change(frame, number); },
        subtitles.preview(),
        [&](cv::Mat& frame, std::uint64_t number) { return subtitles.look(frame, number); });
}

Result<> paint_over_film(const FilmJob& job, Inpainter& inpainter, const cv::Mat& mask)
{
    FrameInferPolicy policy("WatermarkRemove");
    PaintedAreas areas;
    return change_film(job, policy, [&](cv::Mat& frame, std::uint64_t number) -> Result<> {
        Result<> painted = inpainter.paint_over(frame, mask, &areas, job.stop);
        if (!painted)
            return policy.record_frame_failure(number, painted.error());
        policy.record_success();
        return {};
    });
}

void FrameInferPolicy::record_success()
{
    m_attempts++;
    m_streak = 0;
}

Result<> FrameInferPolicy::record_frame_failure(std::uint64_t frame, const ErrorText& error)
{
    m_attempts++;
    m_failures++;
    log_warn(LOG, "[{}] Frame {} stays as it was: {}", m_label, frame, error);
    if (++m_streak < LONGEST_STREAK)
        return {};
    return coded_failure("ERR_PIPELINE_FAILED",
                         "{}: {} inference frames failed in a row, last at frame {}: {}", m_label, m_streak,
                         frame, error);
}

Result<> FrameInferPolicy::finish_frame_policy() const
{
    if (m_failures * 5 <= m_attempts)
        return {};
    return coded_failure("ERR_PIPELINE_FAILED", "{}: {} of {} inference frames failed", m_label, m_failures,
                         m_attempts);
}
