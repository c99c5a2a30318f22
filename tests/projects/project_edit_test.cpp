#include "projects/project_edit.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "projects/empty_store.h"
#include "projects/project.h"

TEST_CASE_FIXTURE(EmptyStore, "Committing takes over what was edited, and nothing that the run wrote")
{
    std::string id = create_project_files({{"name", "film"}, {"subtitle_style", nullptr}})->at("id");
    fs::path folder = *project_dir_by_id(id);
    auto edit = [&](Json changes) {
        Json copy = *read_json_file(folder / "project.json");
        copy.update(changes);
        REQUIRE(write_file(folder / "project_edit.json", json_text(copy)));
    };
    auto run_goes_on = [&] {
        REQUIRE(change_project(id, [](Json& record) { record["complete_step"] = 11; }));
        REQUIRE(update_project_status(id, ProjectStatus::Completed));
    };
    auto commit = [&] {
        REQUIRE(apply_edit_settings(id));
        CHECK_FALSE(fs::exists(folder / "project_edit.json"));
        return *load_project_record(id);
    };

    edit({{"subtitle_style", {{"font_size", "large"}, {"margin_v", 9}}},
          {"tts_model", "quality"},
          {"_edited_fields", {"subtitle_style.font_size", "name.part", "gone"}}});
    run_goes_on();
    CHECK(read_edit_flags(id)->settings);
    Json record = commit();
    CHECK(record["subtitle_style"] == Json{{"font_size", "large"}});
    CHECK_FALSE(record.contains("tts_model"));
    CHECK(record["status"] == 17);
    CHECK_FALSE(record.contains("_edited_fields"));

    // A copy without the list, as older versions left it; the project is renamed meanwhile.
    edit({{"tts_model", "quality"}, {"status", 3}});
    REQUIRE(rename_project_files(id, "other"));
    folder.replace_filename("other");
    record = commit();
    CHECK(record["tts_model"] == "quality");
    CHECK(record["name"] == "other");
    CHECK(record["status"] == 17);

    REQUIRE(write_file(folder / "project_edit.json", "{"));
    CHECK(apply_edit_settings(id).error() == "[ERR_PROJECT_NOT_FOUND] Failed to apply settings");
    CHECK(*read_file(folder / "project_edit.json") == "{");
    CHECK(apply_edit_settings("x").error() == "[ERR_PROJECT_NOT_FOUND] Project not found x");
}

TEST_CASE_FIXTURE(EmptyStore, "Committing edited subtitles")
{
    std::string id = create_project_files({{"name", "film"}})->at("id");
    fs::path folder = *project_dir_by_id(id);
    fs::create_directories(folder / "srt");
    fs::create_directories(folder / "voice/clips");
    for (auto [file, text] : {std::pair{"srt/target.srt", "old"},
                              {"srt/target_edit.srt", "new"},
                              {"srt/original.srt", "a"},
                              {"srt/original.srt.pre_edit", "b"},
                              {"srt/speakers.json", "1"},
                              {"srt/speakers.json.pre_edit", "1.0"},
                              {"srt/emotions.json", "[ ]"},
                              {"srt/emotions.json.pre_edit", "[]"},
                              {"voice/clips/clip_3.WAV", ""},
                              {"voice/clips/clips_metadata.json", ""}})
        REQUIRE(write_file(folder / file, text));
    CHECK(*read_edit_flags(id) == EditFlags{.srt = true, .source = true, .speakers = true});
    CHECK(*apply_edit_srt(id) == 1);
    CHECK(*read_file(folder / "srt/target.srt") == "new");
    CHECK_FALSE(read_edit_flags(id)->source);
    CHECK(*read_file(folder / "srt/original.srt") == "a");
    CHECK(fs::exists(folder / "voice/clips/clips_metadata.json"));
}

TEST_CASE_FIXTURE(EmptyStore,
                  "A project with a folder that lies elsewhere is not opened, and nothing there changes")
{
    const std::string id = create_project_files({{"name", "film"}})->at("id");
    const fs::path folder = *project_dir_by_id(id), elsewhere = home / "elsewhere";
    fs::create_directories(elsewhere);
    fs::create_directories(folder / "voice");
    REQUIRE(write_file(elsewhere / "clip_1.wav", "mine"));
    REQUIRE(write_file(elsewhere / "target_edit.srt", "mine"));
    for (const char* link : {"srt", "voice/clips"}) {
        CAPTURE(link);
        fs::create_directory_symlink(elsewhere, folder / link);
        CHECK(apply_edit_srt(id).error() == fmt::format("[ERR_PROJECT_LINK] {}", (folder / link).string()));
        CHECK(folder_entries(elsewhere).size() == 2);
        fs::remove(folder / link);
    }
    fs::create_directory_symlink(folder / "voice", folder / "srt"); // within the project
    CHECK(apply_edit_srt(id));
}
