#include <array>

#include <doctest/doctest.h>

#include "base/files.h"
#include "commands/caller.h"
#include "commands/tables.h"
#include "settings/config.h"
#include "support/temporary_folder.h"

TEST_CASE("Pages get what the program knows in the form they read")
{
    TemporaryFolder home;
    ::setenv("HOME", home.path().c_str(), 1);
    reload_app_config();
    auto write = [&](const char* name, const char* text) {
        fs::create_directories((home / name).parent_path());
        REQUIRE(write_file(home / name, text));
    };
    write("lumastra/assets/system_roles/manifest.json", R"({"count": 1, "aliases": {"zh-TW": "zh"}})");
    write("lumastra/assets/system_roles/en/metadata.json",
          R"({"roles": [{"id": "a", "name": "Ann", "gender": "female", "category_id": "zoo",
                         "category": "Zoo", "duration": 2.5}]})");
    write("lumastra/announcements/announcements.json",
          R"({"version": 3, "fetched_at": 1, "data": {"announcement": {"version": "spring",
              "translations": {"en": {"title": "News", "content": {"any": "thing"}}}}}})");
    write("lumastra/config/twitter_cookies.txt", "");
    Caller page(all_commands());
    page.shell.cookies = {{.name = "xs", .domain = ".facebook.com"}};

    const std::string folder = (home / "lumastra/config").string();
    auto platform = [&](std::string_view name, bool has_file, bool has_session) {
        return fmt::format(
            R"({{"platform":"{0}","cookie_file":"{1}/{0}_cookies.txt","cookie_file_exists":{2},)"
            R"("browser_session_present":{3},"logged_in":{4}}})",
            name, folder, has_file, has_session, has_file || has_session);
    };
    for (auto [command, arguments, answer] : {
             std::array<std::string, 3>{
                 "get_system_roles", "{}",
                 R"({"role_langs":["zh","en","ja","ko","de","fr","es","it","pt","ru"],"lang_labels":{},)"
                 R"("aliases":{"zh-TW":"zh"},"count":1,"categories":[{"id":"zoo","names":{"en":"Zoo"}}],)"
                 R"("roles":{"en":[{"id":"a","name":"Ann","category":"Zoo","category_id":"zoo",)"
                 R"("gender":"female","file":"","duration":2.5,"quality_score":0.0,"text":""}]}})"},
             {"get_announcement", R"({"language": "de"})",
              R"({"content":{"any":"thing"},"title":"News","updated_at":null,"version":"spring"})"},
             {"get_cookie_status", "{}",
              fmt::format(R"({{"config_dir":"{}","platforms":[{},{},{},{},{}]}})", folder,
                          platform("douyin", false, false), platform("tiktok", false, false),
                          platform("instagram", false, false), platform("twitter", true, false),
                          platform("facebook", false, true))},
             {"clear_cookie_login", R"({"platform": "twitter"})",
              fmt::format(
                  R"({{"cookie_file_deleted":true,"browser_cookies_cleared":0,"settings_reset":false,)"
                  R"("status":{}}})",
                  platform("twitter", false, false))},
             {"get_video_preview_params", "{}",
              R"({"original_path":null,"target_path":null,"current_time":0.0,"was_playing":false,)"
              R"("orig_title":"","targ_title":""})"},
             {"get_update_state", "{}", R"("Idle")"},
             {"check_crash_report", "{}", "null"},
         }) {
        CAPTURE(command);
        CHECK(page.call(command, arguments).get() == answer);
    }

    // Samples of voices can be played wherever the settings have put them.
    write("lumastra/assets/system_roles/en/a.wav", "x");
    write("lumastra/assets/custom_samples/en/mine/speaker.mp3", "x");
    page.call("download_system_role_audio", R"({"lang": "en", "id": "a"})").get();
    page.call("get_custom_voice_audio", R"({"language": "en", "name": "mine"})").get();
    CHECK(page.shell.calls() ==
          std::vector<std::string>{
              "allow_file " + (home / "lumastra/assets/system_roles/en/a.wav").string(),
              "allow_file " + (home / "lumastra/assets/custom_samples/en/mine/speaker.mp3").string()});
}
