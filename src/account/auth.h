// The login token on this machine: the file auth_token.json and the last token that passed the check.
//
// Whether a token still serves is decided here, without asking the service: by the expiry written in it, and
// by its signature when APP_SECRET_KEY or JWT_SECRET_KEY gives the key. Any thread may call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

// Nothing when nobody is signed in. Cheap: served from memory while the token is good for ten more minutes.
std::optional<std::string> load_auth_token();

// The address that the current token was stored with; empty when it was stored without.
std::optional<std::string> signed_in_email();

// Makes this the current token. One whose signature is wrong is refused before anything is written, and so is
// one that has expired: the service has just made it, so this computer's clock is ahead.
Result<> save_auth_token(const std::string& token, const std::string& email);

// Fails, and keeps the token, when the file cannot be deleted.
Result<> clear_auth_token();

// For a token that the service no longer takes: the next start must not come with it again.
void forget_refused_token(std::string_view token);

struct TokenCheck {
    enum Outcome { NoExpiry, ExpiresAt, Rejected } outcome = NoExpiry;
    std::int64_t expiry = 0; // seconds since 1970; only for ExpiresAt
};
TokenCheck check_auth_token(std::string_view token, const std::optional<std::string>& key);

// For tests: forgets the token in memory, the path and the key, as a new start of the program does.
void reload_auth_store();
