// The maker's announcement: one at a time, in several languages. The newest that the service gave is kept in
// <data folder>/announcements/announcements.json and shown also while the service is away.
#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "base/json.h"
#include "base/result.h"

struct Announcement {
    Json content, title, updated_at, version; // as the service tells them; null for what it leaves out
};

// In this language, in its main language ("de" for "de-AT") or in English; nothing when there is nothing to
// show. Asks nobody.
std::optional<Announcement> get_announcement(const std::string& language);

// Asks the service whether it has a newer one, then answers as above. Fails when there is nothing to show
// because the service was out of reach.
Result<std::optional<Announcement>> check_and_update_announcement(const std::string& token,
                                                                  const std::string& language,
                                                                  std::stop_token stop = {});

// The check after the start, for whoever is signed in; then tells the pages with "announcement-updated".
void check_announcement_at_start(std::stop_token stop);

// For tests: forgets the copy in memory, as a new start of the program does.
void reload_announcement();
