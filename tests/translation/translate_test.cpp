#include "translation/translate.h"

#include <algorithm>
#include <thread>

#include <doctest/doctest.h>

#include "account/signed_in.h"
#include "base/files.h"
#include "base/text.h"
#include "service/service.h"
#include "service/wording.h"
#include "support/temporary_folder.h"
#include "translation/glossary_terms.h"

using namespace std::chrono_literals;

namespace {

const TranslationWishes TO_SPANISH{"en", "es"};

TranslationClient signed_in(Service& service)
{
    return {.backend_url = service.address(), .token = service.sign_in("ann@example.org"), .pause = 1ms};
}

// Of a film: everything that a line may hold.
std::vector<std::string> film_lines(std::size_t count)
{
    const std::vector<std::string> kinds = {
        "Hello, {} friends!",
        "She said: \"{} “times”\"",
        "<i>Number {}</i>",
        "Two lines\nof number {}",
        "مرحبا {} צוהריים",
        "😀 {} 👩‍👩‍👧 é",
        "",
        "♪ {} ♪",
    };
    std::vector<std::string> lines;
    for (std::size_t i = 0; i < count; i++)
        lines.push_back(fmt::format(fmt::runtime(kinds[i % kinds.size()]), i));
    return lines;
}

std::vector<std::string> in_spanish(const std::vector<std::string>& lines)
{
    std::vector<std::string> translated;
    for (const std::string& line : lines)
        translated.push_back(stand_in_translation(line, "Spanish"));
    return translated;
}

}

TEST_CASE("A film of 3,000 lines keeps each at its place")
{
    Service service;
    auto client = signed_in(service);
    const auto lines = film_lines(3000);
    const auto expected = in_spanish(lines);
    std::size_t most_orders = 20;
    std::jthread outage;

    SUBCASE("as the service should answer") {}
    SUBCASE("when connections break, and the service is away for a moment")
    {
        service.break_streams(2);
        client.pause = 100ms;
        outage = std::jthread([&](std::stop_token over) {
            while (service.requests("translate/async").size() < 6 && !over.stop_requested())
                std::this_thread::sleep_for(1ms);
            service.go_away();
            service.come_back();
        });
    }
    SUBCASE("when streams end early")
    {
        service.end_streams_early();
    }
    SUBCASE("when every stream loses its connection; nothing is ordered twice")
    {
        service.break_streams(1000);
        most_orders = 15;
    }
    SUBCASE("with missing, blank, doubled and additional lines, in any order, and breaks of other systems")
    {
        most_orders = 30; // what is missing comes with the second
        service.write_results([](const Json& result) {
            std::string text = R"({"99999": "more", "x": "y", "-1": "z", "7": 5)";
            for (auto& [key, value] : result.items()) {
                int line = std::stoi(key);
                if (result.size() > 20 && line % 100 == 5)
                    continue;
                std::string sent = result.size() > 20 && line % 200 == 1 ? " \n" : value.get<std::string>();
                text += fmt::format(R"(, "{}": "earlier", "{}": {})", key, key,
                                    json_text(Json(replace_all(sent, "\n", "\r\n"))));
            }
            return text + "}";
        });
    }

    std::size_t last = 0;
    auto progress = [&](std::size_t done, std::size_t total) {
        CHECK(done >= last);
        CHECK(total == 3000);
        last = done;
    };
    auto translated = translate_cue_texts(client, lines, TO_SPANISH, progress, {}).value();
    REQUIRE_FALSE(translated.error);
    CHECK(translated.texts == expected);
    CHECK(last == 3000);
    CHECK(service.requests("translate/async").size() <= most_orders);
    CHECK(translated.fallbacks.empty());
}

TEST_CASE("A batch knows what came before, and what the user wishes")
{
    Service service;
    std::vector<std::string> lines(250, std::string(81, 'x'));
    TranslationWishes wishes{"ja", "zh-TW", {{"Ann", "安"}}, {"casual", "general", "Be kind"}};
    REQUIRE(translate_cue_texts(signed_in(service), lines, wishes, {}, {}));
    Json first = service.requests("translate/async").at(0).json();
    Json second = service.requests("translate/async").at(1).json();
    CHECK(first["source_language"] == "Japanese");
    CHECK(first["target_language"] == "Traditional Chinese");
    CHECK(first["glossary"][0]["target"] == "安");
    CHECK(first["style"] == "casual");
    CHECK(first["custom_instructions"] == "Be kind");
    for (const char* absent : {"domain", "context", "reference_translations", "locked_indices"})
        CHECK_FALSE(first.contains(absent));
    CHECK(second["indices"].front() == 200);
    std::string context = second["context"];
    CHECK(std::ranges::count(context, '\n') == 59);
    CHECK(context.starts_with("[141] \"" + std::string(80, 'x') + "...\" → \""));
}

