#include "base/files.h"

#include <algorithm>
#include <cerrno>
#include <regex>

#include <fcntl.h>
#include <pwd.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/log.h"
#include "base/open_file.h"
#include "base/process.h"
#include "base/system.h"
#include "base/text.h"
#include "base/time.h"

namespace {

constexpr std::size_t LONGEST_FILE_NAME = 255;
constexpr std::size_t COPY_PIECE = 16 << 20; // bytes between two looks at the stop token

OpenFile open_file(const fs::path& path, int flags, mode_t mode = 0666)
{
    return OpenFile(::open(path.c_str(), flags | O_CLOEXEC, mode));
}

// At most COPY_PIECE bytes from where the files stand; 0 at the end.
ssize_t copy_piece(int source, int target)
{
    ssize_t copied = ::copy_file_range(source, nullptr, target, nullptr, COPY_PIECE, 0);
    if (copied >= 0 || errno == ENOSPC || errno == EDQUOT || errno == EIO)
        return copied;
    return ::sendfile(target, source, nullptr, COPY_PIECE); // between two file systems, or of an unusual one
}

Result<> copy_bytes(const fs::path& from, const fs::path& to, std::stop_token stop,
                    const CopyProgress& progress)
{
    OpenFile source = open_file(from, O_RDONLY);
    if (!source)
        return std::unexpected(system_error(errno));
    struct stat status {};
    if (::fstat(source, &status) != 0)
        return std::unexpected(system_error(errno));
    OpenFile target = open_file(to, O_WRONLY | O_CREAT | O_TRUNC, (status.st_mode & 0777) | S_IWUSR);
    if (!target)
        return std::unexpected(system_error(errno));
    std::uint64_t done = 0;
    while (ssize_t copied = copy_piece(source, target)) {
        if (copied < 0 && errno != EINTR)
            return std::unexpected(system_error(errno));
        if (stop.stop_requested())
            return failure(ErrorKind::Cancelled, "cancelled");
        // So that a flush at the end, which nobody could cancel, is short.
        ::sync_file_range(target, 0, 0, SYNC_FILE_RANGE_WRITE);
        done += static_cast<std::uint64_t>(std::max<ssize_t>(copied, 0));
        if (progress)
            progress(done);
    }
    if (!target.close())
        return std::unexpected(system_error(errno));
    return {};
}

std::unexpected<ErrorText> unreadable(int number)
{
    ErrorText reason = system_error(number);
    if (number != ENOENT && number != ENOTDIR)
        reason.kind = ErrorKind::Unreadable;
    return std::unexpected(std::move(reason));
}

// Nothing where the system does not let us look.
std::optional<fs::path> resolve(const fs::path& path)
{
    std::error_code error;
    fs::path resolved = fs::weakly_canonical(path, error);
    if (error)
        return {};
    bool has_slash = !resolved.has_filename() && resolved != resolved.root_path();
    return has_slash ? resolved.parent_path() : resolved; // "folder/" and "folder" are one
}

enum class Flush { No, Yes };

Result<> replace_file(const fs::path& target, std::string_view bytes, std::optional<mode_t> mode, Flush flush)
{
    StagingGuard staged(staging_path_beside(target, "tmp"));
    Result<> written = write_file(staged.path(), bytes, mode);
    if (written && flush == Flush::Yes)
        written = flush_to_disk(staged.path());
    if (!written)
        return failure("Failed to stage {}: {}", target.string(), written.error());
    return rename_into_place(staged.path(), target);
}

}

Result<std::string> read_file(const fs::path& file)
{
    OpenFile source = open_file(file, O_RDONLY);
    if (!source)
        return unreadable(errno);
    struct stat status {};
    if (::fstat(source, &status) == 0 && S_ISDIR(status.st_mode))
        return failure("Is a directory");
    std::string bytes;
    std::size_t filled = 0;
    // One byte more than the file's size, so that its end shows without growing.
    bytes.resize(static_cast<std::size_t>(std::max<off_t>(status.st_size, 0)) + 1);
    while (true) {
        if (filled == bytes.size())
            bytes.resize(bytes.size() * 2);
        ssize_t got = ::read(source, bytes.data() + filled, bytes.size() - filled);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            return unreadable(errno);
        if (got == 0)
            break;
        filled += static_cast<std::size_t>(got);
    }
    bytes.resize(filled);
    return bytes;
}

Result<> write_file(const fs::path& file, std::string_view bytes, std::optional<mode_t> mode)
{
    OpenFile target = open_file(file, O_WRONLY | O_CREAT | O_TRUNC, mode.value_or(0666));
    if (!target || !write_all(target, bytes) || !target.close())
        return std::unexpected(system_error(errno));
    return {};
}

Result<> write_file_atomic(const fs::path& target, std::string_view bytes, std::optional<mode_t> mode)
{
    return replace_file(target, bytes, mode, Flush::No);
}

Result<> write_user_file(const fs::path& target, std::string_view bytes, std::optional<mode_t> mode)
{
    return replace_file(target, bytes, mode, Flush::Yes);
}

Result<> flush_to_disk(const fs::path& file)
{
    OpenFile written = open_file(file, O_RDONLY);
    if (!written ||
        (::fsync(written) != 0 && errno != EINVAL && errno != ENOSYS)) // not every file system can
        return std::unexpected(system_error(errno));
    return {};
}

