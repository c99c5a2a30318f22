// The way out to the net for downloads: the user's own proxy, else the desktop's.
#pragma once

#include <string>

#include "base/process.h"
#include "download/download_settings.h"

// Adds HTTP_PROXY, HTTPS_PROXY and ALL_PROXY, in both letter cases, when the user's proxy is on. A SOCKS
// proxy alone serves for all.
void apply_proxy_environment(ProcessOptions& process, const ProxyConfig& proxy);

// Fails when a proxy that is on has been mistyped.
Result<> check_proxy(const ProxyConfig& proxy);

// For a client that fetches pictures: empty when the user has set none.
std::string choose_thumbnail_proxy(const ProxyConfig& proxy);
