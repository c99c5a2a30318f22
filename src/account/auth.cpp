#include "account/auth.h"

#include <chrono>
#include <mutex>

#include "base/encoding.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/system.h"
#include "base/text.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::auth";
constexpr std::int64_t REFRESH_MARGIN_SECONDS = 600;

struct AuthStore {
    fs::path file;
    std::optional<std::string> key; // checks signatures; without one they are not checked
    std::optional<std::string> token;
    std::optional<std::int64_t> expiry; // of the token; nothing: it never expires
};

// One lock for the file and the memory of it, so that an expired token is never cleared over a new one.
std::mutex store_lock;
std::optional<AuthStore> AUTH_STORE; // guarded by store_lock; built on first use

AuthStore& auth_store() // needs store_lock
{
    if (!AUTH_STORE) {
        std::optional<std::string> key = environment_variable("APP_SECRET_KEY");
        AUTH_STORE = AuthStore{
            .file = app_data_dir() / "config/auth_token.json",
            .key = key ? key : environment_variable("JWT_SECRET_KEY"),
        };
    }
    return *AUTH_STORE;
}

std::int64_t seconds_now()
{
    using namespace std::chrono;
    return std::max<std::int64_t>(0, duration_cast<seconds>(system_clock::now().time_since_epoch()).count());
}

bool is_signed_with(const std::string& key, std::string_view signed_text, std::string_view signature)
{
    std::optional<std::string> bytes = base64_url_decode(signature);
    return bytes && equal_in_constant_time(*bytes, hmac_sha256(key, signed_text));
}

std::optional<std::int64_t> expiry_of(std::string_view payload)
{
    std::optional<std::string> bytes = base64_url_decode(payload);
    Result<Json> claims = parse_json(bytes.value_or(""));
    if (!claims || !claims->is_object() || !claims->contains("exp"))
        return {};
    const Json& exp = claims->at("exp");
    if (exp.is_number_unsigned())
        return static_cast<std::int64_t>(
            std::min<std::uint64_t>(exp.get<std::uint64_t>(), std::numeric_limits<std::int64_t>::max()));
    if (exp.is_number_integer())
        return exp.get<std::int64_t>();
    if (exp.is_number())
        return saturate<std::int64_t>(exp.get<double>());
    return {};
}

struct StoredLogin {
    std::string token, email;
};

std::optional<StoredLogin> read_login(const fs::path& file)
{
    Result<Json> record = read_json_file(file, RepeatedKeys::Refuse);
    if (!record)
        return {};
    Result<std::string> token = required_member<std::string>(*record, "token");
    Result<std::string> email = required_member<std::string>(*record, "email");
    if (!token || !email || token->empty())
        return {};
    return StoredLogin{*std::move(token), *std::move(email)};
}

Result<> clear(AuthStore& store)
{
    std::error_code error;
    fs::remove(store.file, error);
    if (error)
        return failure("Failed to delete token file: {}", system_error(error));
    store.token.reset();
    log_info(LOG, "[Auth] Token cleared");
    return {};
}

}

TokenCheck check_auth_token(std::string_view token, const std::optional<std::string>& key)
{
    std::vector<std::string_view> parts = split(token, '.');
    if (parts.size() != 3)
        return {TokenCheck::NoExpiry};
    if (key && !is_signed_with(*key, token.substr(0, token.rfind('.')), parts[2]))
        return {TokenCheck::Rejected};
    std::optional<std::int64_t> expiry = expiry_of(parts[1]);
    if (!expiry)
        return {TokenCheck::Rejected};
    return {TokenCheck::ExpiresAt, *expiry};
}

std::optional<std::string> load_auth_token()
{
    std::lock_guard lock(store_lock);
    AuthStore& store = auth_store();
    if (store.token && (!store.expiry || *store.expiry - seconds_now() > REFRESH_MARGIN_SECONDS))
        return store.token;

    std::optional<StoredLogin> login = read_login(store.file);
    if (!login)
        return {};
    const std::optional<std::string> token = std::move(login->token);
    TokenCheck check = check_auth_token(*token, store.key);
    if (check.outcome == TokenCheck::Rejected) {
        log_warn(LOG, "[Auth] JWT signature verification failed, rejecting token");
        return {};
    }
    if (check.outcome == TokenCheck::ExpiresAt) {
        std::int64_t now = seconds_now();
        if (check.expiry <= now) {
            // The clock may be wrong; the token serves again once it is right.
            log_warn(LOG, "[Auth] Token expired (exp={})", check.expiry);
            return {};
        }
        if (check.expiry - now <= REFRESH_MARGIN_SECONDS) {
            log_warn(LOG,
                     "[Auth] Token expires in {}s (< {}s margin), returning current token; backend 401 will "
                     "drive re-login",
                     check.expiry - now, REFRESH_MARGIN_SECONDS);
            return token;
        }
        store.expiry = check.expiry;
    } else {
        store.expiry.reset();
    }
    store.token = token;
    return token;
}

std::optional<std::string> signed_in_email()
{
    if (!load_auth_token())
        return {};
    std::lock_guard lock(store_lock);
    std::optional<StoredLogin> login = read_login(auth_store().file);
    return login ? std::optional(std::move(login->email)) : std::nullopt;
}

Result<> save_auth_token(const std::string& token, const std::string& email)
{
    std::lock_guard lock(store_lock);
    AuthStore& store = auth_store();
    TokenCheck check = check_auth_token(token, store.key);
    if (store.key && check.outcome == TokenCheck::Rejected) {
        log_warn(LOG, "[Auth] JWT signature verification failed, rejecting token");
        return coded_failure("ERR_AUTH_REQUIRED", "Invalid authentication token");
    }
    if (check.outcome == TokenCheck::ExpiresAt && check.expiry <= seconds_now())
        return coded_failure("ERR_CLOCK_WRONG", "The new token has expired already (exp={})", check.expiry);
    std::error_code error;
    fs::create_directories(store.file.parent_path(), error);
    if (error)
        return failure("Failed to create directory: {}", system_error(error));
    std::string record = pretty_json_text(JsonRecord{{"token", token}, {"email", email}});
    if (Result<> written = write_user_file(store.file, record, 0600); !written)
        return failure("Failed to save token file: {}", written.error());

    store.token = token;
    store.expiry.reset();
    if (check.outcome == TokenCheck::ExpiresAt)
        store.expiry = check.expiry;
    log_info(LOG, "[Auth] Token saved, email={}", email);
    return {};
}

void forget_refused_token(std::string_view token)
{
    std::lock_guard lock(store_lock);
    std::optional<StoredLogin> login = read_login(auth_store().file);
    if (!login || login->token != token)
        return; // somebody has signed in anew
    if (Result<> cleared = clear(auth_store()); !cleared)
        log_warn(LOG, "[Auth] The refused token stays: {}", cleared.error());
}

Result<> clear_auth_token()
{
    std::lock_guard lock(store_lock);
    return clear(auth_store());
}

void reload_auth_store()
{
    std::lock_guard lock(store_lock);
    AUTH_STORE.reset();
}
