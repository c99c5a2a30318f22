// Whose data the program works with. Signing in moves what was made as a guest into the account's folder.
//
// Subjects that keep something of the current user's folder in memory (project records, the batch queue)
// subscribe here at the start of the program; this folder knows none of them.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/moved_paths.h"

// Called after `current_user` changed, on the thread of the sign-in or sign-out. Forget what was read from
// the former user's folder. A job that still runs there finishes there.
void on_user_changed(std::function<void()> listener);

// Called before that when files and folders have moved into the account: let the records that you keep follow
// (base/moved_paths.h).
using MovedListener = std::function<void(const std::vector<MovedPath>& moved)>;
void on_user_data_moved(MovedListener listener);

// Moves the guest's data to the account, sets `current_user`, and tells the listeners. Projects whose name is
// taken get another one. What is in use (base/path_use.h), or belongs on a disk that is away, stays with the
// guest for now, and no other account can take it over.
void switch_to_user(const std::string& email);
void switch_to_guest();

// Of the current user's projects those that still lie in the guest's folder.
std::vector<std::filesystem::path> held_back_projects(std::string_view type_folder);

// At the start of the program, before anything of the user's is read: the settings may have been lost, and
// the stored login still tells whose data it is.
void restore_current_user();

// At the start of the program, when all who keep records listen: ends a sign-in that was killed half way, and
// brings what had to stay when the user signed in. Without it a film that was being made then would be
// missing in the user's list until the next sign-in.
void fetch_held_back_data();
