// What a run reaches outside its project's folder: pages, taskbar, desktop, the maker's service, what a film
// holds. The program uses the defaults; tests hand in their own.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "media/probe.h"
#include "pipeline/pipeline_event.h"
#include "projects/project_sync.h"
#include "shell/notification.h"
#include "shell/taskbar.h"

struct RunSurroundings {
    std::function<Result<MediaInfo>(const std::filesystem::path& film)> probe = probe_media;
    std::function<void(PipelineEvent)> send = send_pipeline_event;
    std::function<void(std::optional<int> percent)> taskbar = set_taskbar_progress;
    std::function<Result<>(const std::string& title, const std::string& text, NotificationKind kind)> notify =
        send_os_notification;

    // None of these waits for the service.
    std::function<void(const std::string& id, const std::string& operation, const std::string& detail,
                       std::optional<ProjectStatus> status)>
        log_operation = log_project_operation;
    std::function<void(const std::string& id, ProjectStatus status)> sync_status = sync_project_status;
    std::function<void(const std::string& id, const std::string& step, const std::string& error,
                       const Json& detail)>
        upload_error = upload_pipeline_error;
};
