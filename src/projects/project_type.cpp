#include "projects/project_type.h"

#include <utility>

namespace {

constexpr std::string_view STATUS_TEXTS[] = {
    "Not created",
    "Created",
    "Video uploaded",
    "Extracting audio",
    "Audio extracted",
    "Separating vocals",
    "Vocals separated",
    "Recognizing subtitles",
    "Original subtitles obtained",
    "Translating subtitles",
    "Subtitles translated",
    "Generating target audio",
    "Target audio generated",
    "Replacing audio",
    "Audio replaced",
    "Generating picture video",
    "Picture video generated",
    "Completed",
    "Exported",
    "Cancelled",
    "Failed",
    "Burning subtitles",
    "Subtitles burned",
    "Correcting subtitles",
    "Subtitles corrected",
    "Identifying speakers",
    "Speakers identified",
    "Removing subtitles",
    "Subtitles removed",
    "Recognizing emotions",
    "Emotions recognized",
    "Processing",
    "Video info parsed",
};

}

std::string_view project_type_folder(ProjectType type)
{
    switch (type) {
    case ProjectType::VideoTrans:
        return "VideoTrans";
    case ProjectType::VideoTransQuick:
        return "VideoTransQuick";
    case ProjectType::VideoSubtitle:
        return "VideoSubtitle";
    case ProjectType::VideoDub:
        return "VideoDub";
    case ProjectType::ImageWatermark:
        return "ImageWatermark";
    case ProjectType::VideoWatermark:
        return "VideoWatermark";
    case ProjectType::SubtitleRemove:
        return "SubtitleRemove";
    case ProjectType::VideoDownload:
        return "VideoDownload";
    }
    return "Unknown";
}

bool is_tool_project(ProjectType type)
{
    return type >= ProjectType::ImageWatermark && type <= ProjectType::VideoDownload;
}

ProjectType project_type_of(const Json& record, ProjectType fallback)
{
    const char* key = record.is_object() && record.contains("project_type") ? "project_type" : "type";
    return ProjectType{member_or(record, key, std::to_underlying(fallback))};
}

std::string_view project_status_text(int status)
{
    bool known = status >= 0 && status < static_cast<int>(std::size(STATUS_TEXTS));
    return STATUS_TEXTS[known ? status : 0];
}

bool has_ended(ProjectStatus status)
{
    return status >= ProjectStatus::Completed && status <= ProjectStatus::Failed;
}

bool is_step_running(ProjectStatus status)
{
    int code = std::to_underlying(status);
    return code % 2 == 1 && ((code >= 3 && code <= 15) || (code >= 21 && code <= 29));
}
