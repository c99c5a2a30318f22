// Failures are values: a Result holds what was asked for, or one English text that says why not.
#pragma once

#include <concepts>
#include <expected>
#include <string>
#include <system_error>
#include <utility>

#include <fmt/format.h>

// What callers decide by. The text is for people: it may be reworded or translated at any time.
enum class ErrorKind {
    Other,
    Cancelled, // the job's token was stopped
    Passing,   // the same may well succeed a little later: a busy service, a broken connection
    DiskFull,
    DiskReadOnly,
    OutOfMemory,
    Unreadable,    // a file that is there could not be read: nothing is known of what it holds
    UnusableModel, // the files of a neural model are there and do not load
};

class ErrorText : public std::string
{
public:
    ErrorText() = default;
    template <class Text>
    requires std::constructible_from<std::string, Text&&> &&
        (!std::derived_from<std::remove_cvref_t<Text>, ErrorText>)
            ErrorText(Text&& text,
                      ErrorKind kind_ = ErrorKind::Other) // NOLINT: every text is an error of no special kind
        : std::string(std::forward<Text>(text)), kind(kind_)
    {}

    ErrorKind kind = ErrorKind::Other;
};

// What the system says of a failed call. Give `errno` at once: the next call changes it.
ErrorText system_error(int number);
ErrorText system_error(const std::error_code& error);

// A class of its own, because a plain std::expected can be dropped without a warning.
template <class T = void>
class [[nodiscard]] Result : public std::expected<T, ErrorText>
{
public:
    using std::expected<T, ErrorText>::expected;
};

// The kind of the error among the arguments of a text, if there is one.
template <class... Args>
ErrorKind kind_among(const Args&... args)
{
    ErrorKind kind = ErrorKind::Other;
    [[maybe_unused]] auto look = [&](const auto& argument) {
        if constexpr (std::same_as<std::remove_cvref_t<decltype(argument)>, ErrorText>)
            kind = argument.kind;
    };
    (look(args), ...);
    return kind;
}

// `return failure("Failed to open {}: {}", path, reason);` An error told within another keeps its kind.
template <class... Args>
[[nodiscard]] std::unexpected<ErrorText> failure(fmt::format_string<Args...> text, Args&&... args)
{
    ErrorKind kind = kind_among(args...);
    return std::unexpected(ErrorText(fmt::format(text, std::forward<Args>(args)...), kind));
}

template <class... Args>
[[nodiscard]] std::unexpected<ErrorText> failure(ErrorKind kind, fmt::format_string<Args...> text,
                                                 Args&&... args)
{
    return std::unexpected(ErrorText(fmt::format(text, std::forward<Args>(args)...), kind));
}

// Hands a failure to the caller, otherwise gives the value. Let it stand alone: a statement, or the right
// side of a declaration. Inside a braced list GCC 12 leaks the members built before the failure.
#define TRY(expression)                                                                                      \
    __extension__({                                                                                          \
        auto try_result = (expression);                                                                      \
        if (!try_result)                                                                                     \
            return std::unexpected(std::move(try_result).error());                                           \
        *std::move(try_result);                                                                              \
    })
