// A site's sign-in page in a real window, on a screen of its own.
#include <doctest/doctest.h>
#include <httplib.h>

#include "base/events.h"
#include "base/files.h"
#include "base/process.h"
#include "download/cookie_login.h"
#include "gtk/gtk_shell.h"
#include "settings/config.h"
#include "support/temporary_folder.h"

namespace {

// Tries to reach the program, and tells the server what it found.
constexpr const char* SIGN_IN_PAGE = R"(<title>Sign in</title><script>
    const heard = [];
    window.addEventListener("lumastra:secret", ({ detail }) => heard.push(detail));
    const reach = async (work) => { try { return String(await work()); } catch { return "no"; } };
    (async () => {
        const found = [
            typeof window.lumastra,
            await reach(() => window.webkit.messageHandlers.lumastra.postMessage("get_all_config\n{}")),
            await reach(async () => (await fetch("lumastra://localhost/index.html")).text()),
        ];
        await fetch("/listens");
        await new Promise((done) => setTimeout(done, 300));
        location.href = "lumastra://localhost/index.html";
        await new Promise((done) => setTimeout(done, 300));
        await fetch("/found?" + encodeURIComponent([...found, heard.length, location.protocol].join()));
    })();
</script>)";

// Starts an X server and keeps it running as long as the object lives. The constructor also points
// this process at that server, so it has to run before the shell opens a window.
class Screen
{
public:
    Screen()
    {
        // With -displayfd 1 the server picks a free display number itself and writes it to its
        // standard output, here a pipe. No number is fixed, so runs side by side do not collide.
        auto server =
            ChildProcess::start({.arguments = {"Xvfb", "-displayfd", "1", "-nolisten", "tcp", "-noreset"},
                                 .output = ChildStream::Pipe});
        REQUIRE(server);
        m_server.emplace(*std::move(server));
        std::string number;
        // The server writes the number and a newline once it accepts connections, so this read is
        // also the wait for it to be ready.
        for (char digit; read_full(m_server->output(), &digit, 1) == 1 && digit != '\n';)
            number += digit;
        ::setenv("DISPLAY", (":" + number).c_str(), 1);
        ::setenv("GDK_BACKEND", "x11", 1);
        ::setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
    }

private:
    std::optional<ChildProcess> m_server;
};

}

// Three threads take part: the main one runs the shell, one serves the site, and one waits for the
// cookies and then ends the shell.
TEST_CASE("A site gets a window, leaves its cookies, and reaches nothing of the program")
{
    TemporaryFolder home;
    ::setenv("HOME", home.path().c_str(), 1);
    ::unsetenv("XDG_CONFIG_HOME");
    reload_app_config();
    Screen screen;

    httplib::Server site;
    std::string found;
    site.Get("/login", [](const httplib::Request&, httplib::Response& response) {
        response.set_header("Set-Cookie", "session=abc; HttpOnly; Path=/");
        response.set_content(SIGN_IN_PAGE, "text/html");
    });
    // The page asks for this once its listener is set, and counts what it has heard 300 ms later.
    site.Get("/listens", [](const httplib::Request&, httplib::Response&) { emit_event("secret", "film"); });
    auto shell = GtkShell::open({.storage = home / "webview"}).value();
    // The page sends its list as a query without "=", so the whole list arrives as the name of the
    // first parameter.
    site.Get("/found", [&](const httplib::Request& request, httplib::Response&) {
        found = request.params.begin()->first;
        shell->close_window("cookie-login"); // as the user does at last
    });
    int port = site.bind_to_any_port("127.0.0.1");
    std::jthread serving([&] { site.listen_after_bind(); });

    Result<std::string> file;
    std::vector<WebCookie> left;
    std::jthread signing_in([&] {
        PlatformCookieConfig platform{
            "local", "Local", "session", {".127.0.0.1"}, fmt::format("http://127.0.0.1:{}/login", port)};
        file = sign_in_for_cookies(*shell, platform, {}, std::chrono::seconds(60));
        left = shell->web_cookies().value();
        for (const WebCookie& cookie : left)
            shell->delete_web_cookie(cookie);
        // A deleted cookie may still be listed for a moment, so this asks again every 20 ms, about
        // two seconds at most.
        for (int tries = 0; tries < 100 && !(left = shell->web_cookies().value()).empty(); ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        shell->request_exit(0);
    });
    shell->run(
        {.on_call = [](PageCall) { FAIL("a call from outside"); }, .may_exit = [](int) { return true; }});
    // The results are written on other threads, so the join comes before the checks. Without
    // stop() the serving thread would never end, and its destructor would wait for it.
    signing_in.join();
    site.stop();

    // In order: no program object, no message handler, no page of the program's own scheme, no
    // event heard, and still on http after trying to leave.
    CHECK(found == "undefined,no,no,0,http:");
    REQUIRE_MESSAGE(file, file.error());
    CHECK(read_file(*file).value().contains("#HttpOnly_.127.0.0.1\tTRUE\t/\tFALSE\t"));
    CHECK(left.empty());
    CHECK((fs::status(home / "webview/cookies.sqlite").permissions() & fs::perms::others_read) ==
          fs::perms::none);
}
