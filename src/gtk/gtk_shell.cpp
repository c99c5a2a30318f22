#include "gtk/gtk_shell.h"

#include <algorithm>
#include <condition_variable>
#include <cstdlib>

#include <glib-unix.h>
#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include "base/events.h"
#include "base/files.h"
#include "base/glib_handles.h"
#include "base/log.h"
#include "base/system.h"
#include "base/text.h"
#include "gtk/announcement.h"
#include "gtk/desktop.h"
#include "gtk/dialogs.h"
#include "gtk/file_chooser.h"
#include "gtk/gtk_thread.h"
#include "gtk/page_bridge.h"
#include "gtk/site_view.h"
#include "gtk/web_cookies.h"
#include "shell/file_server.h"
#include "shell/openers.h"
#include "shell/page_files.h"

namespace {

constexpr const char* LOG = "lumastra_lib::window";
constexpr guint TIME_TO_REST_MS = 200;
constexpr guint TIME_FOR_LAST_WORDS_MS = 5000; // a busy machine takes more than one second
constexpr int MOST_PAGE_CRASHES = 3;           // within the next; after them the user decides
constexpr gint64 CRASHES_COUNT_FOR_US = 60'000'000;
constexpr const char* DARK = "#1d1d1f"; // as the pages' dark theme

struct Window {
    WindowOptions options;
    GtkWindow* widget = nullptr;
    WebKitWebView* view = nullptr;
    Rectangle place;    // where it stands
    Rectangle reported; // where it stood at the last event
    GdkWindowState state{};
    guint rest_timer = 0; // runs while the window is being moved or resized

    bool shows_our_page() const { return options.site.empty(); }

    // Reports a move or a new size that has not been reported yet.
    void end_rest_timer()
    {
        if (guint timer = std::exchange(rest_timer, 0)) {
            g_source_remove(timer);
            report_place();
        }
    }
    void report_place()
    {
        const Rectangle now = place, before = std::exchange(reported, now);
        if (now.width != before.width || now.height != before.height)
            report(WindowEvent::Resized);
        if (now.x != before.x || now.y != before.y)
            report(WindowEvent::Moved);
    }
    void report(WindowEvent::Kind kind) const
    {
        if (options.on_event)
            options.on_event({kind, place, (state & GDK_WINDOW_STATE_ICONIFIED) != 0,
                              (state & GDK_WINDOW_STATE_MAXIMIZED) != 0});
    }
};

WindowFacts facts_of(const Window& window)
{
    GtkWidget* widget = GTK_WIDGET(window.widget);
    GdkWindow* surface = gtk_widget_get_window(widget);
    GdkRectangle outer;
    gdk_window_get_frame_extents(surface, &outer);
    Rectangle inner{.width = window.place.width, .height = window.place.height};
    gdk_window_get_origin(surface, &inner.x, &inner.y);
    auto is = [&](GdkWindowState state) { return (window.state & state) != 0; };
    WindowFacts facts{
        .title = gtk_window_get_title(window.widget),
        .outer = {outer.x, outer.y, outer.width, outer.height},
        .inner = inner,
        .scale_factor = double(gtk_widget_get_scale_factor(widget)),
        .visible = bool(gtk_widget_get_visible(widget)),
        .enabled = bool(gtk_widget_get_sensitive(widget)),
        .focused = is(GDK_WINDOW_STATE_FOCUSED),
        .minimized = is(GDK_WINDOW_STATE_ICONIFIED),
        .maximized = is(GDK_WINDOW_STATE_MAXIMIZED),
        .fullscreen = is(GDK_WINDOW_STATE_FULLSCREEN),
        .always_on_top = is(GDK_WINDOW_STATE_ABOVE),
        .decorated = bool(gtk_window_get_decorated(window.widget)),
        .resizable = bool(gtk_window_get_resizable(window.widget)),
    };
    gdk_device_get_position(gdk_seat_get_pointer(gdk_display_get_default_seat(gdk_display_get_default())),
                            nullptr, &facts.pointer_x, &facts.pointer_y);
    return facts;
}

// Desktops without a preference of their own have a dark theme all the same.
std::string look_of_gtk()
{
    gboolean prefers_dark = false;
    char* name = nullptr;
    g_object_get(gtk_settings_get_default(), "gtk-application-prefer-dark-theme", &prefers_dark,
                 "gtk-theme-name", &name, nullptr);
    GText theme(name);
    bool is_dark = prefers_dark || ascii_lower(name ? name : "").ends_with("-dark"); // "Adwaita-dark"
    return is_dark ? "dark" : "light";
}

class RealGtkShell : public GtkShell
{
public:
    explicit RealGtkShell(Options options) : m_options(std::move(options)) {}

