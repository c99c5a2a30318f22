// Events for the front-end. Subjects emit them here and know no window.
#pragma once

#include <functional>
#include <string_view>

#include "base/json.h"

using EventReceiver = std::function<void(std::string_view name, const JsonRecord& payload)>;

// One receiver at a time: the window's bridge. Without one an event is lost, as without a listening page.
void set_event_receiver(EventReceiver receiver);
void emit_event(std::string_view name, const JsonRecord& payload);
