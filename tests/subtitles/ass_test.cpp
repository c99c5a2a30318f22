#include "subtitles/ass.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/text.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

std::vector<std::string> lines_beginning(std::string_view prefix, const fs::path& file)
{
    std::string document = read_file(file).value();
    std::vector<std::string> found;
    for (std::string_view line : split_lines(document))
        if (line.starts_with(prefix))
            found.emplace_back(line.substr(prefix.size()));
    return found;
}

SubtitleStyle style_from(std::string_view json)
{
    return resolve_subtitle_style(*parse_json(json)).value();
}

}

TEST_CASE("A project's wishes become a style")
{
    struct Case {
        const char* wishes;
        const char* style; // size, back, text, alignment, font
    };
    for (auto [wishes, expected] : {
             Case{"{}", "32 &H80000000 &H00FFFFFF 2 Source Han Sans SC"},
             Case{R"({"font_size": "large", "bg_color": "white"})",
                  "54 &H00FFFFFF &H00000000 2 Source Han Sans SC"},
             Case{R"({"font_size": 40.5, "bg_color": "none"})",
                  "32 &HFF000000 &H00FFFFFF 2 Source Han Sans SC"},
             Case{R"({"font_size": "small", "bg_color": "none"})",
                  "22 &HFF000000 &H00FFFFFF 2 Source Han Sans SC"},
             Case{R"({"font_size": 11, "bg_color": "none"})",
                  "22 &HFF000000 &H00FFFFFF 2 Source Han Sans SC"},
             Case{R"({"font_size": 40, "bg_color": "black", "back_color": "&H12345678"})",
                  "40 &H00000000 &H00FFFFFF 2 Source Han Sans SC"},
             Case{R"({"font_size": "Large", "back_color": "&H12345678", "primary_color": ""})",
                  "32 &H12345678 &H00FFFFFF 2 Source Han Sans SC"},
             Case{R"({"font_family": "Arial", "target_font_family": "", "subtitle_position": "top"})",
                  "32 &H80000000 &H00FFFFFF 8 Arial"},
             Case{R"({"font_family": "Arial", "target_font_family": "Inter", "subtitle_position": "TOP"})",
                  "32 &H80000000 &H00FFFFFF 2 Inter"},
         }) {
        CAPTURE(wishes);
        SubtitleStyle style = style_from(wishes);
        CHECK(fmt::format("{} {} {} {} {}", style.font_size, style.back_color, style.primary_color,
                          style.alignment, style.font_family) == expected);
    }
    CHECK_FALSE(resolve_subtitle_style("large"));
}

TEST_CASE("One language")
{
    TemporaryFolder folder;
    std::vector<SrtCue> cues = {
        {1, 0s, 1230ms, "a{b}c\\d [TERM:x] e"},
        {2, 3725500ms, 36000s, "你好，世界！‘It’s’"},
        {3, 36000s, 36001s, "e\u0301t\u00E9 שלום Tom"},
    };
    REQUIRE(write_srt_file(folder / "a.srt", cues));
    REQUIRE(convert_srt_to_ass(folder / "a.srt", folder / "a.ass", {1920, 1080}));
    CHECK(lines_beginning("PlayRes", folder / "a.ass") == std::vector<std::string>{"X: 1920", "Y: 1080"});
    CHECK(lines_beginning("Style: ", folder / "a.ass") ==
          std::vector<std::string>{
              "Default,Noto Sans CJK SC,32,&H00FFFFFF,&H000000FF,&H80000000,&H00000000,0,0,0,0,100,"
              "100,0,0,1,6,0,2,288,288,25,-1"});
    CHECK(lines_beginning("Dialogue: ", folder / "a.ass") ==
          std::vector<std::string>{"0,0:00:00.00,0:00:01.23,Default,,0,0,0,,a\\{b\\}c\\\u2060d e",
                                   "0,1:02:05.50,10:00:00.00,Default,,0,0,0,,你好 世界！‘It's’",
                                   "0,10:00:00.00,10:00:01.00,Default,,0,0,0,,\u200E\u00E9t\u00E9 "
                                   "{\\fnDejaVu Sans}שלום {\\fnNoto Sans CJK SC}Tom"});

    CHECK(convert_srt_to_ass(folder / "none.srt", folder / "b.ass", {})
              .error()
              .starts_with("[ERR_SUBTITLE_PARSE]"));
    CHECK(convert_srt_to_ass(folder / "a.srt", folder / "a.srt/b.ass", {})
              .error()
              .starts_with("Failed to write ASS file: "));
}

