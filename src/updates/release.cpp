/*
 * Finds, downloads and installs new versions of the program. find_release asks the service and
 * gives a release only if it is newer than the running one. download_release stages the package
 * beside the program and returns its path once signature and version are verified; install_release
 * then puts it in the program's place. remove_abandoned_packages clears away what other processes
 * left staged. The order matters: install_release does no verification of its own and relies on a
 * path from download_release.
 */
#include "updates/release.h"

#include <algorithm>
#include <regex>
#include <vector>

#include <unistd.h>

#include "base/error_text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/numbers.h"
#include "base/system.h"
#include "base/text.h"
#include "net/download.h"
#include "updates/minisign.h"

using namespace std::chrono_literals;

namespace {

// The preview parts are views into the text given to read_version, which must outlive this.
struct Version {
    std::vector<std::uint64_t> numbers;    // major, minor, patch
    std::vector<std::string_view> preview; // "beta", "2"; empty for a release proper
};

std::optional<Version> read_version(std::string_view text)
{
    if (text.starts_with('v'))
        text.remove_prefix(1);
    // The build part goes first, since it may hold a dash itself. "v1.4.0-beta.2+7" gives 1, 4, 0
    // and "beta", "2"; "1.4" is refused for having two numbers.
    text = text.substr(0, text.find('+'));
    Version version;
    if (std::size_t dash = text.find('-'); dash != text.npos) {
        version.preview = split(text.substr(dash + 1), '.');
        text = text.substr(0, dash);
    }
    for (std::string_view part : split(text, '.')) {
        auto number = parse_number<std::uint64_t>(part);
        if (!number)
            return {};
        version.numbers.push_back(*number);
    }
    return version.numbers.size() == 3 ? std::optional(version) : std::nullopt;
}

// Numbers come before words, and by their value.
bool comes_before(std::string_view one, std::string_view other)
{
    // "2" comes before "10" here, while as words it would be the other way round.
    auto first = parse_number<std::uint64_t>(one), second = parse_number<std::uint64_t>(other);
    if (first && second)
        return *first < *second;
    if (first || second)
        return first.has_value();
    return one < other;
}

// "2025-03-07T09:15:00Z" as the pages show it: "2025-03-07 9:15:00.0 +00:00:00"
Result<std::string> date_text(const std::string& rfc3339)
{
    static const std::regex form(
        R"((\d{4}-\d\d-\d\d)[Tt ](\d\d):(\d\d:\d\d)(?:\.(\d+))?(?:[Zz]|([+-]\d\d:\d\d)))");
    constexpr std::size_t LONGEST = 100; // std::regex needs stack for each character
    std::smatch found;
    if (rfc3339.size() > LONGEST || !std::regex_match(rfc3339, found, form))
        return failure("\"{}\" is no date", rfc3339);
    std::string fraction = found[4];
    // "250" becomes "25". For "000" find_last_not_of gives npos, and npos + 1 is 0, so the whole
    // text goes and "0" is shown.
    fraction.erase(fraction.find_last_not_of('0') + 1);
    // std::stoi drops the leading zero of the hour. An offset is kept and not converted: "+02:00"
    // is shown as "+02:00:00".
    return fmt::format("{} {}:{}.{} {}:00", found[1].str(), std::stoi(found[2]), found[3].str(),
                       fraction.empty() ? "0" : fraction, found[5].matched ? found[5].str() : "+00:00");
}

// What the maker signed is this very version: whoever answers for the service could offer an old package,
// with the faults that it had, as a new one.
Result<> verify_package(const fs::path& package, const Release& release, const std::string& public_key)
{
    const std::string comment = TRY(verify_minisign(package, release.signature, public_key));
    // A whole field between tabs has to match, so "version:1.4.0-beta" does not pass for 1.4.0.
    if (std::ranges::count(split(comment, '\t'), "version:" + release.version) == 0)
        return failure("It is not version {}", release.version);
    return {};
}

Result<Release> read_release(const Json& record)
{
    Release release;
    release.version = TRY(required_member<std::string>(record, "version"));
    if (!read_version(release.version))
        return failure("\"{}\" is no version", release.version);
    // A missing date is accepted, but one that cannot be read makes the release fail.
    if (auto date = TRY(optional_member<std::string>(record, "pub_date")))
        release.date = TRY(date_text(*date));
    release.notes = TRY(optional_member<std::string>(record, "notes"));
    release.url = TRY(required_member<std::string>(record, "url"));
    release.signature = TRY(required_member<std::string>(record, "signature"));
    return release;
}

}

