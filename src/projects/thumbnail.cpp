#include "projects/thumbnail.h"

#include <fstream>
#include <mutex>
#include <unordered_map>

#include "base/error_text.h"
#include "base/files.h"
#include "base/guarded.h"
#include "media/frames.h"
#include "media/probe.h"
#include "projects/file_identity.h"
#include "projects/project.h"
#include "projects/project_facts.h"

namespace {

constexpr int SMALL_WIDTH = 640;
// A JPEG's size tells how much there is to see: a black frame takes less than this.
constexpr off_t LEAST_DETAIL = 8192;

// Whether a JPEG's head is whole up to the frame's size.
bool has_jpeg_size(const fs::path& file)
{
    std::ifstream in(file, std::ios::binary);
    auto number = [&] {
        int high = in.get();
        return high << 8 | in.get();
    };
    if (number() != 0xFFD8)
        return false;
    while (in) {
        int marker = number(), length = number();
        bool is_frame =
            marker >= 0xFFC0 && marker <= 0xFFCF && marker != 0xFFC4 && marker != 0xFFC8 && marker != 0xFFCC;
        if (is_frame) {
            in.get(); // bits of a sample
            int height = number(), width = number();
            return in && width > 0 && height > 0;
        }
        if (marker < 0xFF00 || length < 2)
            return false;
        in.seekg(length - 2, std::ios::cur);
    }
    return false;
}

struct Picture {
    FileIdentity identity;
    bool readable = false;
};

// Pages ask for the state of all pictures every few seconds.
Picture look_at(const fs::path& file)
{
    static Guarded<std::unordered_map<std::string, Picture>> seen;
    std::optional<FileIdentity> identity = identity_of(file);
    if (!identity)
        return {};
    std::optional<Picture> known = seen.read([&](const auto& pictures) -> std::optional<Picture> {
        auto found = pictures.find(file.native());
        return found == pictures.end() ? std::nullopt : std::optional(found->second);
    });
    if (known && known->identity == *identity)
        return *known;
    Picture picture{*identity, has_jpeg_size(file)};
    seen.with([&](auto& pictures) { pictures[file.native()] = picture; });
    return picture;
}

// Films often begin black: takes the first frame that shows something, else the one that shows most.
Result<> extract_small_picture(const fs::path& source, const fs::path& picture, std::stop_token stop)
{
    double duration = probe_media(source).value_or(MediaInfo{}).duration.value_or(0);
    StagingGuard candidate(staging_path_beside(picture, "jpg"));
    off_t most = -1;
    Result<> first;
    for (double seconds : {0.0, 1.0, 3.0, duration * 0.1, duration * 0.25, duration * 0.5}) {
        if (seconds > 0 && seconds >= duration)
            continue;
        Result<> taken = extract_frame(source, seconds, candidate.path(), SMALL_WIDTH, stop);
        if (seconds == 0)
            first = taken;
        off_t size = taken ? identity_of(candidate.path()).value_or(FileIdentity{}).size : -1;
        if (size > most) {
            TRY(rename_into_place(candidate.path(), picture));
            most = size;
        }
        if (stop.stop_requested() || most >= LEAST_DETAIL)
            break;
    }
    return most >= 0 ? Result<>{} : first;
}

}

ThumbnailState thumbnail_state(const fs::path& project_folder)
{
    Picture small = look_at(project_folder / "thumbnail.jpg");
    Picture full = look_at(project_folder / "thumbnail_full.jpg");
    return {small.readable, full.readable,
            !small.readable || !full.readable || small.identity.size < LEAST_DETAIL};
}

Result<std::string> extract_project_thumbnail(const std::string& id, std::stop_token stop)
{
    static std::mutex one_at_a_time;
    std::lock_guard lock(one_at_a_time);

    std::optional<Json> record = load_project_record(id);
    if (!record)
        return project_not_found(id);
    fs::path folder = member_or(*record, "project_dir", "");
    if (folder.empty())
        return failure("Project has no project_dir");
    std::optional<fs::path> source = find_source_file(*record, folder);
    if (!source || !path_exists(*source))
        return coded_failure("ERR_SOURCE_MISSING", "{}", source.value_or("").string());

    ThumbnailState state = thumbnail_state(folder);
    Result<> made;
    if (!state.full_is_readable)
        made = extract_frame(*source, 0, folder / "thumbnail_full.jpg", 0, stop);
    fs::path small = folder / "thumbnail.jpg";
    if (made && (!state.small_is_readable || look_at(small).identity.size < LEAST_DETAIL))
        made = extract_small_picture(*source, small, stop);
    if (!made)
        return failure("Failed to extract first frame: {}", made.error());
    return small.string();
}