TEST_CASE("Lines that the service leaves out cost no others")
{
    Service service;
    struct Case {
        const char* what;
        std::size_t lines, answered; // the first ones
        bool fails;
    };
    for (auto [what, lines, answered, fails] : {
             Case{"the last one, in a batch of its own", 201, 200, false},
             Case{"a whole batch", 250, 200, true},
             Case{"every line of a short film", 2, 0, true},
         }) {
        CAPTURE(what);
        service.write_results([&](Json result) {
            for (std::size_t line = answered; line < lines; line++)
                result.erase(std::to_string(line));
            return json_text(result);
        });
        auto translated = translate_cue_texts(signed_in(service), std::vector<std::string>(lines, "Hmm."),
                                              TO_SPANISH, {}, {})
                              .value();
        CHECK(translated.error.has_value() == fails);
        CHECK(translated.fallbacks.size() == lines - answered);
        CHECK(translated.texts.back() == "Hmm.");
    }
}

TEST_CASE("What a language model makes of lines becomes one text for each")
{
    Service service;
    struct Case {
        const char* what;
        std::vector<std::string> lines;
        std::vector<Json> answers; // the last one stays
        std::vector<std::string> expected;
        const char* target = "de";
    };
    const std::vector<std::string> sentence = {"I told him yesterday that", "the old house by the sea",
                                               "had been sold."};
    const std::string german = "Ich habe ihm gestern gesagt, dass das alte Haus am Meer verkauft wurde.";
    const std::vector<std::string> german_lines = {"Ich habe ihm gestern gesagt,",
                                                   "dass das alte Haus am Meer", "verkauft wurde."};
    for (const Case& each : {
             Case{"a joined sentence", sentence, {{{"0", german}, {"1", ""}, {"2", "..."}}}, german_lines},
             Case{"... in its last line", sentence, {{{"0", ""}, {"1", ""}, {"2", german}}}, german_lines},
             Case{"... under one number for all", sentence, {{{"0-2", german}}}, german_lines},
             Case{"a lost line is no joined one",
                  {"Are you coming with us?", "No, I never said that.", "Really?"},
                  {{{"0", "Kommst du mit uns?"}, {"1", ""}, {"2", "Wirklich?"}},
                   {{"1", "Nein, das habe ich nie gesagt."}}},
                  {"Kommst du mit uns?", "Nein, das habe ich nie gesagt.", "Wirklich?"}},
             Case{"a line that says nothing there",
                  {"Are you coming with us?", "Erm, uh.", "Really?"},
                  {{{"0", "Kommst du mit uns?"}, {"1", ""}, {"2", "Wirklich?"}}, {{"1", ""}}},
                  {"Kommst du mit uns?", "", "Wirklich?"}},
             Case{"an echo",
                  {"Where did you leave the car?", "Okay."},
                  {{{"0", "Where did you leave the car?"}, {"1", "Okay."}}, {{"0", "Wo steht das Auto?"}}},
                  {"Wo steht das Auto?", "Okay."}},
             Case{"marks of other formats",
                  {"Smith & Sons,", "\"Good morning!\""},
                  {{{"0", "[1] Smith &amp; Sons,"}, {"1", "\"Guten<br>Morgen!\""}}},
                  {"Smith & Sons,", "\"Guten\nMorgen!\""}},
             Case{"another form of Chinese",
                  {"你好，大家早上好"},
                  {{{"0", "你好，大家早上好"}}},
                  {"你好，大家早上好"},
                  "zh-TW"},
             Case{"words that are the same in many languages",
                  {"Wow!", "Oh!", "Okay.", "Taxi!"},
                  {{{"0", "Wow!"}, {"1", "Oh!"}, {"2", "Okay."}, {"3", "Taxi!"}}},
                  {"Wow!", "Oh!", "Okay.", "Taxi!"}},
         }) {
        CAPTURE(each.what);
        std::size_t orders = 0;
        service.write_results([&](const Json&) {
            return json_text(each.answers[std::min(orders++, each.answers.size() - 1)]);
        });
        const TranslationWishes wishes{std::string_view(each.target) == "zh-TW" ? "zh-CN" : "en",
                                       each.target};
        auto translated = translate_cue_texts(signed_in(service), each.lines, wishes, {}, {}).value();
        CHECK(translated.texts == each.expected);
        CHECK_FALSE(translated.error);
        CHECK(translated.fallbacks.empty());
    }
}