TEST_CASE("A word is drawn in one font, and each language has its own shapes of Chinese characters")
{
    TemporaryFolder folder;
    struct Case {
        std::string_view language, text, drawn; // with the style's font before it
    };
    for (auto [language, text, drawn] : {
             Case{"el", "Καλημέρα, Tom", "Noto Sans: Καλημέρα, Tom"},
             Case{"cs", "Příliš žluťoučký kůň", "Noto Sans: Příliš žluťoučký kůň"},
             Case{"tr", "Şişli'de", "Noto Sans: Şişli'de"},
             Case{"uk", "Її ґанок 😀", "Noto Sans: Її ґанок {\\fnDejaVu Sans}😀"},
             Case{"ar", "سأشتري 3 كتب من Amazon.", "DejaVu Sans: \u200Fسأشتري 3 كتب من Amazon."},
             Case{"he", "שלום, Tom.", "DejaVu Sans: \u200Fשלום, Tom."},
             Case{"en", "Good morning", "Noto Sans CJK KR: Good morning"},
             Case{"zh-CN", "直骨", "Noto Sans CJK SC: 直骨"},
             Case{"zh-TW", "直骨", "Noto Sans CJK TC: 直骨"},
             Case{"ja", "直骨", "Noto Sans CJK JP: 直骨"},
             Case{"ko", "안녕", "Noto Sans CJK KR: 안녕"},
         }) {
        CAPTURE(text);
        const std::vector<SrtCue> cues = {{1, 0s, 1s, std::string(text)}};
        auto font_and_text = [&](const char* style, std::string_view start) {
            const std::string line = lines_beginning(style, folder / "a.ass").at(0);
            const std::string dialogue = lines_beginning("Dialogue: ", folder / "a.ass").at(0);
            return fmt::format("{}: {}", split(line, ',')[0],
                               dialogue.substr(dialogue.find(start) + start.size()));
        };
        REQUIRE(
            convert_srt_to_ass(cues, folder / "a.ass", {1920, 1080}, {.language = std::string(language)}));
        CHECK(font_and_text("Style: Default,", ",,0,0,0,,") == drawn);

        SubtitleStyle style{.language = "zh-CN", .source_language = std::string(language)};
        REQUIRE(convert_bilingual_srt_to_ass(cues, std::vector<SrtCue>{{1, 0s, 1s, "直骨"}},
                                             LanguageOrder::TargetTop, style, {1920, 1080},
                                             folder / "a.ass"));
        CHECK(font_and_text("Style: Source,", "{\\rSource}") == drawn);
        CHECK(font_and_text("Style: Target,", "{\\rTarget}").starts_with("Noto Sans CJK SC: 直骨"));
    }

    // A name does not change the whole film.
    std::vector<SrtCue> cues = {{1, 0s, 1s, "骨 Dvořák"}, {2, 1s, 2s, std::string(300, 'a')}};
    REQUIRE(convert_srt_to_ass(cues, folder / "a.ass", {1920, 1080}));
    CHECK(lines_beginning("Style: ", folder / "a.ass").at(0).starts_with("Default,Noto Sans CJK SC,"));
    CHECK(lines_beginning("Dialogue: ", folder / "a.ass").at(0).ends_with("骨 {\\fnNoto Sans}Dvořák"));
}

TEST_CASE("Chinese pauses become gaps; marks that say more stay, in all languages")
{
    TemporaryFolder folder;
    struct Case {
        std::string_view text, drawn;
    };
    for (auto [text, drawn] : {
             Case{"彼は死んだ？そうか。", "彼は死んだ？そうか"},
             Case{"他說：「你好，直接給我！」", "他說：「你好 直接給我！」"},
             Case{"“好，”他说，“我 ，走。”", "“好”他说 “我 走”"},
             Case{"他说，\"好，\"，走了。", "他说 \"好\" 走了"},
             Case{"12：30，付5，000元，三、四个", "12:30 付5,000元 三 四个"},
             Case{"It’s ‘rock ’n’ roll’", "It's ‘rock ’n’ roll’"}, // ' is no wider than a letter
             Case{"— Tu viens ? — Non…\u202F!", "— Tu viens ? — Non…\u202F!"},
             Case{"„Ja“, sagte er — ‚nein‘. “You know… I didn’t.”",
                  "„Ja“, sagte er — ‚nein‘. “You know… I didn't.”"},
             Case{"그는 “아니…”라고 했다", "그는 “아니…”라고 했다"},
         }) {
        CAPTURE(text);
        REQUIRE(convert_srt_to_ass(std::vector<SrtCue>{{1, 0s, 1s, std::string(text)}}, folder / "a.ass",
                                   {1920, 1080}));
        CHECK(lines_beginning("Dialogue: ", folder / "a.ass").at(0).ends_with(fmt::format(",,{}", drawn)));
    }
}

