// One running program for each data folder. A second start hands its arguments to the first and ends.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"

class SingleInstance
{
public:
    // Null when another instance has the folder; it then has got the arguments. Fails when that one hangs.
    static Result<std::unique_ptr<SingleInstance>> claim(const std::filesystem::path& data_folder,
                                                         const std::vector<std::string>& arguments);
    virtual ~SingleInstance() = default;

    // Called once; the handler runs on a thread of its own and answers whether the program still works.
    // Earlier second starts wait until then.
    using SecondStart = std::function<bool(const std::vector<std::string>& arguments)>;
    virtual void listen(SecondStart on_second_start) = 0;
    // For a program that is ending: a second start from now on waits for the folder and then has it.
    virtual void stop_listening() = 0;
};
