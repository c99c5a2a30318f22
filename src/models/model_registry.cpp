#include "models/model_registry.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <set>

#include "base/encoding.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/system.h"
#include "models/model_progress.h"
#include "models/model_sources.h"
#include "models/onnx_util.h"
#include "net/download.h"
#include "settings/config.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr const char* LOG = "lumastra_lib::services::model_registry";
constexpr auto BETWEEN_REPORTS = std::chrono::milliseconds(250);

// What a model's folder says of its files: a file of another size than the recorded one is not complete. One
// without a record was put there by hand and counts when it is not empty. Where the catalogue knows a file's
// sum, that decides; it is counted once, since big files take seconds.
class SizeManifest
{
public:
    explicit SizeManifest(const fs::path& folder) : m_file(folder / ".sizes.json")
    {
        Result<std::optional<Json>> stored = read_json_or_set_aside(m_file);
        if (stored && *stored && (*stored)->contains("files") && (**stored)["files"].is_object())
            m_files = (**stored)["files"];
    }
    bool is_complete(const ModelFile& file)
    {
        std::error_code error;
        std::uint64_t size = fs::file_size(path(file), error);
        if (error || size == 0)
            return false;
        auto record = m_files.find(file.name);
        const bool recorded = record != m_files.end();
        if (recorded && member_or<std::uint64_t>(*record, "size", 0) != size)
            return false;
        if (file.sha256.empty() || (recorded && member_or(*record, "sha256", "") == file.sha256))
            return true;
        return has_sum(file) && this->record(file, {.size = size}).has_value();
    }
    // Counts the sum of what lies there now.
    bool has_sum(const ModelFile& file) const
    {
        return sha256_of_file(path(file)).value_or("") == file.sha256;
    }

    Result<> record(const ModelFile& file, const RemoteFile& remote)
    {
        m_files[file.name] = {{"size", remote.size},
                              {"etag", remote.etag.empty() ? Json() : Json(remote.etag)}};
        if (!file.sha256.empty())
            m_files[file.name]["sha256"] = file.sha256;
        return write_file_atomic(m_file, json_text(Json{{"version", 1}, {"files", m_files}}));
    }

private:
    fs::path path(const ModelFile& file) const { return m_file.parent_path() / file.name; }

    fs::path m_file;
    Json m_files = Json::object();
};

std::vector<ModelFile> missing_files(const ModelSpec& model)
{
    SizeManifest manifest(model_folder(model));
    std::vector<ModelFile> missing;
    for (const ModelFile& file : model.files)
        if (!manifest.is_complete(file))
            missing.push_back(file);
    return missing;
}

// One download at a time in the whole process. Whoever waits for its turn can be stopped.
class DownloadTurn
{
public:
    explicit DownloadTurn(std::stop_token stop)
    {
        std::unique_lock lock(s_lock);
        m_taken = s_free.wait(lock, stop, [] { return !s_busy; });
        if (m_taken)
            s_busy = true;
    }
    ~DownloadTurn()
    {
        if (!m_taken)
            return;
        {
            std::lock_guard lock(s_lock);
            s_busy = false;
        }
        s_free.notify_one();
    }
    DownloadTurn(const DownloadTurn&) = delete;
    DownloadTurn& operator=(const DownloadTurn&) = delete;
    bool taken() const { return m_taken; }

private:
    static inline std::mutex s_lock;
    static inline std::condition_variable_any s_free;
    static inline bool s_busy = false; // guarded by s_lock
    bool m_taken = false;
};

class ModelDownload
{
public:
    ModelDownload(const ModelSpec& model, std::stop_token stop)
        : m_model(model), m_stop(std::move(stop)),
          m_folder(model_folder(model)), m_progress{.model = model.id, .label = model.description}
    {}

