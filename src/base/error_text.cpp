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

ErrorText text_for_user(ErrorText error)
{
    constexpr std::string_view CODE = "ERR_DISK_FULL";
    auto coded = parse_error_code(error);
    if (error.kind != ErrorKind::DiskFull || (coded && coded->code == CODE))
        return error;
    std::string_view reason = coded ? coded->message : std::string_view(error);
    return {format_error_text(CODE, fmt::format("The disk is full: {}", reason)), ErrorKind::DiskFull};
}

ErrorText user_cancelled_error()
{
    return {"__PIPELINE_CANCEL__:: user cancelled", ErrorKind::Cancelled};
}
