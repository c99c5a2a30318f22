#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log.h"
#include "settings/config.h"
#include "support/temporary_folder.h"
#include "voices/system_roles.h"

namespace {

Json role(const char* id, const char* category_id, const char* category, const char* gender = "male")
{
    return {
        {"id", id}, {"name", id}, {"gender", gender}, {"category_id", category_id}, {"category", category}};
}

}

TEST_CASE("The library of built-in voices")
{
    TemporaryFolder home;
    ::setenv("HOME", home.path().c_str(), 1);
    reload_app_config();
    CHECK(get_system_roles().roles.empty());

    auto write_roles = [&](const char* language, const Json& roles) {
        fs::path folder = home / "lumastra/assets/system_roles" / language;
        fs::create_directories(folder);
        REQUIRE(write_file(folder / "metadata.json", Json{{"roles", roles}}.dump()));
    };
    write_roles("en", {role("a", "zoo", "Zoo"), role("b", "news", "News"), role("c", "", "")});
    write_roles("de", {role("b", "news", "Nachrichten"), role("a", "zoo", "Zoo", "female")});
    write_roles("fr", {{{"id", "a"}}});
    LogCapture log;
    RoleLibrary library = get_system_roles();
    CHECK(log.contains("'de' role set diverges from 'en'"));
    CHECK(library.roles.size() == 2);
    REQUIRE(library.categories.size() == 2);
    CHECK(library.categories[0].id == "news");
    CHECK(library.categories[0].names ==
          std::map<std::string, std::string>{{"de", "Nachrichten"}, {"en", "News"}});
}
