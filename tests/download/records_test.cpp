#include <map>

#include <doctest/doctest.h>

#include "account/user_data.h"
#include "base/files.h"
#include "base/text.h"
#include "download/download_settings.h"
#include "download/history.h"
#include "download/new_user.h"
#include "download/proxy.h"
#include "download/share_text.h"
#include "download/video_info.h"
#include "download/ytdlp.h"
#include "net/system_proxy.h"
#include "support/out_of_reach.h"

TEST_CASE("Settings: defaults, the stored form, and files that are refused")
{
    NewUser user;
    fs::path file = user.records / "download_settings.json";
    DownloadSettings settings = load_download_settings().value();
    CHECK(settings.theme == "system");
    CHECK(settings.auto_check_update);
    CHECK_FALSE(settings.cookies_source);
    CHECK_FALSE(path_exists(file));

    settings.download_path = "/films";
    settings.proxy = {true, "http://user:secret@proxy:3128", {}};
    settings.cookies_source = {CookiesSource::File, "/a/cookies.txt"};
    REQUIRE(store_download_settings(settings));
    const std::string stored = read_file(file).value();
    CHECK(stored == R"({
  "download_path": "/films",
  "proxy": {
    "enabled": true,
    "http_proxy": "http://user:secret@proxy:3128",
    "socks_proxy": null
  },
  "theme": "system",
  "auto_check_update": true,
  "cookies_source": {
    "type": "file",
    "path": "/a/cookies.txt"
  }
})");
    CHECK((fs::status(file).permissions() & fs::perms::others_read) == fs::perms::none);
    CHECK(json_of(load_download_settings().value()) == json_of(settings));

    for (auto [from, to] : {
             std::pair{R"("system")", R"("System")"},
             std::pair{R"("type": "file")", R"("type": "folder")"},
             std::pair{R"("path": )", R"("browser": )"},
             std::pair{R"("enabled": true,)", ""},
             std::pair{R"("enabled": true,)", R"("enabled": 1,)"},
             std::pair{R"("theme")", R"("download_path": "", "theme")"},
         }) {
        CAPTURE(to);
        REQUIRE(write_file(file, replace_all(stored, from, to)));
        CHECK(load_download_settings().error() == "[ERR_SETTINGS_LOAD_FAILED]");
    }
    // Saved again, it works again, and the damaged file is kept.
    REQUIRE(store_download_settings(settings));
    CHECK(load_download_settings());
    CHECK(folder_entries(user.records).size() == 2);

    // One that cannot be read just now may well be whole.
    OutOfReach trouble(file);
    CHECK(load_download_settings().error().kind == ErrorKind::Unreadable);
    CHECK(store_download_settings(settings).error() == "[ERR_SETTINGS_SAVE_FAILED]");
}

TEST_CASE("History: records are kept as they are, and one damaged record hides none for good")
{
    NewUser user;
    fs::path file = user.records / "download_history.json";
    CHECK(load_download_history().value().empty());
    REQUIRE(clear_download_history());
    CHECK(read_file(file).value() == "[]");

    const std::string old_record =
        R"({"id": "1", "url": "u", "title": "t", "thumbnail": "", "platform": "tiktok", "quality": "720p",
            "format": "mp4", "file_path": "/a", "file_size": 5, "downloaded_at": -5, "extra": 1)";
    REQUIRE(write_file(file, fmt::format("[{}, \"percent\": 50}}]\n", old_record)));
    REQUIRE(change_download_record("1", [](DownloadRecord& record) {
        CHECK(record.status == DownloadStatus::Completed);
        CHECK(record.percent == 50);
        record.title = "new";
    }));
    CHECK(read_file(file).value().starts_with(
        "[\n  {\n    \"id\": \"1\",\n    \"url\": \"u\",\n    \"title\": \"new\""));
    CHECK(read_file(file).value().contains("\"percent\": 50.0,"));
    CHECK_FALSE(read_file(file).value().contains("extra"));

    for (const char* more :
         {R"(, "status": "Completed")", R"(, "thumbnail_path": null)", R"(, "id": "2")", R"(, "eta": "1")"}) {
        CAPTURE(more);
        std::string text = fmt::format("[{}{}}}]", old_record, more);
        REQUIRE(write_file(file, text));
        CHECK(load_download_history().error() == "[ERR_DOWNLOAD_HISTORY_LOAD_FAILED]");
        CHECK_FALSE(change_download_history([](auto&) { return true; }));
        CHECK(read_file(file).value() == text);
    }
    REQUIRE(clear_download_history());
    CHECK(load_download_history().value().empty());
    {
        OutOfReach trouble(file);
        CHECK_FALSE(change_download_history([](auto&) { return true; }));
    }
}

