#include "records/glossary.h"

#include <thread>

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log.h"
#include "projects/empty_store.h"
#include "projects/project.h"
#include "records/glossary_csv.h"
#include "support/out_of_reach.h"

namespace {

Json german(Json entries = Json::array())
{
    return {{"name", "Film"}, {"source_lang", "en"}, {"target_lang", "de"}, {"entries", std::move(entries)}};
}

std::string make_project(const Json& settings)
{
    std::string id = create_project_files({{"name", "Trip"}}).value()["id"];
    REQUIRE(update_project_fields(id, settings));
    return id;
}

std::vector<std::string> terms_of(const std::string& project)
{
    std::vector<std::string> terms;
    for (const GlossaryEntry& entry : collect_project_glossaries(project))
        terms.push_back(entry.source);
    return terms;
}

}

TEST_CASE("Reading tables of terms")
{
    Json cases = read_json_file(CSV_CASES).value();
    for (const Json& row : cases) {
        CAPTURE(row["about"]);
        Json entries = Json::array();
        for (const GlossaryEntry& entry : parse_glossary_csv(row["text"].get<std::string>()))
            entries.push_back({entry.source, entry.target, entry.case_sensitive, entry.whole_word});
        CHECK(entries == row["entries"]);
    }
    LogCapture log;
    parse_glossary_csv("a,b\n\nalone");
    CHECK(log.contains("CSV line 3 skipped"));
}

TEST_CASE("A glossary from its creation to its end")
{
    EmptyStore store;
    CHECK(list_glossaries({}, {}).empty());
    CHECK(create_glossary({{"source_lang", "en"}}).error() == "Missing name field");
    CHECK(create_glossary({{"name", "x"}, {"source_lang", "en"}}).error() == "Missing target_lang field");
    CHECK(create_glossary(german({{{"source", "a"}}})).error().contains("missing field `target`"));

    Glossary made = create_glossary(german({{{"source", "a"}, {"target", "b"}}})).value();
    CHECK(made.id.size() == 36);
    CHECK(made.entries == std::vector{GlossaryEntry{"a", "b", false, true}});

    // What an update does not name stays; what it names wrongly changes nothing.
    CHECK(update_glossary(made.id, {{"name", "Series"}, {"target_lang", 5}}).value().target_lang == "de");
    CHECK_FALSE(update_glossary(made.id, {{"name", "lost"}, {"entries", "none"}}));
    Glossary stored = list_glossaries("en", "de").at(0);
    CHECK(stored.name == "Series");
    CHECK(stored.entries.size() == 1);
    CHECK(list_glossaries("EN", {}).empty());

    // One damaged file hides no other.
    Glossary other = create_glossary(german()).value();
    fs::path folder = store.home / "lumastra/users/guest/glossaries";
    REQUIRE(write_file(folder / other.id / "glossary.json", "{"));
    CHECK(list_glossaries({}, {}).size() == 1);
    CHECK(update_glossary(other.id, {}).error() == "[ERR_GLOSSARY_FAILED] Glossary not found");

    for (const char* id : {"", ".", "..", "../x", "a/b"}) {
        CAPTURE(id);
        CHECK_FALSE(delete_glossary(id));
        CHECK_FALSE(update_glossary(id, {}));
    }
    CHECK(fs::exists(folder / made.id));
    {
        OutOfReach trouble(folder / made.id / "glossary.json");
        CHECK_FALSE(collect_glossary_terms({{"glossary_ids", {made.id}}})); // its terms must not go missing
    }
    CHECK(delete_glossary(made.id));
    CHECK(delete_glossary(made.id).error() == "[ERR_GLOSSARY_FAILED] Glossary not found");
}

TEST_CASE("Two changes of a glossary at once both count")
{
    EmptyStore store;
    const std::string id = create_glossary(german()).value().id;
    for (int round = 0; round < 20; ++round) {
        const std::string text = std::to_string(round);
        std::jthread other([&] { (void)update_glossary(id, {{"name", text}}); });
        CHECK(update_glossary(id, {{"source_lang", text}}));
        other.join();
        Glossary stored = list_glossaries({}, {}).at(0);
        CHECK(stored.name == text);
        CHECK(stored.source_lang == text);
    }
}

TEST_CASE("What an export writes, an import reads back")
{
    EmptyStore store;
    Json entries = {
        {{"source", "a,\"b\""}, {"target", "x\ny"}, {"case_sensitive", true}, {"whole_word", false}},
        {{"source", "a;b"}, {"target", "接口"}}};
    Glossary made = create_glossary(german(entries)).value();
    std::string file = store.home / "terms.csv";
    REQUIRE(export_glossary_csv(made.id, file));
    CHECK(*read_file(file) == "source,target,case_sensitive,whole_word\n\"a,\"\"b\"\"\",\"x\ny\",true,false\n"
                              "a;b,接口,false,true");
    CHECK(import_glossary_csv(file, "Copy", "en", "de").value().entries == made.entries);

    CHECK(export_glossary_csv(made.id, store.home / "missing/terms.csv")
              .error()
              .starts_with("Failed to write CSV"));
    REQUIRE(write_file(file, "\xFF\xFE"));
    CHECK(import_glossary_csv(file, "", "", "").error().starts_with("Failed to read CSV"));
    REQUIRE(write_file(file, "alone"));
    CHECK(import_glossary_csv(file, "", "", "").error().contains("no valid entries"));
    CHECK(list_glossaries({}, {}).size() == 2);
}

TEST_CASE("A project gets the terms of its glossaries that fit its languages, each once")
{
    EmptyStore store;
    auto glossary = [](const char* source, const char* target, const Json& entries) {
        return create_glossary(
                   {{"name", "x"}, {"source_lang", source}, {"target_lang", target}, {"entries", entries}})
            .value()
            .id;
    };
    auto term = [](const char* text, bool sensitive) {
        return Json{{"source", text}, {"target", "-"}, {"case_sensitive", sensitive}};
    };
    Json ids = {glossary("en", "zh-CN",
                         {term("Apple", false), term("apple", false), term("US", true), term("us", true)}),
                "missing", glossary("fr", "zh", Json::array({term("pomme", false)})),
                glossary("", "", {term("any", false), term("APPLE", false)})};

    struct Case {
        const char* source;
        const char* heard;
        std::vector<std::string> terms;
    };
    for (const Case& project :
         {Case{"en", "", {"Apple", "US", "us", "any"}}, Case{"auto", "fr", {"pomme", "any", "APPLE"}},
          Case{"auto", "", {"Apple", "US", "us", "pomme", "any"}}}) {
        CAPTURE(project.source);
        CAPTURE(project.heard);
        std::string id = make_project({{"source_language", project.source},
                                       {"target_language", "zh-TW"},
                                       {"original_lang", project.heard},
                                       {"glossary_ids", ids}});
        LogCapture log;
        CHECK(terms_of(id) == project.terms);
        CHECK(log.contains("1 glossary id(s) that yielded no entries: missing"));

        // What the editor has changed counts.
        REQUIRE(write_file(*project_dir_by_id(id) / "project_edit.json",
                           R"({"_edited_fields": ["glossary_ids"], "glossary_ids": []})"));
        CHECK(terms_of(id).empty());
        REQUIRE(delete_project_files(id));
    }
    CHECK(terms_of("nobody").empty());
}
