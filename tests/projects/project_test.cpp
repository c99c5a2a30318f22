#include "projects/project.h"

#include <doctest/doctest.h>

#include <thread>

#include "base/files.h"
#include "base/log.h"
#include "base/path_use.h"
#include "base/text.h"
#include "projects/empty_store.h"
#include "support/shortage.h"

using namespace std::chrono_literals;

namespace {

fs::path projects_of(ProjectType type)
{
    return user_project_storage_path() / project_type_folder(type);
}

std::string create(const std::string& name, const fs::path& source = {},
                   ProjectType type = ProjectType::VideoTrans)
{
    Result<Json> record = create_project_files(
        {{"name", name}, {"project_type", std::to_underlying(type)}, {"source_file", source.string()}});
    REQUIRE(record);
    return record->at("id");
}

std::vector<std::string> listed(ProjectType type)
{
    std::vector<std::string> names;
    for (const auto& record : list_project_records(type))
        names.push_back(record->at("name"));
    return names;
}

Json stored(const fs::path& folder)
{
    return *read_json_file(folder / "project.json");
}

}

TEST_CASE_FIXTURE(EmptyStore, "A project's life: created with its video, renamed, changed, deleted")
{
    fs::path video = home / "my film.mp4";
    REQUIRE(write_file(video, "pictures"));

    for (std::string name : {std::string("film"), replace_all(std::string(67, 'x'), "x", "影"),
                             std::string("\"quoted\" 🎬 'x' $(y)")}) {
        CAPTURE(name);
        std::string id = create(name, video);
        fs::path folder = projects_of(ProjectType::VideoTrans) / name;
        CHECK(*read_file(folder / "video/my film.mp4") == "pictures");
        Json record = *load_project_record(id);
        CHECK(record["original_video_filename"] == "my film.mp4");
        CHECK(record["project_dir"] == folder.string());
        CHECK(record["status"] == 1);
        CHECK(listed(ProjectType::VideoTrans) == std::vector{name});

        REQUIRE(rename_project_files(id, "new " + name));
        CHECK_FALSE(fs::exists(folder));
        folder.replace_filename("new " + name);
        REQUIRE(update_project_fields(id, {{"mood", nullptr}, {"id", "other"}, {"project_dir", "/x"}}));
        REQUIRE(update_project_status(id, ProjectStatus::Completed));
        record = stored(folder);
        CHECK(record["name"] == "new " + name);
        CHECK(record["mood"] == nullptr);
        CHECK(record["status"] == 17);
        CHECK(record["id"] == id);
        CHECK_FALSE(record.contains("project_dir"));

        REQUIRE(delete_project_files(id));
        CHECK_FALSE(fs::exists(folder));
        CHECK_FALSE(load_project_record(id));
        CHECK(update_project_status(id, ProjectStatus::Failed).error() == "Project not found");
    }
    CHECK(fs::exists(video));
}

TEST_CASE_FIXTURE(EmptyStore, "A source never gets a name that the steps write or delete")
{
    struct Case {
        const char* file;
        const char* stored;
    };
    for (auto [file, kept_as] : {
             Case{"clip.mp4", "source_clip.mp4"}, // the project is named "clip"
             Case{"target.mp4", "source_target.mp4"},
             Case{"a..b:c.mkv", "a_b_c.mkv"},
             Case{"other.mp4", "other.mp4"},
         }) {
        REQUIRE(write_file(home / file, "x"));
        std::string id = create("clip", home / file);
        CHECK(load_project_record(id)->at("original_video_filename") == kept_as);
        REQUIRE(delete_project_files(id));
    }
}

TEST_CASE_FIXTURE(EmptyStore, "A film whose name is not UTF-8 is taken, unless another looks the same")
{
    const fs::path films = home / "\xC9t\xE9";
    fs::create_directory(films);
    REQUIRE(write_file(films / "caf\xE9.mp4", "film"));
    const fs::path shown = home / "\uFFFDt\uFFFD/caf\uFFFD.mp4";
    const fs::path taken = *project_dir_by_id(create("one", shown)) / "video/caf\uFFFD.mp4";
    CHECK(read_file(taken).value_or("") == "film");
    REQUIRE(write_file(films / "caf\xE8.mp4", "another"));
    CHECK(fs::is_empty(*project_dir_by_id(create("two", shown)) / "video"));
}

