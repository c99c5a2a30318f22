/*
 * Turns points in time into texts and into counts since 1970. The RFC 3339 texts join what
 * strftime can write, down to the second, with the nanoseconds that it cannot.
 */
#include "base/time.h"

#include <ctime>

#include <fmt/format.h>

namespace {

std::string format_time(const std::tm& parts, const char* pattern)
{
    char text[256];
    // strftime answers 0 when the text does not fit into the buffer, which gives an empty string.
    return std::string(text, std::strftime(text, sizeof text, pattern, &parts));
}

std::int64_t nanoseconds_of(SystemTime time) // since its second began
{
    // floor, unlike a cast, rounds down before 1970 too: half a second before it belongs to second
    // -1 and leaves 500000000, not a negative number.
    return std::chrono::nanoseconds(time - std::chrono::floor<std::chrono::seconds>(time)).count();
}

}

std::string format_local_time(SystemTime time, const char* pattern)
{
    std::time_t seconds = std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
    std::tm parts{};
    ::localtime_r(&seconds, &parts);
    return format_time(parts, pattern);
}

std::string format_utc_time(SystemTime time, const char* pattern)
{
    std::time_t seconds = std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
    std::tm parts{};
    ::gmtime_r(&seconds, &parts);
    return format_time(parts, pattern);
}

std::string local_rfc3339_text(SystemTime time)
{
    std::string zone = format_local_time(time, "%z"); // "+0100"
    // The zone lacks the colon that RFC 3339 wants, so it is cut after "+01". Padding to nine
    // digits keeps 5000 ns from reading as .5000.
    return fmt::format("{}.{:09}{}:{}", format_local_time(time, "%Y-%m-%dT%H:%M:%S"), nanoseconds_of(time),
                       zone.substr(0, 3), zone.substr(3));
}

std::string utc_rfc3339_text(SystemTime time)
{
    return fmt::format("{}.{:09}+00:00", format_utc_time(time, "%Y-%m-%dT%H:%M:%S"), nanoseconds_of(time));
}

std::int64_t milliseconds_since_1970(SystemTime time)
{
    return std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count();
}

std::int64_t nanoseconds_since_1970()
{
    auto now = std::chrono::system_clock::now().time_since_epoch();
    // A clock set before 1970 gives 0.
    return std::max<std::int64_t>(0, std::chrono::duration_cast<std::chrono::nanoseconds>(now).count());
}
