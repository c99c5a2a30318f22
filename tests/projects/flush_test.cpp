#include <doctest/doctest.h>

#include <atomic>
#include <functional>
#include <utility>

#include <unistd.h>

#include "account/user_data.h"
#include "base/files.h"
#include "base/json.h"
#include "base/path_use.h"
#include "projects/empty_store.h"
#include "projects/file_changes.h"
#include "projects/project.h"

namespace {

std::atomic<int> flushes = 0;
std::function<void()> at_next_flush;

}

// Takes the place of the C library's.
extern "C" int fsync(int)
{
    ++flushes;
    if (auto act = std::exchange(at_next_flush, {}))
        act();
    return 0;
}

TEST_CASE_FIXTURE(EmptyStore,
                  "What a user made is on the disk before it counts; progress does not wait for that")
{
    REQUIRE(write_file(home / "film.mkv", "film"));
    flushes = 0;
    const Json film{{"name", "Film"}, {"project_type", 1}, {"source_file", (home / "film.mkv").string()}};
    const std::string id = create_project_files(film).value().at("id");
    CHECK(flushes == 2); // the film, then the record that names it
    const fs::path folder = *project_dir_by_id(id);
    auto flushes_of = [](const Result<>& change) {
        REQUIRE(change);
        return flushes.exchange(0);
    };
    flushes = 0;
    CHECK(flushes_of(update_project_fields(id, {{"target_role", "Ann"}})) == 1);
    CHECK(flushes_of(update_project_status(id, ProjectStatus::ExtractingAudio)) == 0);
    CHECK(flushes_of(change_files(folder, {{"a.srt", "one"}})) == 1);
    CHECK(flushes_of(change_files(folder, {{"a.srt", "two"}, {"b.srt", "three"}})) ==
          3); // with their journal
}

TEST_CASE_FIXTURE(EmptyStore, "A sign-in hides no project, neither one in the making nor one at work")
{
    auto listed = [] { return list_project_records(ProjectType::VideoTrans).size(); };
    const std::string busy = create_project_files({{"name", "busy"}, {"project_type", 1}}).value().at("id");
    REQUIRE(write_file(home / "film.mkv", "film"));
    {
        const PathUse run = PathUse::begin(*project_dir_by_id(busy)).value();
        at_next_flush = [] { switch_to_user("ann@example.org"); }; // when the film is copied
        const Result<Json> made = create_project_files(
            {{"name", "new"}, {"project_type", 1}, {"source_file", (home / "film.mkv").string()}});
        REQUIRE(made);
        CHECK(is_inside(user_project_storage_path(), *project_dir_by_id(made->at("id"))));
        CHECK_FALSE(is_inside(user_project_storage_path(), *project_dir_by_id(busy)));
        CHECK(listed() == 2);
    }
    fetch_held_back_data();
    CHECK(is_inside(user_project_storage_path(), *project_dir_by_id(busy)));
    CHECK(listed() == 2);
}
