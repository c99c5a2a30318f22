// Calls commands as a page does.
#pragma once

#include <future>
#include <memory>
#include <string>
#include <vector>

#include "commands/dispatcher.h"
#include "support/recording_shell.h"

struct Caller {
    RecordingShell shell;
    Dispatcher dispatcher;

    explicit Caller(std::vector<Command> commands) : dispatcher(std::move(commands), shell) {}

    std::future<std::string> call(std::string name, std::string arguments = "{}", std::string window = "main")
    {
        auto answer = std::make_shared<std::promise<std::string>>(); // a second answer would throw
        auto future = answer->get_future();
        dispatcher.invoke({std::move(name), std::move(arguments), std::move(window),
                           Reply([answer](Result<std::string> json) {
                               answer->set_value(json ? *json : "error: " + json.error());
                           })});
        return future;
    }
};
