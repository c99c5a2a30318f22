#include "gtk/file_chooser.h"

#include <future>
#include <memory>

#include <gtk/gtk.h>

#include "base/glib_handles.h"
#include "base/text.h"
#include "gtk/gtk_thread.h"

namespace {

struct Kind {
    GtkFileChooserAction action;
    const char* title;
};
constexpr Kind KINDS[] = {
    {GTK_FILE_CHOOSER_ACTION_OPEN, "Open"}, // in the order of FileDialog::Kind
    {GTK_FILE_CHOOSER_ACTION_OPEN, "Open"},
    {GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, "Select Folder"},
    {GTK_FILE_CHOOSER_ACTION_SAVE, "Save"},
};

// GTK compares patterns letter by letter, users do not.
std::string any_case_pattern(std::string_view extension)
{
    std::string pattern = "*.";
    for (char letter : extension) {
        std::string text(1, letter);
        std::string other = ascii_lower(text) == text ? to_upper(text) : ascii_lower(text);
        pattern += other == text ? text : "[" + text + other + "]";
    }
    return pattern;
}

GtkFileFilter* new_filter(const FileFilter& wanted)
{
    GtkFileFilter* filter = gtk_file_filter_new();
    gtk_file_filter_set_name(filter, wanted.name.c_str());
    for (const std::string& extension : wanted.extensions) {
        const std::string pattern = any_case_pattern(extension);
        gtk_file_filter_add_pattern(filter, pattern.c_str());
        // GLib adds a remark to names that are not UTF-8.
        gtk_file_filter_add_pattern(filter, ("*\uFFFD" + pattern + "*").c_str());
    }
    return filter;
}

GObjectHandle<GtkFileChooserNative> new_file_chooser(const FileDialog& dialog)
{
    const Kind& kind = KINDS[dialog.kind];
    GtkFileChooserNative* native = gtk_file_chooser_native_new(
        dialog.title.empty() ? kind.title : dialog.title.c_str(), nullptr, kind.action, nullptr, nullptr);
    GtkFileChooser* chooser = GTK_FILE_CHOOSER(native);
    gtk_file_chooser_set_select_multiple(chooser, dialog.kind == FileDialog::OpenFiles);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, true);
    if (!dialog.folder.empty())
        gtk_file_chooser_set_current_folder(chooser, dialog.folder.c_str());
    if (!dialog.file_name.empty())
        gtk_file_chooser_set_current_name(chooser, dialog.file_name.c_str());
    for (const FileFilter& filter : dialog.filters)
        gtk_file_chooser_add_filter(chooser, new_filter(filter));
    return GObjectHandle<GtkFileChooserNative>(native);
}

std::vector<std::filesystem::path> chosen_files(GtkFileChooserNative* chooser)
{
    std::vector<std::filesystem::path> files;
    GSList* names = gtk_file_chooser_get_filenames(GTK_FILE_CHOOSER(chooser));
    for (GSList* name = names; name; name = name->next)
        files.emplace_back(static_cast<const char*>(name->data));
    g_slist_free_full(names, g_free);
    return files;
}

struct OpenDialog {
    GObjectHandle<GtkFileChooserNative> chooser;
    std::promise<std::vector<std::filesystem::path>> chosen;
};

void on_response(GtkNativeDialog*, int response, OpenDialog* open)
{
    std::unique_ptr<OpenDialog> closed(open);
    closed->chosen.set_value(response == GTK_RESPONSE_ACCEPT ? chosen_files(closed->chooser.get())
                                                             : std::vector<std::filesystem::path>());
}

}

std::vector<std::filesystem::path> choose_files(const FileDialog& dialog)
{
    auto* open = new OpenDialog; // until the user has answered
    auto answer = open->chosen.get_future();
    post_to_gtk([open, dialog] {
        open->chooser = new_file_chooser(dialog);
        g_signal_connect(open->chooser.get(), "response", G_CALLBACK(on_response), open);
        gtk_native_dialog_show(GTK_NATIVE_DIALOG(open->chooser.get()));
    });
    return answer.get();
}
