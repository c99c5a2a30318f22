#include "commands/editor_lines.h"

#include <doctest/doctest.h>

TEST_CASE("Lines of the editor come from its page and go to it")
{
    const char* source =
        R"([{"index":0,"start":"00:00:01,000","end":"00:00:02,500","text":"Hi.","speaker":"A","emotion":null}])";
    const EditedSubtitles both =
        read_subtitles("both", {{"source", Json::parse(source)}, {"target", {{{"text", "Hola"}}}}}).value();
    CHECK(json_text(line_entries(*both.source)) == source);
    CHECK(json_text(line_entries(*both.target)) ==
          R"([{"index":0,"start":"00:00:00,000","end":"00:00:00,000","text":"Hola"}])");
    CHECK_FALSE(read_subtitles("target", Json::array())->source);

    struct Case {
        const char *track, *entries, *error;
    };
    for (auto [track, entries, error] : {
             Case{"Source", "[]", "Invalid srt_type"},
             Case{"source", "{}", "The subtitles are no list of lines"},
             Case{"both", "[]", "The subtitles are no list of lines"},
             Case{"target", R"([{}, {"start": "soon"}])", "Line 2: Invalid time format: soon"},
         })
        CHECK(read_subtitles(track, Json::parse(entries)).error() ==
              std::string("[ERR_SUBTITLE_PARSE] ") + error);
}
