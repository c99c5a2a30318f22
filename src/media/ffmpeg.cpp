/*
 * Finds and runs the external ffmpeg and interprets what it prints. Both run_ffmpeg functions go
 * through run_to_end, which keeps the end of the error output while a Watchdog supplies the stop
 * signal for the process; describe_media has a Watchdog of its own with a fixed limit. Cancelling
 * and running out of time both end in that one signal, so the cause is asked for after the run.
 * Success is judged by the text as well as the exit code. The remaining functions derive time
 * limits, build arguments and parse ffmpeg's times.
 */
#include "media/ffmpeg.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <thread>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/system.h"
#include "base/tasks.h"
#include "base/text.h"
#include "media/probe.h"
#include "media/wav.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::ffmpeg";
constexpr std::size_t KEPT_TEXT = 1 << 20;
constexpr std::size_t SHOWN_TEXT = 500;
constexpr int NOT_LOADED = 127; // the exit code of a program that lacks a library

// A variable FFMPEG that names no existing path is passed over. The bare name at the end is not
// checked here; whether it can be started shows at the first run.
std::string find_ffmpeg()
{
    std::error_code ignored;
    if (auto chosen = environment_variable("FFMPEG"); chosen && path_exists(*chosen))
        return *chosen;
    // Linux's link to the running program, so the current folder does not matter.
    fs::path beside_us = fs::read_symlink("/proc/self/exe", ignored).parent_path() / "ffmpeg";
    if (fs::is_regular_file(beside_us, ignored))
        return beside_us.string();
    return "ffmpeg";
}

// Ends a run when its caller cancels it or its time is up, and knows which it was.
class Watchdog
{
public:
    Watchdog(std::stop_token cancel, std::chrono::seconds limit)
        : m_timer([this, limit](std::stop_token finished) {
              // `finished` is the thread's own token, which the jthread's destructor stops: a run
              // that ends early does not have to wait for the limit.
              if (wait_for(finished, limit)) {
                  log_warn(LOG, "[FFmpeg] Timeout ({}s) reached, killing ffmpeg", limit.count());
                  // Set before the kill is requested, so that whoever sees the run killed for its
                  // time also finds the reason.
                  m_timed_out = true;
                  m_kill.request_stop();
              }
          }),
          m_on_cancel(cancel, [this] {
              // Runs on the thread that requests the stop, or at once in the constructor if that
              // has already happened; the kill signal is then set before the process starts.
              log_info(LOG, "[FFmpeg] Cancel detected by monitor, killing ffmpeg");
              m_kill.request_stop();
          })
    {}
    std::stop_token kill_signal() const { return m_kill.get_token(); }
    bool timed_out() const { return m_timed_out; }

private:
    // The order of these members matters. The timer and the callback use the first two, which must
    // be built before them and destroyed after them; on the way out the callback is removed first,
    // then the timer is stopped and joined.
    std::stop_source m_kill;
    std::atomic<bool> m_timed_out = false;
    std::jthread m_timer;
    std::stop_callback<std::function<void()>> m_on_cancel;
};

// Hands on whole lines. ffmpeg's status lines end in a carriage return.
class LineWatch
{
public:
    explicit LineWatch(std::function<void(std::string_view)> on_line) : m_on_line(std::move(on_line)) {}
    // An unfinished line waits for the next piece: "time=00:0" and then "0:01.00\r" give one call.
    // Text after the last line end is never handed on. The view points into m_started and is valid
    // only during the call.
    void add(std::string_view piece)
    {
        m_started.append(piece);
        std::size_t begin = 0;
        for (std::size_t end; (end = m_started.find_first_of("\r\n", begin)) != std::string::npos;
             begin = end + 1)
            m_on_line(std::string_view(m_started).substr(begin, end - begin));
        m_started.erase(0, begin);
    }

private:
    std::function<void(std::string_view)> m_on_line;
    std::string m_started;
};

std::string last_bytes(std::string_view text, std::size_t count)
{
    if (text.size() > count)
        text.remove_prefix(text.size() - count);
    // The cut may fall inside a UTF-8 character. Bytes of the form 10xxxxxx only continue one, so
    // they go until a character begins; the result can be a little shorter than `count`.
    while (!text.empty() && (static_cast<unsigned char>(text.front()) & 0xC0) == 0x80)
        text.remove_prefix(1);
    return replace_invalid_utf8(text);
}

struct FinishedRun {
    int exit_code = 0;
    std::string text; // the end of the error output
};

