// The account on the maker's service: signing in and out, registration, profile. The functions are the
// front-end's commands; what the service replies is passed on as it came.
#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"

Result<Json> login(const std::string& email, const std::string& password);
Result<> set_auth_token(const std::string& token, const std::string& email);
Result<> logout();

// Makes the account the current one: token, guest's data, `current_user`, user of the crash reports.
Result<> save_login_session(const std::string& token, const std::string& email);

Result<Json> request_verification_code(const std::string& email);
Result<Json> register_account(const std::string& email, const std::string& password, const std::string& code,
                              const std::optional<std::string>& nickname);
Result<Json> reset_password(const std::string& email, const std::string& code,
                            const std::string& new_password);

Result<Json> get_user_info();
Result<Json> update_nickname(const std::string& nickname);
Result<Json> change_password(const std::string& old_password, const std::string& new_password);
