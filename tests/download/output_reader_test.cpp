#include "download/output_reader.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

TEST_CASE("Lines of progress")
{
    struct Case {
        std::string_view line;
        double percent, total, speed, eta;
    };
    for (const auto& [line, percent, total, speed, eta] : {
             Case{"[download]   4.5% of ~ 120.50MiB at  2.31MiB/s ETA 00:51", 4.5, 120.5 * 1048576,
                  2.31 * 1048576, 51},
             Case{"[download] 100% of 120.50MiB in 00:00:52 at 2.30MiB/s", 100, 120.5 * 1048576,
                  2.3 * 1048576, 0},
             Case{"[download]  10.0% of 1.20GiB at 512.00KiB/s ETA 1:02:03", 10, 1288490188, 524288, 3723},
             Case{"[download]   0.0% of   37.65KiB at  Unknown B/s ETA Unknown", 0, 38553, 0, 0},
         }) {
        CAPTURE(line);
        auto read = parse_progress_line(line);
        REQUIRE(read);
        CHECK(read->percent == percent);
        CHECK(read->total_size == static_cast<std::uint64_t>(total));
        CHECK(read->speed == doctest::Approx(speed));
        CHECK(read->eta == eta);
    }
    CHECK_FALSE(parse_progress_line("[download] Destination: 50% of 3MiB"));
    CHECK_FALSE(parse_progress_line("[info] a [download] 5% of 3.00MiB"));
    CHECK_FALSE(parse_progress_line("[download] " + std::string(1'000'000, '1')));
}

TEST_CASE("Progress is thinned and never goes back")
{
    ProgressFilter filter;
    ProgressFilter::Time start;
    struct Case {
        double percent;
        std::chrono::milliseconds time;
        bool passes;
    };
    for (auto [percent, time, passes] : {
             Case{100, 0ms, false}, // a small file that comes first
             Case{10, 10ms, true}, Case{10.2, 20ms, false}, Case{10.6, 30ms, true}, Case{10.6, 229ms, false},
             Case{10.6, 230ms, true}, Case{100, 240ms, true},
             Case{0, 900ms, false}, // the sound after the pictures
         }) {
        CAPTURE(percent);
        CAPTURE(time.count());
        CHECK(filter.passes(percent, start + time) == passes);
    }
}

TEST_CASE("The file is the merged one, and never one outside the folder")
{
    TemporaryFolder folder;
    OutputFile file(folder.path());
    CHECK_FALSE(file.read("[download] Destination: /etc/passwd"));
    CHECK_FALSE(file.read("[info] [Merger] Merging formats into \"a.mp4\""));
    CHECK(file.read("[download] Destination: a.f137.mp4"));
    CHECK_FALSE(file.read("[download] Destination: a.f140.m4a"));
    CHECK(file.read("[Merger] Merging formats into \"a \"b\" c.mp4\""));
    CHECK(file.path() == folder / "a \"b\" c.mp4");

    OutputFile again(folder.path());
    CHECK(again.read("[download] a.webm has already been downloaded"));
    CHECK_FALSE(again.find()); // named, but not there
    REQUIRE(write_file(folder / "b.mp4", ""));
    REQUIRE(write_file(folder / "c.MKV", ""));
    REQUIRE(write_file(folder / "d.m4a", ""));
    auto now = fs::file_time_type::clock::now();
    fs::last_write_time(folder / "b.mp4", now - 10s);
    fs::last_write_time(folder / "c.MKV", now - 2s);
    CHECK(again.find() == folder / "c.MKV");
    fs::last_write_time(folder / "c.MKV", now - 300s);
    CHECK(again.find() == folder / "b.mp4");
}

TEST_CASE("Whatever is chosen, the film has sound")
{
    struct Case {
        const char *format, *quality, *selector;
    };
    for (auto [format, quality, selector] : {
             Case{"137+140", "1080p", "137+140"},
             Case{"22", "720p", "22"},
             Case{"137", " 1080p ", "137+bestaudio[ext=m4a]/137+bestaudio/137/best[height<=1080]/best"},
             Case{"313", "4K", "313+bestaudio[ext=m4a]/313+bestaudio/313/best"},
             Case{"5", "720", "5+bestaudio[ext=m4a]/5+bestaudio/5/best[height<=720]/best"},
             Case{"5", "128kbps", "5+bestaudio[ext=m4a]/5+bestaudio/5/best"},
             Case{"5", "1080P", "5+bestaudio[ext=m4a]/5+bestaudio/5/best"},
             Case{"5", "", "5+bestaudio[ext=m4a]/5+bestaudio/5/best"},
             Case{"best", "", "bestvideo*+bestaudio/best"},
             Case{"worst", "", "worstvideo*+worstaudio/worst"},
         }) {
        CAPTURE(format);
        CAPTURE(quality);
        CHECK(select_download_format(format, quality) == selector);
    }
}
