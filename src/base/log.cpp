#include "base/log.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <optional>
#include <shared_mutex>

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include "base/process.h"
#include "base/system.h"
#include "base/text.h"
#include "base/time.h"

namespace {

constexpr const char* LEVEL_NAMES[] = {"OFF", "ERROR", "WARN", "INFO", "DEBUG", "TRACE"};
constexpr const char* LEVEL_COLOURS[] = {"", "\033[31m", "\033[33m", "\033[32m", "\033[34m", "\033[35m"};

// Never recorded, whatever the filter says: the updater, and the inference runtime's own messages.
constexpr std::string_view SILENT_TARGETS[] = {"lumastra_updater", "lumastra_updater::updater",
                                               "lumastra_lib::services::updater", "onnxruntime::providers",
                                               "onnxruntime::logging"};

struct Directive {
    std::string target; // empty: every target
    LogLevel level;
};

std::optional<LogLevel> level_named(std::string_view name)
{
    std::string wanted = to_upper(name);
    auto found = std::ranges::find(LEVEL_NAMES, wanted);
    if (found == std::end(LEVEL_NAMES))
        return {};
    return static_cast<LogLevel>(found - LEVEL_NAMES);
}

std::optional<std::vector<Directive>> parse_filter(std::string_view filter)
{
    std::vector<Directive> directives;
    for (std::string_view part : split(filter, ',')) {
        part = trim(part);
        if (part.empty())
            continue;
        std::size_t equals = part.find('=');
        if (equals == std::string_view::npos) {
            auto level = level_named(part); // a word that is no level is a target, wide open
            directives.push_back(level ? Directive{"", *level}
                                       : Directive{std::string(part), LogLevel::Trace});
            continue;
        }
        auto level = level_named(part.substr(equals + 1));
        if (!level || equals == 0)
            return {};
        directives.push_back({std::string(part.substr(0, equals)), *level});
    }
    return directives;
}

class Filter
{
public:
    explicit Filter(std::string_view text)
    {
        m_directives = parse_filter(text).value_or(std::vector{Directive{"", LogLevel::Info}});
        for (std::string_view target : SILENT_TARGETS) {
            std::erase_if(m_directives,
                          [&](const Directive& directive) { return directive.target == target; });
            m_directives.push_back({std::string(target), LogLevel::Off});
        }
        // The longest target is the most specific; of equal ones the later holds.
        std::ranges::reverse(m_directives);
        std::ranges::stable_sort(m_directives, std::greater{},
                                 [](const Directive& one) { return one.target.size(); });
    }
    bool admits(LogLevel level, std::string_view target) const
    {
        for (const Directive& directive : m_directives)
            if (target.starts_with(directive.target))
                return level <= directive.level;
        return false;
    }

private:
    std::vector<Directive> m_directives;
};

int open_day_file(const std::filesystem::path& folder, const std::string& day)
{
    return ::open((folder / ("lumastra.log." + day)).c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC,
                  0600);
}

// The day's file, in UTC. Ordinary writes share the lock; only the change to a new day takes it alone.
class DailyFile
{
public:
    DailyFile(std::filesystem::path folder, std::string day, int file)
        : m_folder(std::move(folder)), m_day(std::move(day)), m_file(file)
    {}
    void write(const std::string& day, std::string_view lines)
    {
        std::shared_lock shared(m_lock);
        if (day > m_day) { // a thread that was slow over midnight does not go back
            shared.unlock();
            change_to(day);
            shared.lock();
        }
        write_all(m_file, lines);
    }

private:
    void change_to(const std::string& day)
    {
        std::unique_lock alone(m_lock);
        if (day <= m_day)
            return;
        m_day = day;
        int next = open_day_file(m_folder, day);
        if (next < 0) {
            fmt::print(stderr, "Failed to open the log file of {}: {}\n", day, system_error(errno));
            return;
        }
        ::close(m_file);
        m_file = next;
    }
    std::filesystem::path m_folder;
    std::shared_mutex m_lock;
    std::string m_day; // guarded by m_lock
    int m_file;        // guarded by m_lock
};

struct Logger {
    Filter filter;
    DailyFile file;
    bool colours;
};

std::atomic<Logger*> logger = nullptr; // set once, never destroyed: threads may log until the end
std::mutex captures_lock;
std::vector<LogCapture*> captures; // guarded by captures_lock
std::atomic<int> capture_count = 0;

// The main thread is "main"; one that was never named bears the program's name and shows none.
std::string thread_name()
{
    if (::gettid() == ::getpid())
        return "main";
    char name[16] = "";
    ::pthread_getname_np(::pthread_self(), name, sizeof name);
    return std::string_view(program_invocation_short_name).substr(0, 15) == name ? "" : name;
}

int thread_number()
{
    static std::atomic<int> next = 1;
    thread_local const int number = next++;
    return number;
}

std::string with_prefix_on_each_line(std::string_view prefix, std::string_view message)
{
    std::string lines;
    while (!message.empty()) {
        std::size_t end = std::min(message.find('\n'), message.size() - 1) + 1;
        lines.append(prefix).append(message.substr(0, end));
        message.remove_prefix(end);
    }
    return lines;
}

}

