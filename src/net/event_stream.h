// Server-sent events: the text stream in which the service reports a long task.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>

struct StreamEvent {
    std::string event = "message";
    std::string data; // lines joined by '\n'
    std::string id;
};

// Fed with pieces as they arrive, cut anywhere; calls back for each whole event.
class EventStreamParser
{
public:
    explicit EventStreamParser(std::function<void(const StreamEvent&)> on_event)
        : m_on_event(std::move(on_event))
    {}
    // False when an event is larger than any that is meant: the stream is to be ended then.
    [[nodiscard]] bool feed(std::string_view piece);

private:
    void take_line(std::string_view line);
    std::function<void(const StreamEvent&)> m_on_event;
    std::string m_line;      // what came of the current line
    bool m_after_cr = false; // a "\n" that follows belongs to the "\r" before it
    bool m_first_line = true;
    StreamEvent m_event;
    bool m_has_data = false;
};
