#include "gtk/desktop.h"

#include <filesystem>

#include <unistd.h>

#include "base/glib_handles.h"
#include "base/system.h"

namespace {

constexpr int ANSWER_TIME_MS = 500;
constexpr const char* DESKTOP_FILE = "lumastra.desktop";

// Nothing without a running bus: asking for one anyway would start one.
GObjectHandle<GDBusConnection> session_bus()
{
    std::string usual = fmt::format("/run/user/{}/bus", ::getuid());
    if (!environment_variable("DBUS_SESSION_BUS_ADDRESS") && !std::filesystem::exists(usual))
        return nullptr;
    return GObjectHandle<GDBusConnection>(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
}

}

Result<> open_with_default_program(const std::string& uri)
{
    GError* error = nullptr;
    if (g_app_info_launch_default_for_uri(uri.c_str(), nullptr, &error))
        return {};
    GErrorHandle released(error);
    return std::unexpected(ErrorText(error->message));
}

std::optional<std::string> desktop_theme()
{
    constexpr std::uint32_t PREFERS_DARK = 1;
    constexpr std::uint32_t PREFERS_LIGHT = 2;
    std::uint32_t scheme = 0;
    if (GObjectHandle<GDBusConnection> bus = session_bus()) {
        GVariantHandle answer(g_dbus_connection_call_sync(
            bus.get(), "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
            "org.freedesktop.portal.Settings", "Read",
            g_variant_new("(ss)", "org.freedesktop.appearance", "color-scheme"), G_VARIANT_TYPE("(v)"),
            G_DBUS_CALL_FLAGS_NONE, ANSWER_TIME_MS, nullptr, nullptr));
        if (answer) {
            GVariantHandle value(g_variant_get_child_value(answer.get(), 0));
            while (g_variant_is_of_type(value.get(), G_VARIANT_TYPE_VARIANT)) // more than one around it
                value.reset(g_variant_get_variant(value.get()));
            if (g_variant_is_of_type(value.get(), G_VARIANT_TYPE_UINT32))
                scheme = g_variant_get_uint32(value.get());
        }
    }
    if (scheme == PREFERS_DARK)
        return "dark";
    if (scheme == PREFERS_LIGHT)
        return "light";
    return {};
}

void show_launcher_progress(std::optional<double> fraction)
{
    GObjectHandle<GDBusConnection> bus = session_bus();
    if (!bus)
        return;
    GVariantDict state;
    g_variant_dict_init(&state, nullptr);
    g_variant_dict_insert(&state, "progress-visible", "b", fraction.has_value());
    g_variant_dict_insert(&state, "progress", "d", fraction.value_or(0));
    g_dbus_connection_emit_signal(
        bus.get(), nullptr, "/com/lumastra/launcher", "com.canonical.Unity.LauncherEntry", "Update",
        g_variant_new("(s@a{sv})", fmt::format("application://{}", DESKTOP_FILE).c_str(),
                      g_variant_dict_end(&state)),
        nullptr);
}