// An error means that ffmpeg could not run, was cancelled or ran out of time. Any other failure
// comes back as a FinishedRun with its exit code, which the caller must judge with ffmpeg_failure.
Result<FinishedRun> run_to_end(const std::vector<std::string>& arguments, std::chrono::seconds limit,
                               std::stop_token stop, const std::function<void(std::string_view)>& watch = {})
{
    FinishedRun run;
    ProcessWatch keep_text{.output = [](std::string_view) {},
                           .errors =
                               [&](std::string_view piece) {
                                   run.text.append(piece);
                                   // Trimmed only at twice the size, so a long run moves the text
                                   // once for each further mebibyte and not at every piece.
                                   if (run.text.size() > 2 * KEPT_TEXT)
                                       run.text.erase(0, run.text.size() - KEPT_TEXT);
                                   if (watch)
                                       watch(piece);
                               }};
    Watchdog watchdog(stop, limit);
    Result<ProcessResult> ended = run_process(ffmpeg_process(arguments), watchdog.kill_signal(), keep_text);
    if (!ended)
        return ffmpeg_missing(ended.error());
    run.exit_code = ended->exit_code;
    run.text = last_bytes(run.text, KEPT_TEXT);
    if (run.exit_code == NOT_LOADED)
        return ffmpeg_missing(run.text);
    // A run that worked counts even if a cancel or the limit came at its last moment. Below, a
    // cancel is asked for first and wins when both happened.
    if (run.exit_code == 0)
        return run;
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "cancelled");
    if (watchdog.timed_out())
        return failure("ffmpeg timed out after {}s", limit.count());
    return run;
}

}

std::optional<ErrorKind> ffmpeg_failure(int exit_code, std::string_view text)
{
    // Comes before the exit code, because a full disk is a failure even when ffmpeg ends with 0.
    if (text.contains("No space left on device") || text.contains("Disk quota exceeded"))
        return ErrorKind::DiskFull;
    if (exit_code == 0 && !text.contains("Error writing trailer") && !text.contains("Error closing file"))
        return {};
    // This text only picks the kind of a failure already established; with exit code 0 and no
    // trouble at the end of the file it does not make one.
    return text.contains("Read-only file system") ? ErrorKind::DiskReadOnly : ErrorKind::Other;
}

const std::string& ffmpeg_path()
{
    // Set up once, also when several threads call at the same time; a later change of the variable
    // FFMPEG has no effect.
    static const std::string path = find_ffmpeg();
    return path;
}

ProcessOptions ffmpeg_process(const std::vector<std::string>& arguments)
{
    // Without -nostdin ffmpeg would read keys from the input it shares with us.
    ProcessOptions options{.arguments = {ffmpeg_path(), "-hide_banner", "-nostdin"}};
    options.arguments.insert(options.arguments.end(), arguments.begin(), arguments.end());
    return options;
}

std::unexpected<ErrorText> ffmpeg_missing(std::string_view reason)
{
    return coded_failure("ERR_FFMPEG_MISSING", "Failed to launch ffmpeg: {}", reason);
}

std::string ffmpeg_file(const fs::path& file)
{
    // A file "-y.wav" becomes "/folder/-y.wav", which cannot pass for an option.
    return fs::absolute(file).string();
}

std::vector<std::string> ffmpeg_input(const fs::path& file)
{
    constexpr std::string_view IMAGES[] = {".jpg", ".jpeg", ".png", ".bmp", ".webp", ".tif", ".tiff"};
    std::string name = ffmpeg_file(file);
    bool is_image = std::ranges::find(IMAGES, ascii_lower(file.extension().string())) != std::end(IMAGES);
    // Only these names need the format spelled out; for all others ffmpeg finds it by itself.
    if (is_image && name.contains('%'))
        return {"-f", "image2", "-pattern_type", "none", "-i", name};
    return {"-i", name};
}

Result<std::string> describe_media(const fs::path& file)
{
    constexpr auto LIMIT = 60s;
    // The empty token means that callers cannot cancel this; only the limit ends it early.
    Watchdog watchdog({}, LIMIT);
    // Without an output ffmpeg describes its input and ends with 1, which is no failure here.
    Result<ProcessResult> run = run_process(ffmpeg_process(ffmpeg_input(file)), watchdog.kill_signal());
    if (!run)
        return ffmpeg_missing(run.error());
    if (run->exit_code == NOT_LOADED)
        return ffmpeg_missing(run->errors);
    if (watchdog.timed_out())
        return failure("ffmpeg timed out after {}s", LIMIT.count());
    return replace_invalid_utf8(run->errors);
}

