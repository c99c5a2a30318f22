#include "gtk/site_view.h"

namespace {

// Sites stay among sites: the program's own pages are not theirs to show. What wants a window of its own,
// such as the sign-in by another service, shows in this one.
gboolean on_site_navigation(WebKitWebView* view, WebKitPolicyDecision* decision,
                            WebKitPolicyDecisionType type, gpointer)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
        return false;
    auto* action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    std::string uri = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    bool is_web = uri.starts_with("https://") || uri.starts_with("http://");
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && (is_web || uri.starts_with("about:")))
        return false;
    webkit_policy_decision_ignore(decision);
    if (type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION && is_web)
        webkit_web_view_load_uri(view, uri.c_str());
    return true;
}

}

WebKitWebView* new_site_view(WebKitWebContext* web, const std::string& address, bool automation)
{
    auto* view = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", web,
                                              "is-controlled-by-automation", automation, nullptr));
    g_signal_connect(view, "decide-policy", G_CALLBACK(on_site_navigation), nullptr);
    webkit_web_view_load_uri(view, address.c_str());
    return view;
}
