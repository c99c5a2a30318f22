#include "records/custom_instruction.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log.h"
#include "projects/empty_store.h"

TEST_CASE("A preset from its creation to its end")
{
    EmptyStore store;
    CHECK(create_custom_instruction("no object").error() == "[ERR_PRESET_NOT_FOUND] Missing name field");
    CHECK(create_custom_instruction({{"name", "x"}}).error() ==
          "[ERR_PRESET_NOT_FOUND] Missing instruction field");
    CustomInstructionPreset made =
        create_custom_instruction(
            {{"name", "Formal"}, {"instruction", "Use Sie."}, {"source_lang", "en"}, {"style", 5}})
            .value();
    CHECK(made.style == "");

    CustomInstructionPreset changed =
        update_custom_instruction(made.id, {{"domain", "law"}, {"name", nullptr}}).value();
    CHECK(changed.name == "Formal");
    CHECK(changed.domain == "law");

    // Damaged files are told of, and hide no other.
    fs::path folder = store.home / "lumastra/users/guest/custom_instructions";
    REQUIRE(write_file(folder / "damaged.json", "{}"));
    REQUIRE(write_file(folder / "notes.txt", "{}"));
    CHECK(list_custom_instructions("en", "de").size() == 1);
    LogCapture log;
    CHECK(list_custom_instructions("fr", {}).empty());
    CHECK(log.contains("The preset list is empty because 1 file(s)"));
    CHECK(update_custom_instruction("damaged", {}).error() == "[ERR_PRESET_NOT_FOUND] Preset not found");

    CHECK(delete_custom_instruction("").error() == "Preset ID cannot be empty");
    CHECK(delete_custom_instruction("../x").error() == "[ERR_PRESET_NOT_FOUND] Invalid preset ID");
    CHECK(delete_custom_instruction(made.id));
    CHECK(delete_custom_instruction(made.id).error() == "[ERR_PRESET_NOT_FOUND] Preset not found");
}

TEST_CASE("A project's wishes for its translation, in the form of today and the older one")
{
    auto read = [](const Json& record) {
        TranslationSettings settings = read_translation_settings(record);
        return fmt::format("{}|{}|{}", settings.style, settings.domain, settings.custom_instructions);
    };
    CHECK(read({{"translation_settings", {{"style", "formal"}}}, {"translation_domain", "law"}}) ==
          "formal||");
    CHECK(read({{"translation_settings", nullptr},
                {"translation_domain", "law"},
                {"custom_instructions", "x"}}) == "|law|x");
    CHECK(read(Json()) == "||");
}
