#include "shell/window_state.h"

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::window";
constexpr int FARTHEST_AWAY = -10000; // where some systems put a minimised window
constexpr int LEAST_VISIBLE = 50;     // pixels of the window that a screen must show, both ways

// The five values by name, or as a list in the order of the file.
Result<WindowState> read_state(const Json& stored)
{
    Json named = stored;
    if (stored.is_array() && stored.size() == 5)
        named = {{"x", stored[0]},
                 {"y", stored[1]},
                 {"width", stored[2]},
                 {"height", stored[3]},
                 {"is_maximized", stored[4]}};
    WindowState state;
    state.x = TRY(optional_member<double>(named, "x"));
    state.y = TRY(optional_member<double>(named, "y"));
    state.width = TRY(optional_member<double>(named, "width"));
    state.height = TRY(optional_member<double>(named, "height"));
    state.is_maximized = TRY(required_member<bool>(named, "is_maximized"));
    return state;
}

int to_pixels(double value)
{
    constexpr double MOST = 1e9;
    return static_cast<int>(std::clamp(value, -MOST, MOST));
}

bool shows(const Rectangle& monitor, const Rectangle& window)
{
    return monitor.x < window.x + window.width - LEAST_VISIBLE &&
           monitor.y < window.y + window.height - LEAST_VISIBLE &&
           window.x + LEAST_VISIBLE < monitor.x + monitor.width &&
           window.y + LEAST_VISIBLE < monitor.y + monitor.height;
}

}

fs::path window_state_path()
{
    return app_data_dir() / "config/window_state.json";
}

WindowState load_window_state()
{
    Result<Json> stored = read_json_file(window_state_path(), RepeatedKeys::Refuse);
    return stored ? read_state(*stored).value_or(WindowState{}) : WindowState{};
}

void write_window_state(const WindowState& state)
{
    std::error_code ignored;
    fs::create_directories(window_state_path().parent_path(), ignored);
    JsonRecord record = {
        {"x", or_null(state.x)},
        {"y", or_null(state.y)},
        {"width", or_null(state.width)},
        {"height", or_null(state.height)},
        {"is_maximized", state.is_maximized},
    };
    (void)write_file_atomic(window_state_path(), pretty_json_text(record));
}

void save_window_state(const WindowEvent& event)
{
    const Rectangle& place = event.place;
    bool near = place.x >= FARTHEST_AWAY && place.y >= FARTHEST_AWAY;
    bool has_size = place.width > 0 && place.height > 0;
    if (event.minimized || event.kind == WindowEvent::Destroyed || !near || !has_size)
        return;
    WindowState state = load_window_state();
    if (event.kind != WindowEvent::Moved)
        state.is_maximized = event.maximized;
    // Maximised, it keeps the place that it goes back to.
    if (event.kind != WindowEvent::Resized && !event.maximized) {
        state.x = place.x;
        state.y = place.y;
    }
    if (event.kind != WindowEvent::Moved && !event.maximized) {
        state.width = place.width;
        state.height = place.height;
    }
    write_window_state(state);
}

WindowOptions restore_window_state(WindowOptions options, std::span<const Rectangle> monitors)
{
    WindowState state = load_window_state();
    if (state.x && state.y) {
        Rectangle place{to_pixels(*state.x), to_pixels(*state.y), to_pixels(state.width.value_or(1200)),
                        to_pixels(state.height.value_or(800))};
        if (std::ranges::any_of(monitors, [&](const Rectangle& monitor) { return shows(monitor, place); }))
            options.position = {place.x, place.y};
        else
            log_warn(LOG,
                     "[Window] Saved window position ({}, {}) is off-screen, using default centered position",
                     *state.x, *state.y);
    }
    if (state.width && state.height && *state.width >= 400 && *state.width <= 10000 && *state.height >= 300 &&
        *state.height <= 10000) {
        options.width = to_pixels(*state.width);
        options.height = to_pixels(*state.height);
    }
    options.maximized = state.is_maximized;
    return options;
}