bool is_newer_version(std::string_view version, std::string_view than)
{
    auto one = read_version(version), other = read_version(than);
    // A version that cannot be read is never newer, so no update comes of it.
    if (!one || !other)
        return false;
    // Compared number by number: 1.10.0 is newer than 1.9.3.
    if (one->numbers != other->numbers)
        return one->numbers > other->numbers;
    // With equal numbers, the proper release is newer than its previews; two proper ones are the
    // same version.
    if (one->preview.empty() || other->preview.empty())
        return one->preview.empty() && !other->preview.empty();
    // The arguments are swapped to ask whether `other` comes first. "beta.10" is newer than
    // "beta.2", and "beta.2" newer than "beta".
    return std::ranges::lexicographical_compare(other->preview, one->preview, comes_before);
}

Result<std::optional<Release>> find_release(const std::string& endpoint, std::stop_token stop)
{
    static const HttpClient client({.connect = 10s, .total = 30s});
    HttpResponse reply = TRY(client.send({.url = endpoint, .stop = std::move(stop)}));
    if (!reply.ok())
        return failure("The service answered with status {}", reply.status);
    // Has to come before the parsing, as a 204 reply has no body. An empty optional means that
    // there is nothing to install, not that something failed.
    if (reply.status == 204)
        return std::optional<Release>{};
    Json record = TRY(parse_json(reply.body));
    Release release = TRY(read_release(record));
    if (!is_newer_version(release.version, APP_VERSION))
        return std::optional<Release>{};
    return std::optional(std::move(release));
}

Result<fs::path> download_release(const Release& release, const std::string& public_key,
                                  const fs::path& program, const UpdateProgress& on_progress,
                                  std::stop_token stop)
{
    // Limits the silence instead of the total time, since a large package on a slow line may take
    // long.
    static const HttpClient client({.connect = 10s, .silence = 60s});
    const fs::path staged = staging_path_beside(program, "update");
    // An empty file shows before the download whether the folder can be written to.
    if (auto writable = write_file(staged, ""); !writable)
        return coded_failure("ERR_UPDATE_FOLDER", "Lumastra may not change its own folder {}: {}",
                             program.parent_path().string(), writable.error());
    // Gathers the steps that can fail, so that the cleanup below serves them all.
    auto fetch = [&]() -> Result<> {
        TRY(download_file(client, {.request = [&] { return HttpRequest{.url = release.url, .stop = stop}; },
                                   .file = staged,
                                   .on_progress = on_progress,
                                   .stop = stop}));
        if (auto verified = verify_package(staged, release, public_key); !verified)
            return coded_failure("ERR_UPDATE_SIGNATURE", "The package is not the maker's: {}",
                                 verified.error());
        return {};
    };
    if (auto fetched = fetch(); !fetched) {
        // An error in the cleanup is dropped, so that the caller learns the first cause.
        std::error_code ignored;
        fs::remove(staged, ignored);
        fs::remove(staged.string() + ".version", ignored);
        return std::unexpected(fetched.error());
    }
    return staged;
}

void remove_abandoned_packages(const fs::path& program)
{
    const std::string all = program.filename().string() + ".temp_";
    // The underscore after the process id keeps process 47 from taking the files of 4711 for its
    // own.
    const std::string own = fmt::format("{}{}_", all, ::getpid());
    for (const fs::path& file : folder_entries(program.parent_path())) {
        const std::string name = file.filename().string();
        std::error_code ignored;
        if (name.starts_with(all) && !name.starts_with(own) && name.contains(".update"))
            fs::remove(file, ignored);
    }
}

Result<> install_release(const fs::path& package, const fs::path& program)
{
    std::error_code error;
    // The package was written as an ordinary file, so it takes over the program's rights, such as
    // the one to execute. This precedes the rename: if it fails, the old program is still in
    // place.
    const fs::perms rights = fs::status(program, error).permissions();
    if (!error)
        fs::permissions(package, rights, error);
    if (error)
        return failure("{}: {}", program.string(), error.message());
    return rename_into_place(package, program);
}
