#include "account/user.h"

#include <arpa/inet.h>
#include <doctest/doctest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "account/client_log.h"
#include "account/oauth.h"
#include "account/service.h"
#include "account/signed_in.h"
#include "account/user_data.h"
#include "base/files.h"
#include "base/log.h"
#include "base/open_file.h"
#include "base/path_use.h"
#include "base/tasks.h"
#include "base/text.h"

using namespace std::chrono_literals;

namespace {

const Json CREDENTIALS_SENT = {{"email", "ann@example.org"}, {"password", "Secret12"}};

std::string error_of(const Result<Json>& reply)
{
    return reply ? "" : reply.error();
}

// Follows redirects as a browser does; `headers` are what it adds.
UrlOpener browser(Tasks& tasks, HttpHeaders headers = {})
{
    return [&tasks, headers](const std::string& url) -> Result<> {
        tasks.spawn("browser", [url, headers](std::stop_token stop) {
            (void)HttpClient({}).send({.url = url, .headers = headers, .stop = stop});
        });
        return {};
    };
}

}

TEST_CASE("Register, sign in, stay signed in, change the profile, sign out")
{
    FreshStart start;
    CHECK(get_user_info().error() == "[ERR_AUTH_REQUIRED] Not logged in");
    CHECK(start.service.requests().empty());

    REQUIRE(request_verification_code("ann@example.org"));
    Result<Json> refused = register_account("ann@example.org", "Secret12", "000000", {});
    CHECK(refused.error().starts_with("Backend error (400): {"));
    REQUIRE(register_account("ann@example.org", "Secret12", "123456", "Ann"));
    CHECK(
        start.service.requests("register").back().body ==
        R"({"email":"ann@example.org","nickname":"Ann","password":"Secret12","verification_code":"123456"})");
    CHECK_FALSE(load_auth_token());

    CHECK(login("ann@example.org", "wrong").error().contains("ERR_INVALID_EMAIL_OR_PASSWORD"));
    CHECK_FALSE(load_auth_token());
    Result<Json> reply = login("ann@example.org", "Secret12");
    REQUIRE(reply);
    CHECK(start.service.requests("login").back().json() == CREDENTIALS_SENT);

    start.restart();
    CHECK(load_auth_token() == reply->at("token").get<std::string>());
    CHECK(get_config_string("current_user") == "ann@example.org");
    CHECK(get_user_info()->at("user_info").at("nickname") == "Ann");
    CHECK(update_nickname("Änn")->at("nickname") == "Änn");
    CHECK(get_user_info()->at("user_info").at("nickname") == "Änn");
    CHECK(change_password("wrong", "Secret34").error().contains("ERR_OLD_PASSWORD_INCORRECT"));

    start.service.delay("logout", 300ms);
    auto begin = std::chrono::steady_clock::now();
    REQUIRE(logout());
    CHECK(std::chrono::steady_clock::now() - begin < 300ms);
    CHECK_FALSE(load_auth_token());
    CHECK(get_config_string("current_user") == "unknown");
    REQUIRE(logout());
    while (start.service.requests("logout").empty())
        std::this_thread::sleep_for(5ms);
    CHECK(start.service.requests("logout").size() == 1);
}

TEST_CASE("A sign-in that the service refuses does not come back at the next start")
{
    FreshStart start;
    start.service.add_account("ann@example.org", "Secret12");
    REQUIRE(login("ann@example.org", "Secret12"));
    start.service.answer("user_info", 503, "busy");
    CHECK_FALSE(get_user_info());
    CHECK(load_auth_token());
    start.service.answer("user_info", 401, R"({"error_code":"ERR_AUTH_REQUIRED"})");
    CHECK_FALSE(get_user_info());
    start.restart();
    CHECK_FALSE(load_auth_token());
    CHECK(get_config_string("current_user") == "ann@example.org"); // whose films stay in sight
}

TEST_CASE("A reply without a token signs nobody in")
{
    FreshStart start;
    for (const char* reply : {R"({"success":true})", R"({"success":true,"token":5})", R"({"token":"a"})",
                              R"({"success":"true","token":"a"})"}) {
        CAPTURE(reply);
        start.service.answer("login", 200, reply);
        Result<Json> answer = login("ann@example.org", "Secret12");
        CHECK((!answer || answer->value("success", Json()) != true));
        CHECK_FALSE(load_auth_token());
    }
    CHECK(set_auth_token(" \t", "ann@example.org").error() ==
          "[ERR_INVALID_PARAMETER] token must not be empty");
}

