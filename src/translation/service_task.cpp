/*
 * Runs one task on the service and turns what comes back into a map of texts or a coded error. A
 * ServiceTask posts the request, keeps the task's id, listens to the event stream and polls only
 * if the stream closes or breaks without an outcome. Each error carries a kind, and that kind
 * alone tells the retry loop whether a new task is worth starting. A stop token is passed to each
 * request and each wait, and ends the work as cancelled. The functions at the end prepare wording
 * for requests: earlier lines as context, and language names.
 */
#include "translation/service_task.h"

#include <algorithm>

#include "account/auth.h"
#include "account/service.h"
#include "base/error_text.h"
#include "base/log.h"
#include "base/tasks.h"
#include "base/text.h"
#include "net/event_stream.h"
#include "net/http.h"
#include "settings/config.h"

using namespace std::chrono_literals;

// The error texts are joined with details later, as in "Translation failed (HTTP 502)". With the
// last member true, a service code that begins with ERR_ replaces the general one.
const TaskKind TRANSLATION_TASK{
    "lumastra_lib::services::translate",
    "[Translate]",
    "ERR_TRANSLATION_FAILED",
    "Translation failed",
    "ERR_TRANSLATION_TIMEOUT",
    "Translation timed out",
    1800s,
    true,
};
// Codes of the service stay hidden here: a failure it reports comes out as ERR_CORRECTION_FAILED.
const TaskKind CORRECTION_TASK{
    "lumastra_lib::services::srt_correction",
    "[Correction]",
    "ERR_CORRECTION_FAILED",
    "Subtitle correction failed",
    "ERR_CORRECTION_TIMEOUT",
    "Subtitle correction timed out",
    600s,
    false,
};

namespace {

using Clock = std::chrono::steady_clock;

const HttpClient& request_client()
{
    static const HttpClient client({.total = 30s});
    return client;
}

const HttpClient& stream_client()
{
    // Limits the silence, not the whole transfer: a stream may stay open for as long as the task
    // runs, far beyond the 30 s that suffice for a short request.
    static const HttpClient client({.silence = 300s});
    return client;
}

std::string_view failure_word(HttpFailure why)
{
    switch (why) {
    case HttpFailure::Timeout:
        return "timeout";
    case HttpFailure::Connect:
        return "connection";
    case HttpFailure::Broken:
        return "network";
    default:
        return "error";
    }
}

// The service has no list of its codes, and often says in words alone what went wrong: these tell a trouble
// that passes.
ErrorKind kind_of_trouble(std::string_view code, std::string_view message)
{
    constexpr std::string_view PASSING[] = {"rate",    "timeout", "timed out",   "ssl",         "connection",
                                            "network", "dns",     "unreachable", "unavailable", "429",
                                            "500",     "502",     "503",         "504"};
    // Code and message are searched together and in lower case, so "ERR_RATE_LIMIT" matches "rate"
    // and gives Passing, which leads to another attempt. Without a match the failure is final.
    const std::string words = to_lower(fmt::format("{} {}", code, message));
    bool passes = std::ranges::any_of(PASSING, [&](std::string_view word) { return words.contains(word); });
    return passes ? ErrorKind::Passing : ErrorKind::Other;
}

// One task from start to result.
class ServiceTask
{
public:
    // Client, kind and progress are kept as references, so they must outlive the object;
    // run_service_task creates it for a single run.
    ServiceTask(const TranslationClient& client, const TaskKind& kind, const TaskProgress& progress,
                std::stop_token stop)
        : m_client(client), m_kind(kind), m_progress(progress), m_stop(stop)
    {
        // A token that cannot be a header is left out; the service then refuses.
        if (client.token)
            m_headers = bearer_auth_headers(*client.token).value_or(HttpHeaders{});
    }

