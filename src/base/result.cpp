#include "base/result.h"

ErrorText system_error(int number)
{
    return system_error(std::error_code(number, std::generic_category()));
}

ErrorText system_error(const std::error_code& error)
{
    ErrorKind kind = ErrorKind::Other;
    if (error == std::errc::no_space_on_device || error.value() == EDQUOT)
        kind = ErrorKind::DiskFull;
    else if (error == std::errc::read_only_file_system)
        kind = ErrorKind::DiskReadOnly;
    else if (error == std::errc::not_enough_memory)
        kind = ErrorKind::OutOfMemory;
    return {error.message(), kind};
}
