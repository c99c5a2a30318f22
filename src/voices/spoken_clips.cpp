/*
 * Stores each spoken clip as a pair of files, sound and timing, named by a hash of the recipe it
 * was spoken from. fetch() and keep() note the names they handle, and forget_others() deletes the
 * rest, so it belongs after the last of them.
 */
#include "voices/spoken_clips.h"

#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "media/wav.h"
#include "projects/project_facts.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::synthesis";

// Any change to the recipe, even in the order of its entries, gives another name, so entries need
// no check for being out of date.
std::string name_of(const Json& recipe)
{
    return hex_encode(sha256(json_text(recipe)));
}

}

SpokenClips::SpokenClips(const fs::path& project_folder) : m_folder(voice_dir(project_folder) / "spoken") {}

bool SpokenClips::fetch(const Json& recipe, ClipTiming& clip)
{
    const std::string name = name_of(recipe);
    const fs::path sound = m_folder / (name + ".wav");
    const Result<Json> row = read_json_file(m_folder / (name + ".json"));
    const Result<WavReader> wav = WavReader::open(sound);
    // Both files must be readable, the sound must have all the frames it announces, and the copy
    // must succeed. Only then is `clip` changed.
    if (!row || !wav || wav->frames_present() < wav->frames() || !copy_file_atomic(sound, clip.path))
        return false;
    auto read = [&]<class T>(const char* key, std::optional<T>& value) {
        value = member_or(*row, key, std::optional<T>());
    };
    read("raw_duration", clip.raw_duration);
    read("trimmed_duration", clip.trimmed_duration);
    read("final_duration", clip.final_duration);
    read("seed", clip.seed);
    read("attempts", clip.attempts);
    m_in_use.insert(name);
    return true;
}

void SpokenClips::keep(const Json& recipe, const ClipTiming& clip)
{
    const std::string name = name_of(recipe);
    (void)make_folder(m_folder.parent_path());
    (void)make_folder(m_folder); // what is wrong shows at once
    // The timing goes first and the sound last. If the second write fails, a timing without its
    // sound is no hit for fetch().
    Result<> kept = write_file_atomic(m_folder / (name + ".json"), json_text(serialize_clip_timing(clip)));
    if (kept)
        kept = copy_file_atomic(clip.path, m_folder / (name + ".wav"));
    if (!kept)
        log_warn(LOG, "[TtsShared] Cue {} will have to be spoken again another time: {}", clip.index,
                 kept.error());
    m_in_use.insert(name);
}

void SpokenClips::forget_others() const
{
    std::error_code ignored;
    // The stem is the same for both files of a pair, so they stay or go together.
    for (const fs::path& file : folder_entries(m_folder))
        if (!m_in_use.contains(file.stem().string()))
            fs::remove(file, ignored);
}

std::string voice_mark(const std::optional<fs::path>& recording)
{
    return recording ? sha256_of_file(*recording).value_or("") : "";
}
