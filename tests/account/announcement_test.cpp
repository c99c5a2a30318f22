#include "account/announcement.h"

#include <doctest/doctest.h>

#include "account/signed_in.h"
#include "base/files.h"

namespace {

struct Fixture : FreshStart {
    Fixture() { reload_announcement(); }

    void publish(std::uint64_t version, const Json& announcement)
    {
        service.answer("announcements/version", 200, json_text(Json{{"version", version}}));
        service.answer("announcements/latest", 200, json_text(Json{{"announcement", announcement}}));
    }
    Result<Json> check(const std::string& language = "en") // gives the title
    {
        auto checked = check_and_update_announcement(token, language);
        if (!checked)
            return std::unexpected(checked.error());
        return *checked ? (*checked)->title : Json();
    }

    std::string token = service.sign_in("ann@example.org");
    fs::path file = home / "lumastra/announcements/announcements.json";
};

Json in_languages(const Json& titles)
{
    Json announcement = {{"version", "spring"}, {"translations", Json::object()}};
    for (const auto& [language, title] : titles.items())
        announcement["translations"][language] = {{"title", title}, {"content", "**" + language + "**"}};
    return announcement;
}

}

TEST_CASE_FIXTURE(Fixture,
                  "An announcement is kept, and shown in the user's language also while the service is away")
{
    CHECK(!get_announcement("en"));
    publish(3, in_languages({{"en", "News"}, {"de", "Neues"}}));
    CHECK(check("de-AT") == "Neues");
    CHECK(get_announcement("fr")->title == "News");

    service.go_away();
    reload_announcement();
    CHECK(get_announcement("de")->title == "Neues");
    CHECK(check() == "News");
    fs::remove(file);
    reload_announcement();
    CHECK(check().error() == "No cached announcement available");
}

TEST_CASE_FIXTURE(Fixture, "Only a newer and usable announcement replaces the kept one")
{
    publish(3, in_languages({{"en", "News"}}));
    REQUIRE(check());
    const auto kept = *read_file(file);

    publish(2, in_languages({{"en", "Old"}}));
    CHECK(check() == "News");
    for (const Json& unusable : {Json("text"), Json::object(), in_languages(Json::object()),
                                 in_languages({{"en", "  "}}), Json{{"translations", 5}}}) {
        CAPTURE(unusable.dump());
        publish(4, unusable);
        CHECK(check() == "News");
    }
    service.answer("announcements/latest", 500, "");
    CHECK(check().error().starts_with("Failed to fetch announcement: "));
    CHECK(*read_file(file) == kept);

    publish(4, nullptr);
    CHECK(check()->is_null());
    CHECK_FALSE(path_exists(file));
    CHECK(!get_announcement("en"));

    REQUIRE(write_file(file, "{"));
    publish(5, in_languages({{"en", "Again"}}));
    CHECK(check() == "Again");
}
