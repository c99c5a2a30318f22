// Files that become projects one after another, without the user: the queue, kept in batch_queue.json beside
// the user's projects, and the loop that works it off.
//
// The queue belongs to the user who is signed in. When another signs in while it is at work, the film in hand
// is finished for the former user; then the new user's queue is read. Once the service refuses the sign-in,
// the queue rests until the user has signed in anew.
#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/moved_paths.h"
#include "base/result.h"
#include "base/tasks.h"
#include "batch/batch_item.h"
#include "pipeline/run_control.h"

struct BatchQueueView {
    std::vector<BatchItem> items;
    bool running = false;
    std::optional<std::string> current_item_id;
};
void to_json(JsonRecord& json, const BatchQueueView& queue);

class BatchQueue
{
public:
    // Reads the current user's file. The tasks must have been stopped before this goes.
    explicit BatchQueue(RunControl& runs, Tasks& tasks = background_tasks());

    BatchQueueView batch_get_queue();

    // Adds an item for each file that exists; fails when there is none.
    Result<std::vector<BatchItem>> batch_enqueue(const std::vector<std::string>& files,
                                                 const BatchProjectConfig& config);
    Result<> batch_start();
    void batch_cancel(); // the film in hand stops a little later; what waits goes on waiting
    Result<> batch_remove_item(const std::string& id);
    Result<> batch_retry_item(const std::string& id); // does not start the queue
    void batch_clear_finished();

    // For account/user_data.h.
    void follow_user();
    void follow_moved_data(std::span<const MovedPath> moved);

private:
    struct Film { // the item in hand
        std::string item_id, source_file;
        BatchProjectConfig config;
        std::optional<std::string> project_id;
    };
    void load(); // needs m_lock
    // Needs m_lock. Does nothing once the file could be read; before that, nothing may replace it.
    Result<> read_stored();
    Result<> write_file();
    void save(); // a failure is only logged
    template <class Change>
    void change_item(const std::string& id, Change change);
    BatchItem* find_item(const std::string& id); // needs m_lock

    void run_batch_queue(std::stop_token stop);
    std::optional<Film> take_next_film(const std::stop_token& stop);
    Result<> process(const Film& film, const std::stop_token& stop);
    Result<std::string> open_project(const Film& film, const std::stop_token& stop);
    Result<Json> make_project(const Film& film, const std::stop_token& stop);
    Result<> start_run(const Film& film, const std::string& project_id, const std::stop_token& stop);
    Result<> follow_run(const Film& film, const std::string& project_id, const std::stop_token& stop);
    void show_progress(const Film& film, const std::string& project_id);
    void record_outcome(const Film& film, const Result<>& result, const std::stop_token& stop);
    void tell_end();

    RunControl& m_runs;
    Tasks& m_tasks;
    std::mutex m_save_lock; // taken before m_lock, so that an older state never overwrites a newer one
    std::mutex m_lock;
    // All below is guarded by m_lock.
    std::filesystem::path m_file;
    BatchQueueView m_queue;
    std::stop_source m_stop;
    bool m_leaves_user = false, m_is_read = false, m_needs_login = false;
};

// The one of this program; made, and its file read, when it is first asked for.
BatchQueue& batch_queue();