TEST_CASE("An answer that was cut off is completed, and nothing is ordered twice")
{
    Service service;
    TemporaryFolder folder;
    auto client = signed_in(service);
    client.kept_batches = folder / "batches.json";
    std::vector<std::string> lines;
    for (int i = 0; i < 200; i++)
        lines.push_back(fmt::format("Line number {}.", i));
    service.answer_with({.most_lines = 1});
    auto translate = [&] { return translate_cue_texts(client, lines, TO_SPANISH, {}, {}).value(); };
    CHECK(translate().error == "[ERR_TRANSLATION_INCOMPLETE] 189 / 200"); // one for each order
    service.answer_with({.most_lines = 41});
    const std::size_t before = service.requests("translate/async").size();
    auto translated = translate();
    CHECK_FALSE(translated.error);
    CHECK(translated.texts == in_spanish(lines));
    CHECK(service.requests("translate/async").at(before).json()["texts"].size() == 189);
    CHECK(service.requests("translate/async").size() == before + 9);
}

TEST_CASE("A new translation leaves the user's own wording alone")
{
    Service service;
    std::vector<std::string> lines(450, "Hello");
    lines[3].clear();
    CurrentTranslation current{std::vector<std::string>(450, "Ciao"), {0}};
    for (std::size_t line = 200; line < 400; line++)
        current.locked.push_back(line);
    // Whatever the service makes of it.
    service.write_results([](Json result) {
        result["0"] = "changed";
        return json_text(result);
    });
    auto translated = translate_cue_texts(signed_in(service), lines, TO_SPANISH, {}, {}, current).value();
    CHECK(translated.texts[0] == "Ciao");
    CHECK(translated.texts[1] != "Ciao");
    CHECK(translated.texts[3] == "Ciao"); // nothing to translate
    CHECK(translated.texts[300] == "Ciao");
    CHECK(translated.texts[449] != "Ciao");
    auto requests = service.requests("translate/async");
    REQUIRE(requests.size() == 2); // none for the lines that are all locked
    CHECK(requests[1].json()["context"].get<std::string>().ends_with("[400] \"Hello\" → \"Ciao\""));
    CHECK(requests[0].json()["action"] == "retranslate");
    CHECK(requests[0].json()["locked_indices"] == Json{0});

    service.mend();
    service.answer_with({.echoes = 1}); // the source text is no new translation
    const std::vector<std::string> sentences(8, "How are you today?");
    current = {std::vector<std::string>(8, "Come stai?"), {}};
    translated = translate_cue_texts(signed_in(service), sentences, TO_SPANISH, {}, {}, current).value();
    CHECK(translated.texts == current.texts);
    CHECK(translated.error);

    current.texts.pop_back();
    CHECK_FALSE(translate_cue_texts(signed_in(service), sentences, TO_SPANISH, {}, {}, current));
}

TEST_CASE("When the service gives up, it says why, and no further batch is sent")
{
    Service service;
    auto client = signed_in(service);
    struct Case {
        const char* error;
        std::size_t requests;
        std::function<void()> fault;
    };
    auto report = [&](const char* code, const char* message) {
        service.answer("translate/async", 200, R"({"success": true, "task_id": "t"})");
        Json error{{"error_code", code}, {"message", message}};
        service.answer("translate/events/t", 200, "event: error\ndata: " + json_text(error) + "\n\n");
    };
    for (const Case& each : {
             Case{"[ERR_AUTH_REQUIRED] Authentication failed", 1, [&] { client.token = "stale"; }},
             Case{"[ERR_TRANSLATION_FAILED] Translation failed (HTTP 503)", 3,
                  [&] { service.answer("translate/async", 503, "busy"); }},
             Case{"[ERR_TRANSLATION_FAILED] The service translated no line", 3,
                  [&] { service.write_results([](const Json&) { return "{}"; }); }},
             Case{"[ERR_QUOTA] Nothing left", 1, [&] { report("ERR_QUOTA", "Nothing left"); }},
             Case{"[ERR_TRANSLATION_FAILED] The model's rate limit is reached", 3,
                  [&] { report("ERR_TRANSLATION_FAILED", "The model's rate limit is reached"); }},
         }) {
        CAPTURE(each.error);
        service.mend();
        client = signed_in(service);
        std::size_t before = service.requests("translate/async").size();
        each.fault();
        auto lines = film_lines(500);
        auto translated = translate_cue_texts(client, lines, TO_SPANISH, {}, {}).value();
        CHECK(translated.error == each.error);
        CHECK(translated.texts == lines);
        CHECK(service.requests("translate/async").size() == before + each.requests);
    }
}

