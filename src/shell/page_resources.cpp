#include "shell/page_resources.h"

#include <algorithm>

#include <fontconfig/fontconfig.h>

#include "base/encoding.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "settings/config.h"
#include "shell/packed_pages.h"

namespace {

constexpr std::uintmax_t LARGEST_AUDIO = 52428800;

constexpr std::pair<std::string_view, const char*> AUDIO_TYPES[] = {
    {".wav", "audio/wav"}, {".mp3", "audio/mpeg"}, {".ogg", "audio/ogg"},   {".flac", "audio/flac"},
    {".m4a", "audio/mp4"}, {".aac", "audio/aac"},  {".webm", "audio/webm"},
};

bool is_in_allowed_folder(const fs::path& file)
{
    const fs::path folders[] = {user_project_storage_path(), user_download_storage_path(),
                                get_config_string("system_roles"), get_config_string("custom_vocal_samples")};
    return std::ranges::any_of(folders, [&](const fs::path& folder) {
        std::error_code error;
        return fs::is_directory(folder, error) && is_inside(folder, file);
    });
}

}

Result<std::string> read_audio_as_data_url(const std::string& file_path)
{
    constexpr const char* LOG = "lumastra_lib::services::system";
    fs::path file = file_path;
    std::error_code error;
    if (!fs::exists(file, error)) {
        log_warn(LOG, "[System] File not found: {}", file_path);
        return coded_failure("ERR_FILE_NOT_FOUND", "File not found");
    }
    auto type = std::ranges::find(AUDIO_TYPES, ascii_lower(file.extension().string()),
                                  &std::pair<std::string_view, const char*>::first);
    if (type == std::end(AUDIO_TYPES))
        return coded_failure("ERR_FILE_TYPE_UNSUPPORTED", "File type is not an allowed audio format");
    file = fs::canonical(file, error);
    if (error)
        return failure("Failed to resolve path: {}", system_error(error));
    if (!is_in_allowed_folder(file))
        return coded_failure(
            "ERR_PERMISSION_DENIED",
            "File is not in an allowed directory (project storage, downloads, or the role library)");
    std::uintmax_t size = fs::file_size(file, error);
    if (error)
        return failure("Failed to read file metadata: {}", system_error(error));
    if (size > LARGEST_AUDIO)
        return coded_failure("ERR_FILE_TOO_LARGE", "Audio file too large (max 50MB)");
    Result<std::string> sound = read_file(file);
    if (!sound)
        return failure("Failed to read file: {}", file.string());
    log_info(LOG, "[System] read_audio_as_data_url: {} -> {} bytes", file_path, size);
    return fmt::format("data:{};base64,{}", type->second, base64_encode(*sound));
}

std::vector<std::string> list_system_fonts()
{
    FcPattern* every = FcPatternCreate();
    FcObjectSet* wanted = FcObjectSetBuild(FC_FAMILY, nullptr);
    FcFontSet* fonts = FcFontList(nullptr, every, wanted);
    std::vector<std::string> families;
    for (int index = 0; fonts && index < fonts->nfont; index++) {
        FcChar8* family = nullptr; // the first name is the one in English
        if (FcPatternGetString(fonts->fonts[index], FC_FAMILY, 0, &family) == FcResultMatch)
            families.emplace_back(reinterpret_cast<const char*>(family));
    }
    if (fonts)
        FcFontSetDestroy(fonts);
    FcObjectSetDestroy(wanted);
    FcPatternDestroy(every);

    std::ranges::sort(families);
    families.erase(std::ranges::unique(families).begin(), families.end());
    log_info("lumastra_lib::services::fonts", "[Fonts] Found {} system font families", families.size());
    return families;
}

std::vector<std::string> get_avatar_presets()
{
    constexpr std::string_view FOLDER = "/avatars/thumbnails/";
    std::vector<std::string> presets;
    for (const PackedPage& page : PACKED_PAGES)
        if (page.key.starts_with(FOLDER))
            presets.emplace_back(page.key.substr(FOLDER.size()));
    return presets;
}
