// One row of a command table: the name a page calls, its arguments, and the function that does it.
//
//     command("rename_project", Runs::Inline, {"projectId", "newName"}, rename_project),
//     command("close_preview", Runs::Inline, {}, [](const CallContext& call) { ... }),
//
// The argument types are those of the function: std::string, bool, int32_t, uint64_t, double, std::vector<T>,
// Json for any value, std::optional<T> for one that may be missing or null. A first parameter of type
// `const CallContext&` takes no key. The function answers a value that has a JSON form, or a Result of one;
// nothing means null.
#pragma once

#include <functional>
#include <initializer_list>
#include <stop_token>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/result.h"

class WindowShell;

// Inline commands run one after another on the command thread and must be short. Commands in order do the
// same on a thread of their own, and may take a moment. A task has its own thread.
enum class Runs { Inline, InOrder, Task };

struct CallContext {
    WindowShell& shell;
    std::string window;   // label of the window whose page calls
    std::stop_token stop; // stopped when the program ends
};

struct Argument {
    std::string key;
    std::string type; // "string", "i32", "string array", ... as in the texts above
    bool optional = false;
};

struct Command {
    std::string name;
    Runs runs;
    std::vector<Argument> arguments;
    std::function<Result<JsonRecord>(const Json& payload, const CallContext& call)> body;
};

namespace command_detail {

template <class T>
constexpr const char* TYPE_NAME = "record";
template <>
inline constexpr const char* TYPE_NAME<std::string> = "string";
template <>
inline constexpr const char* TYPE_NAME<bool> = "boolean";
template <>
inline constexpr const char* TYPE_NAME<std::int32_t> = "i32";
template <>
inline constexpr const char* TYPE_NAME<std::uint32_t> = "u32";
template <>
inline constexpr const char* TYPE_NAME<std::uint64_t> = "u64";
template <>
inline constexpr const char* TYPE_NAME<double> = "f64";
template <>
inline constexpr const char* TYPE_NAME<float> = "f32";
template <>
inline constexpr const char* TYPE_NAME<Json> = "any";
template <>
inline constexpr const char* TYPE_NAME<std::vector<std::string>> = "string array";
template <>
inline constexpr const char* TYPE_NAME<std::vector<std::uint8_t>> = "byte array";
template <>
inline constexpr const char* TYPE_NAME<std::vector<std::uint64_t>> = "integer array";

template <class T>
struct ArgumentType {
    using Value = T;
    static constexpr bool optional = false;
};
template <class T>
struct ArgumentType<std::optional<T>> {
    using Value = T;
    static constexpr bool optional = true;
};

// "invalid args `key` for command `name`: reason"
ErrorText argument_error(std::string_view command, std::string_view key, std::string_view reason);
Result<const Json*> find_argument(const Json& payload, std::string_view command, std::string_view key,
                                  bool optional);

template <class T>
Result<T> read_argument(const Json& payload, const std::string& command, const std::string& key)
{
    const Json* value = TRY(find_argument(payload, command, key, ArgumentType<T>::optional));
    if (!value)
        return T{};
    Result<T> read = read_json_as<T>(*value);
    if (!read)
        return std::unexpected(argument_error(command, key, read.error()));
    return read;
}

template <class T>
struct IsResult : std::false_type {};
template <class T>
struct IsResult<Result<T>> : std::true_type {};

template <class T>
JsonRecord as_json(T value)
{
    return JsonRecord(std::move(value));
}
template <class T>
JsonRecord as_json(std::optional<T> value)
{
    return value ? as_json(*std::move(value)) : JsonRecord(nullptr);
}

// Runs the function and turns what it gives into an answer.
template <class Call>
Result<JsonRecord> answer(Call&& call)
{
    using Given = std::invoke_result_t<Call>;
    if constexpr (std::is_void_v<Given>) {
        call();
        return JsonRecord(nullptr);
    } else if constexpr (IsResult<Given>::value) {
        Given given = call();
        if (!given)
            return std::unexpected(std::move(given).error());
        if constexpr (std::is_void_v<typename Given::value_type>)
            return JsonRecord(nullptr);
        else
            return as_json(*std::move(given));
    } else {
        return as_json(call());
    }
}

template <class... Parameters>
struct Binding {
    template <class Function>
    static Command make(const char* name, Runs runs, std::vector<std::string> keys, Function function)
    {
        Command row{name, runs, {}, {}};
        std::size_t next = 0;
        (row.arguments.push_back({keys.at(next++), TYPE_NAME<typename ArgumentType<Parameters>::Value>,
                                  ArgumentType<Parameters>::optional}),
         ...);
        row.body = [command = row.name, keys, function](const Json& payload,
                                                        const CallContext& call) -> Result<JsonRecord> {
            return run(command, keys, function, payload, call, std::index_sequence_for<Parameters...>{});
        };
        return row;
    }

private:
    template <class Function, std::size_t... Index>
    static Result<JsonRecord> run(const std::string& command, const std::vector<std::string>& keys,
                                  const Function& function, const Json& payload, const CallContext& call,
                                  std::index_sequence<Index...>)
    {
        // In the order of the keys, so that the first argument that fails is the one reported.
        std::tuple<Parameters...> values;
        ErrorText error;
        bool all_read = (read_into(std::get<Index>(values), payload, command, keys[Index], error) && ...);
        if (!all_read)
            return std::unexpected(std::move(error));
        return answer([&]() -> decltype(auto) {
            if constexpr (std::is_invocable_v<Function, const CallContext&, Parameters...>)
                return function(call, std::move(std::get<Index>(values))...);
            else
                return function(std::move(std::get<Index>(values))...);
        });
    }
    template <class T>
    static bool read_into(T& value, const Json& payload, const std::string& command, const std::string& key,
                          ErrorText& error)
    {
        Result<T> read = read_argument<T>(payload, command, key);
        if (!read) {
            error = std::move(read).error();
            return false;
        }
        value = *std::move(read);
        return true;
    }
};

template <class Signature>
struct BindingOf;
template <class Answer, class... Parameters>
struct BindingOf<Answer(Parameters...)> {
    using Type = Binding<std::remove_cvref_t<Parameters>...>;
};
template <class Answer, class... Parameters>
struct BindingOf<Answer(const CallContext&, Parameters...)> {
    using Type = Binding<std::remove_cvref_t<Parameters>...>;
};

template <class Signature>
BindingOf<Signature> binding_of(const std::function<Signature>&);

}

template <class Function>
Command command(const char* name, Runs runs, std::initializer_list<const char*> keys, Function function)
{
    using Of = decltype(command_detail::binding_of(std::function{function}));
    return Of::Type::make(name, runs, {keys.begin(), keys.end()}, std::move(function));
}
