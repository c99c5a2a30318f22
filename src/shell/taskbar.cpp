#include "shell/taskbar.h"

#include "base/guarded.h"

namespace {

Guarded<std::function<void(std::optional<int>)>> taskbar_receiver;

}

void set_taskbar_receiver(std::function<void(std::optional<int>)> receiver)
{
    taskbar_receiver.set(std::move(receiver));
}

void set_taskbar_progress(std::optional<int> percent)
{
    if (auto receiver = taskbar_receiver.copy())
        receiver(percent);
}