TEST_CASE_FIXTURE(EmptyStore,
                  "Copying a long film tells how far it is, and leaves nothing when it is cancelled")
{
    fs::path film = home / "film.mp4";
    REQUIRE(write_file(film, ""));
    fs::resize_file(film, 64 << 20);
    Json data = {{"name", "film"}, {"source_file", film.string()}};
    std::stop_source stop;
    std::vector<int> heard;
    CHECK_FALSE(create_project_files(data, stop.get_token(), [&](int percent) {
        heard.push_back(percent);
        stop.request_stop();
    }));
    REQUIRE(heard.size() == 1);
    CHECK(heard[0] < 100);
    CHECK(listed(ProjectType::VideoTrans).empty());
    REQUIRE(create_project_files(data, {}, [&](int percent) { heard.push_back(percent); }));
    CHECK(heard.back() == 100);
}

TEST_CASE_FIXTURE(
    EmptyStore, "A projects folder on a disk that is not there is told by name, and no other takes its place")
{
    CHECK(check_projects_folder()); // made the first time
    fs::path folder = user_project_storage_path();
    fs::remove_all(folder);
    fs::create_directory_symlink(home / "disk", folder);
    const std::string told = "[ERR_PROJECTS_FOLDER_MISSING] " + (home / "disk").string();
    CHECK(check_projects_folder().error() == told);
    CHECK(create_project_files({{"name", "film"}}).error() == told);
    CHECK(listed(ProjectType::VideoTrans).empty());
    CHECK_FALSE(fs::exists(home / "disk"));
}

TEST_CASE_FIXTURE(EmptyStore,
                  "While the projects' disk is away they are not taken for deleted, nor made anew")
{
    const fs::path disk = home / "disk";
    fs::create_directories(disk / "films");
    for (const char* folder : {"disk/films", "disk"}) { // below the mount point, or that itself
        CAPTURE(folder);
        REQUIRE(set_config_value("users", {{"guest", {{"project_storage_path", home / folder}}}}));
        const std::string told = "[ERR_PROJECTS_FOLDER_MISSING] " + (home / folder).string();
        std::string id = create("film");
        fs::path voice = *project_dir_by_id(id) / "voice";
        fs::rename(disk, home / "unplugged");
        fs::create_directory(disk);
        CHECK(update_project_status(id, ProjectStatus::Failed).error() == told);
        CHECK(rename_project_files(id, "other").error() == told);
        CHECK(delete_project_files(id).error() == told);
        CHECK(create_project_files({{"name", "new"}}).error() == told);
        CHECK(listed(ProjectType::VideoTrans).empty());
        CHECK_FALSE(make_folder(voice));
        CHECK(fs::is_empty(disk));

        fs::remove(disk);
        fs::rename(home / "unplugged", disk);
        CHECK(listed(ProjectType::VideoTrans) == std::vector<std::string>{"film"});
        CHECK(make_folder(voice));
        REQUIRE(delete_project_files(id));
        CHECK(delete_project_files(id).error().starts_with("[ERR_PROJECT_NOT_FOUND]"));
    }
}

TEST_CASE_FIXTURE(EmptyStore, "A name that cannot be stored changes nothing")
{
    std::string id = create("old", {}, ProjectType::SubtitleRemove);
    const fs::path film = *project_dir_by_id(id) / "output/film.mp4";
    REQUIRE(write_file(film, "pictures"));
    REQUIRE(update_project_fields(id, {{"output_path", film.string()}}));
    auto finished_film = [&] { return *read_file(load_project_record(id)->at("output_path")); };
    {
        FullDisk full;
        CHECK_FALSE(rename_project_files(id, "new"));
        CHECK(load_project_record(id)->at("name") == "old");
        CHECK(finished_film() == "pictures");
    }
    CHECK(rename_project_files(id, "new"));
    CHECK(load_project_record(id)->at("name") == "new");
    CHECK(finished_film() == "pictures");
}

TEST_CASE_FIXTURE(EmptyStore, "A tool's film is found again when its project's folder was moved by hand")
{
    std::string id = create("old", {}, ProjectType::VideoDownload);
    const fs::path folder = *project_dir_by_id(id), film = folder / "output/title/film.mp4";
    fs::create_directory(film.parent_path());
    REQUIRE(write_file(film, "pictures"));
    REQUIRE(update_project_fields(id, {{"output_path", film.string()}}));
    fs::rename(folder, folder.parent_path() / "new");
    CHECK(*read_file(load_project_record(id)->at("output_path")) == "pictures");
}

