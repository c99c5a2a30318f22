/*
 * Finds the recording of a built-in voice on disk or downloads it from object storage.
 * fetch_role_audio checks language and id before a path or key is built from them, then asks
 * find_cached_role_audio and downloads only when that has nothing. Whatever goes wrong in the
 * download ends as a short coded message for the user, while the details go to the log.
 */
#include "voices/system_roles.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "voices/routing.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::system_roles";
constexpr std::uint64_t LARGEST_RECORDING = 100'000'000;

struct KnownRefusal {
    std::string_view storage_says;
    std::string_view code;
    std::string_view message;
};
// Tried from top to bottom, and the first row whose text occurs in the error wins, so a general
// row belongs below the specific ones. An error with "AccessDenied" in it passes the first two
// rows and takes the third.
constexpr KnownRefusal REFUSALS[] = {
    {"NoSuchKey", "ERR_VOICE_NOT_FOUND", "This voice is not available."},
    {"NotFound", "ERR_VOICE_NOT_FOUND", "This voice is not available."},
    {"AccessDenied", "ERR_NETWORK", "Access to the voice library is denied."},
    {"", "ERR_NETWORK", "Voice download failed"},
};

std::unexpected<ErrorText> explain(const std::string& key, S3Failure kind, const std::string& error)
{
    switch (kind) {
    case S3Failure::TooLarge:
        return coded_failure("ERR_FILE_TOO_LARGE", "Downloaded file is too large");
    case S3Failure::NoReplyInTime:
        log_error(LOG, "[SystemRoles] S3 download timed out for {}", key);
        return coded_failure("ERR_NETWORK", "Voice download timed out");
    case S3Failure::Body:
        log_error(LOG, "[SystemRoles] {}", error);
        return coded_failure("ERR_NETWORK", "Voice download failed");
    default:
        break;
    }
    log_error(LOG, "[SystemRoles] S3 download failed for {}: {}", key, error);
    const KnownRefusal* known = REFUSALS;
    // There is no check for the end of the table: some row has to match whatever the error says,
    // or the pointer runs past the last one.
    while (error.find(known->storage_says) == std::string::npos)
        ++known;
    return coded_failure(known->code, "{}", known->message);
}

// The file is the old one or the complete new one.
Result<> download_role_audio(const fs::path& target, const std::string& key, const S3Client& client,
                             std::stop_token stop)
{
    std::error_code error;
    fs::create_directories(target.parent_path(), error);
    if (error) {
        log_error(LOG, "[SystemRoles] Failed to create directory: {}", error.message());
        return coded_failure("ERR_NETWORK", "Voice download failed");
    }
    S3Failure kind;
    Result<std::string> recording = client.read_object(key, &kind, LARGEST_RECORDING, std::move(stop));
    if (!recording)
        return explain(key, kind, recording.error());
    // Refused before it is written, because find_cached_role_audio would delete an empty file and
    // the next call would download it again.
    if (recording->empty()) {
        log_error(LOG, "[SystemRoles] S3 returned an empty body for {}", key);
        return coded_failure("ERR_VOICE_NOT_FOUND", "This voice is not available.");
    }
    if (Result<> written = write_file_atomic(target, *recording); !written) {
        log_error(LOG, "[SystemRoles] Failed to replace {}: {}", target.string(), written.error());
        return coded_failure("ERR_NETWORK", "Voice download failed");
    }
    log_info(LOG, "[SystemRoles] Downloaded {} bytes to {}", recording->size(), target.string());
    return {};
}

bool is_role_language(std::string_view language)
{
    return std::ranges::find(ROLE_AUDIO_LANGUAGES, language) != std::end(ROLE_AUDIO_LANGUAGES);
}

fs::path role_file(std::string_view language, std::string_view id)
{
    return system_roles_dir() / language / fmt::format("{}.wav", id);
}

}

std::string normalize_language_code(std::string_view code)
{
    std::string base = base_language(code);
    return is_role_language(base) ? base : "en";
}

bool is_valid_role_id(std::string_view id)
{
    // Plain ASCII ranges, which do not depend on the locale. As neither a dot nor a slash passes,
    // "../x" is refused and an id cannot lead out of its language's folder.
    return !id.empty() && id.size() <= 64 && std::ranges::all_of(id, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    });
}

std::optional<fs::path> find_cached_role_audio(std::string_view language, std::string_view id)
{
    if (!is_role_language(language) || !is_valid_role_id(id))
        return {};
    fs::path file = role_file(language, id);
    std::error_code error;
    // A missing file sets the error code instead of throwing, and counts as not cached.
    std::uintmax_t size = fs::file_size(file, error);
    if (error)
        return {};
    if (size > 0)
        return file;
    log_warn(LOG, "[SystemRoles] Cached role audio is empty, re-downloading: {}", file.string());
    fs::remove(file, error);
    return {};
}

Result<fs::path> fetch_role_audio(std::string_view language, std::string_view id, const S3Client& client,
                                  std::stop_token stop)
{
    // The cache lookup makes the same two checks but answers both with nothing; here each gets its
    // own error. The language must stand in the list exactly: "zh-TW" is refused unless the caller
    // has put it through normalize_language_code.
    if (!is_role_language(language))
        return coded_failure("ERR_LANGUAGE_UNSUPPORTED", "Unsupported voice language");
    if (!is_valid_role_id(id))
        return coded_failure("ERR_VOICE_NOT_FOUND", "Invalid voice id");
    if (std::optional<fs::path> here = find_cached_role_audio(language, id))
        return *std::move(here);
    fs::path file = role_file(language, id);
    TRY(download_role_audio(file, fmt::format("system_roles/{}/{}.wav", language, id), client,
                            std::move(stop)));
    return file;
}
