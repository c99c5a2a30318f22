/*
 * Keeps the user's list of files to be made into projects, in memory and in a JSON file, and
 * starts and stops the run that works through it. Changes are made under m_lock and written after
 * it is released: write_file takes m_save_lock first, then m_lock for a snapshot, and touches the
 * disk to write with m_lock free. Where a change must not be lost, a failed write undoes it. The
 * queue also follows a change of user and data that moves to another folder.
 */
#include "batch/batch_queue.h"

#include <algorithm>

#include "account/user_data.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/random.h"
#include "base/time.h"
#include "batch/project_names.h"
#include "pipeline/pipeline.h"
#include "projects/project.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::batch_queue";

// Beside the projects, also where the user chose another folder for them.
fs::path batch_queue_path()
{
    return user_project_storage_path().parent_path() / "batch_queue.json";
}

Result<BatchQueueView> read_queue(const fs::path& file)
{
    Json stored = TRY(read_json_file(file, RepeatedKeys::Refuse));
    // Only the items are taken back; "running" and "current_item_id" are written too, but speak of
    // a run that ended with its process. One item that cannot be read fails the whole file.
    BatchQueueView queue{.items = TRY(required_member<std::vector<BatchItem>>(stored, "items"))};
    // What was at work when the program ended is the first to go on.
    for (BatchItem& item : queue.items)
        if (item.status == BatchItemStatus::Running)
            item.wait_again();
    return queue;
}

// Completed, failed or cancelled.
bool is_finished(const BatchItem& item)
{
    return item.status != BatchItemStatus::Pending && item.status != BatchItemStatus::Running;
}

bool is_file(const std::string& path)
{
    std::error_code ignored;
    // With an error code the check does not throw: a path that cannot be examined counts as no
    // file.
    if (fs::is_regular_file(find_shown_file(path), ignored))
        return true;
    log_warn(LOG, "[BatchQueue] Skipping non-existent file: {}", path);
    return false;
}

}

void to_json(JsonRecord& json, const BatchQueueView& queue)
{
    json = {{"items", queue.items},
            {"running", queue.running},
            {"current_item_id", or_null(queue.current_item_id)}};
}

BatchQueue::BatchQueue(RunControl& runs, Tasks& tasks) : m_runs(runs), m_tasks(tasks)
{
    std::lock_guard lock(m_lock);
    load();
}

// Needs m_lock. Drops the list in memory and turns to the current user's file. A failed read is
// only logged, since batch_get_queue and write_file try again.
void BatchQueue::load()
{
    m_file = batch_queue_path();
    m_queue = {};
    m_leaves_user = m_is_read = m_needs_login = false;
    if (Result<> read = read_stored(); !read)
        log_warn(LOG, "[BatchQueue] The batch queue cannot be read yet: {}", read.error());
}

// Needs m_lock. Reads the file once; m_is_read stays false while the folder or the file cannot be
// reached, so that a later call tries again.
Result<> BatchQueue::read_stored()
{
    if (m_is_read)
        return {};
    TRY(check_projects_folder()); // the disk may be away
    if (!is_missing(m_file)) {
        auto queue = read_queue(m_file);
        // Unreadable may pass, so the file is left alone. Other errors lie in its content: it is
        // moved aside below, and the queue goes on with what memory holds.
        if (!queue && queue.error().kind == ErrorKind::Unreadable)
            return std::unexpected(queue.error());
        if (queue) {
            // Items added before the file could be read stay, behind the stored ones.
            m_queue.items.insert(m_queue.items.begin(), queue->items.begin(), queue->items.end());
            log_info(LOG, "[BatchQueue] Loaded {} items from disk", queue->items.size());
        } else {
            log_error(LOG, "[BatchQueue] Could not restore the batch queue: {}; the original is kept as {}",
                      queue.error(), move_aside(m_file).string());
        }
    }
    m_is_read = true;
    return {};
}