    // The id must be set first, as both the stream and the polling put it into their address. An
    // outcome of the stream is final even when it is an error; only an empty one leads to polling.
    Result<TaskResult> run(const JsonRecord& request)
    {
        m_id = TRY(start(request));
        if (auto outcome = follow_stream())
            return *std::move(outcome);
        log_warn(m_kind.log,
                 "{} SSE stream ended prematurely without done/error event, falling back to "
                 "polling: task_id={}",
                 m_kind.tag, m_id);
        return poll();
    }

private:
    Result<std::string> start(const JsonRecord& body)
    {
        HttpRequest request{.method = "POST",
                            .url = m_client.backend_url + "/api/translate/async",
                            .headers = m_headers,
                            .body = json_text(body),
                            .stop = m_stop};
        // Added to this request's copy, so that the later GET requests, which have no body, go out
        // without it.
        request.headers.emplace_back("Content-Type", "application/json");
        HttpResponse response = TRY(send(request_client(), request));
        // Checked before other statuses, so that a missing or expired login gets its own code
        // instead of the general failure of the task.
        if (response.status == 401 || response.status == 403)
            return coded_failure("ERR_AUTH_REQUIRED", "Authentication failed");
        if (response.status != 200)
            return failed_with(response.failure_kind(), "HTTP {}", response.status);

        auto reply = parse_json(response.body, RepeatedKeys::Refuse);
        auto success = reply ? required_member<bool>(*reply, "success") : std::unexpected(reply.error());
        if (!success) {
            log_error(m_kind.log, "{} Failed to parse start response: {}", m_kind.tag, success.error());
            return failed();
        }
        if (!*success) {
            std::string message = member_or(*reply, "message", "");
            log_error(m_kind.log, "{} Failed to start: success=false, message={}", m_kind.tag, message);
            // The message alone decides here: "Service unavailable" contains "unavailable" and is
            // tried again, while a refusal without such a word is not.
            return failed(kind_of_trouble("", message));
        }
        if (!reply->contains("task_id"))
            return coded_failure(m_kind.failed_code, "Start response missing task_id");
        std::string id = member_or(*reply, "task_id", "");
        if (!std::ranges::all_of(to_code_points(id),
                                 [](char32_t c) { return is_alphanumeric(c) || c == '-' || c == '_'; }))
            return failure("Invalid task_id: {}", id); // it becomes part of an address
        log_info(m_kind.log, "{} Task started: task_id={}", m_kind.tag, id);
        return id;
    }

    // Nothing when the stream ended before the result.
    std::optional<Result<TaskResult>> follow_stream()
    {
        // Set at most once: by an event, by an event without end or by the time limit. Whatever
        // arrives afterwards leaves it alone.
        std::optional<Result<TaskResult>> outcome;
        bool ended = false;
        EventStreamParser events([&](const StreamEvent& event) {
            // Each "data:" line is an object of its own; the first decides.
            const Result<Json> data =
                parse_json(std::string_view(event.data).substr(0, event.data.find('\n')));
            // While the stream runs, unreadable data becomes null, and a "done" event with it
            // fails the task. After the end it may be just half an event, so it is skipped.
            const bool is_cut_off = ended && !data; // polling brings the whole
            if (!outcome && !is_cut_off)
                outcome = take_event(event, data.value_or(nullptr));
        });
        auto started = Clock::now();
        HttpRequest request{.url = m_client.backend_url + "/api/translate/events/" + m_id,
                            .headers = m_headers,
                            .stop = m_stop,
                            .on_data = [&](std::string_view piece) {
                                if (!events.feed(piece) && !outcome)
                                    outcome = coded_failure("ERR_REPLY_TOO_LARGE", "An event has no end");
                                // Looked at only when a piece arrives; a stream that sends nothing
                                // is ended by the client's silence limit. A result in the same
                                // piece still wins, since the piece is parsed first.
                                if (!outcome && Clock::now() - started > m_kind.limit)
                                    outcome = timed_out();
                                return !outcome;
                            }};
        HttpFailure why = HttpFailure::None;
        auto response = stream_client().send(request, &why);
        // Must come before the closing blank line is fed below, as that can still trigger the
        // event handler, which then has to tolerate cut-off data.
        ended = true;
        if (response && response->ok())
            (void)events.feed("\n\n"); // the last event counts without its empty line
        // Comes before the response is judged: a transfer that was ended from on_data can look
        // like a failed one, and a finished result would be lost.
        if (outcome)                   // it ended the transfer
            return outcome;
        response = judge(request, std::move(response), why);
        // Only a connection that broke on the way leads to polling. A timeout or a failed
        // connection ends this attempt, and its kind decides about another.
        if (!response && why == HttpFailure::Broken)
            return {}; // the task goes on, and another one would be paid for
        if (!response)
            return std::unexpected(std::move(response).error());
        if (!response->ok())
            return failed_with(response->failure_kind(), "HTTP {}", response->status);
        return {};
    }