    // `damaged` files are there and of no use; they go as soon as a source is found that has new ones.
    Result<> run(std::vector<ModelFile> damaged = {})
    {
        m_damaged = std::move(damaged);
        report("start");
        Result<> served = failure("no source is known for it");
        for (const ModelSource& source : model_sources()) {
            served = fetch_from(source);
            if (served || m_stop.stop_requested())
                break;
            log_warn(LOG, "[ModelRegistry] {} does not serve {}: {}", source.name, m_model.id,
                     served.error());
        }
        report(served ? "done" : "failed");
        if (served) {
            log_info(LOG, "[ModelRegistry] {} is complete in {}", m_model.id, m_folder.string());
            return {};
        }
        log_error(LOG, "[ModelRegistry] The download of {} {}", m_model.id,
                  m_stop.stop_requested() ? "was stopped" : "failed");
        if (m_stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        return coded_failure("ERR_MODEL_DOWNLOAD", "Model download failed ({}): {}", m_model.id,
                             served.error());
    }

private:
    // A source is used only when it has all that is missing.
    Result<> fetch_from(const ModelSource& source)
    {
        m_progress.source = source.name;
        m_progress.model_received = 0;
        m_progress.model_total = 0;
        std::vector<ModelFile> missing = m_damaged.empty() ? missing_files(m_model) : m_damaged;
        std::vector<std::uint64_t> sizes;
        for (const ModelFile& file : missing) {
            sizes.push_back(TRY(ask_size(source, file)));
            m_progress.model_total += sizes.back();
        }
        remove_damaged();
        TRY(expect_room(missing));

        m_progress.file_count = missing.size();
        for (std::size_t i = 0; i < missing.size(); ++i) {
            m_progress.file_index = i + 1;
            Result<> fetched = fetch_file(source, missing[i], sizes[i]);
            if (!fetched)
                return failure("{}: {}", missing[i].name, fetched.error());
        }
        return {};
    }

    void remove_damaged()
    {
        std::error_code ignored; // a file that stays is replaced by the new one
        for (const ModelFile& file : std::exchange(m_damaged, {}))
            fs::remove(m_folder / file.name, ignored);
    }

    Result<std::uint64_t> ask_size(const ModelSource& source, const ModelFile& file)
    {
        static const HttpClient client({.total = std::chrono::seconds(30)});
        std::optional<HttpRequest> request = source.request(m_model, file);
        if (!request)
            return failure("it has no {}", file.name);
        request->stop = m_stop;
        Result<RemoteFile> found = ask_remote_file(client, *std::move(request));
        if (!found)
            return failure("{}: {}", file.name, found.error());
        return found->size;
    }

    Result<> expect_room(const std::vector<ModelFile>& missing)
    {
        std::error_code error;
        fs::create_directories(m_folder, error);
        if (error)
            return failure("{} cannot be made: {}", m_folder.string(), system_error(error));
        std::uint64_t needed = m_progress.model_total;
        for (const ModelFile& file : missing)
            if (std::uint64_t there = fs::file_size(part_file(file), error); !error)
                needed -= std::min(needed, there);
        std::uint64_t free = fs::space(m_folder, error).available;
        if (!error && free < needed)
            return failure(ErrorKind::DiskFull, "{} MB are needed, {} MB are free", needed / 1'000'000,
                           free / 1'000'000);
        return {};
    }

    Result<> fetch_file(const ModelSource& source, const ModelFile& file, std::uint64_t size)
    {
        static const HttpClient client({.silence = std::chrono::seconds(60)});
        const std::uint64_t before = m_progress.model_received;
        auto take = [&](std::uint64_t received, std::uint64_t total) {
            m_progress.received = received;
            m_progress.total = total;
            m_progress.model_received = before + received;
        };
        std::error_code ignored;
        fs::create_directories(part_file(file).parent_path(), ignored); // else opening the file tells why
        std::uint64_t there = fs::file_size(part_file(file), ignored);
        m_progress.file = file.name;
        take(ignored ? 0 : std::min(there, size), size);
        report("file_start");

        Download download{.request = [&] { return *source.request(m_model, file); },
                          .file = part_file(file),
                          .leftover = Leftover::Resume,
                          .stop = m_stop};
        download.on_progress = [&](std::uint64_t received, std::uint64_t total) {
            take(received, total);
            if (Clock::now() >= m_next_report)
                report("progress");
        };
        RemoteFile got = TRY(download_file(client, download));
        if (got.size != size)
            size = TRY(ask_size(source, file)); // the source may just have renewed it
        if (got.size != size) {
            fs::remove(part_file(file), ignored);
            return failure("{} bytes arrived where {} were promised", got.size, size);
        }
        if (!file.sha256.empty() && TRY(sha256_of_file(part_file(file))) != file.sha256) {
            fs::remove(part_file(file), ignored);
            return failure("it is not the file with the known SHA-256 sum");
        }
        take(got.size, got.size);
        report("progress");
        TRY(rename_into_place(part_file(file), m_folder / file.name));
        return SizeManifest(m_folder).record(file, got);
    }

    fs::path part_file(const ModelFile& file) const { return m_folder / (file.name + ".part"); }

    void report(const char* state)
    {
        m_progress.state = state;
        report_model_progress(m_progress);
        m_next_report = Clock::now() + BETWEEN_REPORTS;
    }

    const ModelSpec& m_model;
    std::stop_token m_stop;
    fs::path m_folder;
    std::vector<ModelFile> m_damaged;
    ModelProgress m_progress;
    Clock::time_point m_next_report;
};

// A source serves a model only when it has all that is missing.
Result<> expect_source(const ModelSpec& model, const std::vector<ModelFile>& missing)
{
    for (const ModelSource& source : model_sources())
        if (std::ranges::all_of(
                missing, [&](const ModelFile& file) { return source.request(model, file).has_value(); }))
            return {};
    return coded_failure("ERR_MODEL_NOT_OFFERED", "{}", model_folder(model).string());
}

// Whether a model that did not load may well be whole: at work it takes its size and more.
bool memory_was_short(const ModelSpec& model)
{
    std::uint64_t size = 0;
    for (const ModelFile& file : model.files) {
        std::error_code error;
        std::uint64_t bytes = fs::file_size(model_folder(model) / file.name, error);
        size += error ? 0 : bytes;
    }
    return memory_status().free_bytes < size + size / 2;
}

std::vector<ModelFile> files_without_their_sum(const ModelSpec& model)
{
    SizeManifest manifest(model_folder(model));
    std::vector<ModelFile> files = model.files;
    std::erase_if(files,
                  [&](const ModelFile& file) { return !file.sha256.empty() && manifest.has_sum(file); });
    return files;
}

}