Result<> BatchQueue::write_file()
{
    // Held from the snapshot to the end of the write, so that an older snapshot cannot overwrite a
    // newer one. Callers must have released m_lock: this order of the two locks avoids a deadlock.
    std::lock_guard one_at_a_time(m_save_lock);
    fs::path file;
    JsonRecord queue;
    {
        std::lock_guard lock(m_lock);
        // Without this, a file not read yet would be overwritten and its items lost.
        TRY(read_stored());
        file = m_file;
        // Converts to JSON under the lock; the slow write below works on this copy.
        queue = m_queue;
    }
    TRY(check_projects_folder()); // makes the one that the file lies in, too, unless their disk is away
    if (auto written = write_file_atomic(file, pretty_json_text(queue)); !written) {
        log_error(LOG, "[BatchQueue] Failed to write {}: {}", file.string(), written.error());
        return failure("The queue could not be stored: {}", written.error());
    }
    return {};
}

// For changes that stand even if the disk refuses them; write_file logs a failed write.
void BatchQueue::save()
{
    (void)write_file();
}

BatchQueueView BatchQueue::batch_get_queue()
{
    std::lock_guard lock(m_lock);
    (void)read_stored();
    return m_queue;
}

Result<std::vector<BatchItem>> BatchQueue::batch_enqueue(const std::vector<std::string>& files,
                                                         const BatchProjectConfig& config)
{
    if (files.empty())
        return coded_failure("ERR_NO_FILES", "No files provided");
    std::vector<std::string> found;
    std::ranges::copy_if(files, std::back_inserter(found), is_file);
    if (found.empty())
        return coded_failure("ERR_NO_FILES", "No valid files found (files may have been deleted or moved)");

    std::vector<BatchItem> added;
    {
        std::lock_guard lock(m_lock);
        if (m_leaves_user)
            return coded_failure("ERR_QUEUE_OF_FORMER_USER",
                                 "The queue still finishes a film for the user who was signed in before");
        // Names are chosen under the same lock that adds the items, so no other call can add one
        // in between.
        ProjectNames names(m_queue.items);
        for (std::string& file : found) {
            // Before the move below, which takes the path out of `file`.
            std::string name = names.take(file);
            added.push_back({.id = random_uuid(),
                             .source_file = std::move(file),
                             .project_name = std::move(name),
                             .config = config,
                             .created_at = utc_rfc3339_text()});
        }
        std::ranges::copy(added, std::back_inserter(m_queue.items));
    }
    if (Result<> written = write_file(); !written) {
        std::lock_guard lock(m_lock);
        // The lock was open during the write, so a run may have taken up one of the new items.
        // Those still pending are taken back; the others stay.
        std::erase_if(m_queue.items, [&](const BatchItem& item) {
            return item.status == BatchItemStatus::Pending &&
                   std::ranges::count(added, item.id, &BatchItem::id) > 0;
        });
        return std::unexpected(written.error());
    }
    return added;
}

Result<> BatchQueue::batch_start()
{
    std::stop_token stop;
    {
        std::lock_guard lock(m_lock);
        if (m_queue.running)
            return coded_failure("ERR_QUEUE_RUNNING", "Queue is already running");
        if (!std::ranges::count(m_queue.items, BatchItemStatus::Pending, &BatchItem::status))
            return coded_failure("ERR_NO_FILES", "No pending items in queue");
        // Set under the lock that checked it, so that of two calls at once only one starts a run.
        m_queue.running = true;
        m_needs_login = false;
        // A stop source cannot be reset once it was asked to stop, so each run gets a new one. Its
        // token, not the one that Tasks hands in, is what the run is given.
        m_stop = {};
        stop = m_stop.get_token();
    }
    save();
    m_tasks.spawn("batch-queue", [this, stop](const std::stop_token&) { run_batch_queue(stop); });
    return {};
}

void BatchQueue::batch_cancel()
{
    std::unique_lock lock(m_lock);
    // The copy shares its state with m_stop, so the request reaches the run's token.
    std::stop_source stop = m_stop;
    lock.unlock(); // whoever waits for the stop acts on this very thread
    stop.request_stop();
}

