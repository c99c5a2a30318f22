#include "account/user_data.h"

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <vector>

#include "account/auth.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/open_file.h"
#include "base/path_use.h"
#include "base/process.h"
#include "base/text.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::user";
constexpr const char* NOBODY = "unknown";
constexpr const char* BATCH_QUEUE_FILE = "batch_queue.json";
constexpr const char* OWNER_FILE = ".account"; // in a project of the guest: who alone may take it over

std::mutex switch_lock; // one change of user after the other
Guarded<std::vector<std::function<void()>>> changed_listeners;
Guarded<std::vector<MovedListener>> moved_listeners;

// What has moved or was about to, each as "<from>\0<to>\0". While this file is there, records may name the
// old places: a killed program leaves it to the next start.
fs::path moves_file()
{
    return app_data_dir() / "config/moved_files";
}

Result<std::vector<MovedPath>> interrupted_moves()
{
    if (is_missing(moves_file()))
        return std::vector<MovedPath>();
    const std::string text = TRY(read_file(moves_file()));
    const std::vector<std::string_view> paths = split(text, '\0');
    std::vector<MovedPath> moved;
    for (std::size_t i = 0; i + 2 < paths.size(); i += 2)
        if (is_missing(paths[i]) && !is_missing(paths[i + 1]))
            moved.push_back({paths[i], paths[i + 1]});
    return moved;
}

enum class NameTaken { StaysWithGuest, MovesUnderFreeOne };

// "film (2).mp4" for "film.mp4"
fs::path free_path(const fs::path& wanted)
{
    std::error_code error;
    std::string ending = fs::is_directory(wanted, error) ? "" : wanted.extension().string();
    std::string name = wanted.filename().string();
    name.resize(name.size() - ending.size());
    fs::path free = wanted;
    for (int number = 2; path_exists(free); ++number)
        free = wanted.parent_path() / cut_file_name(name, fmt::format(" ({}){}", number, ending));
    return free;
}

// One elsewhere stays: the next guest works there again, and a link would go whatever is behind it.
void remove_if_empty(const fs::path& folder)
{
    std::error_code not_empty;
    if (is_inside(app_data_dir(), folder))
        fs::remove(folder, not_empty);
}

// A folder elsewhere without a single file may be the mount point of a disk that is away, which would hide
// what came into it once it is back.
bool may_lack_its_disk(const fs::path& folder)
{
    if (is_inside(app_data_dir(), folder))
        return false;
    std::error_code error;
    fs::recursive_directory_iterator entry(folder, error), end;
    while (entry != end && entry->is_directory(error))
        entry.increment(error);
    return entry == end;
}

// One move of the guest's data into an account. Whatever hinders an entry, it stays whole where it was.
class Migration
{
public:
    Migration(const UserFolders& guest, const UserFolders& account) : m_account(account.home.filename())
    {
        for (const fs::path& folder : {account.projects, account.downloads})
            if (may_lack_its_disk(folder))
                m_away.push_back(folder);
        if (guest.projects != account.projects)
            move_projects(guest.projects, account.projects);
        if (guest.downloads != account.downloads)
            move_entries(guest.downloads, account.downloads, NameTaken::MovesUnderFreeOne);
        for (const char* name : {"custom_instructions", "glossaries"}) // their names are unique ids
            move_entries(guest.home / name, account.home / name, NameTaken::StaysWithGuest);
        if (!is_away(account.projects))
            move_batch_queue(guest.projects.parent_path(), account.projects.parent_path());
        remove_if_empty(guest.home);
    }
    const std::vector<MovedPath>& moved() const { return m_moved; }

private:
    bool is_away(const fs::path& path) const
    {
        return std::ranges::any_of(m_away,
                                   [&](const fs::path& folder) { return begins_with_folder(path, folder); });
    }

    void move_entry(const fs::path& from, fs::path to, NameTaken taken)
    {
        if (!is_missing(from / OWNER_FILE) && read_file(from / OWNER_FILE).value_or("") != m_account)
            return;
        std::error_code error;
        if (taken == NameTaken::MovesUnderFreeOne) {
            to = free_path(to);
        } else if (!is_missing(to)) {
            log_warn(LOG, "[User] Guest migration skipped existing target {}", to.string());
            return;
        }
        if (is_away(to) || !is_missing(to)) { // a free name could not be told from a taken one
            error = std::make_error_code(std::errc::no_such_device);
        } else {
            fs::create_directories(to.parent_path(), error);
            note_move(from, to);
            if (!change_unless_in_use(from, [&] { fs::rename(from, to, error); }))
                error = std::make_error_code(std::errc::device_or_resource_busy);
        }
        if (error) {
            log_warn(LOG, "[User] Guest migration failed {} -> {}: {}", from.string(), to.string(),
                     error.message());
            (void)write_file_atomic(from / OWNER_FILE, m_account); // single files are never in use
            return;
        }
        fs::remove(to / OWNER_FILE, error);
        m_moved.push_back({from, to});
    }

