#include "records/custom_voice.h"

#include <algorithm>
#include <mutex>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "media/audio.h"
#include "media/probe.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::custom_voice";
constexpr std::size_t LONGEST_NAME = 128; // bytes

constexpr std::string_view SOUND_FILES[] = {".mp3", ".wav", ".m4a"};

std::mutex list_lock; // held from reading the list to writing it

fs::path voices_dir()
{
    return get_config_string("custom_vocal_samples");
}

fs::path list_file()
{
    return voices_dir() / "samples.json";
}

bool contains(const auto& values, std::string_view value)
{
    return std::ranges::find(values, value) != std::end(values);
}

Result<Json> read_list_for_change()
{
    std::optional<Json> list = TRY(read_json_or_set_aside(list_file()));
    return list.value_or(Json::object());
}

Result<> write_list(const Json& list)
{
    std::error_code error;
    fs::create_directories(voices_dir(), error);
    if (error)
        return failure("Failed to create directory: {}", system_error(error));
    return write_user_file(list_file(), pretty_json_text(list));
}

// The switch of a voice in the list, or null.
Json* find_voice(Json& list, const std::string& language, const std::string& name)
{
    if (!list.is_object() || !list.contains(language) || !list[language].is_object())
        return nullptr;
    auto found = list[language].find(name);
    return found == list[language].end() ? nullptr : &*found;
}

Result<fs::path> voice_folder(const std::string& language, const std::string& name)
{
    if (!is_plain_name(language) || !is_plain_name(name))
        return coded_failure("ERR_INVALID_PARAMETER", "Invalid voice language or name");
    return voices_dir() / language / name;
}

Result<> check_language(const std::string& language)
{
    if (contains(CUSTOM_VOICE_LANGUAGES, language))
        return {};
    bool could_be_code = language.size() >= 2 && language.size() <= 5;
    log_warn(LOG, "[CustomVoice] {} language code: {}", could_be_code ? "Unknown" : "Unsupported", language);
    return coded_failure("ERR_LANGUAGE_UNSUPPORTED", "Unsupported language");
}

Result<> check_source_file(const fs::path& file)
{
    std::error_code error;
    if (!fs::is_regular_file(file, error)) {
        log_warn(LOG, "[CustomVoice] Voice file not found: {}", file.string());
        return coded_failure("ERR_VOICE_NOT_FOUND", "Voice file not found");
    }
    if (!contains(SOUND_FILES, ascii_lower(file.extension().string())))
        return coded_failure("ERR_FILE_TYPE_UNSUPPORTED",
                             "Unsupported file format, supported formats: mp3, wav, m4a");
    const MediaInfo info = TRY(probe_media(file));
    constexpr std::uint32_t RATE = 8000;
    if (!info.has_audio || info.duration.value_or(0) <= 0 ||
        is_silent(TRY(load_audio_mono_f32(file, RATE)), RATE)) // the microphone was muted
        return coded_failure("ERR_NO_AUDIO", "The recording holds no sound");
    return {};
}

// Leaves no new empty folder behind when it fails.
Result<> copy_recording(const fs::path& source, const fs::path& folder)
{
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) {
        log_error(LOG, "[CustomVoice] Failed to create voice directory: {}", error.message());
        return coded_failure(system_error(error).kind, "ERR_PROJECT_DIR_FAILED",
                             "Failed to create voice directory");
    }
    const fs::path recording = folder / "speaker.mp3";
    Result<> copied = copy_file_atomic(source, recording);
    if (copied)
        copied = flush_to_disk(recording); // before the list that names it
    if (!copied) {
        log_error(LOG, "[CustomVoice] Failed to copy voice file: {}", copied.error());
        fs::remove(recording, error);
        fs::remove(folder, error);
        return coded_failure(copied.error().kind, "ERR_SERVER_ERROR", "Failed to copy voice file");
    }
    return {};
}

std::unexpected<ErrorText> list_not_saved(const ErrorText& why)
{
    log_error(LOG, "[CustomVoice] Failed to save samples.json: {}", why);
    return coded_failure(why.kind, "ERR_SERVER_ERROR", "Failed to save voice configuration");
}

}

