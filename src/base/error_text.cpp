#include "base/error_text.h"

#include <algorithm>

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
    struct DiskTrouble {
        ErrorKind kind;
        std::string_view code, text;
    };
    constexpr DiskTrouble TROUBLES[] = {
        {ErrorKind::DiskFull, "ERR_DISK_FULL", "The disk is full"},
        {ErrorKind::DiskReadOnly, "ERR_DISK_READ_ONLY", "The disk is read-only"},
    };
    const auto* trouble = std::ranges::find(TROUBLES, error.kind, &DiskTrouble::kind);
    auto coded = parse_error_code(error);
    if (trouble == std::end(TROUBLES) || (coded && coded->code == trouble->code))
        return error;
    std::string_view reason = coded ? coded->message : std::string_view(error);
    return {format_error_text(trouble->code, fmt::format("{}: {}", trouble->text, reason)), error.kind};
}

ErrorText user_cancelled_error()
{
    return {"__PIPELINE_CANCEL__:: user cancelled", ErrorKind::Cancelled};
}
