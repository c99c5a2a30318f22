#include "voices/system_roles.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log.h"
#include "media/wav.h"
#include "settings/config.h"
#include "support/file_server.h"
#include "support/temporary_folder.h"
#include "voices/role_choice.h"
#include "voices/voice_reference.h"

namespace {

struct Library {
    Library()
    {
        ::setenv("HOME", home.path().c_str(), 1);
        reload_app_config();
    }
    void serve(const std::string& key, ServedFile file)
    {
        server.serve("/pellridge/system_roles/" + key, std::move(file));
    }

    TemporaryFolder home;
    FileServer server;
    S3Client client{{.endpoint_url = server.address(), .access_key_id = "ID", .secret_access_key = "SECRET"}};
    fs::path folder = home / "lumastra/assets/system_roles";
};

}

TEST_CASE("a built-in voice's recording is fetched whole or not at all")
{
    Library library;
    const fs::path file = library.folder / "en/anna.wav";
    auto error = [&] { return fetch_role_audio("en", "anna", library.client).error(); };

    library.serve("en/anna.wav", {.bytes = std::string(100'000'001, 'a')});
    CHECK(error() == "[ERR_FILE_TOO_LARGE] Downloaded file is too large");
    library.serve("en/anna.wav", {});
    CHECK(error() == "[ERR_VOICE_NOT_FOUND] This voice is not available.");
    library.serve("en/anna.wav", {.bytes = "half of it", .cuts = {5}});
    CHECK(error() == "[ERR_NETWORK] Voice download failed");
    library.serve("en/anna.wav", {.status = 403, .error_body = "<Error><Code>AccessDenied</Code></Error>"});
    CHECK(error() == "[ERR_NETWORK] Access to the voice library is denied.");
    library.server.remove("/pellridge/system_roles/en/anna.wav");
    CHECK(error() == "[ERR_VOICE_NOT_FOUND] This voice is not available.");
    CHECK(folder_entries(file.parent_path()).empty());

    REQUIRE(write_file(file, ""));
    library.serve("en/anna.wav", {.bytes = "a recording"});
    CHECK(fetch_role_audio("en", "anna", library.client) == file); // an empty file counts as none
    CHECK(read_file(file) == "a recording");
    library.server.forget_requests();
    CHECK(fetch_role_audio("en", "anna", library.client) == file);
    CHECK(library.server.requests().empty());

    CHECK(fetch_role_audio("zh-TW", "anna", library.client).error() ==
          "[ERR_LANGUAGE_UNSUPPORTED] Unsupported voice language");
    for (const std::string& id :
         {std::string(), std::string(65, 'a'), std::string("../x"), std::string("a-b")})
        CHECK(fetch_role_audio("en", id, library.client).error() == "[ERR_VOICE_NOT_FOUND] Invalid voice id");
}

TEST_CASE("the library's index is brought up to date at the start")
{
    Library library;
    sync_system_role_index({}, library.client);
    CHECK(get_sample_sync_status() == "failed");
    sync_system_role_index({}, S3Client({}));
    CHECK(get_sample_sync_status() == "failed");

    library.serve("manifest.json", {.bytes = "{}"});
    library.serve("en/metadata.json", {.bytes = "first"});
    await_system_roles({}, library.client); // somebody asks once the storage is in reach
    CHECK(get_sample_sync_status() == "done");
    CHECK(read_file(library.folder / "en/metadata.json") == "first");

    library.serve("manifest.json", {.bytes = "{ }", .cuts = {100, 1}});
    library.serve("en/metadata.json", {.bytes = "other"}); // of the same size
    library.serve("ko/metadata.json", {.bytes = "korean"});
    sync_system_role_index({}, library.client);
    CHECK(get_sample_sync_status() == "done");
    CHECK(read_file(library.folder / "manifest.json") == "{}");
    CHECK(read_file(library.folder / "en/metadata.json") == "first");
    CHECK(read_file(library.folder / "ko/metadata.json") == "korean");
}

