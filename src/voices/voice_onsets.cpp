#include "voices/voice_onsets.h"

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/numbers.h"

OnsetMap read_voice_onsets(const std::optional<fs::path>& file)
{
    constexpr const char* LOG = "lumastra_lib::services::tts_native::synthesis";
    if (!file || !path_exists(*file))
        return {};
    Result<Json> record = read_json_file(*file);
    if (!record) {
        log_warn(LOG, "[TtsShared] {} does not parse ({}): dubbing without speech-onset alignment",
                 file->string(), record.error());
        return {};
    }
    Json by_cue = member_or(*record, "onsets", Json());
    if (!by_cue.is_object()) {
        log_warn(LOG, "[TtsShared] {} carries no `onsets` object: dubbing without speech-onset alignment",
                 file->string());
        return {};
    }
    OnsetMap onsets;
    for (const auto& [name, seconds] : by_cue.items())
        if (std::optional<int> cue = parse_number<int>(name); cue && seconds.is_number())
            onsets[*cue] = seconds.get<double>();
    return onsets;
}

double lookup_onset(const OnsetMap& onsets, int cue)
{
    auto found = onsets.find(cue);
    return found == onsets.end() ? 0 : found->second;
}
