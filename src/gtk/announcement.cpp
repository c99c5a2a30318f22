#include "gtk/announcement.h"

constexpr guint TIME_TO_BE_HEARD_S = 30; // a screen reader asks for the words when it comes to them

void announce_beside(GtkWidget* neighbour, const std::string& text)
{
    GtkWidget* notification = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0); // takes no room
    AtkObject* spoken = gtk_widget_get_accessible(notification);
    atk_object_set_role(spoken, ATK_ROLE_NOTIFICATION);
    atk_object_set_name(spoken, text.c_str());
    gtk_container_add(GTK_CONTAINER(gtk_widget_get_parent(neighbour)), notification);
    gtk_widget_show(notification); // this is what is heard
    auto remove = +[](gpointer widget) -> gboolean {
        gtk_widget_destroy(GTK_WIDGET(widget));
        return G_SOURCE_REMOVE;
    };
    g_timeout_add_seconds_full(G_PRIORITY_DEFAULT, TIME_TO_BE_HEARD_S, remove, g_object_ref(notification),
                               g_object_unref);
}