    Result<> start()
    {
        m_files = TRY(FileServer::start(m_scope));
        GObjectHandle<WebKitWebsiteDataManager> storage(webkit_website_data_manager_new(
            "base-data-directory", (m_options.storage / "data").c_str(), "base-cache-directory",
            (m_options.storage / "cache").c_str(), nullptr));
        keep_web_cookies(storage.get(), m_options.storage / "cookies.sqlite");
        m_web = webkit_web_context_new_with_website_data_manager(storage.get());
        webkit_web_context_register_uri_scheme(
            m_web, "lumastra",
            [](WebKitURISchemeRequest* request, gpointer self) {
                static_cast<RealGtkShell*>(self)->answer_page(request);
            },
            this, nullptr);
        webkit_security_manager_register_uri_scheme_as_cors_enabled(
            webkit_web_context_get_security_manager(m_web), "lumastra");
        if (m_options.automation)
            allow_automation();
        return {};
    }

    int run(Handlers handlers) override
    {
        m_handlers = std::move(handlers);
        set_event_receiver([this](std::string_view name, const JsonRecord& payload) {
            post_to_gtk([this, name = std::string(name), json = json_text(payload)] {
                for (const auto& window : m_windows)
                    if (window->shows_our_page())
                        deliver_event(window->view, name, json);
            });
        });
        // Whoever sends these has no use for a question.
        for (int signal : {SIGHUP, SIGINT, SIGTERM})
            g_unix_signal_add(signal, G_SOURCE_FUNC(on_end_signal), this);
        gtk_main();
        set_event_receiver(nullptr);
        for (const auto& window : m_windows) // gone for the user, whatever else the end takes
            gtk_widget_hide(GTK_WIDGET(window->widget));
        gdk_display_flush(gdk_display_get_default());
        return m_exit_code;
    }

    void create_window(WindowOptions options) override
    {
        post_to_gtk([this, options = std::move(options)]() mutable { build_window(std::move(options)); });
    }
    bool has_window(std::string_view label) override
    {
        return ask_gtk([&] { return find(label) != nullptr; });
    }
    void focus_window(std::string_view label) override
    {
        with_window(label, [](Window& window) { gtk_window_present(window.widget); });
    }
    void close_window(std::string_view label) override
    {
        with_window(label, [](Window& window) { gtk_window_close(window.widget); });
    }
    void destroy_window(std::string_view label) override
    {
        with_window(label, [](Window& window) { gtk_widget_destroy(GTK_WIDGET(window.widget)); });
    }
    void reload_window(std::string_view label) override
    {
        with_window(label, [](Window& window) { webkit_web_view_reload(window.view); });
    }