bool log_enabled(LogLevel level, std::string_view target)
{
    if (capture_count > 0)
        return true;
    const Logger* current = logger;
    return current && current->filter.admits(level, target);
}

void write_log(LogLevel level, const LogTarget& target, std::string_view message)
{
    const char* level_name = LEVEL_NAMES[static_cast<int>(level)];
    if (capture_count > 0) {
        std::lock_guard lock(captures_lock);
        for (LogCapture* capture : captures)
            capture->add(fmt::format("{} {}: {}", level_name, target.name, message));
    }
    Logger* current = logger;
    if (!current || !current->filter.admits(level, target.name))
        return;

    auto now = std::chrono::system_clock::now();
    auto microseconds =
        std::chrono::floor<std::chrono::microseconds>(now).time_since_epoch().count() % 1'000'000;
    std::string time = fmt::format("{}.{:06}Z", format_utc_time(now, "%Y-%m-%dT%H:%M:%S"), microseconds);

    static std::atomic<std::size_t> widest_name = 0;
    std::string name = thread_name();
    std::size_t width = widest_name;
    while (width < name.size() && !widest_name.compare_exchange_weak(width, name.size()))
        ;
    if (!name.empty())
        name = fmt::format("{:>{}} ", name, widest_name.load());

    std::string_view source = target.place.file_name();
    if (std::size_t folder = source.rfind("src/"); folder != std::string_view::npos)
        source.remove_prefix(folder);
    std::string line = fmt::format("{} {:>5} {}ThreadId({}) {}: {}:{}: {}\n", time, level_name, name,
                                   thread_number(), target.name, source, target.place.line(), message);
    current->file.write(time.substr(0, 10),
                        with_prefix_on_each_line(fmt::format("pid={} ", ::getpid()), line));

    std::string_view colour = current->colours ? LEVEL_COLOURS[static_cast<int>(level)] : "";
    std::string_view plain = current->colours ? "\033[0m" : "";
    write_all(STDOUT_FILENO, fmt::format("{} {}{:>5}{} {}\n", time, colour, level_name, plain, message));
}

Result<> open_log(const std::filesystem::path& folder, std::string_view filter)
{
    if (logger)
        return failure("A log is already open");
    std::string today = format_utc_time(std::chrono::system_clock::now(), "%Y-%m-%d");
    int file = open_day_file(folder, today);
    if (file < 0)
        return failure("Failed to open the log file in {}: {}", folder.string(), system_error(errno));
    const char* no_color = std::getenv("NO_COLOR");
    logger = new Logger{Filter(filter), {folder, today, file}, !no_color || !*no_color};
    return {};
}

LogCapture::LogCapture()
{
    std::lock_guard lock(captures_lock);
    captures.push_back(this);
    capture_count++;
}

LogCapture::~LogCapture()
{
    std::lock_guard lock(captures_lock);
    std::erase(captures, this);
    capture_count--;
}

void LogCapture::add(std::string line)
{
    std::lock_guard lock(m_lock);
    m_lines.push_back(std::move(line));
}

std::vector<std::string> LogCapture::lines() const
{
    std::lock_guard lock(m_lock);
    return m_lines;
}

bool LogCapture::contains(std::string_view text) const
{
    return std::ranges::any_of(lines(), [&](const std::string& line) { return line.contains(text); });
}