TEST_CASE("The start after an outage sends only what is missing, and all that is wished otherwise")
{
    Service service;
    TemporaryFolder folder;
    auto client = signed_in(service);
    client.batch_size = 2;
    client.kept_batches = folder / "batches.json";
    const std::vector<std::string> lines = {"One", "Two", "Three", "Four", "Five", "Six", "Seven", "Eight"};
    auto outage = [&](std::size_t done, std::size_t) {
        if (done >= 6)
            service.answer("translate/async", 503, "busy");
    };
    REQUIRE(translate_cue_texts(client, lines, TO_SPANISH, outage, {}).value().error);
    service.mend();
    const std::string kept = read_file(client.kept_batches).value();

    struct Case {
        const char* what;
        std::size_t requests;
        std::function<void(std::vector<std::string>& lines, TranslationWishes& wishes)> change;
    };
    for (const Case& each : {
             Case{"nothing", 1, [](auto&, auto&) {}},
             Case{"a line of the third batch", 2, [](auto&texts, auto&) { texts[5] = "Sixty"; }},
             Case{"a line fewer", 4, [](auto&texts, auto&) { texts.erase(texts.begin()); }},
             Case{"the language", 4, [](auto&, auto&wishes) { wishes.target_language = "de"; }},
             Case{"the glossary", 4,
                  [](auto&, auto&wishes) {
                      wishes.glossary = {{"One", "Uno"}};
                  }},
             Case{"the instructions", 4,
                  [](auto&, auto&wishes) { wishes.settings.custom_instructions = "Be kind"; }},
         }) {
        CAPTURE(each.what);
        REQUIRE(write_file(client.kept_batches, kept));
        const std::size_t before = service.requests("translate/async").size();
        auto texts = lines;
        auto wishes = TO_SPANISH;
        each.change(texts, wishes);
        auto translated = translate_cue_texts(client, texts, wishes, {}, {}).value();
        CHECK(service.requests("translate/async").size() - before == each.requests);
        const std::vector<GlossaryPair> glossary =
            wishes.glossary.empty() ? std::vector<GlossaryPair>() : std::vector<GlossaryPair>{{"One", "Uno"}};
        for (std::size_t i = 0; i < texts.size(); i++)
            CHECK(translated.texts[i] ==
                  stand_in_translation(texts[i], language_display_name(wishes.target_language), glossary));
    }
}

TEST_CASE("Cancelling counts in every batch, also in the last one")
{
    Service service;
    std::stop_source stop;
    std::size_t batch = 1;
    SUBCASE("first") {}
    SUBCASE("last")
    {
        batch = 2;
    }
    auto progress = [&](std::size_t, std::size_t) {
        if (service.requests("translate/async").size() == batch)
            stop.request_stop();
    };
    auto translated =
        translate_cue_texts(signed_in(service), film_lines(210), TO_SPANISH, progress, stop.get_token());
    REQUIRE_FALSE(translated);
    CHECK(translated.error().kind == ErrorKind::Cancelled);
}

TEST_CASE("A file of its own keeps its times; one of which nothing was translated is not written")
{
    FreshStart start;
    fs::path input = start.home / "in.srt", output = start.home / "out.srt";
    REQUIRE(
        write_file(input, "7\n00:00:01,000 --> 00:00:02,000\nHello\n\n9\n00:00:03,000 --> 00:00:04,000\n\n"));
    CHECK(translate_srt(input, output, "en", "es").error() == "[ERR_AUTH_REQUIRED] Authentication failed");
    CHECK_FALSE(path_exists(output));
    REQUIRE(write_file(output, "of another film"));
    REQUIRE(write_file(start.home / "empty.srt", ""));
    CHECK(translate_srt(start.home / "empty.srt", output, "en", "es").error() ==
          "[ERR_SUBTITLE_PARSE] The file holds no subtitles");
    CHECK(read_file(output).value() == "of another film");

    REQUIRE(save_auth_token(start.service.sign_in("ann@example.org"), "ann@example.org"));
    REQUIRE(translate_srt(input, output, "en", "es"));
    CHECK(read_file(output).value() == fmt::format("1\n00:00:01,000 --> 00:00:02,000\n{}\n\n2\n"
                                                   "00:00:03,000 --> 00:00:04,000\n\n\n",
                                                   stand_in_translation("Hello", "Spanish")));
}

TEST_CASE("Terms are found as they are written")
{
    struct Case {
        const char* text;
        const char* term;
        bool case_sensitive, whole_word, found;
    };
    for (auto [text, term, case_sensitive, whole_word, found] : {
             Case{"Visit paris", "Paris", false, true, true},
             Case{"Visit paris", "Paris", true, true, false},
             Case{"Die Katzen", "Katze", false, false, true}, // inflected
             Case{"Die Katzen", "Katze", false, true, false},
             Case{"concatenate, then cat", "cat", false, true, true},
             Case{"cat_food", "cat", false, true, false},
             Case{"猫cat猫", "cat", false, true, true},
             Case{"你好世界和平", "世界", false, true, true},
             Case{"สวัสดีชาวโลก", "ชาว", false, true, true},
             Case{"ΣΟΦΊΑ", "σοφία", false, true, true},
             Case{"ändern", "ern", false, true, false},
         }) {
        CAPTURE(text);
        CHECK(glossary_term_matches(text, term, case_sensitive, whole_word) == found);
    }
}
