#include "batch/project_names.h"

#include "base/files.h"
#include "base/text.h"
#include "projects/project.h"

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
    const std::string stem = replace_all(fs::path(file).stem().string(), "..", "_");
    const std::string shortened(first_characters(stem, LONGEST));
    const std::string base = is_valid_utf8(stem) && validate_project_name(shortened) ? shortened : "video";
    std::string name = base;
    for (int number = 2; !m_taken.insert(name).second; ++number)
        name = cut_file_name(base, fmt::format(" ({})", number));
    return name;
}
