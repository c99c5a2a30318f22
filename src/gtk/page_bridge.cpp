#include "gtk/page_bridge.h"

#include <memory>

#include "base/glib_handles.h"
#include "gtk/gtk_thread.h"

namespace {

// A message is the command's name, a line feed and the arguments; an answer begins with "+" or "-".
// It comes as the message's failure, the only reply that WebKit takes as plain text.
constexpr const char* HOST_OBJECT = R"(
(() => {{
    const channel = window.webkit.messageHandlers.lumastra;
    const isBytes = (value) => value instanceof ArrayBuffer || ArrayBuffer.isView(value);

    async function invoke(command, args = {{}}) {{
        const message = `${{command}}\n${{isBytes(args) ? "" : JSON.stringify(args)}}`;
        const answer = await channel.postMessage(message).catch((reply) => reply.message);
        if (answer[0] === "-") throw answer.slice(1);
        return JSON.parse(answer.slice(1));
    }}
    async function listen(event, handler) {{
        const receive = ({{ detail }}) => handler({{ event, payload: JSON.parse(detail) }});
        window.addEventListener(`lumastra:${{event}}`, receive);
        invoke("plugin:event|listen", {{ event }}).catch(() => {{}}); // for events that wait for a page
        return () => window.removeEventListener(`lumastra:${{event}}`, receive);
    }}
    const convertFileSrc = (path) => `{}${{encodeURIComponent(path)}}`;

    Object.defineProperty(window, "lumastra", {{ value: Object.freeze({{ invoke, listen, convertFileSrc }}) }});
}})();
)";

struct Bridge {
    std::string window;
    std::function<void(PageCall)> on_call;
};

gboolean on_message(WebKitUserContentManager*, JSCValue* message, WebKitScriptMessageReply* reply,
                    gpointer data)
{
    auto* bridge = static_cast<Bridge*>(data);
    std::string text = GText(jsc_value_to_string(message)).get();
    std::size_t end = std::min(text.find('\n'), text.size());
    std::string arguments = text.substr(std::min(end + 1, text.size()));

    // Nothing of JavaScript may be kept until the answer: WebKit drops its engine in this process when idle
    // and starts another, and two of them destroy each other's memory.
    webkit_script_message_reply_ref(reply);
    auto answer = [reply](Result<std::string> json) {
        post_to_gtk([reply, text = json ? "+" + *json : "-" + json.error()] {
            webkit_script_message_reply_return_error_message(reply, text.c_str());
            webkit_script_message_reply_unref(reply);
        });
    };
    bridge->on_call({text.substr(0, end), std::move(arguments), bridge->window, Reply(std::move(answer))});
    return true;
}

}

WebKitUserContentManager* new_page_bridge(std::string window, std::string_view file_prefix,
                                          std::function<void(PageCall)> on_call)
{
    WebKitUserContentManager* manager = webkit_user_content_manager_new();
    std::string script = fmt::format(HOST_OBJECT, file_prefix);
    const char* pages[] = {"lumastra://localhost/*", nullptr};
    WebKitUserScript* host_object =
        webkit_user_script_new(script.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                               WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, pages, nullptr);
    webkit_user_content_manager_add_script(manager, host_object);
    webkit_user_script_unref(host_object);
    g_signal_connect_data(
        manager, "script-message-with-reply-received::lumastra", G_CALLBACK(on_message),
        new Bridge{std::move(window), std::move(on_call)},
        [](gpointer data, GClosure*) { delete static_cast<Bridge*>(data); }, GConnectFlags(0));
    webkit_user_content_manager_register_script_message_handler_with_reply(manager, "lumastra", nullptr);
    return manager;
}

void deliver_event(WebKitWebView* view, std::string_view name, std::string_view payload_json)
{
    GVariantDict arguments;
    g_variant_dict_init(&arguments, nullptr);
    g_variant_dict_insert(&arguments, "name", "s", fmt::format("lumastra:{}", name).c_str());
    g_variant_dict_insert(&arguments, "detail", "s", std::string(payload_json).c_str());
    webkit_web_view_call_async_javascript_function(
        view, "window.dispatchEvent(new CustomEvent(name, { detail }))", -1, g_variant_dict_end(&arguments),
        nullptr, nullptr, nullptr, nullptr, nullptr);
}
