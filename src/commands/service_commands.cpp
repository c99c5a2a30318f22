// What a page can ask of its window and of the system. Who may ask is in shell/permissions.cpp.
#include <algorithm>

#include <sys/utsname.h>

#include "base/events.h"
#include "base/files.h"
#include "base/system.h"
#include "base/text.h"
#include "commands/answers.h"
#include "commands/tables.h"
#include "shell/deep_links.h"
#include "shell/file_dialogs.h"
#include "shell/known_folders.h"
#include "shell/openers.h"
#include "shell/quit_gate.h"

namespace {

constexpr const char* IDENTIFIER = "com.quillmere.lumastra";

JsonRecord point(int x, int y)
{
    return {{"x", x}, {"y", y}};
}
JsonRecord position(const Rectangle& place)
{
    return point(place.x, place.y);
}
JsonRecord size(const Rectangle& place)
{
    return {{"width", place.width}, {"height", place.height}};
}
JsonRecord monitor(const Rectangle& place)
{
    return {{"position", position(place)}, {"size", size(place)}};
}

// The screen that shows this point; null when none does.
JsonRecord monitor_at(WindowShell& shell, double x, double y)
{
    for (const Rectangle& place : shell.monitors())
        if (x >= place.x && y >= place.y && x < place.x + place.width && y < place.y + place.height)
            return monitor(place);
    return nullptr;
}

// A row that reads one fact about the calling window.
template <class Pick>
Command window_fact(const char* name, Pick pick)
{
    return command(name, Runs::Inline, {}, [pick](const CallContext& call) {
        const WindowFacts facts = call.shell.window_facts(call.window);
        return JsonRecord(std::invoke(pick, facts));
    });
}

template <class Value>
Command constant(const char* name, Value value)
{
    return command(name, Runs::Inline, {}, [value] { return JsonRecord(value); });
}

std::vector<Command> window_services()
{
    auto always = [](const WindowFacts&) { return true; };
    return {
        window_fact("plugin:window|title", &WindowFacts::title),
        window_fact("plugin:window|scale_factor", &WindowFacts::scale_factor),
        window_fact("plugin:window|is_always_on_top", &WindowFacts::always_on_top),
        window_fact("plugin:window|is_closable", always),
        window_fact("plugin:window|is_decorated", &WindowFacts::decorated),
        window_fact("plugin:window|is_enabled", &WindowFacts::enabled),
        window_fact("plugin:window|is_focused", &WindowFacts::focused),
        window_fact("plugin:window|is_fullscreen", &WindowFacts::fullscreen),
        window_fact("plugin:window|is_maximizable", &WindowFacts::resizable),
        window_fact("plugin:window|is_maximized", &WindowFacts::maximized),
        window_fact("plugin:window|is_minimizable", always),
        window_fact("plugin:window|is_minimized", &WindowFacts::minimized),
        window_fact("plugin:window|is_resizable", &WindowFacts::resizable),
        window_fact("plugin:window|is_visible", &WindowFacts::visible),
        window_fact("plugin:window|inner_position", [](const auto& facts) { return position(facts.inner); }),
        window_fact("plugin:window|inner_size", [](const auto& facts) { return size(facts.inner); }),
        window_fact("plugin:window|outer_position", [](const auto& facts) { return position(facts.outer); }),
        window_fact("plugin:window|outer_size", [](const auto& facts) { return size(facts.outer); }),
        window_fact("plugin:window|cursor_position",
                    [](const auto& facts) { return point(facts.pointer_x, facts.pointer_y); }),
        command("plugin:window|theme", Runs::Inline, {},
                [](const CallContext& call) { return call.shell.system_theme(); }),
        command("plugin:window|get_all_windows", Runs::Inline, {},
                [](const CallContext& call) {
                    std::vector<std::string> labels{MAIN_WINDOW, PREVIEW_WINDOW};
                    std::erase_if(labels, [&](const auto& label) { return !call.shell.has_window(label); });
                    return labels;
                }),
        command("plugin:window|available_monitors", Runs::Inline, {},
                [](const CallContext& call) {
                    JsonRecord list = JsonRecord::array();
                    for (const Rectangle& place : call.shell.monitors())
                        list.push_back(monitor(place));
                    return list;
                }),
        command("plugin:window|primary_monitor", Runs::Inline, {},
                [](const CallContext& call) {
                    auto places = call.shell.monitors();
                    return places.empty() ? JsonRecord(nullptr) : monitor(places.front());
                }),
        command("plugin:window|current_monitor", Runs::Inline, {},
                [](const CallContext& call) {
                    Rectangle place = call.shell.window_facts(call.window).outer;
                    return monitor_at(call.shell, place.x + place.width / 2, place.y + place.height / 2);
                }),
        command("plugin:window|monitor_from_point", Runs::Inline, {"x", "y"}, with_shell(monitor_at)),
        command("plugin:window|set_progress_bar", Runs::Inline, {"status", "progress"},
                [](const CallContext& call, const std::string& status, std::optional<std::uint32_t> percent) {
                    call.shell.set_taskbar_progress(
                        status == "none" ? std::nullopt
                                         : std::optional(std::min(percent.value_or(0), 100U) / 100.0));
                }),
    };
}

std::vector<Command> event_services()
{
    return {
        command("plugin:event|listen", Runs::Inline, {"event"},
                [](const std::string& event) {
                    page_listens_for(event);
                    if (event == "confirm-quit")
                        quit_gate().page_listens();
                }),
        command("plugin:event|unlisten", Runs::Inline, {"event"}, [](const std::string&) {}),
        command("plugin:event|emit", Runs::Inline, {"event", "payload"},
                [](const std::string& event, const std::optional<Json>& payload) {
                    emit_event(event, JsonRecord(payload.value_or(nullptr)));
                }),
        command("plugin:event|emit_to", Runs::Inline, {"target", "event", "payload"},
                [](const CallContext& call, const std::string& window, const std::string& event,
                   const std::optional<Json>& payload) {
                    call.shell.send_event(window, event, JsonRecord(payload.value_or(nullptr)));
                }),
    };
}

JsonRecord open_dialog(const CallContext& call, const std::optional<std::string>& title,
                       const std::optional<std::string>& folder,
                       const std::optional<std::vector<FileFilter>>& filters, std::optional<bool> multiple,
                       std::optional<bool> directory)
{
    FileDialog::Kind kind = directory.value_or(false)  ? FileDialog::OpenFolder
                            : multiple.value_or(false) ? FileDialog::OpenFiles
                                                       : FileDialog::OpenFile;
    std::vector<std::string> chosen =
        pick_paths(call.shell, {.kind = kind,
                                .title = title.value_or(""),
                                .filters = filters.value_or(std::vector<FileFilter>{}),
                                .folder = folder.value_or("")});
    if (chosen.empty())
        return nullptr;
    return kind == FileDialog::OpenFiles ? JsonRecord(chosen) : JsonRecord(chosen.front());
}

std::vector<Command> desktop_services()
{
    return {
        command(
            "plugin:dialog|message", Runs::Task, {"message", "title"},
            [](const CallContext& call, const std::string& message, const std::optional<std::string>& title) {
                call.shell.show_message(title.value_or("Lumastra"), message);
            }),
        command("plugin:dialog|open", Runs::Task,
                {"title", "defaultPath", "filters", "multiple", "directory"}, open_dialog),
        command("plugin:dialog|save", Runs::Task, {"title", "defaultPath", "filters"},
                with_shell(pick_save_file)),
        command("plugin:shell|open", Runs::Inline, {"path"}, with_shell(open_link)),
    };
}

// "de-AT"
std::optional<std::string> system_locale()
{
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        std::string locale = environment_variable(variable).value_or("");
        locale = replace_all(locale.substr(0, locale.find_first_of(".@")), "_", "-");
        if (!locale.empty())
            return locale == "C" || locale == "POSIX" ? std::nullopt : std::optional(locale);
    }
    return {};
}

