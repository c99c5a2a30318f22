// Work in a copy of this program, for a library that knows no stop: a process can be ended.
//
//     int find_turns(const std::vector<std::string>& arguments); // what it prints is the answer
//     const ChildJob FIND_TURNS("find-turns", find_turns);
//
//     run_process({.arguments = FIND_TURNS.command({audio, model})}, stop)
#pragma once

#include <optional>
#include <string>
#include <vector>

class ChildJob
{
public:
    using Body = int (*)(const std::vector<std::string>& arguments); // answers the exit code

    ChildJob(std::string name, Body body); // for static objects
    std::vector<std::string> command(const std::vector<std::string>& arguments) const;

private:
    std::string m_name;
};

// What `main` does first: when the program is such a copy, this is its exit code.
std::optional<int> run_child_job(const std::vector<std::string>& arguments);