TEST_CASE_FIXTURE(EmptyStore, "Names")
{
    std::string id = create("taken");
    CHECK(create_project_files({{"name", "taken"}}).error() ==
          "[ERR_PROJECT_NAME_EXISTS] Project name already exists");
    std::string other = create("other");
    CHECK(rename_project_files(other, "taken").error().starts_with("[ERR_PROJECT_NAME_EXISTS]"));
    CHECK(rename_project_files(other, "other"));
    create("taken", {}, ProjectType::VideoDub); // another type, another folder

    // What remains of an unreadable project is nobody else's to write into.
    fs::create_directories(projects_of(ProjectType::VideoTrans) / "remains");
    REQUIRE(write_file(projects_of(ProjectType::VideoTrans) / "remains/a.srt", "x"));
    CHECK(create_project_files({{"name", "remains"}}).error().starts_with("[ERR_PROJECT_NAME_EXISTS]"));

    using namespace std::string_literals;
    for (const std::string& name : {""s, "  "s, "a/b"s, "a\\b"s, "..x"s, "."s, "a\0b"s, std::string(201, 'x'),
                                    replace_all(std::string(90, 'x'), "x", "影")})
        CHECK(create_project_files({{"name", name}}).error().starts_with("[ERR_PROJECT_NAME_INVALID]"));
    CHECK(create_project_files({{"name", 5}}).error() == "Missing name field");
}

TEST_CASE_FIXTURE(EmptyStore, "A folder that something works in stays where it is")
{
    std::string id = create("busy");
    {
        Result<PathUse> use = PathUse::begin(*project_dir_by_id(id));
        REQUIRE(use);
        CHECK(rename_project_files(id, "calm").error().starts_with("[ERR_PIPELINE_BUSY]"));
        CHECK(delete_project_files(id).error().starts_with("[ERR_PIPELINE_BUSY]"));
        CHECK(load_project_record(id)->at("name") == "busy");
    }
    REQUIRE(update_project_status(id, ProjectStatus::Cancelled));
    std::optional<PathUse> use = PathUse::begin(*project_dir_by_id(id)).value();
    std::jthread lets_go([&] {
        std::this_thread::sleep_for(100ms);
        use.reset();
    });
    CHECK(delete_project_files(id));
}

TEST_CASE_FIXTURE(EmptyStore, "Deleting takes only the folder that holds the project's id")
{
    std::string id = create("gone");
    fs::path folder = *project_dir_by_id(id);
    fs::remove_all(folder);
    std::string successor = create("gone"); // the same folder, another project
    CHECK(delete_project_files(id).error() == "[ERR_PROJECT_NOT_FOUND] Project not found");
    // A record without a name does not stand for the folder of all its type's projects.
    REQUIRE(write_file(folder / "project.json", R"({"id": "nameless", "name": ""})"));
    create("neighbour");
    CHECK(delete_project_files("nameless"));
    CHECK(listed(ProjectType::VideoTrans) == std::vector<std::string>{"neighbour"});
}

TEST_CASE_FIXTURE(EmptyStore, "Listing leaves out what is damaged, and numbers of older versions become ids")
{
    fs::path type = projects_of(ProjectType::VideoSubtitle);
    auto put = [&](const char* name, const char* text) {
        fs::create_directories(type / name);
        REQUIRE(write_file(type / name / "project.json", text));
    };
    put("old", R"({"id": 12, "name": "old", "creation_time": "2024-01-01 10:00"})");
    put("new", R"({"id": "n", "name": "new", "creation_time": "2026-01-01 10:00", "status": 17})");
    put("undated", R"({"id": "u", "name": "undated"})");
    put("broken", "{");
    put("no id", R"({"id": null, "name": "no id"})");
    LogCapture log;
    for (int time = 0; time < 2; ++time)
        CHECK(listed(ProjectType::VideoSubtitle) == std::vector<std::string>{"new", "old", "undated"});
    CHECK(std::ranges::count_if(log.lines(), [](auto& line) { return line.contains("broken"); }) == 1);
    CHECK(*read_file(type / "broken/project.json") == "{");
    CHECK(stored(type / "old")["id"].get<std::string>().size() == 36);
}

TEST_CASE_FIXTURE(EmptyStore, "Projects made within one minute list newest first")
{
    for (const char* name : {"b", "d", "a", "c"}) {
        create(name);
        std::this_thread::sleep_for(std::chrono::milliseconds(10)); // file systems date by the clock's ticks
    }
    CHECK(listed(ProjectType::VideoTrans) == std::vector<std::string>{"c", "a", "d", "b"});
}

