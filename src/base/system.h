// Facts about the machine, asked from one place.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

extern const char* const APP_VERSION; // "2.0.4"
inline constexpr const char* SYSTEM_NAME = "linux";
inline constexpr const char* SYSTEM_DISPLAY_NAME = "Linux";
inline constexpr const char* SYSTEM_ARCHITECTURE = "x86_64";

// A variable of the environment; nothing when unset or not valid UTF-8.
std::optional<std::string> environment_variable(const char* name);

struct MemoryStatus {
    std::uint64_t total_bytes = 0;
    std::uint64_t free_bytes = 0; // what programs can still get: available memory and free swap
};
MemoryStatus memory_status();

// For the log and error texts: free and total memory without and with swap, then what this process holds.
std::string describe_memory_status();

// A line in the log with these figures: where heavy work stood when memory ran out.
void mem_probe(std::uint64_t number, std::string_view marker);
