#include "subtitles/srt.h"

#include <algorithm>

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

// "1 0.5-1.5 Hello|world": index, seconds, lines.
std::string summary(const std::vector<SrtCue>& cues)
{
    std::string text;
    for (const SrtCue& cue : cues) {
        std::string lines = cue.text;
        std::ranges::replace(lines, '\n', '|');
        text += fmt::format("{}{} {}-{} {}", text.empty() ? "" : "; ", cue.index, cue.start / 1.0s,
                            cue.end / 1.0s, lines);
    }
    return text;
}

}

TEST_CASE("Files from elsewhere are read as far as they make sense")
{
    struct Case {
        const char* what;
        std::string_view text;
        const char* cues;
    };
    for (auto [what, text, cues] : {
             Case{"empty", "", ""},
             Case{"blank lines", "\n \n\n", ""},
             Case{"numbers with gaps",
                  "5\n00:00:01,000 --> 00:00:02,000\nA\n\n2\n00:00:03,000 --> 00:00:04,000\nB\n",
                  "1 1-2 A; 2 3-4 B"},
             Case{"byte-order mark and CRLF", "\uFEFF1\r\n00:00:01,000 --> 00:00:02,000\r\n  A\r\nB \r\n\r\n",
                  "1 1-2   A|B "},
             Case{"no numbers", "\uFEFF00:00:01,000 --> 00:00:02,000\nA\n\n00:00:03,000 --> 00:00:04,000\nB",
                  "1 1-2 A; 2 3-4 B"},
             Case{"a blank line behind the number", "1\n\n00:00:01,000 --> 00:00:02,000\nA", "1 1-2 A"},
             Case{"dots and short fields", "1\n0:0:1.5-->0:0:2\nA", "1 1.5-2 A"},
             Case{"overlapping and unsorted",
                  "1\n00:00:05,000 --> 00:00:09,000\nB\n\n2\n00:00:04,000 --> 00:00:06,000\nA\n",
                  "1 5-9 B; 2 4-6 A"},
             Case{"an arrow in a text", "1\n00:00:01,000 --> 00:00:02,000\nx --> y\n", "1 1-2 x --> y"},
             Case{"no length, or less",
                  "1\n00:00:05,000 --> 00:00:04,000\nA\n\n2\n00:00:06,000 --> 00:00:06,000\nB\n",
                  "1 5-6 A; 2 6-10 B"},
             Case{"no text", "1\n00:00:01,000 --> 00:00:02,000\n\n2\n00:00:03,000 --> 00:00:04,000\nB",
                  "1 1-2 ; 2 3-4 B"},
             Case{"damaged times",
                  "1\n00:00:01,000 --> 00:00:02,000\nA\n\n2\n00:0x:01,000 --> 00:00:02,000\nlost\n\n"
                  "3\n00:00:03,000 --> 00:00:04,000\nB",
                  "1 1-2 A; 2 3-4 B"},
             Case{"times before the film",
                  "1\n-00:00:03,000 --> -00:00:02,000\nlost\n\n2\n-00:00:01,000 --> 00:00:02,000\nA\n\n"
                  "3\n00:00:03,000 --> 00:00:04,000\nB",
                  "1 0-2 A; 2 3-4 B"},
             Case{"two files joined, and a dot behind the number",
                  "\uFEFF1\n00:00:01,000 --> 00:00:02,000\nA\n\uFEFF1\n00:00:03,000 --> 00:00:04,000\nB\n\n"
                  "2.\n00:00:05,000 --> 00:00:06,000\nC",
                  "1 1-2 A; 2 3-4 B; 3 5-6 C"},
             Case{"something else", "Dear all,\nsee you\n2147483647\nsoon", ""},
             Case{"a place in the picture, or settings, behind the times",
                  "1\n00:00:01,000 --> 00:00:02,000  X1:100 X2:200 Y1:1 Y2:2\nA\n\n"
                  "2\n00:00:03,000 --> 00:00:04,000 align:start\nB",
                  "1 1-2 A; 2 3-4 B"},
             Case{"times without hours", "1\n00:01,000 --> 01:02,500\nA\n", "1 1-62.5 A"},
             Case{"no blank line between cues",
                  "1\n00:00:01,000 --> 00:00:02,000\n42\n2\n00:00:03,000 --> 00:00:04,000\nB\n",
                  "1 1-2 42; 2 3-4 B"},
             Case{"two marks of the encoding before the first number",
                  "\uFEFF\uFEFF1\n00:00:01,000 --> 00:00:02,000\nA\n\n2\n00:00:03,000 --> 00:00:04,000\nB\n",
                  "1 1-2 A; 2 3-4 B"},
             Case{"no first number, and later a gap",
                  "00:00:01,000 --> 00:00:02,000\nA\n\n2\n00:00:03,000 --> 00:00:04,000\nB\n\n"
                  "5\n00:00:05,000 --> 00:00:06,000\nC\n",
                  "1 1-2 A; 2 3-4 B; 3 5-6 C"},
             Case{"a text that is a number, in a file without cue numbers",
                  "00:00:01,000 --> 00:00:02,000\n42\n\n00:00:03,000 --> 00:00:04,000\nB\n",
                  "1 1-2 42; 2 3-4 B"},
             Case{"carriage returns alone",
                  "1\r00:00:01,000 --> 00:00:02,000\rA\rB\r\r2\r"
                  "00:00:03,000 --> 00:00:04,000\rC\r",
                  "1 1-2 A|B; 2 3-4 C"},
             Case{"a blank line behind every line",
                  "1\r\r\n00:00:01,000 --> 00:00:02,000\r\r\nA\r\r\nB\r\r\n\r\r\n2\r\r\n"
                  "00:00:03,000 --> 00:00:04,000\r\r\nC\r\r\n",
                  "1 1-2 A|B; 2 3-4 C"},
         }) {
        CAPTURE(what);
        CHECK(summary(parse_srt(text)) == cues);
    }
}

