// A desktop without a screen: writes down what it is asked for and answers what the test has set.
#pragma once

#include <algorithm>
#include <mutex>

#include <fmt/format.h>

#include "shell/window_shell.h"

class RecordingShell : public WindowShell
{
public:
    // Set by the test.
    std::vector<std::filesystem::path> chosen_files; // the answer of every file dialog
    std::vector<Rectangle> screens{{0, 0, 1920, 1080}};
    WindowFacts facts;
    std::string theme = "light";
    std::vector<WebCookie> cookies;
    ErrorText opener_error;         // not empty: open_url and open_directory fail with it
    bool windows_stay_open = false; // destroy_window does nothing

    // One line a call: "focus main", "open_url https://...", "allow_directory /a (recursive)".
    std::vector<std::string> calls() const
    {
        std::lock_guard lock(m_lock);
        return m_calls;
    }
    std::vector<FileDialog> dialogs() const
    {
        std::lock_guard lock(m_lock);
        return m_dialogs;
    }
    std::vector<WindowOptions> windows() const
    {
        std::lock_guard lock(m_lock);
        return m_windows;
    }

    void create_window(WindowOptions options) override
    {
        record("create {}", options.label);
        std::lock_guard lock(m_lock);
        m_windows.push_back(std::move(options));
    }
    bool has_window(std::string_view label) override
    {
        std::lock_guard lock(m_lock);
        return std::ranges::any_of(m_windows, [&](const auto& window) { return window.label == label; });
    }
    void focus_window(std::string_view label) override { record("focus {}", label); }
    void close_window(std::string_view label) override
    {
        record("close {}", label);
        remove(label);
    }
    void destroy_window(std::string_view label) override
    {
        record("destroy {}", label);
        if (!windows_stay_open)
            remove(label);
    }
    void reload_window(std::string_view label) override { record("reload {}", label); }
    WindowFacts window_facts(std::string_view) override { return facts; }
    std::vector<Rectangle> monitors() override { return screens; }
    void send_event(std::string_view label, std::string_view name, const JsonRecord& payload) override
    {
        record("event for {}: {} {}", label, name, json_text(payload));
    }
    void announce(std::string_view label, const std::string& text) override
    {
        record("announce in {}: {}", label, text);
    }
    Result<std::vector<WebCookie>> web_cookies() override { return cookies; }
    void delete_web_cookie(const WebCookie& cookie) override
    {
        record("delete cookie {} of {}", cookie.name, cookie.domain);
    }
    void show_message(const std::string& title, const std::string& text) override
    {
        record("message {}: {}", title, text);
    }

    std::vector<std::filesystem::path> show_file_dialog(const FileDialog& dialog) override
    {
        std::lock_guard lock(m_lock);
        m_dialogs.push_back(dialog);
        return chosen_files;
    }
    void allow_file(const std::filesystem::path& file) override { record("allow_file {}", file.string()); }
    void allow_directory(const std::filesystem::path& folder, bool recursive) override
    {
        record("allow_directory {}{}", folder.string(), recursive ? " (recursive)" : "");
    }
    Result<> open_url(const std::string& url) override { return opened("open_url {}", url); }
    Result<> open_directory(const std::filesystem::path& folder) override
    {
        return opened("open_directory {}", folder.string());
    }
    void set_taskbar_progress(std::optional<double> fraction) override
    {
        record("progress {}", fraction ? fmt::to_string(*fraction) : "none");
    }
    std::string system_theme() override { return theme; }
    void request_exit(int code) override { record("exit {}", code); }

private:
    template <class... Args>
    void record(fmt::format_string<Args...> text, Args&&... args)
    {
        std::lock_guard lock(m_lock);
        m_calls.push_back(fmt::format(text, std::forward<Args>(args)...));
    }
    Result<> opened(fmt::format_string<const std::string&> text, const std::string& what)
    {
        record(text, what);
        if (!opener_error.empty())
            return std::unexpected(opener_error);
        return {};
    }
    void remove(std::string_view label)
    {
        std::unique_lock lock(m_lock);
        auto found = std::ranges::find(m_windows, label, &WindowOptions::label);
        if (found == m_windows.end())
            return;
        WindowOptions gone = *found;
        m_windows.erase(found);
        lock.unlock();
        if (gone.on_event)
            gone.on_event({WindowEvent::Destroyed});
    }
    mutable std::mutex m_lock;
    std::vector<std::string> m_calls; // guarded by m_lock, as are the next two
    std::vector<FileDialog> m_dialogs;
    std::vector<WindowOptions> m_windows;
};