    // An empty return means that the stream goes on. That holds for progress and for events of
    // unknown names; "done" and "error" always give an outcome.
    std::optional<Result<TaskResult>> take_event(const StreamEvent& event, const Json& data)
    {
        if (event.event == "progress" && data.is_object()) {
            // The fraction runs from 0 to 1, so 0.25 is logged as 25%. A missing value or one that
            // is no number counts as 0.
            double fraction = data.value("progress", Json()).is_number() ? data["progress"].get<double>() : 0;
            log_debug(m_kind.log, "{} SSE progress: {:.0f}%", m_kind.tag, fraction * 100);
            if (m_progress)
                m_progress(fraction, member_or(data, "message", ""));
        } else if (event.event == "done") {
            auto result = read_result(data);
            if (!result) {
                log_error(m_kind.log, "{} Failed to parse done event: data={}", m_kind.tag, event.data);
                return coded_failure(m_kind.failed_code, "Failed to parse done event");
            }
            log_info(m_kind.log, "{} SSE done event: {} results", m_kind.tag, result->size());
            if (m_progress)
                m_progress(1, "");
            return result;
        } else if (event.event == "error") {
            log_error(m_kind.log, "{} SSE error event: data={}", m_kind.tag, event.data);
            return service_error(data);
        }
        return {};
    }

    // Asks until the status is "done" with a readable result, or "error". Any other status, also a
    // missing one, means waiting and asking again.
    Result<TaskResult> poll()
    {
        HttpRequest request{.url = m_client.backend_url + "/api/translate/progress/" + m_id,
                            .headers = m_headers,
                            .stop = m_stop};
        // A new clock: the time spent on the stream does not count. A translation can thus take up
        // to about 1800 s there and as long again here.
        auto started = Clock::now();
        while (true) {
            HttpResponse response = TRY(send(request_client(), request));
            auto data = parse_json(response.body);
            if (!response.ok() || !data) {
                log_error(m_kind.log, "{} Unusable reply while polling: HTTP {}", m_kind.tag,
                          response.status);
                // Passing, although the task may still be running: the retry loop then starts a
                // new one with the same request.
                return failed(ErrorKind::Passing);
            }
            std::string status = member_or(*data, "status", "unknown");
            if (status == "done") // the result may follow a moment later
                if (auto result = read_result(*data))
                    return *std::move(result);
            if (status == "error") {
                log_error(m_kind.log, "{} Task failed: {}", m_kind.tag, member_or(*data, "message", ""));
                return service_error(*data);
            }
            // Stands after the checks of the status, so that a result which arrives just past the
            // limit is still taken.
            if (Clock::now() - started > m_kind.limit)
                return timed_out();
            log_debug(m_kind.log, "{} Poll: status={} (task_id={})", m_kind.tag, status, m_id);
            // The wait ends early when a stop is requested, so that cancelling need not sit out
            // the pause of 5 s.
            if (!wait_for(m_stop, m_client.pause))
                return failure(ErrorKind::Cancelled, "cancelled");
        }
    }

    Result<HttpResponse> send(const HttpClient& client, const HttpRequest& request)
    {
        HttpFailure why = HttpFailure::None;
        auto response = client.send(request, &why);
        return judge(request, std::move(response), why);
    }

    // A requested stop outranks even a complete reply. A reply with an error status passes through
    // as a success here, so callers must look at the status themselves.
    Result<HttpResponse> judge(const HttpRequest& request, Result<HttpResponse> response, HttpFailure why)
    {
        if (m_stop.stop_requested())
            return failure(ErrorKind::Cancelled, "cancelled");
        if (response)
            return response;
        log_error(m_kind.log, "{} {} failed: {}", m_kind.tag, request.url, response.error());
        return failed_with(response.error().kind, "{}: {}", failure_word(why), response.error());
    }

    // Entries that are no texts are left out.
    static std::optional<TaskResult> read_result(const Json& data)
    {
        // "result" is preferred when both keys are present.
        const char* key = data.is_object() && data.contains("result") ? "result" : "results";
        Json entries = member_or(data, key, Json());
        // No object means no result, which fails a "done" event but lets polling go on. An empty
        // object is a valid result without texts.
        if (!entries.is_object())
            return {};
        TaskResult result;
        for (auto& [entry, text] : entries.items())
            if (text.is_string())
                result.emplace(entry, text.get<std::string>());
        return result;
    }

    std::unexpected<ErrorText> service_error(const Json& data) const
    {
        const char* key = data.is_object() && data.contains("error_code") ? "error_code" : "error";
        std::string code = member_or(data, key, "");
        // Without a message the code serves as the text, so the user sees at least that.
        std::string message = member_or(data, "message", code);
        ErrorKind kind = kind_of_trouble(code, message);
        // The kind is worked out before this choice, so a hidden code still decides whether the
        // task is repeated.
        if (m_kind.passes_codes && code.starts_with("ERR_"))
            return coded_failure(kind, code, "{}", message);
        return failed(kind);
    }

