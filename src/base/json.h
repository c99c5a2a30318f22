// JSON in two kinds. `Json` keeps an object's members sorted by key: free objects such as project.json.
// `JsonRecord` keeps them as they were added: typed records with a fixed order of fields.
#pragma once

#include <concepts>
#include <cstdint>
#include <filesystem>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <nlohmann/json.hpp>

#include "base/result.h"

using Json = nlohmann::json;
using JsonRecord = nlohmann::ordered_json;

enum class RepeatedKeys { LastWins, Refuse };

// One value with nothing behind it, at most 127 levels deep. Typed records refuse repeated keys.
Result<Json> parse_json(std::string_view text, RepeatedKeys repeated = RepeatedKeys::LastWins);

// Bytes that are not UTF-8 become U+FFFD. The pretty form indents by two blanks.
std::string json_text(const Json& value);
std::string json_text(const JsonRecord& value);
std::string pretty_json_text(const Json& value);
std::string pretty_json_text(const JsonRecord& value);

// For a member that is always there.
template <class T>
JsonRecord or_null(const std::optional<T>& value)
{
    return value ? JsonRecord(*value) : JsonRecord(nullptr);
}

Result<Json> read_json_file(const std::filesystem::path& file,
                            RepeatedKeys repeated = RepeatedKeys::LastWins);

// For a record that will be written again: a missing file gives nothing; one that cannot be parsed is set
// aside under a ".corrupt-" name first, so that nothing replaces its bytes, and gives nothing too. Fails when
// the file cannot be read just now, or a damaged one could not be set aside: then the caller must not write.
Result<std::optional<Json>> read_json_or_set_aside(const std::filesystem::path& file);

// "integer `5`", "string \"x\"", "null": how error texts name a found value.
std::string describe_json(const Json& value);

// Strict readers: no conversion between types, no 1.0 for an integer, nothing out of range.
// `read_json_as<std::vector<int>>(value)`; a record type adds its own overload beside its definition:
// `Result<> from_json_strict(const Json&, Batch&)`.
Result<> from_json_strict(const Json& value, std::string& out);
Result<> from_json_strict(const Json& value, bool& out);
Result<> from_json_strict(const Json& value, double& out);
Result<> from_json_strict(const Json& value, float& out);
inline Result<> from_json_strict(const Json& value, Json& out)
{
    out = value;
    return {};
}
Result<std::int64_t> json_integer(const Json& value, std::int64_t least, std::uint64_t most,
                                  const char* type_name);

template <std::integral T>
requires(!std::same_as<T, bool>) Result<> from_json_strict(const Json& value, T& out)
{
    constexpr auto bits = sizeof(T) * 8;
    static const std::string name = fmt::format("{}{}", std::signed_integral<T> ? 'i' : 'u', bits);
    out = static_cast<T>(
        TRY(json_integer(value, static_cast<std::int64_t>(std::numeric_limits<T>::min()),
                         static_cast<std::uint64_t>(std::numeric_limits<T>::max()), name.c_str())));
    return {};
}

template <class T>
Result<> from_json_strict(const Json& value, std::vector<T>& out);

template <class T>
Result<> from_json_strict(const Json& value, std::optional<T>& out)
{
    out.reset();
    if (value.is_null())
        return {};
    TRY(from_json_strict(value, out.emplace()));
    return {};
}

template <class T>
Result<> from_json_strict(const Json& value, std::vector<T>& out)
{
    if (!value.is_array())
        return failure("invalid type: {}, expected a sequence", describe_json(value));
    out.clear();
    for (const Json& element : value)
        TRY(from_json_strict(element, out.emplace_back()));
    return {};
}

template <class T>
Result<T> read_json_as(const Json& value)
{
    T out{};
    TRY(from_json_strict(value, out));
    return out;
}

// A member that must be there: "missing field `key`" otherwise.
template <class T>
Result<T> required_member(const Json& object, std::string_view key)
{
    if (!object.is_object())
        return failure("invalid type: {}, expected a map", describe_json(object));
    auto found = object.find(key);
    if (found == object.end())
        return failure("missing field `{}`", key);
    return read_json_as<T>(*found);
}

// A member that may be missing or null; a wrong type still fails.
template <class T>
Result<std::optional<T>> optional_member(const Json& object, std::string_view key)
{
    auto found = object.find(key);
    if (found == object.end())
        return std::optional<T>{};
    return read_json_as<std::optional<T>>(*found);
}

// A member of a free object, or `fallback` when it is missing or of another type.
template <class T>
T member_or(const Json& object, std::string_view key, T fallback)
{
    if (!object.is_object())
        return fallback;
    auto found = object.find(key);
    if (found == object.end())
        return fallback;
    return read_json_as<T>(*found).value_or(std::move(fallback));
}
inline std::string member_or(const Json& object, std::string_view key, const char* fallback)
{
    return member_or<std::string>(object, key, fallback);
}
