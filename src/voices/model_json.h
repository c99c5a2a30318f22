// The JSON files of model folders, read strictly into typed records: a declared member that is missing, given
// twice or of another type is a failure that names the member and ends with its place in the file. Members
// that a record does not declare are skipped. A record lists its members in one overload:
//
//     Result<> read_node(const JsonNode& node, CodecConfig& out)
//     {
//         return read_record(node, required("sample_rate", out.sample_rate), optional("channels",
//         out.channels));
//     }
//     auto config = TRY(read_model_json<CodecConfig>(text));
#pragma once

#include <concepts>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// A value as it stands in the file, with repeated members and its place.
struct JsonNode {
    std::string key;                // when it is a member of an object
    Json value;                     // an empty one for arrays and objects
    std::vector<JsonNode> children; // elements or members, in the order of the file
    std::size_t line = 0, column = 0;
};

Result<JsonNode> parse_json_nodes(std::string_view text);

[[nodiscard]] std::unexpected<ErrorText> failure_at(const JsonNode& node, std::string_view reason);

template <class T>
requires(std::integral<T> || std::floating_point<T> ||
         std::same_as<T, std::string>) Result<> read_node(const JsonNode& node, T& out)
{
    if (Result<> read = from_json_strict(node.value, out); !read)
        return failure_at(node, read.error());
    return {};
}

template <class T>
Result<> read_node(const JsonNode& node, std::vector<T>& out)
{
    if (!node.value.is_array())
        return failure_at(node, "expected a list, not " + describe_json(node.value));
    for (const JsonNode& element : node.children)
        TRY(read_node(element, out.emplace_back()));
    return {};
}

// An open table: of a name given twice the last counts.
template <class T>
Result<> read_node(const JsonNode& node, std::map<std::string, T>& out)
{
    if (!node.value.is_object())
        return failure_at(node, "expected a table, not " + describe_json(node.value));
    for (const JsonNode& member : node.children)
        TRY(read_node(member, out[member.key] = T{}));
    return {};
}

// For members whose null means that they are absent.
template <class T>
Result<> read_node(const JsonNode& node, std::optional<T>& out)
{
    if (node.value.is_null())
        return {};
    return read_node(node, out.emplace());
}

template <class T>
struct JsonMember {
    std::string_view key;
    T& out;
    bool is_required = false;
    bool may_be_null = false;
};
template <class T>
JsonMember<T> required(std::string_view key, T& out)
{
    return {.key = key, .out = out, .is_required = true};
}
template <class T>
JsonMember<T> optional(std::string_view key, T& out) // keeps its value when absent
{
    return {.key = key, .out = out};
}
template <class T>
JsonMember<T> nullable(std::string_view key, T& out) // keeps it for null as well
{
    return {.key = key, .out = out, .may_be_null = true};
}

// The member of that name; null when it is absent and may be.
Result<const JsonNode*> find_member(const JsonNode& object, std::string_view key, bool is_required);

template <class T>
Result<> read_member(const JsonNode& object, const JsonMember<T>& member)
{
    const JsonNode* found = TRY(find_member(object, member.key, member.is_required));
    if (found && !(member.may_be_null && found->value.is_null()))
        TRY(read_node(*found, member.out));
    return {};
}

template <class... T>
Result<> read_record(const JsonNode& node, const JsonMember<T>&... members)
{
    if (!node.value.is_object())
        return failure_at(node, "expected a record, not " + describe_json(node.value));
    Result<> read;
    static_cast<void>(((read = read_member(node, members)) && ...));
    return read;
}

template <class T>
Result<T> read_model_json(std::string_view text)
{
    T out;
    JsonNode node = TRY(parse_json_nodes(text));
    TRY(read_node(node, out));
    return out;
}