TEST_CASE("A guest's downloads are found again after the sign-in")
{
    NewUser user;
    keep_download_history_in_step();
    fs::path film = user_download_storage_path() / "Film_1/film.mp4";
    fs::create_directories(film.parent_path());
    REQUIRE(write_file(film, "film"));
    REQUIRE(change_download_history([&](auto& records) {
        records.push_back({.id = "1", .file_path = film, .download_dir = film.parent_path()});
        return true;
    }));
    switch_to_user("ann@example.org");
    DownloadRecord record = load_download_history().value().at(0);
    CHECK(record.file_path != film);
    CHECK(read_file(record.file_path).value() == "film");
    CHECK(fs::path(record.file_path).parent_path() == record.download_dir);
}

TEST_CASE("Proxies: the user's own, and what was mistyped")
{
    ProcessOptions process;
    apply_proxy_environment(process, {false, "http://a", "socks5://b"});
    CHECK(process.environment.empty());
    apply_proxy_environment(process, {true, {}, "b:1"});
    // In both letter cases, since yt-dlp prefers small letters and the desktop may have set those.
    using Variables = std::map<std::string, std::string>;
    const std::string socks = "socks5://b:1";
    CHECK(Variables(process.environment.begin(), process.environment.end()) ==
          Variables{{"HTTP_PROXY", socks},
                    {"http_proxy", socks},
                    {"HTTPS_PROXY", socks},
                    {"https_proxy", socks},
                    {"ALL_PROXY", socks},
                    {"all_proxy", socks}});
    process.environment.clear();
    apply_proxy_environment(process, {true, "a", "b:1"});
    CHECK(Variables(process.environment.begin(), process.environment.end()).at("https_proxy") == "a");

    for (std::string mistyped : {"a b", "a:99999", "a;3128", "http:/a:80", "http//a:80", "htp://a:80"}) {
        CAPTURE(mistyped);
        CHECK_FALSE(complete_proxy_address(mistyped));
        CHECK(check_proxy({true, "a:1", mistyped}).error() == "[ERR_PROXY_INVALID]");
        CHECK(check_proxy({false, mistyped, {}}));
    }
}

TEST_CASE("Addresses are found in what users paste")
{
    std::vector<std::string> resolved;
    std::optional<std::string> target;
    auto resolve = [&](const std::string& url, const std::stop_token&) {
        resolved.push_back(url);
        return target;
    };
    for (auto [text, address] : {
             std::pair{"看看这个 https://youtu.be/a?b=1 复制打开", "https://youtu.be/a?b=1"},
             std::pair{"(see http://a.org/x?!.)", "http://a.org/x"},
             std::pair{"https://b.org and http://a.org", "https://b.org"},
             std::pair{" https:// nothing ", "https:// nothing"},
             std::pair{" -x ", "-x"},
             std::pair{"https://www.douyin.com/video/1?a=/note/", "https://www.douyin.com/video/1?a=/note/"},
             std::pair{"https://m.douyin.com/user?modal_id=&x&modal_id=7#a",
                       "https://m.douyin.com/video/7#a"},
             std::pair{"https://www.douyin.com/user?a=/video/", "https://www.douyin.com/user?a=/video/"},
         }) {
        CAPTURE(text);
        CHECK(normalize_douyin_url(text, {}, resolve) == address);
    }
    CHECK(resolved.empty());

    const char* SHORT = "1.23 复制 https://v.douyin.com/abc/ 打开";
    CHECK(normalize_douyin_url(SHORT, {}, resolve) == "https://v.douyin.com/abc/");
    target = "https://www.iesdouyin.com/share/video/77?region=CN";
    CHECK(normalize_douyin_url(SHORT, {}, resolve) == "https://www.douyin.com/video/77");
    target = "https://www.douyin.com/";
    CHECK(normalize_douyin_url(SHORT, {}, resolve) == target);
    CHECK(resolved.size() == 3);
}