    std::vector<Rectangle> monitors() override
    {
        return ask_gtk([] {
            std::vector<Rectangle> places;
            GdkDisplay* display = gdk_display_get_default();
            for (int index = 0; index < gdk_display_get_n_monitors(display); index++) {
                GdkMonitor* monitor = gdk_display_get_monitor(display, index);
                GdkRectangle place;
                gdk_monitor_get_geometry(monitor, &place);
                places.insert(gdk_monitor_is_primary(monitor) ? places.begin() : places.end(),
                              {place.x, place.y, place.width, place.height});
            }
            return places;
        });
    }
    WindowFacts window_facts(std::string_view label) override
    {
        return ask_gtk([&] {
            Window* window = find(label);
            return window ? facts_of(*window) : WindowFacts{};
        });
    }
    void send_event(std::string_view label, std::string_view name, const JsonRecord& payload) override
    {
        post_to_gtk([this, label = std::string(label), name = std::string(name), json = json_text(payload)] {
            if (Window* window = find(label); window && window->shows_our_page())
                deliver_event(window->view, name, json);
        });
    }

    void announce(std::string_view label, const std::string& text) override
    {
        post_to_gtk([this, label = std::string(label), text] {
            if (Window* window = find(label))
                announce_beside(GTK_WIDGET(window->view), text);
        });
    }

    Result<std::vector<WebCookie>> web_cookies() override { return read_web_cookies(m_web); }
    void delete_web_cookie(const WebCookie& cookie) override { ::delete_web_cookie(m_web, cookie); }

    void show_message(const std::string& title, const std::string& text) override
    {
        auto main_window = [this] {
            Window* main = find(MAIN_WINDOW);
            return main ? main->widget : nullptr;
        };
        show_message_box(main_window, title, text);
    }
    std::vector<fs::path> show_file_dialog(const FileDialog& dialog) override { return choose_files(dialog); }

    void allow_file(const fs::path& file) override { m_scope.allow_file(file); }
    void allow_directory(const fs::path& folder, bool recursive) override
    {
        m_scope.allow_directory(folder, recursive);
    }

    Result<> open_url(const std::string& url) override { return open_with_default_program(url); }
    Result<> open_directory(const fs::path& folder) override
    {
        GText uri(g_filename_to_uri(fs::absolute(folder).c_str(), nullptr, nullptr));
        return open_with_default_program(uri ? uri.get() : "");
    }
    void set_taskbar_progress(std::optional<double> fraction) override { show_launcher_progress(fraction); }
    std::string system_theme() override
    {
        std::optional<std::string> preferred = desktop_theme();
        return preferred ? *preferred : ask_gtk(look_of_gtk);
    }

    void request_exit(int code) override
    {
        post_to_gtk([this, code] {
            if (!m_is_ending && m_handlers.may_exit(code)) {
                m_page_may_stay = true;
                end(code);
            }
        });
    }

private:
    Window* find(std::string_view label)
    {
        auto found =
            std::ranges::find(m_windows, label, [](const auto& window) { return window->options.label; });
        return found == m_windows.end() ? nullptr : found->get();
    }
    Window* find(GtkWidget* widget)
    {
        auto found = std::ranges::find(m_windows, GTK_WINDOW(widget),
                                       [](const auto& window) { return window->widget; });
        return found == m_windows.end() ? nullptr : found->get();
    }
    void with_window(std::string_view label, void (*work)(Window&))
    {
        post_to_gtk([this, label = std::string(label), work] {
            if (Window* window = find(label))
                work(*window);
        });
    }

    void end(int code)
    {
        if (std::exchange(m_is_ending, true))
            return;
        m_exit_code = code;
        save_last_words();
    }
    void save_last_words();
    void end_main_loop()
    {
        for (const auto& window : m_windows)
            window->end_rest_timer();
        gtk_main_quit();
    }

    void build_window(WindowOptions options);
    WebKitWebView* new_page_view(const std::string& label);
    static void open_page(const Window& window)
    {
        webkit_web_view_load_uri(window.view, (PAGE_ORIGIN + window.options.page).c_str());
    }
    void connect_window(Window& window);
    void answer_page(WebKitURISchemeRequest* request);
    void allow_automation();

