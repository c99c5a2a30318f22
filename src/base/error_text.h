// Error texts that reach the front-end: "[ERR_CODE] message". The front-end translates the code.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

std::string format_error_text(std::string_view code, std::string_view message);

struct CodedError {
    std::string_view code;
    std::string_view message;
};

// Takes such a text apart; the parts are slices of `text`. Only the first bracket counts, words before it
// do not hinder.
std::optional<CodedError> parse_error_code(std::string_view text);

// `return coded_failure("ERR_FILE_NOT_FOUND", "No file at {}", path);`
template <class... Args>
[[nodiscard]] std::unexpected<ErrorText> coded_failure(std::string_view code,
                                                       fmt::format_string<Args...> message, Args&&... args)
{
    ErrorKind kind = kind_among(args...);
    return std::unexpected(
        ErrorText(format_error_text(code, fmt::format(message, std::forward<Args>(args)...)), kind));
}

template <class... Args>
[[nodiscard]] std::unexpected<ErrorText> coded_failure(ErrorKind kind, std::string_view code,
                                                       fmt::format_string<Args...> message, Args&&... args)
{
    return std::unexpected(
        ErrorText(format_error_text(code, fmt::format(message, std::forward<Args>(args)...)), kind));
}

// As the user gets it: a full or read-only disk has one text, wherever and with whatever words it struck.
ErrorText text_for_user(ErrorText error);

// How a cancelled step or run ends, in place of an error. Its kind is ErrorKind::Cancelled.
ErrorText user_cancelled_error();