Json read_custom_voices()
{
    return read_json_file(list_file()).value_or(Json::object());
}

std::optional<std::string> voice_folder_name(const std::string& typed_name)
{
    const std::string lower = to_lower(trim(typed_name));
    std::string name;
    for (char32_t character : to_code_points(lower)) {
        if (name.size() >= LONGEST_NAME)
            break;
        if (is_alphanumeric(character) || character == '-')
            name += to_utf8({&character, 1});
        else if (!name.empty() && !name.ends_with('_'))
            name += '_';
    }
    while (name.ends_with('_'))
        name.pop_back();
    if (name.empty())
        return {};
    return name;
}

Result<CustomVoice> create_custom_voice(const std::string& name, const std::string& language,
                                        const std::string& source_file, std::optional<std::int32_t> enabled)
{
    if (trim(name).empty())
        return coded_failure("ERR_NAME_EMPTY", "Name cannot be empty");
    if (name.size() > LONGEST_NAME)
        return coded_failure("ERR_NAME_TOO_LONG", "Name too long (max 128 characters)");
    TRY(check_language(language));
    if (source_file.empty())
        return coded_failure("ERR_FILE_EMPTY", "Source file path cannot be empty");
    int is_on = enabled.value_or(1);
    if (is_on != 0 && is_on != 1)
        return coded_failure("ERR_NAME_INVALID", "enabled must be 0 or 1");
    const fs::path recording = find_shown_file(source_file);
    TRY(check_source_file(recording));
    std::optional<std::string> voice = voice_folder_name(name);
    if (!voice)
        return coded_failure("ERR_NAME_INVALID",
                             "Name contains illegal characters, cannot generate valid directory name");

    std::lock_guard lock(list_lock);
    Result<Json> list = read_list_for_change();
    if (!list)
        return list_not_saved(list.error());
    if (find_voice(*list, language, *voice)) {
        log_warn(LOG, "[CustomVoice] Duplicate voice name: {}/{}", language, *voice);
        return coded_failure("ERR_ALREADY_EXISTS", "A voice with this name already exists");
    }
    if (!list->is_object() || (list->contains(language) && !(*list)[language].is_object()))
        return list_not_saved("it is no list of voices");
    // The recording first: a voice in the list always has one.
    TRY(copy_recording(recording, voices_dir() / language / *voice));
    (*list)[language][*voice] = is_on;
    if (Result<> written = write_list(*list); !written)
        return list_not_saved(written.error());
    log_info(LOG, "[CustomVoice] Created voice: {}/{}", language, *voice);
    return CustomVoice{language, *voice, is_on};
}

Result<CustomVoice> toggle_custom_voice(const std::string& language, const std::string& name)
{
    std::lock_guard lock(list_lock);
    Json list = TRY(read_list_for_change());
    Json* voice = find_voice(list, language, name);
    if (!voice)
        return coded_failure("ERR_VOICE_NOT_FOUND", "Voice not found");
    int is_on = voice->is_number_integer() && *voice != 1 ? 1 : 0;
    *voice = is_on;
    TRY(write_list(list));
    return CustomVoice{language, name, is_on};
}

Result<> delete_custom_voice(const std::string& language, const std::string& name)
{
    fs::path folder = TRY(voice_folder(language, name));
    std::lock_guard lock(list_lock);
    Json list = TRY(read_list_for_change());
    if (find_voice(list, language, name)) {
        list[language].erase(name);
        TRY(write_list(list));
    }
    std::error_code error;
    fs::remove_all(folder, error);
    if (error)
        return failure("Failed to delete voice directory: {}", system_error(error));
    log_info(LOG, "[CustomVoice] Deleted voice: {}/{}", language, name);
    return {};
}

Result<std::string> custom_voice_audio(const std::string& language, const std::string& name)
{
    fs::path file = TRY(voice_folder(language, name)) / "speaker.mp3";
    if (!path_exists(file))
        return coded_failure("ERR_VOICE_NOT_FOUND", "Audio file not found");
    return file.string();
}
