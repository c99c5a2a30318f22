#include "base/error_text.h"

#include "base/text.h"

std::string format_error_text(std::string_view code, std::string_view message)
{
    return fmt::format("[{}] {}", code, message);
}

std::optional<CodedError> parse_error_code(std::string_view text)
{
    std::size_t open = text.find('[');
    if (open == std::string_view::npos)
        return {};
    std::string_view rest = text.substr(open + 1);
    std::size_t close = rest.find(']');
    if (close == std::string_view::npos)
        return {};
    std::string_view code = rest.substr(0, close);
    if (!code.starts_with("ERR_"))
        return {};
    return CodedError{code, trim_start(rest.substr(close + 1))};
}

ErrorText user_cancelled_error()
{
    return {"__PIPELINE_CANCEL__:: user cancelled", ErrorKind::Cancelled};
}