TEST_CASE("a speaker's built-in voice")
{
    Library library;
    fs::create_directories(library.folder / "zh");
    set_sample_sync_status("syncing");
    std::stop_source cancelled;
    cancelled.request_stop();
    const auto start = std::chrono::steady_clock::now();
    CHECK_FALSE(choose_builtin_role("zh", "male", {}, cancelled.get_token()));
    CHECK(std::chrono::steady_clock::now() - start < std::chrono::seconds(2)); // nobody waits for the library
    set_sample_sync_status("done");
    REQUIRE(write_file(library.folder / "zh/metadata.json", R"({"roles": [
        {"id": "b", "name": "", "gender": "female", "quality_score": 0.9},
        {"id": "a", "name": "", "gender": "female", "quality_score": 0.9},
        {"id": "c", "name": "", "gender": "male", "quality_score": 0.95}]})"));
    struct Case {
        const char* gender;
        std::vector<std::string> used;
        const char* chosen;
    };
    for (const auto& [gender, used, chosen] : {
             Case{"female", {}, "zh-a"},
             Case{"female", {"zh-a"}, "zh-b"},
             Case{"female", {"zh-a", "zh-b"}, "zh-a"}, // rather than a free one of the other gender
             Case{"male", {"zh-c"}, "zh-c"},
             Case{"unknown", {"zh-c"}, "zh-a"},
             Case{"unknown", {"zh-a", "zh-b", "zh-c"}, "zh-c"},
         })
        CHECK(choose_builtin_role("zh-TW", gender, used) == chosen);

    for (const char* voice : {"", "zh-a", "en|narrator", "@char/x", "__clone__"})
        CHECK_FALSE(is_cloud_voice_value(voice));
    CHECK(is_cloud_voice_value("zh_female_01"));
}

TEST_CASE("the recording that a project's settings choose")
{
    Library library;
    const fs::path project = library.home / "project", vocals = project / "voice/vocals.wav";
    fs::create_directories(vocals.parent_path());
    const fs::path chosen = library.home / "chosen.mp3";
    auto resolve = [&](const Json& settings) { return resolve_reference_audio(project, settings); };
    CHECK_FALSE(resolve({}));
    CHECK_FALSE(resolve({{"voice_clone_mode", 1}, {"custom_ref_audio_path", chosen.string()}}));

    REQUIRE(write_file(vocals, "x"));
    REQUIRE(write_file(chosen, "x"));
    CHECK(resolve({}) == vocals);
    CHECK(resolve({{"voice_clone_mode", true}}) == vocals); // no number: as if it were missing
    CHECK(resolve({{"voice_clone_mode", 0},
                   {"custom_ref_audio_path", chosen.string()},
                   {"target_role", "en-anna"}}) == chosen);

    ::setenv("LUMASTRA_CUSTOM_VOCAL_SAMPLES", (library.home / "own").c_str(), 1);
    const fs::path narrator = library.home / "own/en/narrator/speaker.mp3";
    fs::create_directories(narrator.parent_path());
    REQUIRE(write_file(narrator, "x"));
    CHECK(resolve({{"voice_clone_mode", 0}, {"target_role", "en|narrator"}}) == narrator);
    for (const char* role : {"en|..", "en|narrator|x", "|", "en-", "anna", "zh-TW-anna"})
        CHECK_FALSE(resolve({{"voice_clone_mode", 0}, {"target_role", role}}));
    ::unsetenv("LUMASTRA_CUSTOM_VOCAL_SAMPLES");

    const Json anna = with_builtin_role({{"custom_ref_audio_path", chosen.string()}}, "en-anna");
    CHECK_FALSE(resolve(anna));
    CHECK_FALSE(ensure_role_audio(project, anna, library.client));
    library.serve("en/anna.wav", {.bytes = "x"});
    CHECK(ensure_role_audio(project, anna, library.client) == library.folder / "en/anna.wav");
    CHECK(resolve(anna) == library.folder / "en/anna.wav");
    // Chosen before anybody knew that the film speaks Chinese.
    Json remix = anna;
    remix.update({{"project_type", 4}, {"source_language", "auto"}});
    CHECK(resolve(remix) == library.folder / "en/anna.wav");
    remix["original_lang"] = "zh";
    library.serve("zh/anna.wav", {.bytes = "x"});
    CHECK(ensure_role_audio(project, remix, library.client) == library.folder / "zh/anna.wav");
    library.serve("en/anna-001.wav", {.bytes = "x"});
    CHECK_FALSE(ensure_role_audio(project, {{"voice_clone_mode", 0}, {"target_role", "en|anna-001"}},
                                  library.client));
}
