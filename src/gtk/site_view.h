// A web view for pages of the net, such as a site's sign-in. It has no bridge to the program.
#pragma once

#include <string>

#include <webkit2/webkit2.h>

// Shares its cookies with the other views of `web`.
WebKitWebView* new_site_view(WebKitWebContext* web, const std::string& address, bool automation);