TEST_CASE("What yt-dlp tells of a video becomes one choice for each quality")
{
    VideoInfo info =
        parse_video_info(R"({"title": "T", "extractor": "Youtube:tab", "duration": 212, "formats": [
        {"format_id": "140", "ext": "m4a", "vcodec": "none", "height": null},
        {"format_id": "95", "ext": "mp4", "height": 720},
        {"format_id": "hls", "ext": "mp4", "height": 720, "protocol": "m3u8_native"},
        {"format_id": "137", "ext": "mp4", "height": 1080, "acodec": "none"},
        {"format_id": "18", "ext": "mp4", "height": 1080, "filesize": 5},
        {"format_id": "195", "ext": "webm", "height": 2160, "filesize": 7},
        {"format_id": "95a", "ext": "webm", "height": 2176}]})")
            .value();
    CHECK(info.platform == Platform::YouTube);
    CHECK(info.duration == 212);
    CHECK(info.thumbnail == "");
    CHECK(info.formats == std::vector<FormatInfo>{{"1080p", "mp4", {}, false, "137"},
                                                  {"4K", "webm", 7, true, "195"},
                                                  {"2176p", "webm", {}, true, "95a"}});

    CHECK(parse_video_info(R"({"title": "", "extractor": "BiliIntl"})").value().platform ==
          Platform::Bilibili);
    for (const char* text : {"", "{}", R"({"title": "T", "extractor": "x"} {})",
                             R"({"title": "T", "extractor": "x", "formats": {}})",
                             R"({"title": "T", "extractor": "x", "formats": [
                                 {"format_id": "1", "ext": "mp4", "filesize": -1}]})"}) {
        CAPTURE(text);
        CHECK(parse_video_info(text).error() == "[ERR_DOWNLOAD_PARSE_FAILED]");
    }
}

TEST_CASE("Reasons of yt-dlp's failures")
{
    for (auto [text, code] : {
             std::pair{"DPAPI Unsupported URL", "ERR_DOWNLOAD_COOKIES_DECRYPT"},
             std::pair{"the cookie: failed to decrypt", "ERR_DOWNLOAD_COOKIES_DECRYPT"},
             std::pair{"Could not copy Chrome cookie database", "ERR_DOWNLOAD_COOKIES_LOCKED"},
             std::pair{"Could not copy Chrome Cookies", "ERR_DOWNLOAD_YTDLP_FAILED"},
             std::pair{R"(FileNotFoundError: could not find chrome cookies database in "/home/a")",
                       "ERR_DOWNLOAD_COOKIES_NOT_FOUND"},
             std::pair{"ValueError: unsupported platform: linux", "ERR_DOWNLOAD_COOKIES_NOT_FOUND"}, // Safari
             std::pair{"ERROR: Unsupported URL: x", "ERR_DOWNLOAD_URL_UNSUPPORTED"},
             std::pair{"ERROR: [generic] None: 'hello world' is not a valid URL. Set --default-search",
                       "ERR_DOWNLOAD_URL_UNSUPPORTED"},
             std::pair{"Fresh cookies (not necessarily logged in) are needed", "ERR_DOWNLOAD_SITE_BLOCKED"},
             std::pair{"Unable to download webpage: HTTP Error 429: Too Many Requests",
                       "ERR_DOWNLOAD_SITE_BLOCKED"},
             std::pair{"ERROR: \n", "ERR_REPLY_TOO_LARGE"}, // out of memory
             std::pair{"[Errno 28] Kein Platz mehr", "ERR_DISK_FULL"},
             std::pair{"ERROR: [generic] Unable to download webpage: HTTP Error 404: Not Found",
                       "ERR_DOWNLOAD_NOT_FOUND"},
             std::pair{"ERROR: [youtube] x: Private video. Sign in if you've been granted access",
                       "ERR_DOWNLOAD_SIGN_IN_NEEDED"},
             std::pair{"ERROR: Unable to download webpage: HTTP Error 401: Unauthorized",
                       "ERR_DOWNLOAD_SIGN_IN_NEEDED"},
             std::pair{"ERROR: Only for registered users. Use --cookies, --username",
                       "ERR_DOWNLOAD_SIGN_IN_NEEDED"},
             std::pair{"ERROR: Unable to download webpage: <urlopen error [Errno -3] Keine Antwort>",
                       "ERR_NETWORK"},
             std::pair{"", "ERR_DOWNLOAD_YTDLP_FAILED"},
         }) {
        CAPTURE(text);
        CHECK(map_ytdlp_error(text) == code);
    }
    for (const char* text :
         {"HTTP Error 407: Proxy Authentication Required", "<urlopen error [Errno 111] refused>"})
        CHECK(map_ytdlp_error(text, true) == "ERR_DOWNLOAD_PROXY_FAILED");
}
