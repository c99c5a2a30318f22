#include "projects/moved_projects.h"

#include <doctest/doctest.h>

#include "account/user_data.h"
#include "base/files.h"
#include "base/process.h"
#include "base/system.h"
#include "projects/empty_store.h"
#include "projects/project.h"

TEST_CASE("A project finds its files after a renaming and after the guest has signed in")
{
    EmptyStore store;
    fs::path downloads = user_download_storage_path();
    fs::create_directories(downloads);
    REQUIRE(write_file(downloads / "clip.mp4", "film"));
    Json project = *create_project_files({{"name", "clean"}, {"project_type", 101}});
    std::string id = project["id"];
    auto result_of = [&] {
        return fs::path(load_project_record(id)->at("results").at(0).get<std::string>());
    };
    auto paths = [&](Json& record) {
        fs::path folder = *project_dir_by_id(id);
        record["results"] = {(folder / "output/clean.mp4").string()};
        record["source_file"] = (downloads / "clip.mp4").string();
        record["note"] = folder.string() + " 2"; // begins like the folder and is another
        REQUIRE(write_file_atomic(folder / "project_edit.json", json_text(record)));
    };
    REQUIRE(change_project(id, paths));
    std::string note = load_project_record(id)->at("note");

    REQUIRE(rename_project_files(id, "cleaner"));
    CHECK(result_of() == *project_dir_by_id(id) / "output/clean.mp4");

    open_project_store();
    fs::path account = store.home / "lumastra/users/ann_at_example.org/projects/VideoWatermark";
    fs::create_directories(account / "cleaner"); // she has one of this name
    switch_to_user("ann@example.org");
    fs::path folder = account / "cleaner (2)";
    CHECK(load_project_record(id)->at("name") == "cleaner (2)");
    CHECK(project_dir_by_id(id) == folder);
    CHECK(result_of() == folder / "output/clean.mp4");
    CHECK(fs::exists(load_project_record(id)->at("source_file").get<std::string>()));
    CHECK(load_project_record(id)->at("note") == note);
    CHECK(read_json_file(folder / "project_edit.json")->at("results").at(0) ==
          (folder / "output/clean.mp4").string());
}

// The program that is killed.
TEST_CASE("dies at a sign-in" * doctest::skip())
{
    ::setenv("HOME", environment_variable("LUMASTRA_TEST_KILLED_HOME")->c_str(), 1);
    reload_app_config();
    on_user_data_moved([](const std::vector<MovedPath>&) { std::_Exit(0); });
    switch_to_user("ann@example.org");
}

TEST_CASE("A project finds its files also when the program died during the sign-in")
{
    EmptyStore store;
    const std::string id = create_project_files({{"name", "clean"}, {"project_type", 101}})->at("id");
    const fs::path result = *project_dir_by_id(id) / "output/clean.mp4";
    REQUIRE(write_file(result, "film"));
    REQUIRE(update_project_fields(id, {{"output_path", result.string()}}));
    auto died = run_process({.arguments = {"/proc/self/exe", "--test-case=dies at a sign-in", "--no-skip"},
                             .environment = {{"LUMASTRA_TEST_KILLED_HOME", store.home.path().string()}}});
    REQUIRE(died);
    REQUIRE_FALSE(path_exists(result));

    reload_app_config();
    open_project_store();
    fetch_held_back_data();
    CHECK(path_exists(load_project_record(id)->at("output_path").get<std::string>()));
}
