#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log.h"
#include "shell/deep_links.h"
#include "shell/file_dialogs.h"
#include "shell/openers.h"
#include "shell/quit_gate.h"
#include "shell/video_preview.h"
#include "shell/window_state.h"
#include "support/event_capture.h"
#include "support/recording_shell.h"

TEST_CASE("Quitting while work runs asks first, and a second request is honoured")
{
    EventCapture events;
    QuitGate gate;
    CHECK(gate.may_quit({}));
    CHECK(!gate.may_quit("download"));
    CHECK(events.payloads("confirm-quit") == std::vector<JsonRecord>{"download"});

    gate.answer(false);
    gate.page_listens();               // no question is open
    CHECK(!gate.may_quit("pipeline")); // asks again
    CHECK(gate.may_quit("pipeline"));  // the page did not answer
    CHECK(gate.may_quit("pipeline"));

    QuitGate other;
    CHECK(!other.may_quit("pipeline"));
    other.page_listens(); // the page was loaded again and asks anew
    other.answer(true);
    CHECK(other.may_quit("pipeline"));
    other.answer(false);                // the page holds unsaved words, and the user stays
    CHECK(!other.may_quit("pipeline")); // asks again
    CHECK(events.payloads("confirm-quit").size() == 5);
}

TEST_CASE("The main window opens where it was left")
{
    const Rectangle screen{0, 0, 1920, 1080};
    const WindowOptions first{.label = "main", .width = 1200, .height = 800};
    auto reopened = [&] { return restore_window_state(first, std::span(&screen, 1)); };
    CHECK(!reopened().position);
    CHECK(reopened().width == 1200);

    save_window_state({WindowEvent::Moved, {300, 40, 1000, 700}});
    save_window_state({WindowEvent::Resized, {300, 40, 1000, 700}});
    for (auto kind : {WindowEvent::Moved, WindowEvent::Resized, WindowEvent::CloseRequested})
        save_window_state({kind, {0, 0, 1920, 1080}, false, true});
    CHECK(reopened().position == std::pair(300, 40));
    CHECK(reopened().width == 1000);
    CHECK(reopened().maximized);

    SUBCASE("A minimised, empty or hidden window changes nothing")
    {
        std::string before = read_file(window_state_path()).value();
        save_window_state({WindowEvent::CloseRequested, {0, 0, 10, 10}, true});
        save_window_state({WindowEvent::Resized, {0, 0, 0, 0}});
        save_window_state({WindowEvent::Moved, {-32000, -32000, 500, 500}});
        CHECK(read_file(window_state_path()).value() == before);
    }
    SUBCASE("On a screen that is gone it opens in the middle")
    {
        save_window_state({WindowEvent::Moved, {2000, 40, 1000, 700}});
        LogCapture log;
        CHECK(!reopened().position);
        CHECK(reopened().width == 1000);
        CHECK(log.contains("Saved window position (2000, 40) is off-screen"));
    }
    SUBCASE("A file that is no window state counts as none")
    {
        REQUIRE(write_file(window_state_path(), R"({"x": 5, "y": 5, "width": 900, "height": 900})"));
        CHECK(reopened().width == 1200);
    }
    fs::remove(window_state_path());
}

TEST_CASE("The preview window")
{
    RecordingShell shell;
    EventCapture events;
    open_video_preview_window(
        shell, {.original_path = "/films/a.mp4", .current_time = 4.5, .orig_title = "Original"});
    CHECK(shell.calls() == std::vector<std::string>{"allow_file /films/a.mp4",
                                                    "allow_directory /films (recursive)",
                                                    "create video-preview"});
    CHECK(get_video_preview_params().current_time == 4.5);

    open_video_preview_window(shell, {.target_path = "/films/b.mp4"});
    CHECK(shell.windows().size() == 1);
    CHECK(events.payloads("popout-window-closed").size() == 1);
    CHECK(get_video_preview_params().target_path == "/films/b.mp4");
}

TEST_CASE("File dialogs let pages load the films that were chosen, and what lies beside them")
{
    RecordingShell shell;
    CHECK(!browse_file(shell));
    CHECK(browse_multiple_videos(shell).empty());

    shell.chosen_files = {"/films/a.mp4"};
    CHECK(browse_video_file(shell) == "/films/a.mp4");
    CHECK(browse_audio_file(shell) == "/films/a.mp4");
    CHECK(shell.calls() == std::vector<std::string>{"focus main", "focus main", "focus main",
                                                    "allow_file /films/a.mp4", "allow_directory /films",
                                                    "focus main"});

    pick_save_file(shell, "Export", "glossary.csv", std::vector{FileFilter{"CSV", {"csv"}}});
    FileDialog save = shell.dialogs().back();
    CHECK(save.kind == FileDialog::SaveFile);
    CHECK(save.file_name == "glossary.csv");
    CHECK(save.filters[0].extensions == std::vector<std::string>{"csv"});
}

TEST_CASE("Only web addresses and folders are opened")
{
    RecordingShell shell;
    CHECK(open_url(shell, "HTTPS://example.org/A"));
    CHECK(open_url(shell, "file:///etc/passwd").error() ==
          "Only http and https URLs are allowed, got: file:///etc/passwd");
    CHECK(open_directory(shell, "/"));
    CHECK(open_directory(shell, "/proc/self/exe").error().starts_with("[ERR_INVALID_PARAM]"));
    CHECK(open_directory(shell, "/missing").error().starts_with("[ERR_FILE_NOT_FOUND]"));
    CHECK(shell.calls() == std::vector<std::string>{"open_url HTTPS://example.org/A", "open_directory /"});
}

TEST_CASE("A link waits for a page that listens")
{
    EventCapture events;
    std::vector<std::string> arguments{"lumastra", "--automation", "/films/a.mp4", "lumastra://editor/42"};
    receive_deep_links(deep_links_among(arguments));
    CHECK(events.events().empty());
    page_listens_for("deep-link-received");
    page_listens_for("deep-link-received"); // the page was loaded again
    CHECK(events.payloads("deep-link-received") == std::vector<JsonRecord>{"lumastra://editor/42"});
    receive_deep_links(std::vector<std::string>{"lumastra://a/1", "lumastra://b/2"});
    CHECK(events.payloads("deep-link-received").back() == "lumastra://a/1");
}