std::vector<Command> fact_services()
{
    return {
        constant("plugin:app|name", "Lumastra"),
        constant("plugin:app|version", APP_VERSION),
        constant("plugin:app|shell_version", APP_VERSION),
        constant("plugin:app|identifier", IDENTIFIER),
        constant("plugin:app|bundle_type", nullptr),
        constant("plugin:app|supports_multiple_windows", true),
        constant("plugin:os|arch", SYSTEM_ARCHITECTURE),
        constant("plugin:os|exe_extension", ""),
        constant("plugin:os|family", "unix"),
        constant("plugin:os|os_type", SYSTEM_NAME),
        constant("plugin:os|platform", SYSTEM_NAME),
        command("plugin:os|locale", Runs::Inline, {}, system_locale),
        command("plugin:os|version", Runs::Inline, {},
                [] {
                    utsname system{};
                    ::uname(&system);
                    return std::string(system.release);
                }),
    };
}

// Later parts win over earlier ones when they are whole paths.
std::string resolved(const std::vector<std::string>& parts, fs::path path)
{
    for (const std::string& part : parts)
        if (!part.empty())
            path /= part;
    return path.lexically_normal().string();
}

// Paths as text: none of these looks at a file.
std::vector<Command> path_services()
{
    return {
        command("plugin:path|basename", Runs::Inline, {"path", "ext"},
                [](const std::string& path, const std::optional<std::string>& ending) {
                    std::string name = fs::path(path).filename().string();
                    if (ending && name.ends_with(*ending))
                        name.resize(name.size() - ending->size());
                    return name;
                }),
        command("plugin:path|dirname", Runs::Inline, {"path"},
                [](const std::string& path) { return fs::path(path).parent_path().string(); }),
        command("plugin:path|extname", Runs::Inline, {"path"},
                [](const std::string& path) {
                    std::string extension = fs::path(path).extension().string();
                    return extension.empty() ? extension : extension.substr(1);
                }),
        command("plugin:path|is_absolute", Runs::Inline, {"path"},
                [](const std::string& path) { return fs::path(path).is_absolute(); }),
        command("plugin:path|normalize", Runs::Inline, {"path"},
                [](const std::string& path) { return fs::path(path).lexically_normal().string(); }),
        command("plugin:path|join", Runs::Inline, {"paths"},
                [](const std::vector<std::string>& parts) {
                    return fs::path(fmt::to_string(fmt::join(parts, "/"))).lexically_normal().string();
                }),
        command("plugin:path|resolve", Runs::Inline, {"paths"},
                [](const std::vector<std::string>& parts) { return resolved(parts, fs::current_path()); }),
        command(
            "plugin:path|resolve_directory", Runs::Inline, {"directory", "path"},
            [](const std::string& directory, const std::optional<std::string>& below) -> Result<std::string> {
                auto folder = known_folder(directory);
                if (!folder)
                    return failure("Unknown folder: {}", directory);
                return resolved({below.value_or("")}, *folder);
            }),
    };
}

// Pages reach files through the program's own commands; these have no folder to read in.
std::vector<Command> file_services()
{
    std::vector<Command> rows;
    for (const char* name :
         {"plugin:fs|exists", "plugin:fs|mkdir", "plugin:fs|read_dir", "plugin:fs|read_file",
          "plugin:fs|read_text_file", "plugin:fs|read_text_file_lines"})
        rows.push_back(command(name, Runs::Inline, {"path"}, [](const std::string& path) -> Result<> {
            return failure("Pages may not use this path: {}", path);
        }));
    return rows;
}

}

std::vector<Command> service_commands()
{
    std::vector<Command> all;
    for (auto table :
         {window_services, event_services, desktop_services, fact_services, path_services, file_services})
        std::ranges::move(table(), std::back_inserter(all));
    return all;
}