    // Handlers of GTK's signals, all on the GTK thread.
    static void on_automation_started(WebKitWebContext*, WebKitAutomationSession*, gpointer self);
    static WebKitWebView* on_driver_wants_view(WebKitAutomationSession*, gpointer self);
    static gboolean on_configure(GtkWidget*, GdkEventConfigure*, Window*);
    static gboolean on_rest(Window*);
    static gboolean on_state(GtkWidget*, GdkEventWindowState*, Window*);
    static gboolean on_close(GtkWidget*, GdkEvent*, RealGtkShell*);
    static void on_destroyed(GtkWidget*, RealGtkShell*);
    static void on_dragged_data(GtkWidget*, GdkDragContext*, int x, int y, GtkSelectionData*, guint info,
                                guint time, gpointer);
    static void on_title(WebKitWebView*, GParamSpec*, GtkWindow*);
    static void on_page_crashed(WebKitWebView*, WebKitWebProcessTerminationReason, RealGtkShell*);
    static gboolean on_end_signal(RealGtkShell*);
    static gboolean on_context_menu(WebKitWebView*, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult* place,
                                    gpointer);
    static gboolean on_navigation(WebKitWebView*, WebKitPolicyDecision*, WebKitPolicyDecisionType,
                                  RealGtkShell*);

