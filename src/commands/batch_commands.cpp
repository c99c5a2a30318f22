#include "batch/batch_queue.h"
#include "commands/tables.h"

std::vector<Command> batch_commands()
{
    return {
        command("batch_get_queue", Runs::Task, {}, [] { return batch_queue().batch_get_queue(); }),
        command("batch_enqueue", Runs::Task, {"files", "config"},
                [](const std::vector<std::string>& files, const BatchProjectConfig& config) {
                    return batch_queue().batch_enqueue(files, config);
                }),
        command("batch_start", Runs::Task, {}, [] { return batch_queue().batch_start(); }),
        command("batch_cancel", Runs::Task, {}, [] { batch_queue().batch_cancel(); }),
        command("batch_remove_item", Runs::Task, {"itemId"},
                [](const std::string& id) { return batch_queue().batch_remove_item(id); }),
        command("batch_retry_item", Runs::Task, {"itemId"},
                [](const std::string& id) { return batch_queue().batch_retry_item(id); }),
        command("batch_clear_finished", Runs::Task, {}, [] { batch_queue().batch_clear_finished(); }),
    };
}
