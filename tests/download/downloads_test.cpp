// The real yt-dlp against a web server of our own; a script in its place for what that cannot show.
#include "download/downloads.h"
#include "download/past_downloads.h"

#include <algorithm>
#include <condition_variable>

#include <doctest/doctest.h>
#include <httplib.h>

#include "base/jobs.h"
#include "base/tasks.h"
#include "download/download_settings.h"
#include "download/new_user.h"
#include "download/video_info.h"
#include "projects/project.h"
#include "support/event_capture.h"
#include "support/media_files.h"
#include "support/recording_shell.h"
#include "support/shortage.h"

namespace {

using namespace std::chrono_literals;

// Serves a folder, and "/stalls.mp4", which never ends.
class Site
{
public:
    explicit Site(const fs::path& folder)
    {
        m_server.set_mount_point("/", folder);
        m_server.set_file_extension_and_mimetype_mapping("mpd", "application/dash+xml");
        m_server.set_file_extension_and_mimetype_mapping("mp4", "video/mp4");
        m_server.Get("/stalls.mp4", [this](const httplib::Request&, httplib::Response& response) {
            response.set_content_provider(
                100'000'000, "video/mp4", [this](std::size_t offset, std::size_t, httplib::DataSink& sink) {
                    if (offset > 1'000'000)
                        std::this_thread::sleep_for(20ms);
                    return !m_ends && sink.write(std::string(offset > 1'000'000 ? 1 : 65536, 'x').data(),
                                                 offset > 1'000'000 ? 1 : 65536);
                });
        });
        m_server.Get("/page.mp4", [](const httplib::Request&, httplib::Response& response) {
            response.set_content("<html>Please wait</html>", "video/mp4");
        });
        m_port = m_server.bind_to_any_port("127.0.0.1");
        m_thread = std::jthread([this] { m_server.listen_after_bind(); });
    }
    ~Site()
    {
        m_ends = true;
        m_server.stop();
    }
    std::string address(std::string_view path) const
    {
        return fmt::format("http://127.0.0.1:{}/{}", m_port, path);
    }

private:
    httplib::Server m_server;
    std::atomic<bool> m_ends = false;
    int m_port = 0;
    std::jthread m_thread;
};

JsonRecord wait_for_end(const EventCapture& events, const std::string& id)
{
    for (auto end = std::chrono::steady_clock::now() + 60s; std::chrono::steady_clock::now() < end;
         std::this_thread::sleep_for(20ms))
        for (const JsonRecord& event : events.payloads("download-progress"))
            if (event["download_id"] == id && event["status"] != "downloading")
                return event;
    FAIL("the download does not end");
    return {};
}

DownloadRecord record_of(const std::string& id)
{
    auto records = load_download_history().value();
    auto found = std::ranges::find(records, id, &DownloadRecord::id);
    REQUIRE(found != records.end());
    return *found;
}

std::string new_project(const std::string& name)
{
    Json made = create_project_files({{"name", name}, {"project_type", 103}, {"video_url", "x"}}).value();
    return made["id"];
}

// A program in yt-dlp's place.
void pretend_ytdlp(const fs::path& file, std::string_view script)
{
    REQUIRE(write_file(file, fmt::format("#!/bin/sh\n{}\n", script), 0755));
    ::setenv("YTDLP_PATH", file.c_str(), 1);
}

}

TEST_CASE("Films in separate streams arrive in one file, three at once, whatever their titles")
{
    NewUser user;
    TemporaryFolder folder;
    // As the large sites do: pictures and sound apart, in two qualities.
    make_media(folder / "film.mpd",
               "-f lavfi -i testsrc2=s=320x240:d=2 -f lavfi -i sine=440:d=2 -map 0:v -map 0:v -map 1:a "
               "-s:v:0 320x240 -s:v:1 160x120 -c:v libx264 -c:a aac -f dash");
    Site site(folder.path());

    VideoInfo info = get_video_info("Look: " + site.address("film.mpd") + " !").value();
    REQUIRE(info.formats.size() == 2);
    CHECK_FALSE(info.formats[0].has_audio);

    EventCapture events;
    std::string long_title;
    while (long_title.size() < 300)
        long_title += "字幕";
    std::vector<std::string> ids, projects;
    for (const std::string& title :
         {std::string("50% %(id)s $HOME \"a\"/b\\ 🎬"), long_title, std::string()}) {
        projects.push_back(new_project(fmt::format("100% $HOME %(id)s \"{}\"", ids.size())));
        ids.push_back(start_download({.url = site.address("film.mpd"),
                                      .title = title,
                                      .format_id = info.formats[0].format_id,
                                      .quality_label = info.formats[0].quality,
                                      .format = "mp4",
                                      .project_id = projects.back()})
                          .value());
    }
    for (std::size_t index : {0, 1, 2}) {
        JsonRecord last = wait_for_end(events, ids[index]);
        CHECK(last["status"] == "completed");
        CHECK(last["error_message"] == nullptr);
        fs::path film = last["file_path"].get<std::string>();
        std::string description = describe_media(film).value();
        CHECK(description.contains("Video: h264"));
        CHECK(description.contains("Audio: aac"));
        Json project = load_project_record(projects[index]).value();
        CHECK(project["status"] == 17);
        CHECK(project["output_path"] == film.string());
        CHECK(project["download_id"] == ids[index]);
        CHECK(is_inside(project["project_dir"].get<std::string>(), film));
        DownloadRecord record = record_of(ids[index]);
        CHECK(record.status == DownloadStatus::Completed);
        CHECK(record.file_size == fs::file_size(film));
        CHECK(read_json_file(film.parent_path() / "download.json").value()["video_path"] == film.string());
    }
}