Result<std::string> run_ffmpeg(const std::vector<std::string>& arguments, std::chrono::seconds limit,
                               std::stop_token stop)
{
    log_info(LOG, "[FFmpeg] Executing: {} {}", ffmpeg_path(), fmt::join(arguments, " "));
    FinishedRun run = TRY(run_to_end(arguments, limit, stop));
    if (auto kind = ffmpeg_failure(run.exit_code, run.text))
        return failure(*kind, "ffmpeg failed (exit {}): {}", run.exit_code, run.text);
    return std::move(run.text);
}

Result<> run_ffmpeg_with_progress(const std::vector<std::string>& arguments, double duration,
                                  const MediaProgress& progress, std::chrono::seconds limit,
                                  std::stop_token stop)
{
    log_info(LOG, "[FFmpeg] Executing (with progress): {}", fmt::join(arguments, " "));
    LineWatch status([&](std::string_view line) {
        std::optional<double> elapsed = last_ffmpeg_time(line);
        // 30 s of 120 s give 25. ffmpeg may run past the stated duration, hence the cap at 100.
        if (elapsed && duration > 0 && progress)
            progress(static_cast<int>(std::min(100.0, *elapsed / duration * 100)), "Processing");
    });
    std::vector<std::string> all{"-stats"};
    all.insert(all.end(), arguments.begin(), arguments.end());
    FinishedRun run = TRY(run_to_end(all, limit, stop, [&](std::string_view piece) { status.add(piece); }));
    // The whole kept text is judged, but only its last 500 bytes go into the message.
    if (auto kind = ffmpeg_failure(run.exit_code, run.text))
        return failure(*kind, "ffmpeg failed (exit {}): {}", run.exit_code, last_bytes(run.text, SHOWN_TEXT));
    if (progress)
        progress(100, "Complete");
    return {};
}

std::chrono::seconds ffmpeg_timeout_secs(const fs::path& file)
{
    if (std::optional<double> length = wav_duration_secs(file)) // which takes no run of ffmpeg
        return ffmpeg_timeout_secs(length);
    // A failed probe is no error here: it leaves no duration, which gives the limit of two
    // minutes.
    return ffmpeg_timeout_secs(probe_media(file).value_or(MediaInfo()).duration);
}

std::chrono::seconds ffmpeg_timeout_secs(std::optional<double> duration)
{
    if (!duration)
        return 120s;
    // Half an hour is plenty for a film, not for a day's recording.
    double most = std::max(1800.0, *duration);
    // 10 s of media get 120 s, 300 s get 1260 s. From 435 s on the limit stays at 1800 s, and
    // beyond half an hour it equals the length itself.
    return std::chrono::seconds(std::llround(std::clamp(4 * *duration + 60, 120.0, most)));
}

fs::path temp_sibling_mp4_path(const fs::path& output)
{
    return staging_path_beside(output, "mp4");
}

Result<> rename_film_into_place(const fs::path& staged, const fs::path& film)
{
    // Looked at before the rename, so a film without readable pictures never replaces a good one.
    if (!TRY(probe_media(staged)).video)
        return failure("The new film cannot be opened: {}", film.string());
    return rename_into_place(staged, film);
}

std::optional<double> parse_ffmpeg_time(std::string_view text)
{
    std::vector<std::string_view> parts = split(text, ':');
    if (parts.size() != 3)
        return {};
    auto hours = parse_number<unsigned>(parts[0]);
    auto minutes = parse_number<unsigned>(parts[1]);
    auto seconds = parse_number<double>(parts[2]);
    if (!hours || !minutes || !seconds)
        return {};
    // "01:02:03.50" gives 3600 + 120 + 3.5 = 3723.5.
    return *hours * 3600.0 + *minutes * 60.0 + *seconds;
}

std::optional<double> last_ffmpeg_time(std::string_view text)
{
    constexpr std::string_view MARK = "time=";
    for (std::size_t at = text.rfind(MARK); at != std::string_view::npos;
         at = at ? text.rfind(MARK, at - 1) : std::string_view::npos) {
        std::string_view time = text.substr(at + MARK.size());
        if (auto seconds = parse_ffmpeg_time(time.substr(0, time.find_first_of(" \r\n"))))
            return seconds;
    }
    return {};
}
