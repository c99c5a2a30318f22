// The progress bar on the program's entry in the taskbar.
#pragma once

#include <functional>
#include <optional>

// 0 to 100, or nothing to take the bar away. From any thread.
void set_taskbar_progress(std::optional<int> percent);

// Whoever owns the window sets the receiver; without one the call above does nothing.
void set_taskbar_receiver(std::function<void(std::optional<int> percent)> receiver);
