#include <doctest/doctest.h>

#include "base/encoding.h"
#include "base/files.h"
#include "base/json.h"
#include "net/http.h"
#include "settings/config.h"
#include "shell/file_server.h"
#include "shell/page_files.h"
#include "shell/page_resources.h"
#include "support/temporary_folder.h"

TEST_CASE("The front-end's files live in the program")
{
    struct Case {
        const char* path;
        const char* key;
        const char* type;
    };
    for (auto [path, key, type] : {
             Case{"/", "/index.html", "text/html"},
             Case{"", "/index.html", "text/html"},
             Case{"/projects/7", "/index.html", "text/html"}, // names no file
             Case{"/video-preview-window", "/video-preview-window.html", "text/html"},
             Case{"/js/api.js", "/js/api.js", "text/javascript"},
             Case{"/i18n/zh.json", "/i18n/zh.json", "application/json"},
             Case{"/fonts/Inter-Bold.woff2", "/fonts/Inter-Bold.woff2", "application/font-woff"},
         }) {
        CAPTURE(path);
        auto reply = answer_page_request(path, "http://127.0.0.1:1");
        REQUIRE(reply);
        CHECK(reply->content_type == type);
        CHECK(reply->body == read_file(fs::path(LUMASTRA_PAGES) / (key + 1)).value());
        CHECK(reply->policy.empty() == !std::string_view(key).ends_with(".html"));
    }
}

TEST_CASE("All languages can be had as one file")
{
    Json languages = parse_json(page_file("/i18n/translations.json").value()).value();
    CHECK(languages["zh"]["Settings"] == "设置");
    CHECK(languages["en"].size() == languages["zh"].size());
}

TEST_CASE("A page's policy names its inline scripts")
{
    std::string page = page_file("/video-preview-window.html").value();
    std::size_t start = page.find("<script>") + 8;
    std::string hash = base64_encode(sha256(page.substr(start, page.find("</script>") - start)));
    CHECK(answer_page_request("/video-preview-window.html", "x")->policy.contains("'sha256-" + hash + "'"));
    CHECK(!answer_page_request("/", "x")->policy.contains(hash));
    CHECK(!answer_page_request("/", "x")->policy.contains("unsafe-eval"));
}

TEST_CASE("Local files reach pages inside the scope alone, whole or in pieces")
{
    TemporaryFolder folder;
    fs::create_directories(folder / "allowed/deeper");
    REQUIRE(write_file(folder / "allowed/film #1 ä.mp4", "0123456789"));
    REQUIRE(write_file(folder / "allowed/empty.wav", ""));
    REQUIRE(write_file(folder / "allowed/deeper/page.html", "<script>"));
    REQUIRE(write_file(folder / "secret.txt", "secret"));
    fs::create_symlink(folder / "secret.txt", folder / "allowed/link.mp4");
    FileScope scope;
    scope.allow_directory(folder / "allowed", false);
    auto server = FileServer::start(scope).value();
    HttpClient client({});
    auto get = [&](const std::string& url, const char* range = nullptr) {
        HttpRequest request{.url = url};
        if (range)
            request.headers = {{"Range", range}};
        return client.send(request).value();
    };
    auto film = [&](const char* range) {
        return get(server->url_of(folder / "allowed/film #1 ä.mp4"), range);
    };

    CHECK(film(nullptr).body == "0123456789");
    CHECK(film(nullptr).header("content-type") == "video/mp4");
    CHECK(film("bytes=2-4").body == "234");
    CHECK(film("bytes=2-4").status == 206);
    CHECK(film("bytes=2-4").header("content-range") == "bytes 2-4/10");
    CHECK(film("bytes=7-").body == "789");
    CHECK(film("bytes=-2").body == "89");
    CHECK(film("bytes=-20").header("content-range") == "bytes 0-9/10");
    CHECK(film("bytes=10-").status == 416);
    CHECK(get(server->url_of(folder / "allowed/empty.wav")).status == 200);

    CHECK(get(server->url_of(folder / "secret.txt")).status == 403);
    CHECK(get(server->url_of(folder / "allowed/../secret.txt")).status == 400);
    CHECK(get(server->url_of(folder / "allowed/link.mp4")).status == 403);
    CHECK(get(server->url_of(folder / "allowed/deeper/page.html")).status == 403);
    CHECK(get(server->url_of(folder / "allowed")).status == 404);
    CHECK(get(server->origin() + "/" + percent_encode((folder / "allowed/empty.wav").string())).status ==
          404);

    scope.allow_file(folder / "allowed/deeper/page.html");
    CHECK(get(server->url_of(folder / "allowed/deeper/page.html")).header("content-type") ==
          "application/octet-stream"); // never a page
}

TEST_CASE("Sounds of the user's own folders become addresses of their own")
{
    fs::path voices = get_config_string("custom_vocal_samples");
    fs::create_directories(voices);
    REQUIRE(write_file(voices / "me.WAV", "RIFF"));
    REQUIRE(write_file(voices / "me.txt", "RIFF"));
    TemporaryFolder elsewhere;
    REQUIRE(write_file(elsewhere / "other.wav", "RIFF"));
    CHECK(read_audio_as_data_url(voices / "me.WAV").value() == "data:audio/wav;base64,UklGRg==");
    CHECK(read_audio_as_data_url(voices / "me.txt").error().starts_with("[ERR_FILE_TYPE_UNSUPPORTED]"));
    CHECK(read_audio_as_data_url(voices / "no.wav").error().starts_with("[ERR_FILE_NOT_FOUND]"));
    CHECK(read_audio_as_data_url(elsewhere / "other.wav").error().starts_with("[ERR_PERMISSION_DENIED]"));
    fs::resize_file(voices / "me.WAV", 52428801);
    CHECK(read_audio_as_data_url(voices / "me.WAV").error().starts_with("[ERR_FILE_TOO_LARGE]"));
}