TEST_CASE_FIXTURE(EmptyStore, "A duplicated folder is a project of its own")
{
    std::string id = create("film");
    fs::path folder = *project_dir_by_id(id);
    fs::copy(folder, folder.parent_path() / "film (copy)", fs::copy_options::recursive);
    std::vector<std::string> names = listed(ProjectType::VideoTrans);
    std::ranges::sort(names);
    CHECK(names == std::vector<std::string>{"film", "film (copy)"});
    REQUIRE(delete_project_files(id));
    CHECK(listed(ProjectType::VideoTrans) == std::vector<std::string>{"film (copy)"});
}

TEST_CASE_FIXTURE(EmptyStore, "A record that is damaged while the program runs is set aside and goes on")
{
    std::string id = create("film");
    fs::path folder = *project_dir_by_id(id);
    REQUIRE(write_file(folder / "project.json", "half a rec"));
    CHECK_FALSE(load_project_record(id));
    REQUIRE(update_project_fields(id, {{"mood", "good"}}));
    CHECK(stored(folder)["name"] == "film");
    bool kept = false;
    for (const auto& entry : fs::directory_iterator(folder))
        if (entry.path().filename().string().starts_with("project.json.corrupt-"))
            kept = *read_file(entry) == "half a rec";
    CHECK(kept);
}

TEST_CASE_FIXTURE(EmptyStore, "A record that cannot be read for a moment is not damaged")
{
    std::string id = create("film");
    fs::path folder = *project_dir_by_id(id);
    Json changed = stored(folder);
    changed["mood"] = "good";
    REQUIRE(write_file(folder / "project.json", changed.dump()));
    {
        NoFileOpens trouble;
        CHECK_FALSE(check_projects_folder()); // else a list would look as if there were none
        CHECK_FALSE(load_project_record(id));
        CHECK(update_project_status(id, ProjectStatus::Failed).error().kind == ErrorKind::Unreadable);
        CHECK(delete_project_files(id).error().kind == ErrorKind::Unreadable);
    }
    CHECK(load_project_record(id)->at("mood") == "good");
    REQUIRE(update_project_status(id, ProjectStatus::Completed));
    CHECK(stored(folder)["mood"] == "good");
    for (const fs::path& file : folder_entries(folder))
        CHECK_FALSE(file.filename().string().contains(".corrupt-"));
}

TEST_CASE_FIXTURE(EmptyStore, "Writers of one project never undo each other")
{
    std::string id = create("shared");
    std::vector<std::jthread> writers;
    for (int writer = 0; writer < 4; ++writer)
        writers.emplace_back([&, writer] {
            for (int time = 0; time < 50; ++time)
                (void)change_project(id, [&](Json& record) {
                    std::string key = fmt::format("count_{}", writer);
                    record[key] = member_or(record, key, 0) + 1;
                });
        });
    writers.clear();
    for (int writer = 0; writer < 4; ++writer)
        CHECK(load_project_record(id)->at(fmt::format("count_{}", writer)) == 50);
}

TEST_CASE_FIXTURE(EmptyStore, "Fields also reach the editor's copy")
{
    std::string id = create("edited");
    fs::path copy = *project_dir_by_id(id) / "project_edit.json";
    REQUIRE(write_file(copy, R"({"tts_model": "fast", "_edited_fields": ["tts_model"]})"));
    REQUIRE(update_project_fields(id, {{"mood", 1}}));
    Json edited = *read_json_file(copy);
    CHECK(edited["mood"] == 1);
    CHECK(edited["_edited_fields"].size() == 1);

    REQUIRE(write_file(copy, "{"));
    REQUIRE(update_project_fields(id, {{"mood", 2}}));
    CHECK(read_json_file(copy)->at("name") == "edited");
}

TEST_CASE_FIXTURE(EmptyStore, "Records are given with the progress that their steps say")
{
    open_project_store([](Json& record) {
        if (record["status"] == 17)
            record["progress_pct"] = 100;
    });
    std::string id = create("film");
    REQUIRE(update_project_fields(id, {{"progress_pct", 40}}));
    CHECK(load_project_record(id)->at("progress_pct") == 40);
    REQUIRE(update_project_status(id, ProjectStatus::Completed));
    CHECK(load_project_record(id)->at("progress_pct") == 100);
    open_project_store();
}

TEST_CASE_FIXTURE(EmptyStore, "What a crash left half made goes at the next start")
{
    fs::path half_made = user_project_storage_path() / ".unfinished/x/video";
    fs::create_directories(half_made);
    open_project_store();
    for (int time = 0; time < 200 && fs::exists(half_made); ++time)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    CHECK_FALSE(fs::exists(half_made));
}
