#include <doctest/doctest.h>

#include "base/files.h"
#include "base/json.h"
#include "support/shortage.h"
#include "support/temporary_folder.h"

TEST_CASE("What counts as one JSON value")
{
    auto nested = [](int levels) { return std::string(levels, '[') + std::string(levels, ']'); };
    CHECK(parse_json(" {\"a\": 1} \n"));
    CHECK(parse_json(nested(127)));
    for (const std::string& text :
         {nested(128), std::string("{} x"), std::string("{"), std::string(), std::string("01")}) {
        CAPTURE(text);
        CHECK_FALSE(parse_json(text));
    }
    CHECK(parse_json(R"({"a": 1, "a": 2})")->at("a") == 2);
    CHECK(parse_json(R"({"a": 1, "a": 2})", RepeatedKeys::Refuse).error() == "duplicate field `a`");
    CHECK(parse_json(R"([{"a": 1}, {"a": 2}])", RepeatedKeys::Refuse));
}

TEST_CASE("Members keep their order in a record and are sorted in a free object")
{
    CHECK(json_text(JsonRecord{{"z", 1}, {"a", 1.0}}) == R"({"z":1,"a":1.0})");
    CHECK(json_text(Json{{"z", 1}, {"a", "\xFF"}}) == "{\"a\":\"\uFFFD\",\"z\":1}");
}

TEST_CASE("Typed members")
{
    Json object =
        *parse_json(R"({"text": "x", "one": 1, "float": 1.0, "big": 18446744073709551615, "none": null})");
    CHECK(*required_member<int>(object, "one") == 1);
    CHECK(*required_member<double>(object, "one") == 1.0);
    CHECK(*required_member<std::uint64_t>(object, "big") == UINT64_MAX);
    CHECK(required_member<int>(object, "float").error() ==
          "invalid type: floating point `1.0`, expected i32");
    CHECK(required_member<std::int64_t>(object, "big").error() ==
          "invalid value: integer `18446744073709551615`, expected i64");
    CHECK(required_member<std::string>(object, "gone").error() == "missing field `gone`");
    CHECK_FALSE(*optional_member<std::string>(object, "none"));
    CHECK_FALSE(optional_member<std::string>(object, "one"));
    CHECK(member_or(object, "one", "fallback") == "fallback");
}

TEST_CASE("A damaged record is kept beside before anything replaces it")
{
    TemporaryFolder folder;
    CHECK_FALSE(*read_json_or_set_aside(folder / "none.json"));
    REQUIRE(write_file(folder / "list.json", "{\"half\":"));
    CHECK_FALSE(*read_json_or_set_aside(folder / "list.json"));
    fs::path kept = fs::directory_iterator(folder.path())->path();
    CHECK(kept.filename().string().starts_with("list.json.corrupt-"));
    CHECK(*read_file(kept) == "{\"half\":");
    {
        NoFileOpens trouble; // which passes, and tells nothing of what the file holds
        CHECK_FALSE(read_json_or_set_aside(kept));
    }
    CHECK(fs::exists(kept));
}
