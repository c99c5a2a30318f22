#include "app/desktop_entry.h"

#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "base/system.h"
#include "shell/page_files.h"

namespace {

constexpr const char* LOG = "lumastra_lib";

fs::path user_data_folder()
{
    if (auto chosen = environment_variable("XDG_DATA_HOME"); chosen && !chosen->empty())
        return *chosen;
    return home_folder().value_or("/") / ".local/share";
}

// As the desktop reads an "Exec" line: in quotes, with these characters marked. "%" begins a field.
std::string exec_form(const std::string& path)
{
    std::string text;
    for (char letter : path) {
        if (std::string_view("\"`$\\").contains(letter))
            text += "\\\\";
        text += letter;
        if (letter == '%')
            text += letter;
    }
    // Where xdg-open knows no desktop it reads the line itself, and takes quotes for part of the path.
    bool is_plain = path.find_first_of(" \t\n\"'\\><~|&;$*?#()`") == std::string::npos;
    return is_plain ? text : '"' + text + '"';
}

Result<> write_with_folder(const fs::path& file, const std::string& bytes)
{
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    return write_file_atomic(file, bytes);
}

}

void register_desktop_entry(const fs::path& program)
{
    fs::path icon = user_data_folder() / "icons/lumastra.png";
    fs::path entry = user_data_folder() / "applications/lumastra.desktop";
    std::string text = fmt::format("[Desktop Entry]\nType=Application\nName=Lumastra\nExec={} %u\nIcon={}\n"
                                   "Categories=AudioVideo;\nMimeType=x-scheme-handler/lumastra;\n",
                                   exec_form(program.string()), icon.string());
    if (read_file(entry) == text)
        return;
    Result<> written = write_with_folder(icon, page_file("/images/lumastra-logo.png").value_or(""));
    if (written)
        written = write_with_folder(entry, text);
    if (!written)
        return log_warn(LOG, "[DeepLink] Links cannot be opened with this program: {}", written.error());
    (void)run_process(
        {.arguments = {"xdg-mime", "default", "lumastra.desktop", "x-scheme-handler/lumastra"}});
}
