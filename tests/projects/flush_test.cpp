#include <doctest/doctest.h>

#include <atomic>

#include <unistd.h>

#include "base/json.h"
#include "projects/empty_store.h"
#include "projects/file_changes.h"
#include "projects/project.h"

namespace {

std::atomic<int> flushes = 0;

}

// Takes the place of the C library's.
extern "C" int fsync(int)
{
    ++flushes;
    return 0;
}

TEST_CASE_FIXTURE(EmptyStore,
                  "What a user made is on the disk before it counts; progress does not wait for that")
{
    const std::string id = create_project_files({{"name", "Film"}, {"project_type", 1}}).value().at("id");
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
