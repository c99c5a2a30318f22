#include "gtk/dialogs.h"

#include <future>
#include <memory>

#include "base/glib_handles.h"
#include "gtk/gtk_shell.h"
#include "gtk/gtk_thread.h"
#include "shell/page_files.h"

void set_window_icon()
{
    std::string image = page_file("/images/lumastra-logo.png").value_or("");
    GObjectHandle<GdkPixbufLoader> loader(gdk_pixbuf_loader_new());
    if (gdk_pixbuf_loader_write(loader.get(), reinterpret_cast<const guchar*>(image.data()), image.size(),
                                nullptr) &&
        gdk_pixbuf_loader_close(loader.get(), nullptr))
        gtk_window_set_default_icon(gdk_pixbuf_loader_get_pixbuf(loader.get()));
}

void show_message_box(const std::function<GtkWindow*()>& parent, const std::string& title,
                      const std::string& text)
{
    auto* closed = new std::promise<void>; // outlives us: the other thread may still be telling
    auto answer = closed->get_future();
    post_to_gtk([&, closed] {
        GtkWidget* box = gtk_message_dialog_new(parent(), GTK_DIALOG_MODAL, GTK_MESSAGE_INFO, GTK_BUTTONS_OK,
                                                "%s", text.c_str());
        gtk_window_set_title(GTK_WINDOW(box), title.c_str());
        auto end = +[](GtkWidget*, std::promise<void>* waiting) {
            waiting->set_value();
            delete waiting;
        };
        g_signal_connect(box, "destroy", G_CALLBACK(end), closed);
        g_signal_connect(box, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
        gtk_widget_show(box);
    });
    answer.get();
}

void ask_after_crashes(GtkWindow* parent, std::function<void(AfterCrashes)> on_answer)
{
    using Answer = std::function<void(AfterCrashes)>;
    GtkWidget* question = gtk_message_dialog_new(parent, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR,
                                                 GTK_BUTTONS_NONE, "Lumastra cannot show its page");
    gtk_message_dialog_format_secondary_text(
        GTK_MESSAGE_DIALOG(question),
        "The page has crashed several times in a row. Work that is under way goes on. If trying again does "
        "not help, restart the computer or update its graphics driver.");
    gtk_window_set_title(GTK_WINDOW(question), "Lumastra");
    gtk_dialog_add_buttons(GTK_DIALOG(question), "Quit", GTK_RESPONSE_CLOSE, "Try again", GTK_RESPONSE_OK,
                           nullptr);
    gtk_dialog_set_default_response(GTK_DIALOG(question), GTK_RESPONSE_OK);
    auto respond = +[](GtkDialog* dialog, int response, Answer* waiting) {
        std::unique_ptr<Answer> answer(waiting);
        gtk_widget_destroy(GTK_WIDGET(dialog));
        (*answer)(response == GTK_RESPONSE_CLOSE ? AfterCrashes::Quit : AfterCrashes::TryAgain);
    };
    g_signal_connect(question, "response", G_CALLBACK(respond), new Answer(std::move(on_answer)));
    gtk_widget_show(question);
}

void show_last_message(const std::string& title, const std::string& text)
{
    if (!gtk_init_check(nullptr, nullptr))
        return;
    set_window_icon();
    GtkWidget* box = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR, GTK_BUTTONS_CLOSE,
                                            "%s", title.c_str());
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(box), "%s", text.c_str());
    gtk_window_set_title(GTK_WINDOW(box), "Lumastra");
    gtk_dialog_run(GTK_DIALOG(box));
    gtk_widget_destroy(box);
}
