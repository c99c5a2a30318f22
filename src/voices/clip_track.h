// One track out of clips: each begins with its cue, or right after the clip before it where that is still
// speaking.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <vector>

#include "base/result.h"
#include "subtitles/srt.h"
#include "voices/clip_timing.h"
#include "voices/synthesis_outcome.h"

// Where a clip lies on the track, in samples.
struct PlacedClip {
    const ClipTiming* clip;
    std::uint64_t start = 0, length = 0;
};

// In the clips' order. A clip that cannot be read costs its line: it is added to `dropped`.
std::vector<PlacedClip> place_clips(std::span<const ClipTiming> clips, std::uint32_t sample_rate,
                                    std::vector<DroppedCue>& dropped);

// The clips have one channel of 16 bits at the track's rate. Holds one of them in memory at a time.
Result<> concat_clips_to_track(std::span<const PlacedClip> clips, const std::filesystem::path& track,
                               std::uint32_t sample_rate);

// "target_adjusted.srt" beside "target.srt": the cues at the times when they are heard, under the numbers
// that they have in `subtitles`. Gives its path.
Result<std::filesystem::path> write_adjusted_srt(const std::filesystem::path& subtitles,
                                                 std::span<const SrtCue> heard);
Result<std::filesystem::path> write_adjusted_srt(const std::filesystem::path& subtitles,
                                                 std::span<const SrtCue> cues,
                                                 std::span<const PlacedClip> clips,
                                                 std::uint32_t sample_rate);
