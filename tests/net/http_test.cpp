#include "net/http.h"

#include <atomic>
#include <thread>

#include <dlfcn.h>
#include <doctest/doctest.h>
#include <httplib.h>

#include "base/files.h"
#include "base/glib_handles.h"
#include "net/system_proxy.h"
#include "support/certificate.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

// A real server on the loopback address for the length of a test. Routes are added before start().
template <class Http = httplib::Server>
struct Server {
    template <class... Arguments>
    explicit Server(Arguments&&... arguments) : http(std::forward<Arguments>(arguments)...)
    {
        http.set_keep_alive_timeout(1);
    }
    ~Server()
    {
        ending = true;
        http.stop();
    }
    void start()
    {
        port = http.bind_to_any_port("127.0.0.1");
        thread = std::jthread([this] { http.listen_after_bind(); });
        while (!http.is_running())
            std::this_thread::sleep_for(1ms);
    }
    std::string url(const std::string& path, const std::string& host = "127.0.0.1") const
    {
        return fmt::format("{}://{}:{}{}", std::is_same_v<Http, httplib::SSLServer> ? "https" : "http", host,
                           port, path);
    }
    void wait_for_end() const
    {
        while (!ending)
            std::this_thread::sleep_for(5ms);
    }

    Http http;
    int port = 0;
    std::atomic<bool> ending = false;
    std::jthread thread;
};

// Answers with what it saw.
void echo(const httplib::Request& request, httplib::Response& response)
{
    std::string seen = request.method + " " + request.body;
    for (const char* name : {"Authorization", "Cookie"})
        if (request.has_header(name))
            seen += fmt::format("|{}={}", name, request.get_header_value(name));
    response.set_content(seen, "text/plain");
}

}