TEST_CASE("A token file that cannot be written or deleted")
{
    FreshStart start;
    start.service.add_account("ann@example.org", "Secret12");
    fs::path file = start.home / "lumastra/config/auth_token.json";
    fs::create_directories(file / "folder in its place");
    CHECK(login("ann@example.org", "Secret12").error().starts_with("Failed to save token file: "));
    CHECK(get_config_string("current_user") == "unknown");
    CHECK(logout().error().starts_with("Failed to delete token file: "));
}

TEST_CASE("Requests to a service that is slow, wrong or gone")
{
    FreshStart start;
    const std::string token = start.service.sign_in("ann@example.org");
    for (const char* path : {"", "/user_info", "\\user_info", "a/../b", "https://example.org"})
        CHECK(backend_get_json(path, token).error().starts_with("[ERR_SERVER_ERROR] "));
    for (Result<Json> reply :
         {backend_get_json("user_info", token + "\n"), backend_post_json("change_password", token + "\n", {}),
          backend_put_json("user/nickname", token + "\n", {})})
        CHECK(reply.error() == "[ERR_AUTH_REQUIRED] Invalid authentication token");
    CHECK(start.service.requests().empty());

    struct Case {
        int status;
        const char *body, *public_error, *own_error;
    };
    for (auto [status, body, public_error, own_error] : {
             Case{200, "null", "", ""},
             {200, "<html>", "[ERR_SERVER_ERROR] Server error", "[ERR_SERVER_ERROR] Server error"},
             {204, "", "[ERR_SERVER_ERROR] Server error", "[ERR_SERVER_ERROR] Server error"},
             {503, "busy", "Backend error (503): busy", "Backend error (503): busy"},
             {200, R"({"success":false})", R"(Backend error (200): {"success":false})", ""},
             {200, R"({"success":"false"})", "", ""},
         }) {
        CAPTURE(body);
        start.service.answer("", status, body);
        CHECK(error_of(backend_post_public_json("login", {})) == public_error);
        CHECK(error_of(backend_get_json("user_info", token)) == own_error);
    }
    start.service.mend();

    start.service.go_away();
    LogCapture log;
    CHECK(backend_get_json("user_info", token).error().starts_with("Request failed after 3 attempts: "));
    CHECK(log.contains("transport failed (attempt 2)"));
    CHECK_FALSE(log.contains("transport failed (attempt 3)"));
    CHECK(backend_put_json("user/nickname", token, {}).error() == "[ERR_NETWORK] Network error");
    CHECK(login("ann@example.org", "Secret12").error() == "[ERR_NETWORK] Network error");
    start.service.come_back();

    // The second attempt finds the service back.
    start.service.go_away();
    std::jthread back([&] {
        std::this_thread::sleep_for(100ms);
        start.service.come_back();
    });
    CHECK(backend_get_json("user_info", token));
}

TEST_CASE("Whatever the address says, the service is spoken to under TLS")
{
    FreshStart start;
    Service service(make_certificate(start.home.path()));
    service.add_account("ann@example.org", "Secret12");
    ::setenv("LUMASTRA_BACKEND_URL", replace_all(service.address(), "https:", "http:").c_str(), 1);
    CHECK(login("ann@example.org", "Secret12").error() == "[ERR_NETWORK] Network error"); // a stranger's name
    trust_certificate_authority(start.home / "certificate.pem");
    CHECK(login("ann@example.org", "Secret12"));
    trust_certificate_authority("");
}

