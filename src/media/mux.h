// The last join of a dub: the film's pictures, the new speech, and the background of the old sound.
#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>

#include "base/result.h"
#include "media/ffmpeg.h"

struct FinalMix {
    std::filesystem::path source_video; // its pictures, copied wherever players know them
    std::filesystem::path target_audio; // a WAV file, as is the background
    std::optional<std::filesystem::path> background_audio;
    std::filesystem::path output_video; // replaced only by a complete one
    std::string language = "";          // that is spoken, such as "pt-BR"; may be empty
    bool is_drawn_on_next = false;      // the pictures are encoded then, so that players need not know them
};

// Blocks. Leaves merge_debug.json beside the output: what was joined, how long each part is, and how.
Result<> mux_final_video(const FinalMix& mix, const MediaProgress& progress, std::stop_token stop);
