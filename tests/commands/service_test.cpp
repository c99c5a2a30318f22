#include <doctest/doctest.h>

#include "commands/tables.h"
#include "shell/permissions.h"
#include "support/event_capture.h"
#include "support/recording_shell.h"

TEST_CASE("Services of the window")
{
    RecordingShell shell;
    shell.facts = {.title = "Lumastra", .outer = {2000, 30, 900, 620}, .inner = {2000, 50, 900, 600}};
    shell.screens = {{0, 0, 1920, 1080}, {1920, 0, 1280, 1024}};
    EventCapture events;
    const std::vector<Command> rows = service_commands();
    for (const Command& row : rows) {
        CAPTURE(row.name);
        CHECK(permission_to_call("main", row.name) == Permission::Granted);
    }

    struct Case {
        const char* name;
        const char* arguments;
        const char* answer;
    };
    for (auto [name, arguments, answer] : {
             Case{"window|title", "{}", R"("Lumastra")"},
             Case{"window|inner_size", "{}", R"({"width":900,"height":600})"},
             Case{"window|outer_position", "{}", R"({"x":2000,"y":30})"},
             Case{"window|current_monitor", "{}",
                  R"({"position":{"x":1920,"y":0},"size":{"width":1280,"height":1024}})"},
             Case{"window|monitor_from_point", R"({"x": 5, "y": 5000})", "null"},
             Case{"window|set_progress_bar", R"({"status": "normal", "progress": 250})", "null"},
             Case{"window|set_progress_bar", R"({"status": "none"})", "null"},
             Case{"event|emit", R"({"event": "saved", "payload": {"id": 7}})", "null"},
             Case{"event|emit_to", R"({"target": "video-preview", "event": "saved"})", "null"},
             Case{"dialog|message", R"({"message": "Done"})", "null"},
             Case{"dialog|open", R"({"multiple": true})", R"(["/films/a.mp4"])"},
             Case{"dialog|open", "{}", R"("/films/a.mp4")"},
             Case{"shell|open", R"({"path": "mailto:ann@example.org"})", "null"},
             Case{"shell|open", R"({"path": "file:///etc/passwd"})",
                  "Only web, mail and telephone links are opened, got: file:///etc/passwd"},
             Case{"fs|read_text_file", R"({"path": "/etc/passwd"})",
                  "Pages may not use this path: /etc/passwd"},
             Case{"path|join", R"({"paths": ["/films", "/new", "../a.mp4"]})", R"("/films/a.mp4")"},
             Case{"path|resolve", R"({"paths": ["/films", "/new", "../a.mp4"]})", R"("/a.mp4")"},
             Case{"path|basename", R"({"path": "/films/a.mp4", "ext": ".mp4"})", R"("a")"},
             Case{"path|resolve_directory", R"({"directory": "moon"})", "Unknown folder: moon"},
         }) {
        CAPTURE(name);
        CAPTURE(arguments);
        shell.chosen_files = {"/films/a.mp4"};
        auto row = std::ranges::find(rows, fmt::format("plugin:{}", name), &Command::name);
        REQUIRE(row != rows.end());
        Result<JsonRecord> result = row->body(*parse_json(arguments), {shell, "main", {}});
        CHECK((result ? json_text(*result) : result.error()) == answer);
    }
    CHECK(events.payloads("saved") == std::vector<JsonRecord>{{{"id", 7}}});
    CHECK(shell.calls() == std::vector<std::string>{"progress 1", "progress none",
                                                    "event for video-preview: saved null",
                                                    "message Lumastra: Done", "focus main", "focus main",
                                                    "open_url mailto:ann@example.org"});
}