TEST_CASE("A cancelled download leaves no process and no file")
{
    NewUser user;
    TemporaryFolder folder;
    Site site(folder.path());
    EventCapture events;
    std::string project = new_project("Film");
    std::string id =
        start_download({.url = site.address("stalls.mp4"), .format_id = "best", .project_id = project})
            .value();
    while (events.payloads("download-progress").empty())
        std::this_thread::sleep_for(20ms);
    CHECK(any_job_at_work());
    CHECK_FALSE(delete_project_files(project)); // not under the download's feet
    CHECK(cancel_download(id));
    CHECK_FALSE(cancel_download(id));
    CHECK_FALSE(any_job_at_work());
    CHECK(wait_for_end(events, id)["status"] == "cancelled");
    CHECK(record_of(id).status == DownloadStatus::Cancelled);
    CHECK_FALSE(path_exists(record_of(id).download_dir));
    CHECK(load_project_record(project).value()["status"] == 19);
    CHECK(delete_project_files(project));
}

TEST_CASE("A web page under a film's name is no film")
{
    NewUser user;
    TemporaryFolder folder;
    Site site(folder.path());
    EventCapture events;
    std::string id = start_download({.url = site.address("page.mp4"), .format_id = "best"}).value();
    CHECK(wait_for_end(events, id)["error_message"] == "[ERR_DOWNLOAD_NO_FILM]");
    CHECK_FALSE(path_exists(record_of(id).download_dir));
}

TEST_CASE("A download that broke off goes on where it ended, in the same quality")
{
    NewUser user;
    std::string project = new_project("Film");
    auto run = [&](const std::string& format) {
        EventCapture events;
        std::string id = start_download({.url = "x", .format_id = format, .project_id = project}).value();
        wait_for_end(events, id);
        return record_of(id);
    };
    pretend_ytdlp(user.home / "yt-dlp", "echo half >> film.mp4.part; exit 1");
    fs::path part = fs::path(run("best").download_dir) / "film.mp4.part";
    CHECK(fs::path(run("best").download_dir) == part.parent_path());
    CHECK(read_file(part).value() == "half\nhalf\n");

    // The same after a kill.
    REQUIRE(change_download_history([&](auto& records) {
        records.front().status = DownloadStatus::Downloading;
        return records.size() == 1;
    }));
    recover_interrupted_downloads();
    run("best");
    CHECK(read_file(part).value() == "half\nhalf\nhalf\n");

    const fs::path folder = *project_dir_by_id(project);
    REQUIRE(rename_project_files(project, "Renamed"));
    part = *project_dir_by_id(project) / fs::relative(part, folder);
    run("best");
    CHECK(read_file(part).value() == "half\nhalf\nhalf\nhalf\n");

    CHECK(fs::path(run("worst").download_dir) != part.parent_path());
    CHECK_FALSE(path_exists(part));
}

TEST_CASE("A failure says why, also to who left the page")
{
    NewUser user;
    std::string project = new_project("Film");
    auto run = [&] {
        EventCapture events;
        std::string id = start_download({.url = "x", .format_id = "best", .project_id = project}).value();
        return wait_for_end(events, id)["error_message"].get<std::string>();
    };
    // The reason comes last, after thousands of warnings.
    pretend_ytdlp(user.home / "yt-dlp", "seq 9999 >&2; echo 'ERROR: No space left on device' >&2; exit 1");
    CHECK(run() == "[ERR_DISK_FULL]");
    Json record = load_project_record(project).value();
    CHECK(record["status"] == 20);
    CHECK(record["error_message"] == "[ERR_DISK_FULL]");
    pretend_ytdlp(user.home / "yt-dlp", "sleep 1; echo 'ERROR: No space left on device' >&2; exit 1");
    EventCapture events;
    std::string id = start_download({.url = "x", .format_id = "best", .project_id = project}).value();
    {
        FullDisk full; // so that not even the record can be written
        wait_for_end(events, id);
        CHECK(load_project_record(project).value()["status"] == 20);
    }
    pretend_ytdlp(user.home / "yt-dlp", "exit 0"); // no film is no success
    CHECK(run() == "[ERR_DOWNLOAD_YTDLP_FAILED]");

    REQUIRE(write_file(user.home / "yt-dlp", "no program", 0644));
    fs::permissions(user.home / "yt-dlp", fs::perms::owner_read);
    CHECK_FALSE(start_download({.url = "x", .format_id = "best", .project_id = project}));
    record = load_project_record(project).value();
    CHECK(record["status"] == 20);
    CHECK(record["error_message"] != "[ERR_DOWNLOAD_YTDLP_FAILED]"); // the one of the run before
    CHECK(get_video_info("x").error() == "[ERR_DOWNLOAD_COMPONENT_UNAVAILABLE]");
}

