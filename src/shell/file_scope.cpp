#include "shell/file_scope.h"

#include <algorithm>

#include "base/files.h"

namespace {

constexpr const char* STANDING_FOLDERS[] = {
    "lumastra",       "Movies",         "Videos",     "Downloads",       "Desktop",       "Pictures",
    "ImageWatermark", "VideoWatermark", "VideoTrans", "VideoTransQuick", "VideoSubtitle", "VideoDub",
};

}

FileScope::FileScope()
{
    if (auto home = home_folder())
        for (const char* folder : STANDING_FOLDERS)
            add(*home / folder, Reach::Everything);
}

void FileScope::allow_file(const fs::path& file)
{
    add(file, Reach::Itself);
}

void FileScope::allow_directory(const fs::path& folder, bool recursive)
{
    add(folder, recursive ? Reach::Everything : Reach::DirectEntries);
}

bool FileScope::allows(const fs::path& path) const
{
    return m_grants.read([&](const std::vector<Grant>& grants) {
        return std::ranges::any_of(grants, [&](const Grant& grant) {
            switch (grant.reach) {
            case Reach::Itself:
                return path == grant.path;
            case Reach::DirectEntries:
                return path.parent_path() == grant.path;
            default:
                return begins_with_folder(path, grant.path);
            }
        });
    });
}

void FileScope::add(const fs::path& path, Reach reach)
{
    Grant grant{resolved_path(path), reach};
    m_grants.with([&](std::vector<Grant>& grants) {
        if (std::ranges::find(grants, grant) == grants.end())
            grants.push_back(std::move(grant));
    });
}
