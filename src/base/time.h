// Times as numbers and as texts.
#pragma once

#include <chrono>
#include <cmath>
#include <string>

using SystemTime = std::chrono::system_clock::time_point;

// Subtitles count in milliseconds, sound in seconds. Back, the nearest counts.
inline double to_seconds(std::chrono::milliseconds time)
{
    return std::chrono::duration<double>(time).count();
}
inline std::chrono::milliseconds to_milliseconds(double seconds)
{
    return std::chrono::milliseconds(std::llround(seconds * 1000));
}

// strftime patterns in local time and in UTC.
std::string format_local_time(SystemTime time, const char* pattern);
std::string format_utc_time(SystemTime time, const char* pattern);

// "2026-03-01 08:15": the form of project records.
inline std::string local_minute_text(SystemTime time = std::chrono::system_clock::now())
{
    return format_local_time(time, "%Y-%m-%d %H:%M");
}

// "2026-03-01T08:15:30Z"
inline std::string utc_timestamp_text(SystemTime time = std::chrono::system_clock::now())
{
    return format_utc_time(time, "%Y-%m-%dT%H:%M:%SZ");
}

// "2026-03-01T08:15:30.123456789+01:00"
std::string local_rfc3339_text(SystemTime time = std::chrono::system_clock::now());

// "2026-03-01T07:15:30.123456789+00:00"
std::string utc_rfc3339_text(SystemTime time = std::chrono::system_clock::now());

std::int64_t nanoseconds_since_1970();
std::int64_t milliseconds_since_1970(SystemTime time = std::chrono::system_clock::now());