    Options m_options;
    Handlers m_handlers;
    FileScope m_scope;
    std::unique_ptr<FileServer> m_files; // declared behind the scope that it asks
    WebKitWebContext* m_web = nullptr;
    std::vector<std::unique_ptr<Window>> m_windows; // used on the GTK thread alone
    std::vector<gint64> m_page_crashes;             // when, in microseconds; only the latest
    int m_exit_code = 0;
    guint m_last_words_timer = 0;
    bool m_is_ending = false, m_page_may_stay = false;
};

void RealGtkShell::answer_page(WebKitURISchemeRequest* request)
{
    auto reply = answer_page_request(webkit_uri_scheme_request_get_path(request), m_files->origin());
    if (!reply) {
        GErrorHandle error(g_error_new(g_quark_from_static_string("lumastra"), 404, "Not found"));
        return webkit_uri_scheme_request_finish_error(request, error.get());
    }
    auto size = static_cast<gssize>(reply->body.size());
    GObjectHandle<GInputStream> stream(
        g_memory_input_stream_new_from_data(g_memdup2(reply->body.data(), reply->body.size()), size, g_free));
    GObjectHandle<WebKitURISchemeResponse> response(webkit_uri_scheme_response_new(stream.get(), size));
    webkit_uri_scheme_response_set_content_type(response.get(), reply->content_type.c_str());
    SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    if (!reply->policy.empty())
        soup_message_headers_append(headers, "Content-Security-Policy", reply->policy.c_str());
    webkit_uri_scheme_response_set_http_headers(response.get(), headers); // takes the headers
    webkit_uri_scheme_request_finish_with_response(request, response.get());
}

// The driver steers the windows that are there and opens none of its own.
void RealGtkShell::allow_automation()
{
    webkit_web_context_set_automation_allowed(m_web, true);
    g_signal_connect(m_web, "automation-started", G_CALLBACK(on_automation_started), this);
}

void RealGtkShell::on_automation_started(WebKitWebContext*, WebKitAutomationSession* session, gpointer self)
{
    WebKitApplicationInfo* info = webkit_application_info_new();
    webkit_application_info_set_name(info, "Lumastra");
    webkit_automation_session_set_application_info(session, info);
    webkit_application_info_unref(info);
    g_signal_connect(session, "create-web-view", G_CALLBACK(on_driver_wants_view), self);
}

WebKitWebView* RealGtkShell::on_driver_wants_view(WebKitAutomationSession*, gpointer self)
{
    Window* main = static_cast<RealGtkShell*>(self)->find(MAIN_WINDOW);
    return main ? main->view : nullptr;
}

// The page may still hold what the user typed a moment ago. One that does not answer cannot keep the program;
// one that cannot save it asks what to do, unless a signal ends us.
void RealGtkShell::save_last_words()
{
    Window* main = find(MAIN_WINDOW);
    if (!main)
        return end_main_loop();
    auto on_time_over = [](gpointer data) -> gboolean {
        auto* self = static_cast<RealGtkShell*>(data);
        self->m_last_words_timer = 0;
        self->end_main_loop();
        return G_SOURCE_REMOVE;
    };
    auto on_saved = [](GObject* view, GAsyncResult* result, gpointer data) {
        auto* self = static_cast<RealGtkShell*>(data);
        bool is_refused = false;
        if (GObjectHandle<JSCValue> value{webkit_web_view_call_async_javascript_function_finish(
                WEBKIT_WEB_VIEW(view), result, nullptr)})
            is_refused = jsc_value_is_boolean(value.get()) && !jsc_value_to_boolean(value.get());
        if (!is_refused || !self->m_page_may_stay || self->m_last_words_timer == 0)
            return self->end_main_loop();
        g_source_remove(std::exchange(self->m_last_words_timer, 0));
        self->m_is_ending = false;
        log_warn(LOG, "[Window] The page holds what cannot be saved; staying open");
    };
    m_last_words_timer = g_timeout_add(TIME_FOR_LAST_WORDS_MS, on_time_over, this);
    webkit_web_view_call_async_javascript_function(main->view, "return await window.saveLastWords?.()", -1,
                                                   nullptr, nullptr, nullptr, nullptr, on_saved, this);
}

// Until its page has drawn itself, a window shows its own colour.
void darken(GtkWindow* window, WebKitWebView* view)
{
    GObjectHandle<GtkCssProvider> style(gtk_css_provider_new());
    gtk_css_provider_load_from_data(style.get(), fmt::format("window {{ background: {}; }}", DARK).c_str(),
                                    -1, nullptr);
    gtk_style_context_add_provider(gtk_widget_get_style_context(GTK_WIDGET(window)),
                                   GTK_STYLE_PROVIDER(style.get()), GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    GdkRGBA color;
    gdk_rgba_parse(&color, DARK);
    webkit_web_view_set_background_color(view, &color);
}

void RealGtkShell::build_window(WindowOptions options)
{
    Window& window = *m_windows.emplace_back(std::make_unique<Window>());
    window.options = std::move(options);
    const WindowOptions& wanted = window.options;

    window.widget = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
    gtk_window_set_title(window.widget, wanted.title.c_str());
    gtk_window_set_default_size(window.widget, wanted.width, wanted.height);
    gtk_widget_set_size_request(GTK_WIDGET(window.widget), wanted.least_width, wanted.least_height);
    if (wanted.position)
        gtk_window_move(window.widget, wanted.position->first, wanted.position->second);
    else
        gtk_window_set_position(window.widget, GTK_WIN_POS_CENTER);
    if (wanted.maximized)
        gtk_window_maximize(window.widget);

    window.view = window.shows_our_page() ? new_page_view(wanted.label)
                                          : new_site_view(m_web, wanted.site, m_options.automation);
    if (wanted.starts_dark)
        darken(window.widget, window.view);
    connect_window(window);
    GtkWidget* content = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0); // the view and what is announced beside it
    gtk_box_pack_start(GTK_BOX(content), GTK_WIDGET(window.view), true, true, 0);
    gtk_container_add(GTK_CONTAINER(window.widget), content);
    if (window.shows_our_page())
        open_page(window);
    gtk_widget_show_all(GTK_WIDGET(window.widget));
}

WebKitWebView* RealGtkShell::new_page_view(const std::string& label)
{
    GObjectHandle<WebKitUserContentManager> bridge(new_page_bridge(
        label, m_files->prefix(), [this](PageCall call) { m_handlers.on_call(std::move(call)); }));
    // Films start by script, as in the preview window that takes over from the editor.
    GObjectHandle<WebKitWebsitePolicies> policies(
        webkit_website_policies_new_with_policies("autoplay", WEBKIT_AUTOPLAY_ALLOW, nullptr));
    return WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", m_web, "user-content-manager",
                                        bridge.get(), "is-controlled-by-automation", m_options.automation,
                                        "website-policies", policies.get(), nullptr));
}

