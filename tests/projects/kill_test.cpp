// The program is killed at random moments while it writes, makes, renames and deletes projects.
#include <doctest/doctest.h>

#include <random>
#include <thread>

#include "base/files.h"
#include "base/process.h"
#include "base/system.h"
#include "projects/empty_store.h"
#include "projects/project.h"

namespace {

constexpr int KILLS = 200;
constexpr int LASTING_PROJECTS = 4;
constexpr const char* HOME_VARIABLE = "LUMASTRA_TEST_KILLED_HOME";

std::string film()
{
    return std::string(50000, 'f');
}

// What is wrong with the projects; empty when all are whole.
std::string find_damage()
{
    for (const auto& record : list_project_records(ProjectType::VideoTrans)) {
        const std::string folder = record->at("project_dir"), name = record->at("name");
        if (!folder.ends_with("/" + name))
            return fmt::format("{} is called {}", folder, name);
    }
    int lasting = 0;
    for (const fs::directory_entry& entry :
         fs::directory_iterator(user_project_storage_path() / project_type_folder(ProjectType::VideoTrans))) {
        Result<Json> record = read_json_file(entry.path() / "project.json");
        if (!record)
            return fmt::format("{}: {}", entry.path().string(), record.error());
        if (record->at("text").get<std::string>().size() != record->at("length"))
            return fmt::format("{}: half a change", entry.path().string());
        if (read_file(entry.path() / "video/film.mkv").value_or("") != film())
            return fmt::format("{}: no film", entry.path().string());
        lasting += record->contains("lasts");
    }
    return lasting == LASTING_PROJECTS ? "" : fmt::format("{} projects are left", lasting);
}

Json new_project(const std::string& name)
{
    return {
        {"name", name}, {"source_file", (*home_folder() / "film.mkv").string()}, {"text", ""}, {"length", 0}};
}

}

// The program that is killed.
TEST_CASE("busy" * doctest::skip())
{
    ::setenv("HOME", environment_variable(HOME_VARIABLE)->c_str(), 1);
    reload_app_config();
    std::mt19937 random(std::random_device{}());
    std::vector<std::string> ids;
    for (const auto& record : list_project_records(ProjectType::VideoTrans))
        if (record->contains("lasts"))
            ids.push_back(record->at("id"));
    write_all(STDOUT_FILENO, "!");
    while (true) {
        const std::string& id = ids.at(random() % ids.size());
        int length = random() % 100000;
        (void)update_project_fields(id, {{"text", std::string(length, 'x')}, {"length", length}});
        (void)rename_project_files(id, fmt::format("name {}", random() % 50));
        if (Result<Json> made = create_project_files(new_project(fmt::format("short {}", random()))))
            (void)delete_project_files(made->at("id"));
    }
}

TEST_CASE_FIXTURE(EmptyStore, "Killed at any moment, the program leaves whole projects")
{
    REQUIRE(write_file(home / "film.mkv", film()));
    for (int number = 0; number < LASTING_PROJECTS; ++number) {
        Json project = new_project(fmt::format("film {}", number));
        project["lasts"] = true;
        REQUIRE(create_project_files(project));
    }
    std::mt19937 random(1);
    for (int kill = 0; kill < KILLS; ++kill) {
        auto busy = ChildProcess::start(
            {.arguments = {"/proc/self/exe", "--test-case=busy", "--no-skip"},
             .environment = {{HOME_VARIABLE, home.path().string()}, {"TMPDIR", home.path().string()}},
             .output = ChildStream::Pipe});
        REQUIRE(busy);
        char ready = 0;
        while (read_full(busy->output(), &ready, 1) == 1 && ready != '!') {
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 20000));
        busy->kill();
        busy->wait();
        REQUIRE(find_damage() == "");
    }
}
