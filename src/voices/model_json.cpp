/*
 * Turns JSON text into a tree of nodes that know their line and column, for errors that point into
 * the file. The text is parsed twice: first to refuse bad input, then as events, while WatchedText
 * counts the characters that the library takes and NodeBuilder hangs the values into the tree.
 * Repeated members survive as separate nodes, which lets find_member refuse them.
 */
#include "voices/model_json.h"

#include <iterator>

namespace {

// Columns count bytes from 1; 0 means that nothing of the line has been read yet, as right after a
// line break.
struct Place {
    std::size_t line = 1, column = 0;
};
struct Places {
    Place last, last_but_one; // of the characters read
};

// Lets the library read a text and tells how far it has come.
class WatchedText
{
public:
    using iterator_category = std::input_iterator_tag;
    using value_type = char;
    using difference_type = std::ptrdiff_t;
    using pointer = const char*;
    using reference = const char&;

    WatchedText(const char* at, Places* places) : m_at(at), m_places(places) {}
    reference operator*() const { return *m_at; }
    WatchedText& operator++()
    {
        auto [line, column] = m_places->last_but_one = m_places->last;
        m_places->last = *m_at++ == '\n' ? Place{line + 1, 0} : Place{line, column + 1};
        return *this;
    }
    bool operator==(const WatchedText& other) const { return m_at == other.m_at; }

private:
    const char* m_at;
    // Shared through a pointer because the library copies its iterators; a count inside the
    // iterator would be lost with the copy.
    Places* m_places;
};

// An event that returns false ends the parse. A member's name arrives before its value and waits
// in m_key until add() takes it.
class NodeBuilder : public nlohmann::json_sax<Json>
{
public:
    NodeBuilder(JsonNode& root, const Places& places) : m_root(root), m_places(places) {}

    bool null() override { return add(nullptr, m_places.last); }
    bool boolean(bool value) override { return add(value, m_places.last); }
    bool string(string_t& value) override { return add(value, m_places.last); }
    // The character behind a number is read with it.
    bool number_integer(number_integer_t value) override { return add(value, m_places.last_but_one); }
    // In `{"a":12}` the brace at column 8 has been read when 12 is reported, so the number is
    // placed at column 7, its last figure.
    bool number_unsigned(number_unsigned_t value) override { return add(value, m_places.last_but_one); }
    bool number_float(number_float_t value, const string_t&) override
    {
        return add(value, m_places.last_but_one);
    }
    bool binary(binary_t&) override { return false; }
    bool key(string_t& name) override
    {
        m_key = name;
        return true;
    }
    bool start_object(std::size_t) override { return open(Json::object()); }
    bool start_array(std::size_t) override { return open(Json::array()); }
    bool end_object() override { return close(); }
    bool end_array() override { return close(); }
    bool parse_error(std::size_t, const std::string&, const nlohmann::detail::exception&) override
    {
        return false;
    }

private:
    bool add(Json value, const Place& place)
    {
        // Without an open container the value is the root itself; otherwise it becomes the newest
        // child of the innermost one.
        m_newest = m_open.empty() ? &m_root : &m_open.back()->children.emplace_back();
        *m_newest = {std::move(m_key), std::move(value), {}, place.line, place.column};
        return true;
    }
    bool open(Json empty)
    {
        // Only the opening bracket has been read so far, so a container is placed where it begins,
        // whereas strings and numbers are placed where they end.
        add(std::move(empty), m_places.last);
        m_open.push_back(m_newest); // stays where it is until it is closed: only the innermost one grows
        return true;
    }
    bool close()
    {
        m_open.pop_back();
        return true;
    }

    JsonNode& m_root;
    const Places& m_places;
    JsonNode* m_newest = nullptr;
    std::vector<JsonNode*> m_open; // from the outermost inwards
    std::string m_key;
};

}

Result<JsonNode> parse_json_nodes(std::string_view text)
{
    TRY(parse_json(text)); // words its failures, and refuses endless nesting
    JsonNode root;
    Places places;
    NodeBuilder builder(root, places);
    // The result can be ignored, since text that does not parse has already returned above.
    Json::sax_parse(WatchedText(text.data(), &places), WatchedText(text.data() + text.size(), &places),
                    &builder);
    return root;
}

std::unexpected<ErrorText> failure_at(const JsonNode& node, std::string_view reason)
{
    // Elements of a list and the root have no key, so their failures start with the reason.
    return failure("{}{} at line {} column {}", node.key.empty() ? "" : fmt::format("`{}`: ", node.key),
                   reason, node.line, node.column);
}

Result<const JsonNode*> find_member(const JsonNode& object, std::string_view key, bool is_required)
{
    const JsonNode* found = nullptr;
    // Goes on after a hit, since only the rest of the list can show a duplicate; the failure then
    // points at the second one. The pointer returned leads into `object` and lives no longer than
    // it.
    for (const JsonNode& member : object.children) {
        if (member.key != key)
            continue;
        if (found)
            return failure_at(member, "duplicate field");
        found = &member;
    }
    if (!found && is_required)
        return failure_at(object, fmt::format("missing field `{}`", key));
    return found;
}
