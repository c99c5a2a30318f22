// What the films that we write consist of. They must play everywhere, and players read far fewer kinds of
// pictures and sound than ffmpeg can write.
#pragma once

#include <filesystem>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "media/probe.h"

// Whether an MP4 can hold a file's stream as it is, such as "0:V:0", the first pictures that are no cover.
// Old codecs and a camera's uncompressed sound have to be encoded; so have pictures without times, as in AVI
// films, which would come in the wrong order.
bool fits_into_mp4(const std::filesystem::path& file, const std::string& stream, std::stop_token stop);
// Whether players show them, too.
bool is_played_everywhere(const VideoStream& pictures);

// How every video of ours is encoded. Each picture keeps its time: an MP4 file would else get them at an even
// pace, a browser's recording a thousand a second.
const std::vector<std::string>& x264_encode_args();
// What every filter before that begins with. Television sends two half pictures in one, which look like a
// comb once they are encoded as a whole. And MKV and WebM round times to milliseconds: pictures that come at
// an even pace, but for that, get it back.
extern const char* const WHOLE_PICTURES;
// And its end: the encoder takes only even widths and heights.
inline constexpr const char* EVEN_SIZE = "pad=ceil(iw/2)*2:ceil(ih/2)*2";
// All of this at once. `drawing` is a filter between the two, or nothing.
std::vector<std::string> picture_arguments(const VideoStream& pictures, const std::string& drawing = "");

// Takes sounds of `film`, ffmpeg's first input, into an MP4: as they are where players know them.
std::vector<std::string> sound_arguments(const std::filesystem::path& film,
                                         std::span<const SoundTrack> sounds, std::stop_token stop);
