// Receives the events for the pages while it lives.
#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/events.h"

class EventCapture
{
public:
    EventCapture()
    {
        set_event_receiver([this](std::string_view name, const JsonRecord& payload) {
            std::lock_guard lock(m_lock);
            m_events.emplace_back(name, payload);
        });
    }
    ~EventCapture() { set_event_receiver(nullptr); }

    std::vector<std::pair<std::string, JsonRecord>> events() const
    {
        std::lock_guard lock(m_lock);
        return m_events;
    }
    std::vector<JsonRecord> payloads(std::string_view name) const
    {
        std::vector<JsonRecord> found;
        for (auto& [event, payload] : events())
            if (event == name)
                found.push_back(payload);
        return found;
    }

private:
    mutable std::mutex m_lock;
    std::vector<std::pair<std::string, JsonRecord>> m_events; // guarded by m_lock
};
