// The desktop as the rest of the program sees it: windows by label, dialogs, the system's openers.
// Every function may be called from any thread but those that say otherwise. Events for the pages go through
// base/events.h.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"

inline constexpr const char* MAIN_WINDOW = "main"; // closing it asks the program to end
inline constexpr const char* PREVIEW_WINDOW = "video-preview";

struct Rectangle { // in pixels of the desktop
    int x = 0, y = 0, width = 0, height = 0;
};

struct WindowFacts { // as the window stands now
    std::string title;
    Rectangle outer, inner; // with and without the frame that the desktop draws
    double scale_factor = 1;
    bool visible = false, enabled = false, focused = false;
    bool minimized = false, maximized = false, fullscreen = false, always_on_top = false;
    bool decorated = false, resizable = false;
    int pointer_x = 0, pointer_y = 0; // the mouse, wherever on the desktop it is
};

struct WindowEvent {
    enum Kind { Moved, Resized, CloseRequested, Destroyed } kind; // the first two once the window rests
    Rectangle place;
    bool minimized = false;
    bool maximized = false;
};

struct WindowOptions {
    std::string label;
    std::string page; // "index.html"
    // In place of a page: an address in the net, whose pages can call nothing and hear nothing.
    std::string site;
    std::string title;
    int width = 800, height = 600;
    int least_width = 0, least_height = 0;
    std::optional<std::pair<int, int>> position; // else the middle of the screen
    bool maximized = false;
    bool starts_dark = false;                         // until its page has drawn itself
    std::function<void(const WindowEvent&)> on_event; // called on the thread of the window: must be short
};

// As sites leave them in the windows of the program.
struct WebCookie {
    std::string name, value;
    std::string domain; // begins with "." when it also counts for the hosts below
    std::string path;
    bool secure = false, http_only = false;
    std::optional<std::int64_t> expires; // in seconds since 1970; nothing: with the session
};

struct FileFilter {
    std::string name;
    std::vector<std::string> extensions; // without the dot
};
Result<> from_json_strict(const Json& value, FileFilter& out);

struct FileDialog {
    enum Kind { OpenFile, OpenFiles, OpenFolder, SaveFile } kind;
    std::string title;               // empty: the system's own
    std::vector<FileFilter> filters; // empty: every file
    std::filesystem::path folder;    // where it starts
    std::string file_name;           // what a save dialog proposes
};

// Ends the program and starts it anew, for the updater.
inline constexpr int RESTART_EXIT_CODE = 2147483647;

class WindowShell
{
public:
    virtual ~WindowShell() = default;

    virtual void create_window(WindowOptions options) = 0;
    virtual bool has_window(std::string_view label) = 0;
    virtual void focus_window(std::string_view label) = 0; // shows a hidden or minimised one, too
    virtual void close_window(std::string_view label) = 0; // as the user's own click on its close button
    virtual void destroy_window(std::string_view label) = 0;
    virtual void reload_window(std::string_view label) = 0;
    virtual WindowFacts window_facts(std::string_view label) = 0;
    virtual std::vector<Rectangle> monitors() = 0; // the primary one first

    // An event for the page of one window; emit_event() reaches them all.
    virtual void send_event(std::string_view label, std::string_view name, const JsonRecord& payload) = 0;

    // A screen reader says it, whatever the user is doing; nobody sees it.
    virtual void announce(std::string_view label, const std::string& text) = 0;

    // All that the windows hold, of all sites. Neither is ever called on the thread of the window.
    virtual Result<std::vector<WebCookie>> web_cookies() = 0;
    virtual void delete_web_cookie(const WebCookie& cookie) = 0;

    // Returns when the user has closed it. Never called on the thread of the window.
    virtual void show_message(const std::string& title, const std::string& text) = 0;

    // Returns when the user has closed the dialog; nothing chosen gives an empty list. Never called on the
    // thread of the window.
    virtual std::vector<std::filesystem::path> show_file_dialog(const FileDialog& dialog) = 0;

    // What pages may load through convertFileSrc() beside the standing list. Holds until the program ends.
    virtual void allow_file(const std::filesystem::path& file) = 0;
    virtual void allow_directory(const std::filesystem::path& folder, bool recursive) = 0;

    virtual Result<> open_url(const std::string& url) = 0; // in the user's browser
    virtual Result<> open_directory(const std::filesystem::path& folder) = 0;
    virtual void set_taskbar_progress(std::optional<double> fraction) = 0; // nothing: no progress bar
    virtual std::string system_theme() = 0;                                // "light" or "dark"

    // Asks the program to end; work in flight may hold it back.
    virtual void request_exit(int code) = 0;
};
