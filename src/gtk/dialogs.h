// The few messages that GTK shows and not a page.
#pragma once

#include <functional>
#include <string>

#include <gtk/gtk.h>

void set_window_icon();

// Waits until the user has closed it. Not for the GTK thread.
void show_message_box(const std::function<GtkWindow*()>& parent, const std::string& title,
                      const std::string& text);

enum class AfterCrashes { Quit, TryAgain };
void ask_after_crashes(GtkWindow* parent, std::function<void(AfterCrashes)> on_answer);
