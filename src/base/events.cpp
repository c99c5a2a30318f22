#include "base/events.h"

#include <memory>
#include <mutex>

namespace {

std::mutex receiver_lock;
std::shared_ptr<const EventReceiver> current_receiver; // guarded by receiver_lock

}

void set_event_receiver(EventReceiver receiver)
{
    auto next = receiver ? std::make_shared<const EventReceiver>(std::move(receiver)) : nullptr;
    std::lock_guard lock(receiver_lock);
    current_receiver = std::move(next);
}

void emit_event(std::string_view name, const JsonRecord& payload)
{
    std::unique_lock lock(receiver_lock);
    auto receiver = current_receiver;
    lock.unlock(); // the receiver may emit in turn
    if (receiver)
        (*receiver)(name, payload);
}
