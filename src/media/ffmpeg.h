// Running the external ffmpeg. Calls block; a stopped token or a passed limit kills the child at once.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "base/result.h"

// Percent from 0 to 100 and a text for the user. Called on the thread that waits for ffmpeg.
using MediaProgress = std::function<void(int percent, std::string_view text)>;

// The variable FFMPEG, the program beside ours, or the name "ffmpeg". Found once.
const std::string& ffmpeg_path();

// For callers with pipes of their own: the program and its arguments.
ProcessOptions ffmpeg_process(const std::vector<std::string>& arguments);

// It is not installed, or lacks a library.
std::unexpected<ErrorText> ffmpeg_missing(std::string_view reason);

// Nothing when a run has worked. `text` is its error output, English everywhere: ffmpeg has no exit code of
// its own for a full disk, and ends with 0 when the last part of a file could not be written.
std::optional<ErrorKind> ffmpeg_failure(int exit_code, std::string_view text);

// A file's name as ffmpeg must read it, never as an option or an address.
std::string ffmpeg_file(const std::filesystem::path& file);

// The arguments that open `file`, where it may be an image: ffmpeg would take "a%20dog.jpg" for a numbered
// series.
std::vector<std::string> ffmpeg_input(const std::filesystem::path& file);

// What ffmpeg tells of a file: its length, its streams. Whatever the file is, this ends within a minute.
Result<std::string> describe_media(const std::filesystem::path& file);

// Gives what ffmpeg reported (its error output, the end of it when that is long). Cancelled: "cancelled".
Result<std::string> run_ffmpeg(const std::vector<std::string>& arguments, std::chrono::seconds limit,
                               std::stop_token stop = {});

// `duration` in seconds makes the percentage; 0 when unknown. Cancelled: "cancelled".
Result<> run_ffmpeg_with_progress(const std::vector<std::string>& arguments, double duration,
                                  const MediaProgress& progress, std::chrono::seconds limit,
                                  std::stop_token stop);

// A limit that grows with the file's length, from 2 minutes on.
std::chrono::seconds ffmpeg_timeout_secs(const std::filesystem::path& file);
std::chrono::seconds ffmpeg_timeout_secs(std::optional<double> duration);

std::filesystem::path temp_sibling_mp4_path(const std::filesystem::path& output);
// For a film that was made beside its place. One that cannot be opened is refused.
Result<> rename_film_into_place(const std::filesystem::path& staged, const std::filesystem::path& film);

// "00:01:02.50" in seconds; nothing for "N/A" and times before the start.
std::optional<double> parse_ffmpeg_time(std::string_view text);
// How far ffmpeg got: the last "time=" of its status lines.
std::optional<double> last_ffmpeg_time(std::string_view ffmpeg_text);