TEST_CASE("What machine translations and careless editors make of the times is read, or counted")
{
    for (const char* times : {
             "00:00:03, 000 --> 00:00:04, 500",
             "00: 00: 03,000 -> 00: 00: 04,500",
             "00 : 00 : 03.000 – > 00 : 00 : 04.500",
             "00:00:03,000 –> 00:00:04,500",
             "00:00:03,000 —> 00:00:04,500",
             "00:00:03,000→00:00:04,500",
             "00:00:03,000 --&gt; 00:00:04,500",
             "00:00:03,000 - 00:00:04,500",
             "００：００：０３，０００　－－＞　００：００：０４，５００",
             "\u200F٠٠:٠٠:٠٣،٠٠٠ --> ٠٠:٠٠:٠٤،٥٠٠",
         }) {
        CAPTURE(times);
        int left_out = -1;
        CHECK(summary(parse_srt(fmt::format("1\n00:00:01,000 --> 00:00:02,000\nA\n\n٢.\n{}\nB\n\n3 {} C: d\n",
                                            times, times),
                                &left_out)) == "1 1-2 A; 2 3-4.5 B; 3 3-4.5 C: d");
        CHECK(left_out == 0);
    }
    int left_out = 0;
    CHECK(summary(parse_srt("1\n00:00:O1,000 --> 00:00:02,000\nlost\n\n2\n00:00:03,000 -->\nlost\n\n"
                            "3\n00:00:05,000 --> 00:00:06,000\n12:30 - 13:00\n12:30 -> home",
                            &left_out)) == "1 5-6 12:30 - 13:00|12:30 -> home");
    CHECK(left_out == 2);
}

