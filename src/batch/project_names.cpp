#include "batch/project_names.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"
#include "projects/project.h"

namespace {

// "Wait... what" is no folder's name, "Wait. what" is.
std::string without_forbidden_characters(std::string name)
{
    std::ranges::replace(name, '\\', '_');
    const auto repeated = std::ranges::unique(name, [](char a, char b) { return a == '.' && b == '.'; });
    name.erase(repeated.begin(), repeated.end());
    return name;
}

}

ProjectNames::ProjectNames(std::span<const BatchItem> items)
{
    for (const BatchItem& item : items)
        m_taken.insert(item.project_name);
    for (const auto& record : list_project_records(ProjectType::VideoTransQuick))
        m_taken.insert(member_or(*record, "name", ""));
}

std::string ProjectNames::take(const std::string& file)
{
    constexpr std::size_t LONGEST = 190; // characters; a project's name may have ten more
    const std::string stem = without_forbidden_characters(fs::path(file).stem().string());
    const std::string shortened(first_characters(stem, LONGEST));
    const std::string base = is_valid_utf8(stem) && validate_project_name(shortened) ? shortened : "video";
    std::string name = base;
    for (int number = 2; !m_taken.insert(name).second; ++number)
        name = cut_file_name(base, fmt::format(" ({})", number));
    return name;
}
