#include "download/ytdlp.h"

#include <algorithm>

#include <sys/resource.h>

#include "base/log.h"
#include "base/system.h"
#include "base/text.h"
#include "download/proxy.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "download_core::ytdlp";
constexpr const char* COOKIE_COPY = "ytdlp_cookies";

std::unique_ptr<StagingGuard> copy_cookies(const fs::path& file)
{
    fs::path folder = app_data_dir() / "config";
    std::error_code ignored;
    fs::create_directories(folder, ignored);
    auto copy = std::make_unique<StagingGuard>(staging_path_beside(folder / COOKIE_COPY, "txt"));
    Result<std::string> text = read_file(file);
    Result<> written = text ? write_file(copy->path(), *text, 0600) : std::unexpected(text.error());
    if (written)
        return copy;
    log_warn(LOG, "[ytdlp] going on without the cookies of {}: {}", file, written.error());
    return nullptr;
}

}

Result<std::string> locate_ytdlp()
{
    if (auto chosen = environment_variable("YTDLP_PATH"); chosen && path_exists(*chosen))
        return *chosen;
    std::error_code error;
    fs::path program = fs::read_symlink("/proc/self/exe", error);
    for (const fs::path& candidate : {
             fs::path(get_config_string("base_dir")) / "prebuilt-libs/linux-x64/yt-dlp/yt-dlp",
             program.parent_path() / "yt-dlp",
         })
        if (path_exists(candidate))
            return candidate.string();
    if (auto probe = run_process({.arguments = {"yt-dlp", "--version"}}); probe && probe->exit_code == 0)
        return "yt-dlp";
    log_error(LOG, "[ytdlp] yt-dlp not found. Tried YTDLP_PATH, prebuilt-libs, the app bundle and PATH. "
                   "Install yt-dlp or set YTDLP_PATH.");
    return download_error("ERR_DOWNLOAD_COMPONENT_UNAVAILABLE");
}

Result<std::string> verify_ytdlp(std::stop_token stop)
{
    std::string ytdlp = TRY(locate_ytdlp());
    Result<ProcessResult> run = run_process({.arguments = {ytdlp, "--version"}}, std::move(stop));
    if (run && run->exit_code == 0)
        return std::string(trim(replace_invalid_utf8(run->output)));
    if (run)
        log_error(LOG, "[ytdlp] verification failed: exit=Some({}), stderr={}", run->exit_code,
                  trim(replace_invalid_utf8(run->errors)));
    else
        log_error(LOG, "[ytdlp] failed to spawn {} for verification: {}", ytdlp, run.error());
    return download_error("ERR_DOWNLOAD_COMPONENT_UNAVAILABLE");
}

YtdlpRun prepare_ytdlp(const std::string& ytdlp, std::vector<std::string> arguments, const std::string& url,
                       const DownloadSettings& settings)
{
    YtdlpRun run;
    // A run may start in another folder.
    std::string program = ytdlp.contains('/') ? fs::absolute(ytdlp).string() : ytdlp;
    // The user's own configuration of yt-dlp may turn films into music, or send them elsewhere.
    run.process.arguments = {std::move(program), "--ignore-config", "--no-playlist"};
    run.process.arguments.insert(run.process.arguments.end(), arguments.begin(), arguments.end());
    auto add = [&](std::string option, std::string value) {
        run.process.arguments.push_back(std::move(option));
        run.process.arguments.push_back(std::move(value));
    };
    if (const auto& source = settings.cookies_source; source && source->kind == CookiesSource::Browser) {
        add("--cookies-from-browser", source->value);
    } else if (source) {
        run.cookies = copy_cookies(source->value);
        if (run.cookies)
            add("--cookies", run.cookies->path());
    }
    add("--batch-file", "-"); // everybody on the computer may read the arguments
    run.address = url;
    run.process.input = run.process.output = run.process.errors = ChildStream::Pipe;
    apply_proxy_environment(run.process, settings.proxy);
    run.uses_proxy = settings.proxy.enabled && (settings.proxy.http_proxy || settings.proxy.socks_proxy);
    return run;
}

Result<ChildProcess> start_ytdlp(const YtdlpRun& run)
{
    constexpr rlimit MEMORY{1 << 30, 1 << 30}; // bytes. yt-dlp takes in a web page whole, however long it is.
    ChildProcess child = TRY(ChildProcess::start(run.process));
    ::prlimit(child.pid(), RLIMIT_DATA, &MEMORY, nullptr);
    std::string line = run.address;
    std::ranges::replace_if(
        line, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    write_all(child.input(), line + "\n"); // a child that has ended tells why
    child.close_input();
    return child;
}

std::string_view map_ytdlp_error(std::string_view errors, bool uses_proxy)
{
    auto has = [&](std::string_view text) { return errors.contains(text); };
    if (has("cookies database") || has("unsupported platform")) // no such browser, or none for this system
        return "ERR_DOWNLOAD_COOKIES_NOT_FOUND";
    if (has("DPAPI") || (has("decrypt") && has("cookie")))
        return "ERR_DOWNLOAD_COOKIES_DECRYPT";
    if (has("Could not copy") && has("cookie"))
        return "ERR_DOWNLOAD_COOKIES_LOCKED";
    if (has("ERROR: \n") || has("MemoryError")) // Python has no words for it
        return "ERR_REPLY_TOO_LARGE";
    if (has("Unsupported URL") || has("is not a valid URL") || has("provide at least one URL"))
        return "ERR_DOWNLOAD_URL_UNSUPPORTED";
    if (has("Fresh cookies (not necessarily logged in)"))
        return "ERR_DOWNLOAD_SITE_BLOCKED";
    if (has("[Errno 28]") || has("No space left on device")) // the words may be in the user's language
        return "ERR_DISK_FULL";
    if (has("HTTP Error 404") || has("HTTP Error 410") || has("Video unavailable") || has("does not exist"))
        return "ERR_DOWNLOAD_NOT_FOUND";
    if (has("HTTP Error 401") || has("Use --cookies") || has("Private video") || has("Sign in"))
        return "ERR_DOWNLOAD_SIGN_IN_NEEDED";
    if (has("Proxy Authentication Required"))
        return "ERR_DOWNLOAD_PROXY_FAILED";
    if (has("HTTP Error 403") || has("HTTP Error 429"))
        return "ERR_DOWNLOAD_SITE_BLOCKED";
    if (has("<urlopen error") || has("Failed to resolve") || has("[Errno 104]") || has("timed out"))
        return uses_proxy ? "ERR_DOWNLOAD_PROXY_FAILED" : "ERR_NETWORK";
    return "ERR_DOWNLOAD_YTDLP_FAILED";
}