void RealGtkShell::connect_window(Window& window)
{
    g_signal_connect(window.widget, "configure-event", G_CALLBACK(on_configure), &window);
    g_signal_connect(window.widget, "window-state-event", G_CALLBACK(on_state), &window);
    g_signal_connect(window.widget, "delete-event", G_CALLBACK(on_close), this);
    g_signal_connect(window.widget, "destroy", G_CALLBACK(on_destroyed), this);
    g_signal_connect(window.view, "web-process-terminated", G_CALLBACK(on_page_crashed), this);
    if (!window.shows_our_page())
        return;
    g_signal_connect(window.view, "notify::title", G_CALLBACK(on_title), window.widget);
    g_signal_connect(window.view, "decide-policy", G_CALLBACK(on_navigation), this);
    g_signal_connect(window.view, "drag-data-received", G_CALLBACK(on_dragged_data), nullptr);
    g_signal_connect(window.view, "context-menu", G_CALLBACK(on_context_menu), nullptr);
}

// Comes while files are still held over the page: its own events for them tell no paths.
void RealGtkShell::on_dragged_data(GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, guint,
                                   guint, gpointer)
{
    GTexts addresses(gtk_selection_data_get_uris(data));
    if (!addresses)
        return;
    JsonRecord paths = JsonRecord::array();
    for (char** address = addresses.get(); *address; ++address)
        if (GText path{g_filename_from_uri(*address, nullptr, nullptr)})
            paths.push_back(path.get());
    emit_event("files-dragged", {{"paths", paths}});
}

// Pages title themselves in the user's language.
void RealGtkShell::on_title(WebKitWebView* view, GParamSpec*, GtkWindow* window)
{
    if (const char* title = webkit_web_view_get_title(view); title && *title)
        gtk_window_set_title(window, title);
}

gboolean RealGtkShell::on_configure(GtkWidget* widget, GdkEventConfigure*, Window* window)
{
    gtk_window_get_position(GTK_WINDOW(widget), &window->place.x, &window->place.y);
    gtk_window_get_size(GTK_WINDOW(widget), &window->place.width, &window->place.height);
    if (window->rest_timer)
        g_source_remove(window->rest_timer);
    window->rest_timer = g_timeout_add(TIME_TO_REST_MS, G_SOURCE_FUNC(on_rest), window);
    return false;
}

gboolean RealGtkShell::on_rest(Window* window)
{
    window->rest_timer = 0;
    window->report_place();
    return G_SOURCE_REMOVE;
}

gboolean RealGtkShell::on_state(GtkWidget*, GdkEventWindowState* event, Window* window)
{
    window->state = event->new_window_state;
    return false;
}

gboolean RealGtkShell::on_close(GtkWidget* widget, GdkEvent*, RealGtkShell* shell)
{
    Window* window = shell->find(widget);
    if (!window)
        return false;
    window->report(WindowEvent::CloseRequested);
    if (window->options.label != MAIN_WINDOW)
        return false;
    shell->request_exit(0); // the window stays until the program really ends
    return true;
}

void RealGtkShell::on_destroyed(GtkWidget* widget, RealGtkShell* shell)
{
    auto found = std::ranges::find(shell->m_windows, GTK_WINDOW(widget),
                                   [](const auto& window) { return window->widget; });
    if (found == shell->m_windows.end())
        return;
    std::unique_ptr<Window> gone = std::move(*found);
    shell->m_windows.erase(found);
    if (gone->rest_timer)
        g_source_remove(gone->rest_timer);
    gone->report(WindowEvent::Destroyed);
}