TEST_CASE("No token, password or code reaches the log")
{
    FreshStart start;
    LogCapture log;
    start.service.add_account("ann@example.org", "Secret12");
    std::string token = login("ann@example.org", "Secret12")->at("token");
    (void)get_user_info();
    // Services quote what they refuse, and proxies what they were sent.
    start.service.answer("login", 422, R"({"input":{"password":"Secret12"}})");
    (void)login("ann@example.org", "Secret12");
    start.service.answer("login", 422, R"({"error":"ERR_X","input":"\"Secret\u00e9"})");
    (void)login("ann@example.org", "\"Secreté");
    CHECK(log.contains("(422): ERR_X"));
    start.service.answer("", 500, "GET with Authorization: Bearer " + token);
    (void)get_user_info();
    (void)update_nickname("Ann");
    start.service.answer("login", 200, R"({"success":true,"token":")" + token);
    (void)login("ann@example.org", "Secret12");
    start.service.mend();
    (void)logout();
    for (const std::string& line : log.lines()) {
        CHECK_FALSE(line.contains("Secret"));
        CHECK_FALSE(line.contains(token.substr(0, 20)));
    }
}

TEST_CASE("Events and operations are reported, and nobody waits for them in vain")
{
    FreshStart start;
    send_app_event("app_start");
    start.service.answer("client-log", 500, "");
    (void)set_auth_token(start.service.sign_in("ann@example.org"), "ann@example.org");
    send_app_event("login_page_view");
    start.service.mend();
    send_client_log("export", false, {}, "disk full");

    std::vector<ReceivedRequest> sent = start.service.requests("client-log");
    REQUIRE(sent.size() == 3);
    Json event = sent[0].json();
    CHECK(event["anonymous"] == true);
    CHECK(sent[0].authorization.empty());
    CHECK(event["details"]["os"] == "linux");
    CHECK(event["details"]["session_id"] == sent[1].json()["details"]["session_id"]);
    CHECK(sent[1].json()["anonymous"] == false);
    CHECK(sent[1].authorization.starts_with("Bearer "));
    CHECK(sent[2].json() == Json{{"anonymous", false},
                                 {"client_version", event["client_version"]},
                                 {"details", ""},
                                 {"error_message", "disk full"},
                                 {"operation", "export"},
                                 {"success", false}});

    start.service.fall_silent("client-log");
    auto begin = std::chrono::steady_clock::now();
    send_app_event("app_exit");
    CHECK(std::chrono::steady_clock::now() - begin < 2s);
}

TEST_CASE("The guest's work moves into the account")
{
    FreshStart start;
    fs::path users = start.home / "lumastra/users";
    fs::path guest = users / "guest", account = users / "ann_at_example.org";
    auto make = [](const fs::path& file) {
        fs::create_directories(file.parent_path());
        REQUIRE(write_file(file, file.parent_path().filename().string()));
    };
    make(guest / "projects/VideoTrans/film/project.json");
    make(guest / "projects/VideoTrans/busy/project.json");
    make(guest / "projects/VideoSubtitle/talk/project.json");
    make(guest / "glossaries/names/glossary.json");
    make(guest / "glossaries/places/glossary.json");
    make(guest / "downloads/clip.mp4");
    make(guest / "batch_queue.json");
    make(account / "glossaries/names/glossary.json");
    make(account / "projects/VideoSubtitle/talk/project.json");
    make(account / "batch_queue.json");

    static std::map<fs::path, fs::path> moved; // listeners live as long as the program
    static std::string user_told;
    on_user_data_moved([](const std::vector<MovedPath>& all) {
        for (const auto& [from, to] : all)
            moved[from] = to;
    });
    on_user_changed([] { user_told = get_config_string("current_user"); });
    {
        PathUse run = *PathUse::begin(guest / "projects/VideoTrans/busy");
        REQUIRE(save_login_session("token", "ann@example.org"));
    }
    CHECK(user_told == "ann@example.org");
    CHECK(moved.size() == 4);
    CHECK(moved[guest / "projects/VideoTrans/film"] == account / "projects/VideoTrans/film");
    CHECK(fs::exists(account / "projects/VideoSubtitle/talk (2)/project.json")); // the other has its own
    CHECK_FALSE(fs::exists(guest / "projects/VideoSubtitle"));
    CHECK(fs::exists(guest / "projects/VideoTrans/busy/project.json"));
    CHECK(fs::exists(guest / "glossaries/names"));
    CHECK(fs::exists(guest / "batch_queue.json"));

    // Lost settings lose no user.
    fs::remove(start.home / "lumastra/config/settings.json");
    start.restart();
    restore_current_user();
    CHECK(get_config_string("current_user") == "ann@example.org");

    // What was in use follows at the next start.
    start.restart();
    fetch_held_back_data();
    CHECK(fs::exists(account / "projects/VideoTrans/busy/project.json"));

    // An address that is typed in other letter case is the same account.
    REQUIRE(logout());
    CHECK(user_told == "unknown");
    make(guest / "projects/VideoTrans/next/project.json");
    fetch_held_back_data();
    CHECK(fs::exists(guest / "projects/VideoTrans/next/project.json"));
    REQUIRE(save_login_session("token", "Ann@Example.org"));
    CHECK(fs::exists(account / "projects/VideoTrans/next/project.json"));

    // Without an address there is no account to move to.
    REQUIRE(logout());
    make(guest / "downloads/new.mp4");
    REQUIRE(save_login_session("token", ""));
    CHECK(fs::exists(guest / "downloads/new.mp4"));
    CHECK(get_config_string("current_user") == "unknown");
}

