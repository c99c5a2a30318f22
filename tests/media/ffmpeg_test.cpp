/*
 * Checks how ffmpeg is run: its progress reports, its end on a stop request or a time limit, and
 * how its failures are told apart. The last test covers the step after a run, where a new film
 * replaces an older one only if it can be opened.
 */
#include "media/ffmpeg.h"

#include <algorithm>
#include <clocale>
#include <thread>

#include "base/log.h"
#include "support/media_files.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

// Runs until it is killed: an endless film at the speed of a player.
static const std::vector<std::string> ENDLESS{"-re", "-f",   "lavfi", "-i", "testsrc2=s=160x120:r=10",
                                              "-f",  "null", "-"};

TEST_CASE("Progress, whatever the locale")
{
    // German writes a decimal comma, which would trip a reader of ffmpeg's "0.5" that follows the
    // locale.
    std::setlocale(LC_ALL, "de_DE.UTF-8");
    std::vector<std::pair<int, std::string>> seen;
    auto watch = [&](int percent, std::string_view text) { seen.emplace_back(percent, text); };
    // At twenty times real speed the 20 seconds take about one, long enough for several reports.
    Result<> run = run_ffmpeg_with_progress(
        {"-f", "lavfi", "-i", "sine=440:d=20", "-af", "arealtime=speed=20", "-f", "null", "-"}, 20, watch,
        30s, {});
    // Set back before the first REQUIRE, which leaves the test when it fails and would leave the
    // locale to the tests after it.
    std::setlocale(LC_ALL, "C");
    REQUIRE_MESSAGE(run.has_value(), run.error());
    REQUIRE(seen.size() > 1);
    CHECK(seen.front().second == "Processing");
    CHECK(seen.back() == std::pair<int, std::string>(100, "Complete"));
    CHECK(std::ranges::is_sorted(seen, {}, [](const auto& report) { return report.first; }));
}

TEST_CASE("ffmpeg ends at once when cancelled or out of time")
{
    std::stop_source cancel;
    std::jthread canceller([&] {
        std::this_thread::sleep_for(300ms);
        cancel.request_stop();
    });
    auto start = std::chrono::steady_clock::now();
    CHECK(run_ffmpeg(ENDLESS, 60s, cancel.get_token()).error() == "cancelled");
    // The token is already stopped by the first run, so this one checks a stop that came before
    // the start.
    CHECK(run_ffmpeg_with_progress(ENDLESS, 5, {}, 60s, cancel.get_token()).error() == "cancelled");
    CHECK(run_ffmpeg(ENDLESS, 1s).error() == "ffmpeg timed out after 1s");
    CHECK(std::chrono::steady_clock::now() - start < 10s);
}

TEST_CASE("A failed run says why")
{
    std::string error = run_ffmpeg({"-i", "/none.mp4", "-f", "null", "-"}, 10s).error();
    CHECK(error.starts_with("ffmpeg failed (exit 1): "));
    CHECK(error.contains("/none.mp4: No such file or directory"));

    constexpr const char* FULL = "Error writing trailer of a.mp4: No space left on device";
    // The exit code is 0 here, so the text alone has to tell that the disk is full.
    CHECK(ffmpeg_failure(0, FULL) == ErrorKind::DiskFull); // as it ends then
    CHECK(ffmpeg_failure(0, "Error closing file a.mp4: Input/output error") == ErrorKind::Other);
    CHECK(ffmpeg_failure(1, "/disk/a.mp4: Read-only file system") == ErrorKind::DiskReadOnly);
    // An ordinary closing line with exit code 0 is no failure.
    CHECK_FALSE(ffmpeg_failure(0, "frame=   50 fps=0.0 q=-1.0 Lsize= 136kB"));
}

TEST_CASE("A film that cannot be opened takes no other's place")
{
    TemporaryFolder folder;
    fs::path film = folder / "film.mp4", staged = folder / "new.mp4";
    REQUIRE(run_ffmpeg({"-f", "lavfi", "-i", "color=black:s=64x64:d=1", film.string()}, 60s));
    std::string whole = read_file(film).value();
    // ffmpeg writes the index of an MP4 at the end by default, so the first half has pictures but
    // cannot be opened.
    REQUIRE(write_file(staged, whole.substr(0, whole.size() / 2)));
    CHECK_FALSE(rename_film_into_place(staged, film));
    CHECK(read_file(film) == whole);
}
