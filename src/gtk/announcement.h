// What a screen reader says although nothing has the focus that shows it. Of a page's own live regions it
// hears nothing.
#pragma once

#include <string>

#include <gtk/gtk.h>

// `neighbour` stands in a GtkBox.
void announce_beside(GtkWidget* neighbour, const std::string& text);
