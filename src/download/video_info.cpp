#include "download/video_info.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "download/share_text.h"
#include "download/ytdlp.h"
#include "net/url.h"

namespace {

constexpr const char* LOG = "download_core::video_info";

struct YtDlpFormat {
    std::string format_id, ext;
    std::optional<std::uint64_t> height, filesize;
    std::optional<std::string> acodec, vcodec, protocol;
};

struct YtDlpResponse {
    std::string title, extractor;
    std::optional<std::string> thumbnail;
    std::optional<double> duration;
    std::optional<std::vector<YtDlpFormat>> formats;
};

Result<> from_json_strict(const Json& value, YtDlpFormat& out)
{
    out.format_id = TRY(required_member<std::string>(value, "format_id"));
    out.ext = TRY(required_member<std::string>(value, "ext"));
    out.height = TRY(optional_member<std::uint64_t>(value, "height"));
    out.filesize = TRY(optional_member<std::uint64_t>(value, "filesize"));
    out.acodec = TRY(optional_member<std::string>(value, "acodec"));
    out.vcodec = TRY(optional_member<std::string>(value, "vcodec"));
    out.protocol = TRY(optional_member<std::string>(value, "protocol"));
    return {};
}

Result<YtDlpResponse> read_response(std::string_view text)
{
    Json value = TRY(parse_json(text, RepeatedKeys::Refuse));
    YtDlpResponse response;
    response.title = TRY(required_member<std::string>(value, "title"));
    response.extractor = TRY(required_member<std::string>(value, "extractor"));
    response.thumbnail = TRY(optional_member<std::string>(value, "thumbnail"));
    response.duration = TRY(optional_member<double>(value, "duration"));
    response.formats = TRY(optional_member<std::vector<YtDlpFormat>>(value, "formats"));
    return response;
}

Platform recognize_platform(std::string_view extractor)
{
    constexpr std::pair<std::string_view, Platform> SITES[] = {
        {"youtube", Platform::YouTube},     {"douyin", Platform::Douyin},
        {"tiktok", Platform::TikTok},       {"twitter", Platform::Twitter},
        {"instagram", Platform::Instagram}, {"bilibili", Platform::Bilibili},
        {"biliintl", Platform::Bilibili},
    };
    std::string name = to_lower(extractor);
    auto found = std::ranges::find_if(SITES, [&](const auto& site) { return name.contains(site.first); });
    return found == std::end(SITES) ? Platform::Unknown : found->second;
}

// Streams in pieces, which are slow to fetch and tell no size. Some sites number them 91 to 96.
bool is_stream(const YtDlpFormat& format)
{
    std::string_view id = format.format_id;
    id.remove_prefix(id.starts_with('+'));
    std::uint32_t number = parse_number<std::uint32_t>(id).value_or(0);
    return format.protocol.value_or("").contains("m3u8") || (number >= 91 && number <= 96);
}

std::string quality_label(std::uint64_t height)
{
    return height == 2160 ? "4K" : height == 4320 ? "8K" : fmt::format("{}p", height);
}

Result<VideoInfo> fetch_video_info(const std::string& ytdlp, const std::string& url,
                                   const DownloadSettings& settings, const std::stop_token& stop)
{
    constexpr const char* RUNNER_LOG = "download_core::download";
    YtdlpRun run = prepare_ytdlp(ytdlp, {"--dump-json"}, url, settings);
    Result<ChildProcess> child = start_ytdlp(run);
    if (!child) {
        log_error(RUNNER_LOG, "[Download] failed to spawn yt-dlp for parsing: {}", child.error());
        return download_error("ERR_DOWNLOAD_COMPONENT_UNAVAILABLE");
    }
    ProcessResult result = TRY(follow_process(*std::move(child), stop));
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (result.exit_code != 0) {
        std::string errors = replace_invalid_utf8(result.errors);
        log_warn(RUNNER_LOG, "[Download] yt-dlp exited Some({}) while parsing: {}", result.exit_code,
                 mask_url_credentials(trim(errors)));
        return download_error(map_ytdlp_error(errors, run.uses_proxy));
    }
    return parse_video_info(replace_invalid_utf8(result.output));
}

}

Result<VideoInfo> get_video_info(const std::string& text, std::stop_token stop)
{
    std::string ytdlp = TRY(locate_ytdlp());
    DownloadSettings settings = TRY(load_download_settings());
    return fetch_video_info(ytdlp, normalize_douyin_url(text, stop), settings, stop);
}

Result<VideoInfo> parse_video_info(std::string_view text)
{
    Result<YtDlpResponse> response = read_response(text);
    if (!response) {
        log_error(LOG, "[VideoInfo] failed to parse output as JSON: {}; first 500 chars: {}",
                  response.error(), first_characters(text, 500));
        return download_error("ERR_DOWNLOAD_PARSE_FAILED");
    }
    VideoInfo info{
        .title = response->title,
        .thumbnail = response->thumbnail.value_or(""),
        .duration = response->duration.value_or(0),
        .platform = recognize_platform(response->extractor),
        .formats = {},
    };
    for (const YtDlpFormat& format : response->formats.value_or(std::vector<YtDlpFormat>{})) {
        if (format.vcodec == "none" || !format.height || is_stream(format))
            continue;
        std::string quality = quality_label(*format.height);
        if (std::ranges::find(info.formats, quality, &FormatInfo::quality) != info.formats.end())
            continue;
        info.formats.push_back(
            {quality, format.ext, format.filesize, format.acodec != "none", format.format_id});
    }
    return info;
}