Result<> copy_file_atomic(const fs::path& source, const fs::path& target, std::stop_token stop,
                          const CopyProgress& progress)
{
    StagingGuard staged(staging_path_beside(target, "tmp"));
    if (Result<> copied = copy_bytes(source, staged.path(), stop, progress); !copied)
        return failure("Failed to stage {}: {}", target.string(), copied.error());
    return rename_into_place(staged.path(), target);
}

fs::path staging_path_beside(const fs::path& target, std::string_view suffix)
{
    std::string name = target.filename().string();
    if (name.empty() || !is_valid_utf8(name))
        name = "output";
    std::string ending = fmt::format(".temp_{}_{}.{}", ::getpid(), nanoseconds_since_1970(), suffix);
    return target.parent_path() / cut_file_name(name, ending);
}

std::vector<fs::path> abandoned_staging_paths(const fs::path& folder)
{
    // Only names of the full form: a user's film may be called "holiday.temp_cut.mp4".
    static const std::regex STAGED(R"(.*\.temp_(\d+)_\d+\.[^.]+)");
    const std::string ours = std::to_string(::getpid());
    std::vector<fs::path> abandoned;
    std::error_code error;
    for (fs::recursive_directory_iterator at(folder, error); !error && at != end(at); at.increment(error)) {
        const std::string name = at->path().filename();
        if (std::smatch parts; std::regex_match(name, parts, STAGED) && parts[1] != ours)
            abandoned.push_back(at->path());
    }
    return abandoned;
}

Result<> rename_into_place(const fs::path& staged, const fs::path& target)
{
    if (::rename(staged.c_str(), target.c_str()) != 0)
        return failure("Atomic rename failed: {}", system_error(errno));
    return {};
}

StagingGuard::~StagingGuard()
{
    std::error_code ignored;
    fs::remove_all(m_path, ignored);
}

Result<> make_folder(const fs::path& folder)
{
    std::error_code error;
    fs::create_directory(folder, error);
    if (error)
        return std::unexpected(system_error(error));
    return {};
}

Result<fs::path> set_aside(const fs::path& file, std::string_view label)
{
    std::string ending = fmt::format(".{}-{}-{}", label, ::getpid(), nanoseconds_since_1970());
    fs::path kept = file.parent_path() / cut_file_name(file.filename().string(), ending);
    std::error_code error;
    fs::rename(file, kept, error);
    if (error)
        return failure("Could not move {} aside to {}: {}", file.string(), kept.string(),
                       system_error(error));
    return kept;
}

fs::path move_aside(const fs::path& file, std::string_view label)
{
    Result<fs::path> kept = set_aside(file, label);
    if (!kept)
        log_error("lumastra_lib::base", "[Fs] {}", kept.error());
    return kept.value_or(file);
}

bool is_plain_name(std::string_view name)
{
    using namespace std::string_view_literals;
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of("/\\:\0"sv) == std::string_view::npos;
}

std::string cut_file_name(std::string_view name, std::string_view keep)
{
    std::size_t room = LONGEST_FILE_NAME - std::min(keep.size(), LONGEST_FILE_NAME);
    return std::string(cut_to_bytes(name, room)).append(keep);
}

fs::path resolved_path(const fs::path& path)
{
    return resolve(path).value_or(path.lexically_normal());
}

bool begins_with_folder(const fs::path& path, const fs::path& folder)
{
    return std::ranges::mismatch(path, folder).in2 == folder.end();
}

bool is_inside(const fs::path& folder, const fs::path& path)
{
    std::optional<fs::path> outer = resolve(folder), inner = resolve(path);
    return outer && inner && begins_with_folder(*inner, *outer);
}

bool path_exists(const fs::path& path)
{
    std::error_code unknown;
    return fs::exists(path, unknown);
}

bool is_missing(const fs::path& path)
{
    std::error_code unknown;
    return fs::symlink_status(path, unknown).type() == fs::file_type::not_found;
}

fs::path find_shown_file(const fs::path& shown)
{
    if (path_exists(shown) || !shown.string().contains("\uFFFD"))
        return shown;
    std::vector<fs::path> alike = folder_entries(find_shown_file(shown.parent_path()));
    std::erase_if(alike, [&](const fs::path& file) {
        return replace_invalid_utf8(file.filename().string()) != shown.filename();
    });
    return alike.size() == 1 ? alike.front() : shown;
}

std::optional<FileStamp> file_stamp(const fs::path& file)
{
    struct stat status {};
    if (::stat(file.c_str(), &status) != 0)
        return {};
    return FileStamp{static_cast<std::uint64_t>(status.st_size),
                     status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

std::vector<fs::path> folder_entries(const fs::path& folder)
{
    std::vector<fs::path> entries;
    std::error_code error;
    for (fs::directory_iterator at(folder, error); !error && at != fs::directory_iterator();
         at.increment(error))
        entries.push_back(at->path());
    return entries;
}

std::optional<fs::path> home_folder()
{
    if (auto home = environment_variable("HOME"); home && !home->empty())
        return *home;
    if (const passwd* account = ::getpwuid(::getuid()); account && account->pw_dir && *account->pw_dir)
        return account->pw_dir;
    return {};
}
