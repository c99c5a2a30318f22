// Projects as the pages see them: the records with their pictures, and the paths of their videos.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/json.h"

// A page may load only what it was allowed to. What these functions answer a path of, they allow.
struct PageAccess {
    std::function<void(const std::filesystem::path& file)> allow_file;
    std::function<void(const std::filesystem::path& folder, bool recursive)> allow_directory;
};

// The records; without a type those of all types, one type after the other.
Json list_projects(std::optional<std::int32_t> type, const PageAccess& access);

// The record; null when no project has the id.
Json get_project(const std::string& id, const PageAccess& access);
// "original" is the source, anything else the rendered video.
std::optional<std::filesystem::path> find_project_video(const std::string& id, const std::string& video,
                                                        const PageAccess& access);
