#include "updates/updater.h"

#include <cstdlib>

#include <doctest/doctest.h>

#include "base/files.h"
#include "support/event_capture.h"
#include "support/file_server.h"
#include "support/temporary_folder.h"

namespace {

// A maker with a key of their own, a server, and an installed program.
struct Fixture {
    Fixture()
    {
        run("minisign -GW -p maker.pub -s maker.key");
        fs::create_directory(folder / "bin");
        REQUIRE(write_file(program, "old program", 0750));
    }

    void run(const std::string& command)
    {
        REQUIRE(std::system(("cd '" + folder.path().string() + "' && " + command + " >/dev/null").c_str()) ==
                0);
    }

    std::string sign(const std::string& bytes, const std::string& options = "-t version:99.0.0")
    {
        REQUIRE(write_file(folder / "package", bytes));
        run("minisign -S " + options + " -s maker.key -m package");
        return *read_file(folder / "package.minisig");
    }

    void publish(const std::string& version, const std::string& signature,
                 const std::string& date = "2026-03-07T09:15:00Z")
    {
        server.serve("/latest", {.bytes = json_text(Json{{"version", version},
                                                         {"pub_date", date},
                                                         {"notes", "Better"},
                                                         {"url", server.address() + "/package"},
                                                         {"signature", signature}})});
    }

    void check_untouched()
    {
        CHECK(*read_file(program) == "old program");
        CHECK(folder_entries(program.parent_path()).size() == 1);
    }

    TemporaryFolder folder;
    FileServer server;
    fs::path program = folder / "bin/lumastra";
    Updater updater()
    {
        return Updater({server.address() + "/latest", read_file(folder / "maker.pub").value(), program});
    }
};

}

TEST_CASE("Versions")
{
    struct Case {
        const char *version, *than;
        bool newer;
    };
    for (auto [version, than, newer] : {
             Case{"2.0.10", "2.0.9", true},
             Case{"v3.0.0", "2.9.9", true},
             Case{"2.0.4", "2.0.4", false},
             Case{"2.0.4+build.7", "2.0.4", false},
             Case{"2.0.3", "2.0.4", false},
             Case{"2.1.0", "2.1.0-beta.2", true},
             Case{"2.1.0-beta.11", "2.1.0-beta.2", true},
             Case{"2.1.0-beta", "2.1.0-1", true},
             Case{"2.1.0-beta", "2.1.0", false},
             Case{"newest", "2.0.4", false},
         }) {
        CAPTURE(version);
        CHECK(is_newer_version(version, than) == newer);
    }
}

TEST_CASE_FIXTURE(Fixture, "A signed package takes the program's place")
{
    const std::string package(300'000, 'n');
    publish("99.0.0", sign(package));
    server.serve("/package", {.bytes = package});
    Updater updates = updater();
    EventCapture events;
    REQUIRE(write_file(program.string() + ".temp_1_2.update", "left by a program that was killed"));

    auto found = updates.check_for_updates();
    REQUIRE(found);
    CHECK(json_text(updates.get_update_state()) ==
          R"({"Available":{"version":"99.0.0","date":"2026-03-07 9:15:00.0 +00:00:00","body":"Better"}})");
    REQUIRE(updates.download_and_install_update());

    CHECK(*read_file(program) == package);
    CHECK(fs::status(program).permissions() == fs::perms(0750));
    CHECK(folder_entries(program.parent_path()).size() == 1);
    auto states = events.payloads("update-state-changed");
    CHECK(states.front() == "Checking");
    CHECK(states.back() == "Ready");
    CHECK(states.end()[-2] == JsonRecord{{"Downloading", {{"progress", 100}}}});
}

TEST_CASE_FIXTURE(Fixture, "Whatever is wrong, the old program stays and the user hears of it")
{
    const std::string package = "new program";
    server.serve("/package", {.bytes = package});
    Updater updates = updater();
    auto expect = [&](std::string_view error) {
        auto installed = updates.download_and_install_update();
        REQUIRE_FALSE(installed);
        CHECK(installed.error().contains(error));
        CHECK(updates.get_update_state() == JsonRecord{{"Error", installed.error()}});
        check_untouched();
    };

    expect("Update check failed"); // the server knows of nothing
    publish("99.0.0", sign(package), "2026-03-07T09:15:00." + std::string(1'000'000, '1') + "Z");
    expect("Update check failed");
    publish("1.0.0", sign(package));
    expect("No update available");
    publish("99.0.0", sign("another program"));
    expect("[ERR_UPDATE_SIGNATURE]");
    publish("99.0.0", sign(package, "-l"));
    expect("[ERR_UPDATE_SIGNATURE]");
    publish("99.0.0", sign(package, "-t version:1.0.0"));
    expect("[ERR_UPDATE_SIGNATURE]"); // an old one under a new number
    const std::string signature = sign(package);
    run("minisign -GWf -p maker.pub -s maker.key");
    publish("99.0.0", sign(package));
    expect("[ERR_UPDATE_SIGNATURE]"); // by a key that this program does not know
    publish("99.0.0", signature);
    server.serve("/package", {.bytes = package.substr(0, 5)});
    expect("[ERR_UPDATE_SIGNATURE]");
    server.remove("/package");
    expect("[ERR_UPDATE_FAILED] Update download failed");

    server.serve("/package", {.bytes = package});
    program = folder / "nowhere/lumastra";
    auto installed = updater().download_and_install_update();
    REQUIRE_FALSE(installed);
    CHECK(installed.error().contains("[ERR_UPDATE_FOLDER]"));
}
