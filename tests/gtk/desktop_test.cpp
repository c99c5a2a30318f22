#include "gtk/desktop.h"

#include <atomic>

#include <doctest/doctest.h>
#include <gio/gio.h>

namespace {

// A session bus of our own, with the desktop's portal on it that prefers one colour scheme.
class Portal
{
public:
    Portal() : m_bus(g_test_dbus_new(G_TEST_DBUS_NONE))
    {
        g_test_dbus_up(m_bus);
        // Answers in a thread of its own, since the asking one waits.
        m_thread = g_thread_new("portal", run, this);
        while (!m_ready)
            g_usleep(1000);
    }
    ~Portal()
    {
        g_main_loop_quit(m_loop);
        g_thread_join(m_thread);
        g_test_dbus_stop(m_bus);
        g_object_unref(m_bus);
    }
    std::atomic<guint32> color_scheme = 0;

private:
    static gpointer run(gpointer data)
    {
        auto* self = static_cast<Portal*>(data);
        GMainContext* context = g_main_context_new();
        g_main_context_push_thread_default(context);
        GDBusConnection* connection = g_dbus_connection_new_for_address_sync(
            g_test_dbus_get_bus_address(self->m_bus),
            GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
            nullptr, nullptr, nullptr);
        GDBusNodeInfo* info = g_dbus_node_info_new_for_xml(
            "<node><interface name='org.freedesktop.portal.Settings'><method name='Read'>"
            "<arg type='s' direction='in'/><arg type='s' direction='in'/><arg type='v' direction='out'/>"
            "</method></interface></node>",
            nullptr);
        static const GDBusInterfaceVTable table{.method_call = answer};
        g_dbus_connection_register_object(connection, "/org/freedesktop/portal/desktop", info->interfaces[0],
                                          &table, self, nullptr, nullptr);
        g_bus_own_name_on_connection(
            connection, "org.freedesktop.portal.Desktop", G_BUS_NAME_OWNER_FLAGS_NONE,
            [](GDBusConnection*, const char*, gpointer portal) {
                static_cast<Portal*>(portal)->m_ready = true;
            },
            nullptr, self, nullptr);
        self->m_loop = g_main_loop_new(context, false);
        g_main_loop_run(self->m_loop);
        g_dbus_node_info_unref(info);
        g_object_unref(connection);
        g_main_context_pop_thread_default(context);
        return nullptr;
    }
    static void answer(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant*,
                       GDBusMethodInvocation* call, gpointer self)
    {
        GVariant* scheme = g_variant_new_uint32(static_cast<Portal*>(self)->color_scheme);
        g_dbus_method_invocation_return_value(call, g_variant_new("(v)", g_variant_new_variant(scheme)));
    }
    GTestDBus* m_bus;
    GThread* m_thread;
    GMainLoop* m_loop = nullptr;
    std::atomic<bool> m_ready = false;
};

}

TEST_CASE("The theme is the desktop's, where it has a preference")
{
    ::unsetenv("DBUS_SESSION_BUS_ADDRESS");
    CHECK(!desktop_theme());
    Portal portal;
    CHECK(!desktop_theme());
    portal.color_scheme = 1;
    CHECK(desktop_theme() == "dark");
    portal.color_scheme = 2;
    CHECK(desktop_theme() == "light");
}
