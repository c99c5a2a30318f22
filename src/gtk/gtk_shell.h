// The desktop of a real screen: GTK windows, each with a web view that shows a page of the program.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>

#include "commands/dispatcher.h"
#include "shell/window_shell.h"

// For a program that ends before it has a window. Waits for the user; does nothing without a display.
void show_last_message(const std::string& title, const std::string& text);

class GtkShell : public WindowShell
{
public:
    struct Options {
        std::filesystem::path storage; // where the web view keeps what pages store
        bool automation = false;       // lets WebKitWebDriver drive the windows
    };
    // Fails without a display.
    static Result<std::unique_ptr<GtkShell>> open(Options options);

    struct Handlers {
        std::function<void(PageCall)> on_call;
        // Asked before the program ends, on the GTK thread; false keeps it running.
        std::function<bool(int code)> may_exit;
    };
    // Runs the windows until the program may end; gives the exit code.
    virtual int run(Handlers handlers) = 0;
};
