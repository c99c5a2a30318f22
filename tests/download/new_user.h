// Gives a test case a home folder of its own, with no settings and no downloads.
#pragma once

#include <cstdlib>
#include <filesystem>

#include "settings/config.h"
#include "support/temporary_folder.h"

struct NewUser {
    TemporaryFolder home;
    std::filesystem::path records = home / ".config/lumastra"; // of the downloads
    NewUser()
    {
        ::setenv("HOME", home.path().c_str(), 1);
        ::unsetenv("XDG_CONFIG_HOME");
        ::unsetenv("YTDLP_PATH");
        reload_app_config();
    }
};