// Stands before the C library's: for one host the name server says nothing.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found)
{
    static const auto look_up = reinterpret_cast<decltype(&::getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
    if (host && std::string_view(host) == "silent.test")
        std::this_thread::sleep_for(5s);
    return look_up(host, service, hints, found);
}

TEST_CASE("A request arrives as it was given, and any status is a reply")
{
    Server server;
    server.http.Post("/echo", echo);
    server.http.Put("/echo", echo);
    server.http.Get("/echo", echo);
    server.http.Delete("/echo", echo);
    server.http.Get("/busy", [](auto&, auto& response) {
        response.status = 503;
        response.set_header("Retry-After", "7");
        response.set_content("come back later", "text/plain");
    });
    server.http.Get("/broken", [](auto&, auto& response) {
        response.status = 500;
        response.set_content(std::string(20 << 20, 'e'), "text/plain");
    });
    server.start();
    HttpClient client({.total = 5s});

    struct Case {
        const char *method, *body, *seen;
    };
    for (auto [method, body, seen] : {Case{"GET", "", "GET "},
                                      {"POST", "data", "POST data"},
                                      {"POST", "", "POST "},
                                      {"PUT", "data", "PUT data"},
                                      {"DELETE", "", "DELETE "}}) {
        CAPTURE(method);
        Result<HttpResponse> reply =
            client.send({.method = method, .url = server.url("/echo"), .body = body});
        REQUIRE(reply);
        CHECK(reply->body == seen);
    }
    Result<HttpResponse> reply = client.send({.url = server.url("/busy")});
    REQUIRE(reply);
    CHECK(reply->status == 503);
    CHECK(reply->body == "come back later");
    CHECK(reply->header("retry-after") == "7");
    reply = client.send({.url = server.url("/broken")});
    REQUIRE(reply);
    CHECK(reply->status == 500);
    CHECK(reply->body == std::string(64 << 10, 'e')); // its beginning says enough

    HttpFailure why = HttpFailure::None;
    CHECK_FALSE(client.send({.url = server.url("/echo"), .headers = {{"Authorization", "a\r\nX: b"}}}, &why));
    CHECK(why == HttpFailure::Refused);
    CHECK_FALSE(client.send({.url = "file:///etc/passwd"}));
}

TEST_CASE("A multipart body carries texts and files")
{
    Server server;
    server.http.Post("/upload", [](const httplib::Request& request, httplib::Response& response) {
        httplib::MultipartFormData file = request.get_file_value("avatar");
        response.set_content(fmt::format("{} {} {} {}", request.get_file_value("kind").content, file.filename,
                                         file.content_type, file.content),
                             "text/plain");
    });
    server.start();
    TemporaryFolder folder;
    REQUIRE(write_file(folder / "a.png", "picture"));
    HttpRequest upload{.method = "POST", .url = server.url("/upload")};
    upload.parts = {
        {.name = "kind", .content = "custom"},
        {.name = "avatar", .file = folder / "a.png", .file_name = "mé.png", .content_type = "image/png"},
    };
    CHECK(HttpClient({}).send(upload)->body == "custom mé.png image/png picture");

    upload.parts[1].file = folder / "missing.png";
    CHECK_FALSE(HttpClient({}).send(upload));
}

TEST_CASE("Redirects keep secrets at home")
{
    Server other;
    other.http.Get("/echo", echo);
    other.http.Post("/echo", echo);
    other.start();
    Server server;
    server.http.Get("/echo", echo);
    server.http.Post("/echo", echo);
    server.http.Post("/login", [](auto&, auto& response) { response.set_redirect("/echo", 307); });
    server.http.Post("/login-elsewhere", [&](auto&, auto& response) {
        response.set_redirect(other.url("/echo", "localhost"), 307);
    });
    server.http.Get("/huge", [](auto&, auto& response) {
        response.set_chunked_content_provider("text/plain", [](std::size_t, httplib::DataSink& sink) {
            static const std::string piece(1 << 20, 'x');
            return sink.write(piece.data(), piece.size());
        });
    });
    server.http.Post("/form", [](auto&, auto& response) { response.set_redirect("/echo", 303); });
    server.http.Get("/inside", [](auto&, auto& response) { response.set_redirect("/echo"); });
    server.http.Get("/outside",
                    [&](auto&, auto& response) { response.set_redirect(other.url("/echo", "localhost")); });
    server.http.Get("/file", [](auto&, auto& response) { response.set_redirect("file:///etc/passwd"); });
    server.http.Get("/endless", [](auto&, auto& response) { response.set_redirect("/endless"); });
    server.start();

    HttpClient client({.total = 60s});
    auto get = [&](const char* path) {
        Result<HttpResponse> reply =
            client.send({.url = server.url(path), .headers = {{"Authorization", "a"}, {"Cookie", "b=c"}}});
        return reply ? reply->body : "failed: " + reply.error();
    };
    CHECK(get("/inside") == "GET |Authorization=a|Cookie=b=c");
    CHECK(get("/outside") == "GET ");
    CHECK(get("/file").starts_with("failed: "));
    CHECK(get("/endless").starts_with("failed: "));
    CHECK(client.send({.method = "POST", .url = server.url("/form"), .body = "data"})->body == "GET ");
    CHECK(client.send({.method = "POST", .url = server.url("/login"), .body = "data"})->body == "POST data");
    Result<HttpResponse> elsewhere =
        client.send({.method = "POST", .url = server.url("/login-elsewhere"), .body = "data"});
    REQUIRE_FALSE(elsewhere);
    CHECK(elsewhere.error().starts_with("The server sends us to another host"));
    CHECK(get("/huge") == "failed: The reply is too large");
}

TEST_CASE("Slow, silent and missing servers")
{
    Server server;
    server.http.Get("/silent", [&](auto&, auto&) { server.wait_for_end(); });
    server.http.Get("/stops", [&](const httplib::Request&, httplib::Response& response) {
        response.set_chunked_content_provider("text/plain", [&](std::size_t offset, httplib::DataSink& sink) {
            if (offset == 0)
                return sink.write("begun", 5);
            server.wait_for_end();
            return false;
        });
    });
    server.start();
    auto failure_of = [](const HttpClient& client, const HttpRequest& request) {
        HttpFailure why = HttpFailure::None;
        auto begin = std::chrono::steady_clock::now();
        CHECK_FALSE(client.send(request, &why));
        CHECK(std::chrono::steady_clock::now() - begin < 2s);
        return why;
    };
    CHECK(failure_of(HttpClient({.total = 100ms}), {.url = server.url("/silent")}) == HttpFailure::Timeout);
    CHECK(failure_of(HttpClient({.silence = 100ms}), {.url = server.url("/stops")}) == HttpFailure::Timeout);
    CHECK(failure_of(HttpClient({}), {.url = "http://127.0.0.1:1/"}) == HttpFailure::Connect);
    CHECK(failure_of(HttpClient({.total = 100ms}), {.url = "http://silent.test/"}) == HttpFailure::Timeout);

    std::stop_source cancel;
    std::jthread user([&] {
        std::this_thread::sleep_for(50ms);
        cancel.request_stop();
    });
    CHECK(failure_of(HttpClient({}), {.url = server.url("/silent"), .stop = cancel.get_token()}) ==
          HttpFailure::Cancelled);
}

TEST_CASE("The desktop's proxy carries all calls but those to its exceptions")
{
    Server server;
    server.http.Get(".*", [](const httplib::Request& request, httplib::Response& response) {
        response.set_content("asked for " + request.path, "text/plain");
    });
    server.start();
    GObjectHandle<GSettings> proxy(g_settings_new("org.gnome.system.proxy"));
    GObjectHandle<GSettings> http(g_settings_get_child(proxy.get(), "http"));
    g_settings_set_string(http.get(), "host", "127.0.0.1");
    g_settings_set_int(http.get(), "port", server.port);
    auto get = [](const HttpClient& client, const std::string& url) {
        auto response = client.send({.url = url});
        return response ? response->body : "failed";
    };
    HttpClient client({});
    CHECK(get(client, "http://far.invalid/a") == "failed");
    g_settings_set_string(proxy.get(), "mode", "manual");
    CHECK(get(client, "http://far.invalid/a") == "asked for http://far.invalid/a");
    CHECK(get(client, server.url("/near")) == "asked for /near");
    HttpClient direct({});
    direct.set_proxy("");
    CHECK(get(direct, "http://far.invalid/a") == "failed");
    g_settings_set_string(proxy.get(), "mode", "none");
}

TEST_CASE("Proxies in the words of settings")
{
    using Text = std::optional<std::string>;
    struct Case {
        const char *enabled, *server;
        Text proxy;
    };
    for (const auto& [enabled, server, proxy] : {
             Case{"0x0", "a:1", {}},
             Case{"0x1", "a:1", "http://a:1"},
             Case{"1", "https=b:2; HTTP = a:1;ftp=c:3", "a:1"},
             Case{"1", "ftp=c:3;https=b:2;", "b:2"},
             Case{"1", "socks=c:3", "socks5h://c:3"},
             Case{"1", "", {}},
         }) {
        CAPTURE(server);
        CHECK(detect_system_proxy([&](std::string_view name) -> Text {
                  return name == "ProxyEnable" ? enabled : server;
              }) == proxy);
    }
    CHECK(complete_proxy_address("host:3128") == "http://host:3128/");
    CHECK(complete_proxy_address("http://host") == "http://host:80");
    CHECK(complete_proxy_address("socks5h://me:secret@host") == "socks5h://me:secret@host:1080");
}

TEST_CASE("A streamed body arrives in pieces, for 2xx replies alone")
{
    Server server;
    server.http.Get("/stream", [](const httplib::Request&, httplib::Response& response) {
        response.set_content(std::string(1'000'000, 'x'), "text/plain");
    });
    server.http.Get("/empty", [](auto&, auto&) {});
    server.http.Get("/gone", [](auto&, auto& response) {
        response.status = 404;
        response.set_content("no such thing", "text/plain");
    });
    server.start();
    std::size_t received = 0, replies = 0, limit = SIZE_MAX;
    HttpRequest request;
    request.on_reply = [&](const HttpResponse& reply) { return ++replies, reply.status == 200; };
    request.on_data = [&](std::string_view piece) { return (received += piece.size()) < limit; };
    auto get = [&](const char* path) {
        received = replies = 0;
        request.url = server.url(path);
        return HttpClient({.total = 5s}).send(request);
    };
    CHECK(get("/stream")->body.empty());
    CHECK(received == 1'000'000);
    CHECK(replies == 1);
    CHECK(get("/empty"));
    CHECK(replies == 1);
    CHECK(get("/gone")->body == "no such thing");
    CHECK(replies + received == 0);
    limit = 1;
    CHECK_FALSE(get("/stream"));
}

TEST_CASE("Only a server with a trusted certificate is spoken to")
{
    TemporaryFolder folder;
    Certificate certificate = make_certificate(folder.path());
    Server<httplib::SSLServer> server(certificate.file.c_str(), certificate.key.c_str());
    server.http.Get("/echo", echo);
    server.http.Get("/downgrade",
                    [](auto&, auto& response) { response.set_redirect("http://127.0.0.1:1/"); });
    server.start();

    HttpFailure why = HttpFailure::None;
    CHECK_FALSE(HttpClient({}).send({.url = server.url("/echo", "localhost")}, &why));
    CHECK(why == HttpFailure::Connect);

    trust_certificate_authority(certificate.file);
    HttpClient client({});
    CHECK(client.send({.url = server.url("/echo", "localhost")})->body == "GET ");
    CHECK_FALSE(client.send({.url = server.url("/echo", "127.0.0.1")})); // another name than certified
    Result<HttpResponse> downgraded = client.send({.url = server.url("/downgrade", "localhost")});
    REQUIRE_FALSE(downgraded);
    CHECK(downgraded.error().contains("http")); // refused, not merely unreachable
    CHECK_FALSE(downgraded.error().contains("connect"));
    trust_certificate_authority("");
}

TEST_CASE("One client serves many threads")
{
    Server server;
    server.http.Post("/echo", echo);
    server.start();
    HttpClient client({.total = 5s});
    std::atomic<int> right = 0;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 6; ++i)
            threads.emplace_back([&, i] {
                for (int round = 0; round < 20; ++round) {
                    std::string text = fmt::format("{}-{}", i, round);
                    auto reply = client.send({.method = "POST", .url = server.url("/echo"), .body = text});
                    right += reply && reply->body == "POST " + text;
                }
            });
    }
    CHECK(right == 120);
}
