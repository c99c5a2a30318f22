#include <doctest/doctest.h>

#include "base/files.h"
#include "base/path_use.h"
#include "caller.h"
#include "commands/tables.h"
#include "projects/empty_store.h"
#include "projects/project.h"

TEST_CASE_FIXTURE(EmptyStore, "What the pages hear of a project")
{
    REQUIRE(write_file(home / "film.mp4", "source"));
    std::string id =
        create_project_files({{"name", "film"}, {"source_file", (home / "film.mp4").string()}})->at("id");
    REQUIRE(update_project_fields(id, {{"status", 33}}));
    Caller page(project_commands());
    auto answer = [&](const char* command, const Json& arguments) {
        return parse_json(page.call(command, json_text(arguments)).get()).value();
    };
    CHECK(answer("list_projects", Json::object())["projects"][0]["id"] == id);
    CHECK(answer("get_project_status", {{"projectId", id}}) ==
          Json{{"id", id}, {"status", 33}, {"complete_step", 0}, {"status_desc", "Not created"}});
    CHECK(answer("get_project_video_path", {{"projectId", id}, {"videoType", "original"}}) ==
          Json{{"path", *project_dir_by_id(id) / "video/source_film.mp4"}});

    // Left so by a killed program, and not put right at the start.
    REQUIRE(update_project_status(id, ProjectStatus::ExtractingAudio));
    {
        const PathUse at_work = PathUse::begin(*project_dir_by_id(id)).value();
        CHECK(answer("get_project", {{"projectId", id}})["status"] == 3);
    }
    CHECK(answer("list_projects", Json::object())["projects"][0]["status"] == 1);
    for (const char* command : {"get_project", "get_project_status", "get_project_video_path"})
        CHECK(answer(command, {{"projectId", "x"}, {"videoType", "target"}}) == nullptr);
}
