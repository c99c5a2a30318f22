// The cookies of all web views, kept over restarts.
#pragma once

#include <filesystem>
#include <vector>

#include <webkit2/webkit2.h>

#include "shell/window_shell.h"

void keep_web_cookies(WebKitWebsiteDataManager* storage, const std::filesystem::path& file);

// Waits for the web view's answer, so never on the GTK thread.
Result<std::vector<WebCookie>> read_web_cookies(WebKitWebContext* web);
void delete_web_cookie(WebKitWebContext* web, const WebCookie& cookie);