    std::unexpected<ErrorText> failed(ErrorKind kind = ErrorKind::Other) const
    {
        return coded_failure(kind, m_kind.failed_code, "{}", m_kind.failed_text);
    }
    template <class... Args>
    std::unexpected<ErrorText> failed_with(ErrorKind kind, fmt::format_string<Args...> detail,
                                           Args&&... args) const
    {
        return coded_failure(kind, m_kind.failed_code, "{} ({})", m_kind.failed_text,
                             fmt::format(detail, std::forward<Args>(args)...));
    }
    std::unexpected<ErrorText> timed_out() const
    {
        log_error(m_kind.log, "{} The task took longer than {} s", m_kind.tag, m_kind.limit.count());
        // Passing, so a task that took too long is started anew while attempts are left.
        return coded_failure(ErrorKind::Passing, m_kind.timeout_code, "{}", m_kind.timeout_text);
    }

    const TranslationClient& m_client;
    const TaskKind& m_kind;
    const TaskProgress& m_progress;
    std::stop_token m_stop;
    HttpHeaders m_headers;
    std::string m_id;
};

}

TranslationClient new_translation_client()
{
    // Batch size, pause and the path for kept batches stay at their defaults.
    return {get_backend_url(), load_auth_token()};
}

Result<TaskResult> run_service_task(const TranslationClient& client, const TaskKind& kind,
                                    const JsonRecord& request, const TaskProgress& progress,
                                    std::stop_token stop)
{
    return ServiceTask(client, kind, progress, stop).run(request);
}

Result<TaskResult> run_service_task_with_retries(const TranslationClient& client, const TaskKind& kind,
                                                 const JsonRecord& request, const TaskProgress& progress,
                                                 std::stop_token stop)
{
    // `attempt` counts from 0, so the third failure, at 2, is the last. Each round starts a new
    // task with its own id.
    for (int attempt = 0;; ++attempt) {
        auto result = run_service_task(client, kind, request, progress, stop);
        if (result || stop.stop_requested())
            return result;
        if (attempt == 2 || result.error().kind != ErrorKind::Passing) {
            log_error(kind.log, "{} Batch failed after {} attempts: {}", kind.tag, attempt + 1,
                      result.error());
            return result;
        }
        // Doubles with each failure: with a pause of 5000 ms it waits 5 s, then 10 s.
        auto pause = client.pause * (1 << attempt);
        log_warn(kind.log, "{} Retry {}/2: {} — waiting {}s", kind.tag, attempt + 1, result.error(),
                 pause.count() / 1000);
        if (!wait_for(stop, pause))
            return failure(ErrorKind::Cancelled, "cancelled");
    }
}

std::string context_lines(std::span<const TextPair> pairs)
{
    auto shorten = [](const std::string& text) {
        // Counted in characters, not bytes, so no letter is cut in two. Equal byte sizes mean that
        // nothing was cut, and only a shortened text gets the dots.
        std::string_view start = first_characters(text, 80);
        return start.size() == text.size() ? text : std::string(start) + "...";
    };
    std::string lines;
    for (const TextPair& pair : pairs)
        lines += fmt::format("{}[{}] \"{}\" → \"{}\"", lines.empty() ? "" : "\n", pair.place + 1,
                             shorten(pair.before), shorten(pair.after));
    return lines;
}

std::string language_display_name(std::string_view code)
{
    constexpr std::pair<std::string_view, const char*> NAMES[] = {
        {"en", "English"},
        {"zh", "Chinese"},
        {"zh-CN", "Chinese"},
        {"zh-Hans", "Chinese"},
        {"zh-TW", "Traditional Chinese"},
        {"zh-Hant", "Traditional Chinese"},
        {"ja", "Japanese"},
        {"fr", "French"},
        {"ko", "Korean"},
        {"de", "German"},
        {"ar", "Arabic"},
        {"es", "Spanish"},
        {"it", "Italian"},
        {"hu", "Hungarian"},
        {"ru", "Russian"},
        {"fa", "Persian"},
        {"pl", "Polish"},
        {"pt", "Portuguese"},
        {"cs", "Czech"},
        {"da", "Danish"},
        {"sv", "Swedish"},
        {"el", "Greek"},
        {"tr", "Turkish"},
    };
    // Only an exact match counts: "zh-TW" has its own entry, while "en-US" or "EN" is returned
    // unchanged.
    auto found = std::ranges::find(NAMES, code, &std::pair<std::string_view, const char*>::first);
    return found == std::end(NAMES) ? std::string(code) : found->second;
}
