// The commands that pages can call, a table for each subject. A new subject adds its table to all_commands().
#pragma once

#include <vector>

#include "commands/command.h"

std::vector<Command> window_commands();
std::vector<Command> service_commands();
std::vector<Command> system_commands();
std::vector<Command> configuration_commands();
std::vector<Command> account_commands();
std::vector<Command> project_commands();
std::vector<Command> pipeline_commands();
std::vector<Command> batch_commands();
std::vector<Command> editor_commands();
std::vector<Command> record_commands();
std::vector<Command> feedback_commands();
std::vector<Command> subtitle_commands();
std::vector<Command> download_commands();
std::vector<Command> removal_commands();

std::vector<Command> all_commands();