TEST_CASE("A guest's film that is in use throughout a sign-in belongs to that account alone")
{
    FreshStart start;
    fs::path users = start.home / "lumastra/users", film = "projects/VideoTrans/film";
    fs::create_directories(users / "guest" / film);
    {
        PathUse run = *PathUse::begin(users / "guest" / film);
        REQUIRE(save_login_session("token", "ann@example.org"));
        REQUIRE(logout());
    }
    REQUIRE(save_login_session("token", "bob@example.org"));
    REQUIRE(logout());
    CHECK_FALSE(fs::exists(users / "bob_at_example.org" / film));
    REQUIRE(save_login_session("token", "ann@example.org"));
    CHECK(fs::is_empty(users / "ann_at_example.org" / film));
}

TEST_CASE("The guest's work moves to where the account looks, and waits while the disk there is away")
{
    FreshStart start;
    const fs::path disk = start.home / "disk", unplugged = start.home / "unplugged";
    const fs::path guest = start.home / "lumastra/users/guest";
    for (const fs::path& chosen : {disk / "films", disk}) { // below the mount point, or that itself
        CAPTURE(chosen);
        const Json folders = {{"project_storage_path", chosen}, {"download_storage_path", chosen / "net"}};
        REQUIRE(set_config_value("users", {{"ann_at_example.org", folders}}));
        for (const char* earlier : {"VideoTrans/earlier", "net/earlier"}) {
            fs::create_directories(chosen / earlier);
            REQUIRE(write_file(chosen / earlier / "film.mp4", "film"));
        }
        fs::rename(disk, unplugged);
        fs::create_directories(disk / "VideoTrans"); // a look at the list leaves one
        for (const char* made : {"projects/VideoTrans/film", "downloads/clip"})
            fs::create_directories(guest / made);
        REQUIRE(write_file(guest / "batch_queue.json", "[]"));
        REQUIRE(save_login_session("token", "ann@example.org"));
        CHECK(user_project_storage_path() == chosen);
        CHECK(fs::is_empty(disk / "VideoTrans"));
        CHECK(std::distance(fs::directory_iterator(disk), {}) == 1);
        CHECK(held_back_projects("VideoTrans") == std::vector{guest / "projects/VideoTrans/film"});

        fs::remove_all(disk);
        fs::rename(unplugged, disk);
        start.restart();
        fetch_held_back_data();
        CHECK(fs::exists(chosen / "VideoTrans/film"));
        CHECK(fs::exists(chosen / "net/clip"));
        CHECK(fs::exists(chosen.parent_path() / "batch_queue.json"));
        CHECK_FALSE(fs::exists(guest));
        REQUIRE(logout());
        fs::remove_all(disk);
    }
}

TEST_CASE("A folder that the guest has linked to another disk stays linked")
{
    FreshStart start;
    const fs::path guest = start.home / "lumastra/users/guest";
    fs::create_directories(start.home / "disk/VideoTrans/film");
    fs::create_directories(guest);
    fs::create_directory_symlink(start.home / "disk", guest / "projects");
    REQUIRE(save_login_session("token", "ann@example.org"));
    CHECK(fs::exists(user_project_storage_path() / "VideoTrans/film"));
    CHECK(fs::is_symlink(guest / "projects"));
}