TEST_CASE("The look follows the picture and the background")
{
    TemporaryFolder folder;
    REQUIRE(write_srt_file(folder / "a.srt", {}));
    struct Case {
        const char* wishes;
        VideoSize picture;
        const char*
            style; // behind the text colours: size, colours, border, outline, shadow, place and margins
    };
    for (auto [wishes, picture, expected] : {
             Case{R"({"bg_color": "none"})", {1280, 720}, "21 &H00000000 &H00000000 1,1,0,2,192,192,16,-1"},
             Case{R"({"bg_color": "black"})", {1080, 1920}, "56 &H00000000 &H00000000 3,4,0,2,81,81,44,-1"},
             Case{R"({"back_color": "black", "subtitle_position": "top"})",
                  {1920, 1080},
                  "32 black black 3,2,0,8,288,288,54,-1"},
             Case{R"({"font_size": -5})", {1280, 720}, "12 &H80000000 &H00000000 1,2,0,2,192,192,9,-1"},
         }) {
        CAPTURE(wishes);
        REQUIRE(convert_srt_to_ass(folder / "a.srt", folder / "a.ass", picture, style_from(wishes)));
        std::string line = lines_beginning("Style: ", folder / "a.ass").at(0);
        std::vector<std::string_view> fields = split(line, ',');
        CHECK(fmt::format("{} {} {} {}", fields[2], fields[5], fields[6],
                          line.substr(line.find(",100,100,0,0,") + 13)) == expected);
    }
}

TEST_CASE("White is no brighter on an HDR film than a page in the same light")
{
    TemporaryFolder folder;
    for (auto [transfer, colors] :
         {std::pair{"bt709", "&H00FFFFFF,&H000000FF,&H00000000,&H00000000"},
          std::pair{"smpte2084", "&H00949494,&H000000FF,&H00000000,&H00000000"},
          std::pair{"arib-std-b67", "&H00BFBFBF,&H000000FF,&H00000000,&H00000000"}}) {
        CAPTURE(transfer);
        SubtitleStyle style = style_from(R"({"bg_color": "black"})");
        style.color_transfer = transfer;
        REQUIRE(convert_srt_to_ass(std::vector<SrtCue>(), folder / "a.ass", {1920, 1080}, style));
        CHECK(lines_beginning("Style: ", folder / "a.ass").at(0).contains(colors));
    }
}

TEST_CASE("Two languages share an event, so that cues at the same time stand above each other")
{
    TemporaryFolder folder;
    std::vector<SrtCue> source = {{1, 1s, 2s, "one"}, {2, 60s, 61s, "two"}};
    std::vector<SrtCue> target = {{1, 1s, 2s, "eins\nzwei"}, {3, 50s, 51s, "drei"}};
    auto dialogue = [&](LanguageOrder order) {
        REQUIRE(convert_bilingual_srt_to_ass(source, target, order, {}, {1920, 1080}, folder / "a.ass"));
        return lines_beginning("Dialogue: ", folder / "a.ass");
    };
    CHECK(dialogue(LanguageOrder::SourceTop) ==
          std::vector<std::string>{
              "0,0:00:01.00,0:00:02.00,Target,,0,0,0,,{\\rSource}one\\N{\\fs9\\bord0}\\h\\N{\\rTarget}"
              "eins\\Nzwei",
              "0,0:00:50.00,0:00:51.00,Target,,0,0,0,,{\\rSource}two\\N{\\fs9\\bord0}\\h\\N{\\rTarget}drei"});
    CHECK(dialogue(LanguageOrder::TargetTop)[1].ends_with(
        "{\\rTarget}drei\\N{\\fs9\\bord0}\\h\\N{\\rSource}two"));
    source.clear();
    CHECK(dialogue(LanguageOrder::TargetTop)[1].ends_with(",,{\\rTarget}drei"));
}
