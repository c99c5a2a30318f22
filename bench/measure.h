// What work takes: time and memory.
#pragma once

#include <chrono>
#include <fstream>
#include <functional>
#include <string>

inline double seconds_for(const std::function<void()>& work)
{
    using namespace std::chrono_literals;
    auto start = std::chrono::steady_clock::now();
    work();
    return (std::chrono::steady_clock::now() - start) / 1.0s;
}

// The most that this process held meanwhile.
inline double peak_megabytes(const std::function<void()>& work)
{
    std::ofstream("/proc/self/clear_refs") << "5"; // forgets the peak so far
    work();
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;)
        if (word == "VmHWM:" && status >> word)
            return std::stod(word) / 1024;
    return 0;
}
