#include "projects/file_changes.h"

#include <random>
#include <thread>

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/json.h"
#include "base/process.h"
#include "base/system.h"
#include "support/temporary_folder.h"

namespace {

constexpr const char* FOLDER_VARIABLE = "LUMASTRA_TEST_CHANGED_FOLDER";
constexpr const char* FILES[] = {"lines.srt", "speakers.json", "emotions.json"};

// Every third change does without the last file.
FileChanges numbered_change(int number)
{
    FileChanges changes;
    for (const char* file : FILES)
        changes[file] = fmt::format("{}", number);
    if (number % 3 == 0)
        changes[FILES[2]] = std::nullopt;
    return changes;
}

}

// The program that is killed.
TEST_CASE("busy with files" * doctest::skip())
{
    fs::path folder = *environment_variable(FOLDER_VARIABLE);
    for (int number = 1;; ++number) {
        if (!finish_interrupted_change(folder) || !change_files(folder, numbered_change(number)))
            std::_Exit(1);
        if (number == 1)
            write_all(STDOUT_FILENO, "!");
    }
}

TEST_CASE("Files that change together never part, whenever the program is killed")
{
    TemporaryFolder folder;
    std::mt19937 random(1);
    for (int kill = 0; kill < 100; ++kill) {
        auto busy =
            ChildProcess::start({.arguments = {"/proc/self/exe", "--test-case=busy with files", "--no-skip"},
                                 .environment = {{FOLDER_VARIABLE, folder.path().string()}},
                                 .output = ChildStream::Pipe});
        REQUIRE(busy);
        char ready = 0;
        while (read_full(busy->output(), &ready, 1) == 1 && ready != '!') {
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000));
        busy->kill();
        busy->wait();

        REQUIRE(finish_interrupted_change(folder.path()));
        int number = std::stoi(*read_file(folder / FILES[0]));
        for (const auto& [file, bytes] : numbered_change(number)) {
            CAPTURE(file);
            REQUIRE(path_exists(folder / file) == bytes.has_value());
            REQUIRE(read_file(folder / file).value_or("") == bytes.value_or(""));
        }
    }
}

TEST_CASE("A change that was begun elsewhere reaches no file outside the project")
{
    TemporaryFolder home;
    const fs::path project = home / "project";
    fs::create_directory(project);
    fs::create_directory_symlink(home.path(), project / "link");
    REQUIRE(write_file(home / "profile", "mine"));
    for (const std::string& name : {std::string("../profile"), std::string("srt/../../profile"),
                                    std::string("link/profile"), (home / "profile").string()})
        for (const Json& bytes : {Json("theirs"), Json()}) {
            CAPTURE(name);
            REQUIRE(write_file(project / "unfinished_change.json",
                               json_text(Json{{"a.srt", "theirs"}, {name, bytes}})));
            REQUIRE(finish_interrupted_change(project));
            CHECK(read_file(home / "profile").value_or("gone") == "mine");
            CHECK_FALSE(path_exists(project / "a.srt"));
            CHECK_FALSE(path_exists(project / "unfinished_change.json"));
        }
}
