// Work on subtitle texts that the maker's service does as a task: one request starts it, an event stream
// reports it, and polling takes over when the stream ends early.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

struct TranslationClient {
    std::string backend_url;
    std::optional<std::string> token; // without one the service refuses
    std::size_t batch_size = 200;     // texts in one task
    // Between two polls, and before the first repetition of a failed task; the second waits twice as long.
    std::chrono::milliseconds pause{5000};
    // Here translated batches are kept, so that a film that fails late need not pay for them twice. Whoever
    // has used them removes the file; without a path none are kept.
    std::filesystem::path kept_batches = {};
};
TranslationClient new_translation_client(); // the configured service and the current login

// What distinguishes the kinds of tasks: their names in log and errors, and how long one may take.
struct TaskKind {
    const char* log;
    const char* tag;
    const char* failed_code;
    const char* failed_text;
    const char* timeout_code;
    const char* timeout_text;
    std::chrono::seconds limit; // for the stream, and again for polling
    bool passes_codes;          // the service's own error codes reach the user
};
extern const TaskKind TRANSLATION_TASK;
extern const TaskKind CORRECTION_TASK;

using TaskResult = std::map<std::string, std::string>; // by the key that the request implies
using TaskProgress = std::function<void(double fraction, std::string_view message)>;

// Fails with a coded text, or "cancelled" for a stopped token.
Result<TaskResult> run_service_task(const TranslationClient& client, const TaskKind& kind,
                                    const JsonRecord& request, const TaskProgress& progress,
                                    std::stop_token stop);

// Runs it up to three times, as long as the failure looks like one that passes.
Result<TaskResult> run_service_task_with_retries(const TranslationClient& client, const TaskKind& kind,
                                                 const JsonRecord& request, const TaskProgress& progress,
                                                 std::stop_token stop);

// A line that is done: what the lines after it are told, so that names and terms stay the same.
struct TextPair {
    std::size_t place; // in the whole list, from 0
    std::string before, after;
};
std::string context_lines(std::span<const TextPair> pairs); // "[7] "Hallo" → "Hello""

// "ja" is "Japanese"; an unknown code stays as it is.
std::string language_display_name(std::string_view code);