// Needs m_lock, also for as long as the pointer is used; adding or removing items can make it
// invalid.
BatchItem* BatchQueue::find_item(const std::string& id)
{
    auto found = std::ranges::find(m_queue.items, id, &BatchItem::id);
    return found == m_queue.items.end() ? nullptr : &*found;
}

Result<> BatchQueue::batch_remove_item(const std::string& id)
{
    BatchItem removed;
    std::ptrdiff_t place = 0;
    {
        std::lock_guard lock(m_lock);
        BatchItem* item = find_item(id);
        if (!item)
            return failure("Item not found");
        if (item->status == BatchItemStatus::Running)
            return failure("Cannot remove a running item");
        // Worked out before erase, which makes `item` invalid.
        place = item - m_queue.items.data();
        removed = std::move(*item);
        m_queue.items.erase(m_queue.items.begin() + place);
    }
    Result<> written = write_file();
    if (!written) { // it would be made after the next start
        std::lock_guard lock(m_lock);
        // The list may have shrunk meanwhile. If the last of five items (place 4) was removed and
        // two are left by now, it goes back in at 2, the end.
        m_queue.items.insert(m_queue.items.begin() + std::min(place, std::ssize(m_queue.items)),
                             std::move(removed));
    }
    return written;
}

Result<> BatchQueue::batch_retry_item(const std::string& id)
{
    {
        std::lock_guard lock(m_lock);
        BatchItem* item = find_item(id);
        if (!item)
            return failure("Item not found");
        // A pending item already waits, a running one is at work, and a completed one has nothing
        // to repeat.
        if (item->status != BatchItemStatus::Failed && item->status != BatchItemStatus::Cancelled)
            return failure("Can only retry failed or cancelled items");
        item->wait_again();
        item->completed_at.reset();
    }
    save();
    return {};
}

void BatchQueue::batch_clear_finished()
{
    {
        std::lock_guard lock(m_lock);
        std::erase_if(m_queue.items, is_finished);
    }
    save();
}

// If the queue's file is still the current user's, the list stays, and a run that rested for a
// login is started again. If another user's run is under way, its list stays and batch_enqueue
// refuses new files. Otherwise the new user's queue is loaded.
void BatchQueue::follow_user()
{
    bool has_rested = false;
    {
        std::lock_guard lock(m_lock);
        if (m_file == batch_queue_path()) {
            m_leaves_user = false; // back before the film was finished
            has_rested = std::exchange(m_needs_login, false);
        } else if (m_queue.running) {
            m_leaves_user = true;
        } else {
            load();
        }
    }
    // Outside the block, because batch_start takes m_lock itself.
    if (has_rested)
        (void)batch_start(); // unless nothing waits any more
}

void BatchQueue::follow_moved_data(std::span<const MovedPath> moved)
{
    {
        std::lock_guard lock(m_lock);
        // The queue's own file follows only if it is listed itself, path for path; the sources of
        // the items go through follow_moved_paths, which works on JSON.
        auto place = std::ranges::find(moved, m_file, &MovedPath::from);
        bool changed = place != moved.end();
        if (changed)
            m_file = place->to;
        for (BatchItem& item : m_queue.items) {
            Json source = item.source_file;
            if (!follow_moved_paths(source, moved))
                continue;
            item.source_file = source;
            changed = true;
        }
        // Nothing of this queue has moved, so the file need not be written.
        if (!changed)
            return;
    }
    save();
}

BatchQueue& batch_queue()
{
    // Made on the first call, once even if threads race for it, so the two handlers are registered
    // once. They keep the bare pointer, which stays valid because the queue is not deleted.
    static BatchQueue& queue = []() -> BatchQueue& {
        auto* made = new BatchQueue(pipeline_runs()); // outlives the tasks that use it
        on_user_data_moved([made](const std::vector<MovedPath>& moved) { made->follow_moved_data(moved); });
        on_user_changed([made] { made->follow_user(); });
        return *made;
    }();
    return queue;
}