    void note_move(const fs::path& from, const fs::path& to)
    {
        if (!m_moves) {
            std::error_code ignored; // opening tells it better
            fs::create_directories(moves_file().parent_path(), ignored);
            m_moves = OpenFile(::open(moves_file().c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
        }
        if (!write_all(m_moves, from.native() + '\0' + to.native() + '\0'))
            log_warn(LOG, "[User] The move of {} is not noted: {}", from.string(), system_error(errno));
    }

    void move_entries(const fs::path& from, const fs::path& to, NameTaken taken)
    {
        for (const fs::path& entry : folder_entries(from))
            move_entry(entry, to / entry.filename(), taken);
        remove_if_empty(from);
    }

    void move_projects(const fs::path& from, const fs::path& to)
    {
        std::error_code error;
        for (const fs::path& type_folder : folder_entries(from)) {
            bool is_hidden = type_folder.filename().native().starts_with('.'); // projects in the making
            if (!is_hidden && fs::is_directory(type_folder, error))
                move_entries(type_folder, to / type_folder.filename(), NameTaken::MovesUnderFreeOne);
        }
        remove_if_empty(from);
    }

    // An account with a queue of its own goes on with that; the guest's waits for the next guest.
    void move_batch_queue(const fs::path& from, const fs::path& to)
    {
        if (path_exists(from / BATCH_QUEUE_FILE) && is_missing(to / BATCH_QUEUE_FILE))
            move_entry(from / BATCH_QUEUE_FILE, to / BATCH_QUEUE_FILE, NameTaken::StaysWithGuest);
    }

    std::string m_account;        // its folder's name
    std::vector<fs::path> m_away; // of its folders
    OpenFile m_moves;             // moves_file()
    std::vector<MovedPath> m_moved;
};

std::vector<MovedPath> move_guest_data(const std::string& user)
{
    UserFolders guest = user_folders(NOBODY), account = user_folders(user);
    if (guest.home == account.home)
        return {};
    return Migration(guest, account).moved();
}

void tell_moved(const std::vector<MovedPath>& moved)
{
    if (!moved.empty()) {
        log_info(LOG, "[User] Migrated {} item(s) from users/guest into the account tree", moved.size());
        for (const MovedListener& listener : moved_listeners.copy())
            listener(moved);
    }
    std::error_code ignored;
    fs::remove(moves_file(), ignored);
}

void set_current_user(const std::string& user)
{
    if (Result<> saved = set_config_value("current_user", user); !saved)
        log_warn(LOG, "[User] current_user is only set until the program ends: {}", saved.error());
}

void tell_user_changed()
{
    for (const auto& changed : changed_listeners.copy())
        changed();
}

}

void on_user_changed(std::function<void()> listener)
{
    changed_listeners.with([&](auto& listeners) { listeners.push_back(std::move(listener)); });
}

void on_user_data_moved(MovedListener listener)
{
    moved_listeners.with([&](auto& listeners) { listeners.push_back(std::move(listener)); });
}

void switch_to_user(const std::string& email)
{
    std::lock_guard lock(switch_lock);
    std::vector<MovedPath> moved = move_guest_data(email);
    set_current_user(email);
    tell_moved(moved);
    tell_user_changed();
}

void fetch_held_back_data()
{
    std::lock_guard lock(switch_lock);
    Result<std::vector<MovedPath>> moved = interrupted_moves();
    if (!moved) { // kept for the next time
        log_warn(LOG, "[User] {} cannot be read: {}", moves_file().string(), moved.error());
        return;
    }
    std::ranges::copy(move_guest_data(get_config_string("current_user")), std::back_inserter(*moved));
    tell_moved(*moved);
}

std::vector<fs::path> held_back_projects(std::string_view type_folder)
{
    const UserFolders guest = user_folders(NOBODY), own = user_folders(get_config_string("current_user"));
    if (guest.home == own.home)
        return {};
    std::vector<fs::path> projects = folder_entries(guest.projects / type_folder);
    std::erase_if(projects, [&](const fs::path& project) {
        return read_file(project / OWNER_FILE).value_or("") != own.home.filename();
    });
    return projects;
}

void restore_current_user()
{
    std::optional<std::string> email = signed_in_email();
    if (!email || email->empty() || get_config_string("current_user") != NOBODY)
        return;
    log_warn(LOG, "[User] The settings name no user; going on with the one who is signed in");
    set_current_user(*email);
}

void switch_to_guest()
{
    std::lock_guard lock(switch_lock);
    // What was in use at the sign-in and no longer is.
    tell_moved(move_guest_data(get_config_string("current_user")));
    set_current_user(NOBODY);
    tell_user_changed();
}
