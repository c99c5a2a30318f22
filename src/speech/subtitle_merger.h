// Joins the pieces that a recogniser gives into sentences.
#pragma once

#include <filesystem>

// Rewrites the file. Closing phrases that a recogniser adds where `sound`, a WAV file, is silent are left
// out. A problem is logged and leaves the file as the recogniser wrote it.
void merge_subtitles_after_asr(const std::filesystem::path& srt, const std::filesystem::path& sound);
