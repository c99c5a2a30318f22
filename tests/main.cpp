// Every test program runs with an empty home folder of its own, so that no test sees a user's files.
#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include <csignal>
#include <cstdlib>

#include "base/child_job.h"
#include "support/temporary_folder.h"

// What libraries keep for good or lose with a damaged model, for the leak check of sanitized builds.
extern "C" const char* __lsan_default_suppressions()
{
    return "leak:libfontconfig\nleak:ggml_\nleak:SherpaOnnxCreate\n";
}

int main(int count, char** arguments)
{
    if (auto exit_code = run_child_job({arguments, arguments + count}))
        return *exit_code;
    std::signal(SIGPIPE, SIG_IGN);
    TemporaryFolder home;
    ::setenv("HOME", home.path().c_str(), 1);
    ::setenv("XDG_CONFIG_HOME", (home.path() / ".config").c_str(), 1);
    ::setenv("GSETTINGS_BACKEND", "memory", 1); // nor a desktop's proxy
    // What a killed child leaves, a copy of this program say, goes with us.
    std::filesystem::path temporary = home / "tmp";
    std::filesystem::create_directory(temporary);
    ::setenv("TMPDIR", temporary.c_str(), 1);
    return doctest::Context(count, arguments).run();
}
