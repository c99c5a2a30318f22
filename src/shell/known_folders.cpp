#include "shell/known_folders.h"

#include <glib.h>

#include "base/files.h"
#include "settings/config.h"

std::optional<fs::path> known_folder(std::string_view name)
{
    struct UserFolder {
        std::string_view name;
        GUserDirectory kind;
        const char* usual;
    };
    constexpr UserFolder USER_FOLDERS[] = {
        {"audio", G_USER_DIRECTORY_MUSIC, "Music"},
        {"desktop", G_USER_DIRECTORY_DESKTOP, "Desktop"},
        {"document", G_USER_DIRECTORY_DOCUMENTS, "Documents"},
        {"download", G_USER_DIRECTORY_DOWNLOAD, "Downloads"},
        {"picture", G_USER_DIRECTORY_PICTURES, "Pictures"},
        {"public", G_USER_DIRECTORY_PUBLIC_SHARE, "Public"},
        {"template", G_USER_DIRECTORY_TEMPLATES, "Templates"},
        {"video", G_USER_DIRECTORY_VIDEOS, "Videos"},
    };
    const fs::path home = home_folder().value_or("/");
    for (const UserFolder& folder : USER_FOLDERS)
        if (folder.name == name) {
            const char* chosen = g_get_user_special_dir(folder.kind);
            return chosen ? fs::path(chosen) : home / folder.usual;
        }

    const fs::path program = fs::read_symlink("/proc/self/exe").parent_path();
    const std::pair<std::string_view, fs::path> others[] = {
        {"appcache", app_data_dir() / "webview/cache"},
        {"appconfig", app_data_dir() / "config"},
        {"appdata", app_data_dir()},
        {"applocaldata", app_data_dir()},
        {"applog", get_config_string("log_dir")},
        {"cache", g_get_user_cache_dir()},
        {"config", g_get_user_config_dir()},
        {"data", g_get_user_data_dir()},
        {"exe", program},
        {"font", fs::path(g_get_user_data_dir()) / "fonts"},
        {"home", home},
        {"localdata", g_get_user_data_dir()},
        {"log", get_config_string("log_dir")},
        {"resource", program},
        {"runtime", g_get_user_runtime_dir()},
        {"temp", g_get_tmp_dir()},
    };
    for (const auto& [known, folder] : others)
        if (known == name)
            return folder;
    return {};
}