// The window would stay empty. What runs in the program goes on; the main page finds it again, and opens the
// others anew.
void RealGtkShell::on_page_crashed(WebKitWebView* view, WebKitWebProcessTerminationReason reason,
                                   RealGtkShell* shell)
{
    Window* window = shell->find(gtk_widget_get_toplevel(GTK_WIDGET(view)));
    if (!window)
        return;
    log_error(LOG, "[Window] The process behind the window \"{}\" ended (reason {})", window->options.label,
              int(reason));
    if (window->options.label != MAIN_WINDOW)
        return gtk_window_close(window->widget);

    std::vector<gint64>& crashes = shell->m_page_crashes;
    std::erase_if(crashes,
                  [now = g_get_monotonic_time()](gint64 time) { return now - time > CRASHES_COUNT_FOR_US; });
    crashes.push_back(g_get_monotonic_time());
    if (crashes.size() <= MOST_PAGE_CRASHES) {
        // One that never came has nothing that could be loaded again.
        WebKitBackForwardList* shown = webkit_web_view_get_back_forward_list(view);
        return webkit_back_forward_list_get_current_item(shown) ? webkit_web_view_reload(view)
                                                                : open_page(*window);
    }

    crashes.clear();
    ask_after_crashes(window->widget, [shell](AfterCrashes answer) {
        // The start page, since the one that showed may be the reason. It also asks before work is given up.
        if (Window* main = shell->find(MAIN_WINDOW))
            open_page(*main);
        if (answer == AfterCrashes::Quit)
            shell->request_exit(0);
    });
}

gboolean RealGtkShell::on_end_signal(RealGtkShell* shell)
{
    log_info(LOG, "[Window] Asked to end by a signal");
    shell->m_page_may_stay = false;
    shell->end(0);
    return G_SOURCE_CONTINUE;
}

// A right click offers what helps with texts. Elsewhere the web view would offer to reload the page, which
// forgets what a form holds.
gboolean RealGtkShell::on_context_menu(WebKitWebView*, WebKitContextMenu*, GdkEvent*,
                                       WebKitHitTestResult* place, gpointer)
{
    return !webkit_hit_test_result_context_is_editable(place) &&
           !webkit_hit_test_result_context_is_selection(place);
}

// Our windows show our pages alone; an address from elsewhere opens in the user's browser.
gboolean RealGtkShell::on_navigation(WebKitWebView*, WebKitPolicyDecision* decision,
                                     WebKitPolicyDecisionType type, RealGtkShell* shell)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
        return false;
    auto* action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    std::string uri = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION &&
        (uri.starts_with(PAGE_ORIGIN) || uri.starts_with("about:")))
        return false;
    webkit_policy_decision_ignore(decision);
    if (is_link(uri) && webkit_navigation_action_is_user_gesture(action))
        if (Result<> opened = shell->open_url(uri); !opened)
            log_warn(LOG, "[Window] Failed to open {}: {}", uri, opened.error());
    return true;
}

// The graphics library's cache is a sparse file that the page's process maps: on a full disk it would die of
// the first write. Without any, a start takes half a second longer where there is no graphics card.
void keep_graphics_cache_in_memory()
{
    if (auto until_logout = environment_variable("XDG_RUNTIME_DIR"))
        ::setenv("MESA_SHADER_CACHE_DIR", (*until_logout + "/lumastra").c_str(), 0);
    else
        ::setenv("MESA_SHADER_CACHE_DISABLE", "true", 0);
}

}

Result<std::unique_ptr<GtkShell>> GtkShell::open(Options options)
{
    g_set_prgname("lumastra"); // by which the desktop finds the icon of a window
    keep_graphics_cache_in_memory();
    if (!gtk_init_check(nullptr, nullptr))
        return failure("Lumastra needs a display: start it in a desktop session");
    set_window_icon();
    auto shell = std::make_unique<RealGtkShell>(std::move(options));
    TRY(shell->start());
    return shell;
}
