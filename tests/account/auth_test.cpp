#include "account/auth.h"

#include <doctest/doctest.h>
#include <sys/stat.h>

#include "account/signed_in.h"
#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"

namespace {

std::string url_part(std::string_view bytes)
{
    std::string text = replace_all(replace_all(base64_encode(bytes), "+", "-"), "/", "_");
    return text.substr(0, text.find('='));
}

std::string signed_token(const std::string& payload, std::string_view key = "key")
{
    std::string text = url_part("{}") + "." + url_part(payload);
    return text + "." + url_part(hmac_sha256(key, text));
}

std::string token_expiring_in(std::int64_t seconds)
{
    return signed_token(fmt::format(R"({{"exp":{}}})", std::time(nullptr) + seconds));
}

}

TEST_CASE("What a token says about itself")
{
    const std::string good = signed_token(R"({"exp":12})");
    struct Case {
        std::string token;
        TokenCheck::Outcome with_key, without_key;
        std::int64_t expiry = 0;
    };
    using enum TokenCheck::Outcome;
    for (const auto& [token, with_key, without_key, expiry] : {
             Case{good, ExpiresAt, ExpiresAt, 12},
             {signed_token(R"({"exp":12})", "other key"), Rejected, ExpiresAt, 12},
             {good + "=", Rejected, ExpiresAt, 12},
             {good.substr(0, good.rfind('.') + 1), Rejected, ExpiresAt, 12},
             {signed_token(R"({"exp":12.9})"), ExpiresAt, ExpiresAt, 12},
             {signed_token(R"({"exp":1e300})"), ExpiresAt, ExpiresAt, INT64_MAX},
             {signed_token(R"({"exp":18446744073709551615})"), ExpiresAt, ExpiresAt, INT64_MAX},
             {signed_token(R"({"exp":"12"})"), Rejected, Rejected},
             {signed_token("{}"), Rejected, Rejected},
             {signed_token("no json"), Rejected, Rejected},
             {"..", Rejected, Rejected},
             {"opaque", NoExpiry, NoExpiry},
             {"a.b", NoExpiry, NoExpiry},
             {"a.b.c.d", NoExpiry, NoExpiry},
         }) {
        CAPTURE(token);
        TokenCheck checked = check_auth_token(token, "key");
        CHECK(checked.outcome == with_key);
        TokenCheck unchecked = check_auth_token(token, {});
        CHECK(unchecked.outcome == without_key);
        CHECK(unchecked.expiry == expiry);
    }
}

TEST_CASE("The token is kept for the next start, for its owner's eyes alone")
{
    FreshStart start;
    fs::path file = start.home / "lumastra/config/auth_token.json";
    CHECK_FALSE(load_auth_token());

    std::string token = token_expiring_in(3600);
    REQUIRE(save_auth_token(token, "ann@example.org"));
    start.restart();
    CHECK(load_auth_token() == token);
    CHECK(*read_file(file) ==
          fmt::format("{{\n  \"token\": \"{}\",\n  \"email\": \"ann@example.org\"\n}}", token));
    struct stat status {};
    REQUIRE(::stat(file.c_str(), &status) == 0);
    CHECK((status.st_mode & 0777) == 0600);

    REQUIRE(clear_auth_token());
    CHECK_FALSE(load_auth_token());
    CHECK_FALSE(fs::exists(file));
    CHECK(clear_auth_token());
}

TEST_CASE("Old, nearly old and broken tokens")
{
    FreshStart start;
    fs::path file = start.home / "lumastra/config/auth_token.json";

    std::string ending = token_expiring_in(300); // goes on serving until the service refuses it
    REQUIRE(save_auth_token(ending, ""));
    CHECK(load_auth_token() == ending);

    // With a clock that is ahead, a new one looks old, and so does the one that was kept.
    CHECK(save_auth_token(token_expiring_in(-1), "").error().starts_with("[ERR_CLOCK_WRONG]"));
    CHECK(load_auth_token() == ending);
    const std::string old = fmt::format(R"({{"token":"{}","email":""}})", token_expiring_in(-1));
    REQUIRE(write_file(file, old));
    start.restart();
    CHECK_FALSE(load_auth_token());
    CHECK(*read_file(file) == old);

    for (const char* text : {"", "{", R"({"token":"a"})", R"({"token":"","email":""})",
                             R"({"token":"a","token":"b","email":""})", R"({"token":1,"email":""})"}) {
        CAPTURE(text);
        REQUIRE(write_file(file, text));
        CHECK_FALSE(load_auth_token());
        CHECK(*read_file(file) == text);
    }
}

TEST_CASE("A token with a wrong signature is refused before anything is written")
{
    FreshStart start;
    ::setenv("APP_SECRET_KEY", "key", 1);
    reload_auth_store();
    std::string good = token_expiring_in(3600);
    REQUIRE(save_auth_token(good, "ann@example.org"));
    Result<> forged = save_auth_token(signed_token(R"({"exp":99999999999})", "other"), "eve@example.org");
    REQUIRE_FALSE(forged);
    CHECK(forged.error() == "[ERR_AUTH_REQUIRED] Invalid authentication token");
    CHECK(load_auth_token() == good);
    start.restart();
    CHECK(load_auth_token() == good);
    ::unsetenv("APP_SECRET_KEY");
    reload_auth_store();
}