TEST_CASE("Signing in through the browser")
{
    FreshStart start;
    Tasks tasks;
    CHECK(oauth_login("github", browser(tasks)).error() ==
          "[ERR_INVALID_PARAMETER] unsupported OAuth provider");

    Result<Json> reply = oauth_login(" Google ", browser(tasks));
    REQUIRE(reply);
    CHECK(reply->at("email") == "google@example.org");
    CHECK(get_config_string("current_user") == "google@example.org");
    CHECK(get_user_info());

    SUBCASE("The service's refusal is an answer for the page")
    {
        start.service.answer("oauth/exchange", 401, R"({"success":false,"error_code":"ERR_OAUTH_DISABLED"})");
        CHECK(oauth_login("google", browser(tasks))->at("error_code") == "ERR_OAUTH_DISABLED");
        start.service.answer("oauth/exchange", 502, "<html>");
        CHECK(oauth_login("google", browser(tasks))->at("error_code") == "ERR_INTERNAL");
        start.service.answer("oauth/exchange", 200, R"({"token":"a"})");
        CHECK(oauth_login("google", browser(tasks)).error() ==
              "[ERR_INTERNAL] oauth exchange response has no token");
    }
    SUBCASE("A browser that does not start")
    {
        auto broken = [](const std::string&) -> Result<> { return failure("no browser"); };
        CHECK(oauth_login("google", broken).error() == "[ERR_NETWORK] failed to open browser: no browser");
    }
}

TEST_CASE("The listener takes a code only from the browser's own navigation")
{
    FreshStart start;
    start.service.answer("oauth/exchange", 400, "{}");
    Tasks tasks;
    std::vector<std::string> pages;
    auto opener = [&](const std::string& start_url) -> Result<> {
        std::string port = start_url.substr(start_url.rfind('=') + 1);
        tasks.spawn("browser", [&pages, port](std::stop_token) {
            std::string listener = fmt::format("http://127.0.0.1:{}/", port);
            HttpClient client({.total = 2s}); // the connections that say nothing hold nobody up
            std::vector<OpenFile> idle;
            sockaddr_in address{.sin_family = AF_INET,
                                .sin_port = htons(static_cast<std::uint16_t>(std::stoi(port))),
                                .sin_addr = {htonl(INADDR_LOOPBACK)}};
            for (int i = 0; i < 3; ++i)
                (void)::connect(idle.emplace_back(::socket(AF_INET, SOCK_STREAM, 0)),
                                reinterpret_cast<sockaddr*>(&address), sizeof address);
            for (const HttpRequest& request : {
                     HttpRequest{.url = listener + "favicon.ico"},
                     HttpRequest{.url = listener + "?error=denied&Code=x"},
                     HttpRequest{.method = "POST", .url = listener + "?code=posted"},
                     HttpRequest{.url = listener + "?code=fetched", .headers = {{"Origin", "https://evil"}}},
                     HttpRequest{.url = listener + "?code=image", .headers = {{"Sec-Fetch-Mode", "no-cors"}}},
                     HttpRequest{.url = listener + "?code=framed",
                     .headers = {{"Sec-Fetch-Mode", "navigate"}, {"Sec-Fetch-Dest", "iframe"}}},
                     HttpRequest{.url = listener + "any/path?state=1&code=a+b%2Bc%zz&x=y",
                     .headers = {{"Sec-Fetch-Mode", "navigate"}, {"Sec-Fetch-Dest", "document"}}},
                 })
                pages.push_back(client.send(request)->body);
        });
        return {};
    };
    REQUIRE(oauth_login("google", opener));
    tasks.stop();
    REQUIRE(pages.size() == 7);
    for (std::size_t i = 0; i < 6; ++i)
        CHECK(pages[i].contains("Nothing to see here."));
    CHECK(pages[6].contains("you can return to the Lumastra app"));
    CHECK(start.service.requests("oauth/exchange").back().json()["code"] == "a b+c%zz");

    std::stop_source cancel;
    auto user_leaves = [&](const std::string&) -> Result<> {
        cancel.request_stop();
        return {};
    };
    CHECK_FALSE(oauth_login("google", user_leaves, cancel.get_token()));
}
