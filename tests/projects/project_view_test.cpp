#include "projects/project_view.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "projects/empty_store.h"
#include "projects/project.h"
#include "projects/thumbnail.h"
#include "support/media_files.h"

namespace {

struct Allowed {
    std::vector<std::string> paths;
    PageAccess access{[this](const fs::path& file) { paths.push_back(file); },
                      [this](const fs::path& folder, bool recursive) {
                          paths.push_back(folder.string() + (recursive ? "/**" : "/*"));
                      }};
};

}

TEST_CASE_FIXTURE(EmptyStore, "A film that begins black gets a picture that shows something")
{
    fs::path video =
        make_media(home / "it's \"new\" 100%d 影.mp4",
                   "-f lavfi -i testsrc2=size=960x540:duration=4,fade=in:start_time=2:duration=1");
    std::string id = create_project_files({{"name", "film"}, {"source_file", video.string()}})->at("id");
    fs::path folder = *project_dir_by_id(id);
    Allowed allowed;
    Json listed = list_projects(1, allowed.access)[0];
    CHECK(listed["thumbnail_backfill"] == true);
    CHECK_FALSE(listed.contains("thumbnail_path"));

    Result<std::string> picture = extract_project_thumbnail(id);
    REQUIRE(picture);
    CHECK(fs::file_size(*picture) >= 8192);
    listed = list_projects({}, allowed.access)[0];
    CHECK(listed["thumbnail_path"] == *picture);
    CHECK_FALSE(listed.contains("thumbnail_backfill"));
    CHECK(allowed.paths == std::vector{*picture});
    CHECK(get_project(id, allowed.access)["thumbnail_full_path"] == (folder / "thumbnail_full.jpg").string());

    REQUIRE(write_file(*picture, "no picture"));
    CHECK(thumbnail_state(folder).needs_extraction);
    REQUIRE(extract_project_thumbnail(id));
    CHECK_FALSE(thumbnail_state(folder).needs_extraction);

    fs::remove(folder / "video" / video.filename());
    fs::remove(video);
    CHECK(extract_project_thumbnail(id).error().starts_with("[ERR_SOURCE_MISSING] /"));
    CHECK(extract_project_thumbnail("x").error() == "[ERR_PROJECT_NOT_FOUND] Project not found");
}

TEST_CASE_FIXTURE(EmptyStore, "Where a project's videos are")
{
    REQUIRE(write_file(home / "film.mp4", "source"));
    std::string id =
        create_project_files({{"name", "film"}, {"source_file", (home / "film.mp4").string()}})->at("id");
    fs::path folder = *project_dir_by_id(id);
    Allowed allowed;
    auto path = [&](const char* which) { return find_project_video(id, which, allowed.access); };
    CHECK(path("original") == folder / "video/source_film.mp4");
    CHECK_FALSE(path("target"));

    // After this rename the source has the name under which older versions rendered.
    REQUIRE(rename_project_files(id, "source_film"));
    folder.replace_filename("source_film");
    CHECK_FALSE(path("target"));
    for (const char* rendered : {"video/output.mp4", "output.mp4", "video/target.mp4"}) {
        REQUIRE(write_file(folder / rendered, "x"));
        CHECK(path("target") == folder / rendered);
    }
    CHECK(allowed.paths.back() == (folder / "video/**").string());
    CHECK_FALSE(find_project_video("x", "target", allowed.access));
}
