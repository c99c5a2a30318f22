#include "account/avatar.h"

#include <algorithm>
#include <filesystem>

#include "account/service.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "settings/config.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::services::user";
constexpr std::uintmax_t LARGEST_AVATAR = 10'000'000;

constexpr std::pair<std::string_view, const char*> IMAGE_TYPES[] = {
    {".png", "image/png"},   {".jpg", "image/jpeg"}, {".jpeg", "image/jpeg"},
    {".webp", "image/webp"}, {".gif", "image/gif"},
};

bool is_in_own_folder(const fs::path& file)
{
    const fs::path home = app_data_dir().parent_path();
    const fs::path folders[] = {user_project_storage_path(), user_download_storage_path(), home};
    return std::ranges::any_of(folders, [&](const fs::path& folder) { return is_inside(folder, file); });
}

}

Result<Json> set_avatar_current(const std::string& token, const std::string& type, const std::string& value)
{
    return backend_put_json("avatar/current", token, {{"avatar_type", type}, {"avatar_value", value}});
}

Result<Json> upload_avatar(const std::string& token, const std::string& file)
{
    const std::string extension = to_lower(fs::path(file).extension().string());
    auto type = std::ranges::find(IMAGE_TYPES, extension, &std::pair<std::string_view, const char*>::first);
    if (type == std::end(IMAGE_TYPES))
        return coded_failure("ERR_FILE_TYPE_UNSUPPORTED", "File type is not an allowed image format");

    // The resolved path is the one that is checked and sent: a link cannot point elsewhere in between.
    std::error_code error;
    const fs::path resolved = fs::canonical(file, error);
    if (error)
        return failure("Failed to resolve path: {}", system_error(error));
    if (!is_in_own_folder(resolved))
        return coded_failure("ERR_PERMISSION_DENIED", "File is not in an allowed directory");
    const std::uintmax_t size = fs::file_size(resolved, error);
    if (error)
        return failure("Failed to read file metadata: {}", system_error(error));
    if (size > LARGEST_AVATAR)
        return coded_failure("ERR_FILE_TOO_LARGE", "Avatar file too large (max 10MB)");

    std::string picture = TRY(read_file(resolved));
    HttpRequest request{.method = "POST", .url = backend_api_url("avatar/upload")};
    request.headers = TRY(bearer_auth_headers(token));
    request.parts.push_back({.name = "avatar",
                             .content = std::move(picture),
                             .file_name = fs::path(file).filename().string(),
                             .content_type = type->second});
    HttpResponse reply = TRY(HttpClient({.connect = 10s, .total = 30s}).send(request));
    if (!reply.ok()) {
        log_error(LOG, "[System] Upload failed: {}", reply_for_log(request, reply));
        return coded_failure("ERR_SERVER_ERROR", "Upload failed");
    }
    return parse_json(reply.body);
}