TEST_CASE("Times")
{
    struct Case {
        std::string_view text;
        std::string_view time;
    };
    for (auto [text, time] : {
             Case{"00:00:01,500", "00:00:01,500"},
             Case{"0:0:1.5", "00:00:01,500"},
             Case{"00:00:01,0519", "00:00:01,051"},
             Case{"00:75:00,000", "01:15:00,000"},
             Case{"100:00:00", "100:00:00,000"},
             Case{"00:01,500", "00:00:01,500"},
             Case{"00:00:01:500", "00:00:01,500"},
             Case{"00:01", "Invalid time format: 00:01"},
             Case{"00:00:00:00", "Invalid time format: 00:00:00:00"},
             Case{"-1:00:00,000", "Failed to parse hours: -1"},
             Case{"99999999999:00:00", "Failed to parse hours: 99999999999"},
             Case{"00:00:01,5x", "Failed to parse milliseconds: 5x"},
         }) {
        CAPTURE(text);
        auto parsed = parse_srt_timestamp(text);
        CHECK((parsed ? format_srt_timestamp(*parsed) : parsed.error()) == time);
    }
}

TEST_CASE("What is written can be read again")
{
    TemporaryFolder folder;
    std::vector<SrtCue> cues = {
        {7, 1s, 2s, "Hello [TERM:Paris] world [note]"},
        {3, 3s, 3723004ms, "First\n \n\nbehind a gap"},
        {4, 4s, 5s, "[TERM:only]"},
        {5, 5s, 6s, "00:00:07,000 --> 00:00:08,000\n6"},
    };
    REQUIRE(write_srt_file(folder / "a.srt", cues));
    CHECK(*read_file(folder / "a.srt") == "7\n00:00:01,000 --> 00:00:02,000\nHello world [note]\n\n"
                                          "3\n00:00:03,000 --> 01:02:03,004\nFirst\nbehind a gap\n\n"
                                          "4\n00:00:04,000 --> 00:00:05,000\n\n\n"
                                          "5\n00:00:05,000 --> 00:00:06,000\n"
                                          "\u206000:00:07,000 --> 00:00:08,000\n6\n\n");
    CHECK(summary(*read_srt_file(folder / "a.srt")) ==
          "1 1-2 Hello world [note]; 2 3-3723.004 First|behind a gap; 3 4-5 ; "
          "4 5-6 \u206000:00:07,000 --> 00:00:08,000|6");

    CHECK(write_srt_file(folder / "missing/a.srt", cues).error() ==
          "[ERR_SUBTITLE_PARSE] Failed to write subtitle file");
}

TEST_CASE("Only a file that cannot be read as text fails")
{
    TemporaryFolder folder;
    LogCapture log;
    CHECK(read_srt_file(folder / "none.srt").error() == "[ERR_SUBTITLE_PARSE] Failed to read subtitle file");
    REQUIRE(write_file(folder / "latin1.srt", "1\n00:00:01,000 --> 00:00:02,000\nCaf\xE9\n"));
    CHECK(read_srt_file(folder / "latin1.srt").error() ==
          "[ERR_SUBTITLE_ENCODING] The subtitle file is not encoded as UTF-8");
    CHECK(log.contains("latin1.srt is not UTF-8 text"));
}

TEST_CASE("Glossary markers")
{
    CHECK(strip_term_markers("Hello [TERM:a] world", MarkerBlank::Before) == "Hello world");
    CHECK(strip_term_markers("[term:a] Hi", MarkerBlank::Before) == " Hi");
    CHECK(strip_term_markers("[term:a] Hi", MarkerBlank::After) == "Hi");
    for (const char* kept : {"[note] x", "x [TERM:open", "[[TERM:a]]", "]["})
        CHECK(strip_term_markers(kept, MarkerBlank::After) == kept);
}

TEST_CASE("Tags and markers are neither shown nor spoken")
{
    CHECK(visible_subtitle_text("{\\an8}<i>Hello</i> <FONT color=\"#fff\">you</font> [TERM: a → b]") ==
          "Hello you");
    for (const char* kept : {"I <3 you", "a < b > c", "<Ann>", "a{b}c", "<i", "{"})
        CHECK(visible_subtitle_text(kept) == kept);
}