TEST_CASE("A film's folder has its picture, and tells when the film was complete")
{
    NewUser user;
    TemporaryFolder folder;
    REQUIRE(write_file(folder / "picture.png", "picture"));
    fs::path film = make_media(folder / "film.mp4", "-f lavfi -i testsrc2=s=64x64:d=1");
    Site site(folder.path());
    pretend_ytdlp(user.home / "yt-dlp", fmt::format("sleep 1; cp {} film.mp4", film.string()));
    EventCapture events;
    std::string id =
        start_download({.url = "x", .thumbnail = site.address("picture.png"), .format_id = "best"}).value();
    CHECK(wait_for_end(events, id)["status"] == "completed");
    Json metadata;
    do {
        std::this_thread::sleep_for(20ms);
        metadata = read_json_file(fs::path(record_of(id).download_dir) / "download.json").value();
    } while (metadata["thumbnail_path"] == "");
    DownloadRecord record = record_of(id);
    CHECK(metadata["thumbnail_path"] == record.thumbnail_path);
    CHECK(read_file(record.thumbnail_path).value() == "picture");
    CHECK(metadata["downloaded_at"] > record.downloaded_at);
    for (const fs::path& file :
         {fs::path(record.download_dir) / "download.json", user.records / "download_history.json",
          *project_dir_by_id(new_project("Film")) / "project.json"}) {
        CAPTURE(file); // addresses may hold a password
        CHECK(fs::status(file).permissions() == (fs::perms::owner_read | fs::perms::owner_write));
    }
}

TEST_CASE("yt-dlp gets a copy of the cookies, and the address where nobody else can read it")
{
    NewUser user;
    fs::path cookies = user.home / "cookies.txt";
    REQUIRE(write_file(cookies, "secret"));
    DownloadSettings settings = load_download_settings().value();
    settings.cookies_source = {CookiesSource::File, cookies};
    REQUIRE(store_download_settings(settings));
    fs::path seen = user.home / "seen";
    pretend_ytdlp(user.home / "yt-dlp", fmt::format(R"(
        while [ "$1" != --cookies ]; do shift; done
        echo "$(stat -c %a "$2") $(cat "$2") $*" > {0}
        cat >> {0}
        echo changed > "$2"
        echo '{{"title": "T", "extractor": "x"}}')",
                                                    seen.string()));
    REQUIRE(get_video_info("http://ann:secret@site/"));
    const std::string told = read_file(seen).value();
    CHECK(told.starts_with("600 secret --cookies "));
    CHECK(told.ends_with(" --batch-file -\nhttp://ann:secret@site/\n"));
    CHECK(read_file(cookies).value() == "secret");
    CHECK(folder_entries(app_data_dir() / "config").empty());
}

TEST_CASE("What a killed program was fetching can be fetched again")
{
    NewUser user;
    std::string project = new_project("Film");
    REQUIRE(update_project_status(project, ProjectStatus::Processing));
    fs::path folder = user.home / "Film_20260101_000000_12345678";
    fs::create_directories(folder);
    REQUIRE(change_download_history([&](auto& records) {
        records.push_back(
            {.id = "12345678-1", .download_dir = folder, .status = DownloadStatus::Downloading});
        records.push_back({.id = "2", .download_dir = user.home.path()});
        return true;
    }));
    recover_interrupted_downloads();
    CHECK(load_project_record(project).value()["status"] == 20);
    CHECK(load_project_record(project).value()["error_message"] == "[ERR_DOWNLOAD_INTERRUPTED]");
    CHECK(record_of("12345678-1").status == DownloadStatus::Interrupted);
    CHECK_FALSE(path_exists(folder));
    CHECK(path_exists(user.home.path()));
}

TEST_CASE("A record is deleted with its own folder, and with no other")
{
    NewUser user;
    fs::path root = user_download_storage_path(), inside = root / "a", outside = user.home / "b",
             link = root / "c";
    fs::create_directories(inside);
    fs::create_directories(outside);
    fs::create_symlink(inside, link);
    REQUIRE(change_download_history([&](auto& records) {
        for (const fs::path& folder : {root, inside, outside, link, root / "gone"})
            records.push_back({.id = folder.filename(), .download_dir = folder});
        return true;
    }));
    CHECK(delete_download_record(root.filename()).error().contains("escapes storage root"));
    CHECK(delete_download_record("b").error().contains("escapes storage root"));
    CHECK(delete_download_record("c").error().contains("symlink"));
    CHECK(delete_download_record("gone").value());
    CHECK_FALSE(delete_download_record("gone").value());
    CHECK(path_exists(inside));
    CHECK(delete_download_record("a").value());
    CHECK_FALSE(path_exists(inside));
    CHECK(path_exists(outside));

    RecordingShell shell;
    CHECK(get_download_history(shell).value().size() == 3);
    CHECK(shell.calls().size() == 3);
}
