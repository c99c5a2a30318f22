#include "base/json.h"

#include <set>

#include "base/files.h"
#include "base/log.h"

namespace {

constexpr std::size_t DEEPEST_LEVEL = 127;

// Builds a Json while it watches what the library lets pass: endless nesting and repeated keys.
class StrictBuilder
{
public:
    using number_integer_t = Json::number_integer_t;
    using number_unsigned_t = Json::number_unsigned_t;
    using number_float_t = Json::number_float_t;
    using string_t = Json::string_t;
    using binary_t = Json::binary_t;

    StrictBuilder(Json& value, RepeatedKeys repeated) : m_builder(value, false), m_repeated(repeated) {}

    bool null() { return m_builder.null(); }
    bool boolean(bool value) { return m_builder.boolean(value); }
    bool number_integer(number_integer_t value) { return m_builder.number_integer(value); }
    bool number_unsigned(number_unsigned_t value) { return m_builder.number_unsigned(value); }
    bool number_float(number_float_t value, const string_t& text)
    {
        return m_builder.number_float(value, text);
    }
    bool string(string_t& value) { return m_builder.string(value); }
    bool binary(binary_t& value) { return m_builder.binary(value); }

    bool start_object(std::size_t count) { return enter() && m_builder.start_object(count); }
    bool end_object()
    {
        m_keys.pop_back();
        return m_builder.end_object();
    }
    bool start_array(std::size_t count) { return enter() && m_builder.start_array(count); }
    bool end_array()
    {
        m_keys.pop_back();
        return m_builder.end_array();
    }
    bool key(string_t& name)
    {
        if (m_repeated == RepeatedKeys::Refuse && !m_keys.back().insert(name).second) {
            m_error = fmt::format("duplicate field `{}`", name);
            return false;
        }
        return m_builder.key(name);
    }
    bool parse_error(std::size_t, const std::string&, const nlohmann::detail::exception& error)
    {
        m_error = error.what();
        // The library puts its own name and an id in front: "[json.exception.parse_error.101] parse error
        // ..."
        if (std::size_t end = m_error.find("] "); end != std::string::npos)
            m_error.erase(0, end + 2);
        // It quotes what it read, and that may be a login token: "...; last read: '"eyJh'; expected ..."
        if (std::size_t quote = m_error.find("; last read: "); quote != std::string::npos)
            m_error.erase(quote, std::min(m_error.rfind("; expected "), m_error.size()) - quote);
        return false;
    }
    const std::string& error() const { return m_error; }

private:
    bool enter()
    {
        m_keys.emplace_back();
        if (m_keys.size() <= DEEPEST_LEVEL)
            return true;
        m_error = "recursion limit exceeded";
        return false;
    }
    // A private class of the library, which has no public one that builds a value: an update may change it.
    nlohmann::detail::json_sax_dom_parser<Json> m_builder;
    RepeatedKeys m_repeated;
    std::vector<std::set<std::string>> m_keys; // of the objects (and arrays) that are open
    std::string m_error;
};

template <class Value>
std::string write_json(const Value& value, int indent)
{
    return value.dump(indent, ' ', false, Value::error_handler_t::replace);
}

}

Result<Json> parse_json(std::string_view text, RepeatedKeys repeated)
{
    Json value;
    StrictBuilder builder(value, repeated);
    if (!Json::sax_parse(text, &builder))
        return failure("{}", builder.error());
    return value;
}

std::string json_text(const Json& value)
{
    return write_json(value, -1);
}
std::string json_text(const JsonRecord& value)
{
    return write_json(value, -1);
}
std::string pretty_json_text(const Json& value)
{
    return write_json(value, 2);
}
std::string pretty_json_text(const JsonRecord& value)
{
    return write_json(value, 2);
}

Result<Json> read_json_file(const fs::path& file, RepeatedKeys repeated)
{
    return parse_json(TRY(read_file(file)), repeated);
}

Result<std::optional<Json>> read_json_or_set_aside(const fs::path& file)
{
    if (is_missing(file))
        return std::optional<Json>{};
    Result<Json> value = read_json_file(file);
    if (value)
        return std::optional(*std::move(value));
    if (value.error().kind == ErrorKind::Unreadable)
        return failure("{} cannot be read: {}", file.string(), value.error());
    fs::path kept = TRY(set_aside(file));
    log_warn("lumastra_lib::base", "[Files] {} is damaged ({}); its bytes are kept as {}", file.string(),
             value.error(), kept.filename().string());
    return std::optional<Json>{};
}

std::string describe_json(const Json& value)
{
    switch (value.type()) {
    case Json::value_t::null:
        return "null";
    case Json::value_t::boolean:
        return fmt::format("boolean `{}`", value.get<bool>());
    case Json::value_t::number_integer:
    case Json::value_t::number_unsigned:
        return fmt::format("integer `{}`", json_text(value));
    case Json::value_t::number_float:
        return fmt::format("floating point `{}`", json_text(value));
    case Json::value_t::string:
        return fmt::format("string {}", json_text(value));
    case Json::value_t::array:
        return "sequence";
    default:
        return "map";
    }
}

Result<> from_json_strict(const Json& value, std::string& out)
{
    if (!value.is_string())
        return failure("invalid type: {}, expected a string", describe_json(value));
    out = value.get_ref<const std::string&>();
    return {};
}

Result<> from_json_strict(const Json& value, bool& out)
{
    if (!value.is_boolean())
        return failure("invalid type: {}, expected a boolean", describe_json(value));
    out = value.get<bool>();
    return {};
}

Result<> from_json_strict(const Json& value, double& out)
{
    if (!value.is_number())
        return failure("invalid type: {}, expected f64", describe_json(value));
    out = value.get<double>();
    return {};
}

Result<> from_json_strict(const Json& value, float& out)
{
    if (!value.is_number())
        return failure("invalid type: {}, expected f32", describe_json(value));
    out = static_cast<float>(value.get<double>());
    return {};
}

Result<std::int64_t> json_integer(const Json& value, std::int64_t least, std::uint64_t most,
                                  const char* type_name)
{
    if (!value.is_number_integer())
        return failure("invalid type: {}, expected {}", describe_json(value), type_name);
    bool fits =
        value.is_number_unsigned() ? value.get<std::uint64_t>() <= most : value.get<std::int64_t>() >= least;
    if (!fits)
        return failure("invalid value: {}, expected {}", describe_json(value), type_name);
    return value.get<std::int64_t>(); // a larger unsigned one keeps its bits
}
