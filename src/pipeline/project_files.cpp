#include "pipeline/project_files.h"

#include <algorithm>
#include <vector>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "pipeline/log.h"
#include "projects/project_facts.h"

namespace {

void remove_output(const fs::path& file)
{
    std::error_code error;
    if (fs::remove_all(file, error) > 0 && !error)
        log_info(PIPELINE_LOG, "[Pipeline] Cleaned up work-in-progress file: {}", file);
    else if (error)
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to cleanup work-in-progress file {}: {}", file,
                 error.message());
}

// What lies at an output's place, see FlowStep.
std::vector<fs::path> find_outputs(std::string_view output, const fs::path& project_dir)
{
    bool is_folder = output.ends_with('/');
    fs::path pattern = project_dir / output.substr(0, output.size() - is_folder);
    std::string name = pattern.filename();
    std::size_t star = output.contains('*') ? name.find('*') : std::string::npos;
    std::vector<fs::path> found;
    for (const fs::path& entry : folder_entries(pattern.parent_path())) {
        std::string each = entry.filename();
        bool fits = star == std::string::npos
                        ? each == name
                        : each.size() + 1 >= name.size() && each.starts_with(name.substr(0, star)) &&
                              each.ends_with(name.substr(star + 1));
        std::error_code ignored;
        if (fits && fs::is_directory(entry, ignored) == is_folder)
            found.push_back(entry);
    }
    return found;
}

}

void clean_outputs(std::span<const std::string_view> outputs, const fs::path& project_dir, const Json& record)
{
    // A source may bear any name, also that of a result.
    fs::path source = video_dir(project_dir) / member_or(record, "original_video_filename", "");
    for (std::string_view output : outputs)
        for (const fs::path& file : find_outputs(output, project_dir))
            if (file != source)
                remove_output(file);
}

void prune_preserved_outputs(const fs::path& folder, std::string_view name)
{
    constexpr std::size_t KEPT = 5;
    std::vector<std::pair<std::uint64_t, fs::path>> copies; // by the time that ends their names
    for (const fs::path& file : folder_entries(folder)) {
        std::string copy = file.filename();
        bool is_copy = false;
        for (const char* label : {"corrupt", "rejected", "unpublished"})
            is_copy |= copy.starts_with(fmt::format("{}.{}-", name, label));
        if (auto time = parse_number<std::uint64_t>(copy.substr(copy.rfind('-') + 1)); is_copy && time)
            copies.emplace_back(*time, file);
    }
    if (copies.size() <= KEPT)
        return;
    std::ranges::sort(copies);
    copies.resize(copies.size() - KEPT);
    for (const auto& [time, file] : copies)
        if (std::error_code error; fs::remove(file, error), error)
            log_warn(PIPELINE_LOG, "[Pipeline] Could not prune old preserved output {}: {}", file,
                     error.message());
}

void clean_abandoned_files(const fs::path& project_dir)
{
    std::ranges::for_each(abandoned_staging_paths(project_dir), remove_output);
}
