#include "commands/tables.h"

std::vector<Command> all_commands()
{
    std::vector<Command> all;
    for (auto table : {
             window_commands,
             service_commands,
             system_commands,
             configuration_commands,
             account_commands,
             project_commands,
             pipeline_commands,
             batch_commands,
             editor_commands,
             record_commands,
             feedback_commands,
             subtitle_commands,
             download_commands,
             removal_commands,
         })
        for (Command& row : table())
            all.push_back(std::move(row));
    return all;
}
