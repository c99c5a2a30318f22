#include <doctest/doctest.h>

#include <chrono>

#include "base/files.h"
#include "base/log.h"
#include "settings/config.h"
#include "settings/log_setup.h"
#include "support/shortage.h"
#include "support/temporary_folder.h"

namespace {

// A fresh data folder with these settings in it.
struct Home {
    explicit Home(std::string_view settings = "")
    {
        ::setenv("HOME", folder.path().c_str(), 1);
        fs::create_directories(file.parent_path());
        if (!settings.empty())
            REQUIRE(write_file(file, settings));
        reload_app_config();
    }
    TemporaryFolder folder;
    fs::path file = folder / "lumastra/config/settings.json";
};

}

TEST_CASE("A value comes from the environment, the settings file or the defaults")
{
    Home home(R"({"whisper_model": "", "tts_model": 5, "models_dir": "/models", "own": null})");
    CHECK(get_config_value("whisper_model") == "base"); // an empty text falls back
    CHECK(get_config_value("tts_model") == 5);
    CHECK(get_config_string("tts_model") == "");
    CHECK(get_config_string("models_dir") == "/models");
    CHECK(get_config_string("log_dir") == (home.folder / "lumastra/logs").string());
    CHECK(get_config_value("unknown") == nullptr);
    CHECK(get_config_value("voice_clone_mode") == 1);

    LogCapture log;
    ::setenv("LUMASTRA_VOICE_CLONE_MODE", "2", 1);
    CHECK(get_config_value("voice_clone_mode") == "2");
    CHECK(all_config_values()["voice_clone_mode"] == 1);
    ::unsetenv("LUMASTRA_VOICE_CLONE_MODE");
    CHECK(log.contains("LUMASTRA_VOICE_CLONE_MODE = <redacted>"));
}

TEST_CASE("A settings file that cannot be read is set aside")
{
    for (const char* text : {"{", "[1]", "{} x", "{\"a\": \"\xFF\"}"}) {
        CAPTURE(text);
        LogCapture log;
        Home home(text);
        CHECK(get_config_value("whisper_model") == "base");
        CHECK_FALSE(fs::exists(home.file));
        CHECK(*read_file(home.file.string() + ".corrupted") == text);
        CHECK(log.contains(", using defaults: "));
    }
}

TEST_CASE("Settings that cannot be read at first are not replaced, and count as soon as they can")
{
    Home home(R"({"whisper_model": "large", "app_theme": "dark"})");
    {
        NoFileOpens trouble;
        reload_app_config();
        CHECK(get_config_value("whisper_model") == "base");
        CHECK_FALSE(set_config_value("app_theme", "light"));
    }
    CHECK(get_config_value("whisper_model") == "large");
    CHECK(set_config_value("tts_model", "fast"));
    CHECK(*read_json_file(home.file) ==
          Json{{"whisper_model", "large"}, {"app_theme", "light"}, {"tts_model", "fast"}});
    CHECK_FALSE(all_config_values().contains("settings_were_reset"));
}

TEST_CASE("The service's address is always secure")
{
    for (auto [stored, used] :
         {std::pair{"http://a/http://b", "https://a/http://b"}, {"HTTP://a", "HTTP://a"}}) {
        Home home(Json{{"backend_url", stored}}.dump());
        CHECK(get_backend_url() == used);
    }
}

TEST_CASE("Pages change settings, but not the protected ones")
{
    Home home;
    CHECK(set_config("backend_url", "x").error().starts_with("[ERR_PERMISSION_DENIED] "));
    CHECK(set_config("Backend_Url", "x"));
    CHECK(set_config_batch({{"a", 1}, {"models_dir", "x"}, {"z", 1}})
              .error()
              .starts_with("[ERR_PERMISSION_DENIED] "));
    CHECK(set_config_batch(Json::array({1})).error() ==
          "[ERR_PERMISSION_DENIED] Invalid configuration format");
    CHECK(get_config_value("a") == nullptr);
    CHECK(set_config_batch({{"a", 1}, {"app_theme", "dark"}}));
    CHECK(*read_json_file(home.file) == Json{{"Backend_Url", "x"}, {"a", 1}, {"app_theme", "dark"}});

    // A folder in the file's place: the save fails, and memory follows the file again.
    fs::remove(home.file);
    fs::create_directories(home.file / "taken");
    CHECK(set_config_batch({{"a", 2}, {"b", 2}}).error().starts_with("Failed to replace config file: "));
    CHECK(get_config_value("a") == 1);
    CHECK(get_config_value("b") == nullptr);
    CHECK(std::distance(fs::directory_iterator(home.file.parent_path()), {}) == 1); // no staging file stays
}

TEST_CASE("Users' folders")
{
    for (auto [user, folder] : {std::pair{"", "guest"},
                                {"unknown", "guest"},
                                {"A@x.org", "A_at_x.org"},
                                {"..", "_"},
                                {"a/b:c", "a_b_c"}})
        CHECK(user_folder_name(user) == folder);
    Home home(R"({"current_user": "a@x", "users": {"a_at_x": {"project_storage_path": "/films"}}})");
    CHECK(user_project_storage_path() == "/films");
    CHECK(set_config_value("current_user", "b@x"));
    CHECK(user_project_storage_path() == home.folder / "lumastra/users/b_at_x/projects");
    CHECK(all_config_values()["project_storage_path"] == user_project_storage_path().string());
}

TEST_CASE("Log files older than 30 days go, others stay")
{
    TemporaryFolder folder;
    auto now = fs::file_time_type::clock::now();
    struct Case {
        const char* name;
        int age;
        bool stays;
    };
    const Case cases[] = {{"lumastra.log.2026-01-01", 31, false},
                          {"lumastra.log.2020-01-01", 29, true},
                          {"lumastra.log.old", 31, true},
                          {"other.log.2026-01-01", 31, true}};
    for (const Case& file : cases) {
        REQUIRE(write_file(folder / file.name, ""));
        fs::last_write_time(folder / file.name, now - std::chrono::days(file.age));
    }
    cleanup_expired_logs(folder.path());
    for (const Case& file : cases)
        CHECK(fs::exists(folder / file.name) == file.stays);
}
