#include "app/run.h"
#include "base/child_job.h"

int main(int count, char** arguments)
{
    const std::vector<std::string> all(arguments, arguments + count);
    if (auto exit_code = run_child_job(all))
        return *exit_code;
    return run(all);
}
