#include "net/event_stream.h"

bool EventStreamParser::feed(std::string_view piece)
{
    constexpr std::size_t LARGEST_EVENT = 64 << 20; // bytes
    for (char byte : piece) {
        if (byte == '\n' && m_after_cr) {
            m_after_cr = false;
            continue;
        }
        m_after_cr = byte == '\r';
        if (byte == '\n' || byte == '\r') {
            take_line(m_line);
            m_line.clear();
        } else {
            m_line.push_back(byte);
        }
    }
    return m_line.size() + m_event.data.size() <= LARGEST_EVENT;
}

void EventStreamParser::take_line(std::string_view line)
{
    constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
    if (std::exchange(m_first_line, false) && line.starts_with(BYTE_ORDER_MARK))
        line.remove_prefix(BYTE_ORDER_MARK.size());

    if (line.empty()) { // the event is whole
        std::string id = m_event.id;
        if (m_has_data) {
            m_event.data.pop_back(); // the line break behind the last line
            m_on_event(m_event);
        }
        m_event = StreamEvent{.id = std::move(id)};
        m_has_data = false;
        return;
    }
    std::size_t colon = line.find(':');
    std::string_view field = line.substr(0, colon);
    std::string_view value = colon == std::string_view::npos ? "" : line.substr(colon + 1);
    if (value.starts_with(' '))
        value.remove_prefix(1);
    if (field == "data") {
        m_event.data.append(value).push_back('\n');
        m_has_data = true;
    } else if (field == "event") {
        m_event.event = value.empty() ? "message" : value;
    } else if (field == "id") {
        m_event.id = value;
    }
}