fs::path get_models_dir()
{
    ensure_app_config();
    return get_config_string("models_dir");
}

fs::path model_folder(const ModelSpec& model)
{
    return get_models_dir() / fs::path(model.folder).filename();
}

Result<> expect_model(std::string_view id)
{
    const ModelSpec* model = TRY(known_model(id));
    return expect_source(*model, missing_files(*model));
}

Result<fs::path> ensure_model(std::string_view id, std::stop_token stop)
{
    const ModelSpec* model = TRY(known_model(id));
    return ensure_model(*model, std::move(stop));
}

Result<fs::path> ensure_model(const ModelSpec& model, std::stop_token stop)
{
    if (missing_files(model).empty())
        return model_folder(model);
    DownloadTurn turn(stop);
    if (!turn.taken())
        return std::unexpected(user_cancelled_error());
    if (auto missing = missing_files(model); !missing.empty()) {
        TRY(expect_source(model, missing));
        TRY(ModelDownload(model, stop).run());
    }
    return model_folder(model);
}

Result<> fetch_model_anew(const ModelSpec& model, const ErrorText& error, std::stop_token stop)
{
    static std::set<std::string> fetched_anew; // touched by whoever has the turn
    DownloadTurn turn(stop);
    if (!turn.taken())
        return std::unexpected(user_cancelled_error());
    if (memory_was_short(model))
        return failure(ErrorKind::OutOfMemory, "{} ({})", error, describe_memory_status());
    std::vector<ModelFile> damaged = files_without_their_sum(model);
    if (damaged.empty() || fetched_anew.contains(model.id))
        return failure(ErrorKind::Other, "{}", error);
    log_warn(LOG, "[ModelRegistry] {} does not load and is fetched anew: {}", model.id, error);
    TRY(ModelDownload(model, stop).run(std::move(damaged)));
    fetched_anew.insert(model.id);
    return {};
}
