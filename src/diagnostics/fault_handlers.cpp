// How a fault becomes a report. A crashed thread may hold any lock, so it only notes where it stood; a thread
// that waits for nothing else writes the report while the crashed one holds still.
#include "diagnostics/crash_reports.h"

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <memory>
#include <mutex>
#include <thread>

#include <dlfcn.h>
#include <execinfo.h>
#include <pthread.h>
#include <semaphore.h>
#include <ucontext.h>
#include <unistd.h>

#include "base/log.h"
#include "base/tasks.h"
#include "diagnostics/crash_client.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::crash_reporter";
constexpr int FATAL_SIGNALS[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP};
constexpr int DEEPEST_FRAME = 64;
constexpr int TIME_FOR_REPORT_S = 6;

// Filled by the crashed thread without allocating.
struct Crash {
    int signal = 0;
    std::atomic<pid_t> thread = 0;
    char message[512] = "";
    void* place = nullptr; // the instruction that failed
    void* frames[DEEPEST_FRAME];
    int frame_count = 0;
    sem_t happened, reported;
} crash;

std::string frame_lines(void* const* frames, int count)
{
    std::string lines;
    char** names = ::backtrace_symbols(frames, count);
    for (int index = 0; names && index < count; index++)
        lines += fmt::format("{:4}: {}\n", index, names[index]);
    std::free(names);
    return lines;
}

void report(const Fault& fault)
{
    write_crash_report(fault);
    send_crash_event(fault);
}

void on_fatal_signal(int signal, siginfo_t*, void* context)
{
    pid_t nobody = 0;
    if (crash.thread.compare_exchange_strong(nobody, ::gettid())) {
        crash.signal = signal;
        crash.place = reinterpret_cast<void*>(static_cast<ucontext_t*>(context)->uc_mcontext.gregs[REG_RIP]);
        crash.frame_count = ::backtrace(crash.frames, DEEPEST_FRAME);
        ::sem_post(&crash.happened);
        timespec deadline;
        ::clock_gettime(CLOCK_REALTIME, &deadline);
        deadline.tv_sec += TIME_FOR_REPORT_S;
        while (::sem_timedwait(&crash.reported, &deadline) != 0 && errno == EINTR) {
        }
    } else if (crash.thread != ::gettid()) {
        ::pause(); // the other thread's crash is being reported and ends the process
    }
    std::signal(signal, SIG_DFL);
    ::raise(signal);
}

void report_crash()
{
    while (::sem_wait(&crash.happened) != 0) {
    }
    std::string lines = frame_lines(crash.frames, crash.frame_count);
    std::string message = crash.message[0] ? crash.message : ::strsignal(crash.signal);
    std::string place = frame_lines(&crash.place, 1).substr(6);
    place.pop_back();
    report({place, message, lines});
    ::sem_post(&crash.reported);
}

void on_terminate()
{
    const char* message = "terminate was called";
    if (std::exception_ptr thrown = std::current_exception()) {
        try {
            std::rethrow_exception(thrown);
        } catch (const std::exception& error) {
            std::strncpy(crash.message, error.what(), sizeof crash.message - 1);
            std::abort();
        } catch (...) {
            message = "(unknown panic payload)";
        }
    }
    std::strncpy(crash.message, message, sizeof crash.message - 1);
    std::abort();
}

void on_task_fault(std::string_view task, std::string_view what)
{
    void* frames[DEEPEST_FRAME];
    Fault fault{fmt::format("task {}", task), std::string(what),
                frame_lines(frames, ::backtrace(frames, DEEPEST_FRAME))};
    write_crash_report(fault);
    if (crash_client_active())
        background_tasks().spawn("crash-event", [fault](std::stop_token) { send_crash_event(fault); });
}

// Room for the handlers, so that a thread whose own stack is full can still tell of it.
class HandlerStack
{
public:
    HandlerStack()
    {
        stack_t own{.ss_sp = m_room.get(), .ss_flags = 0, .ss_size = SIZE};
        ::sigaltstack(&own, nullptr);
    }
    ~HandlerStack()
    {
        stack_t none{.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
        ::sigaltstack(&none, nullptr);
    }
    HandlerStack(const HandlerStack&) = delete;
    HandlerStack& operator=(const HandlerStack&) = delete;

private:
    static constexpr std::size_t SIZE = 1 << 16;
    std::unique_ptr<char[]> m_room = std::make_unique_for_overwrite<char[]>(SIZE);
};

using ThreadBody = void* (*)(void*);

struct ThreadStart {
    ThreadBody body;
    void* argument;
};

void* run_with_handler_stack(void* given)
{
    ThreadStart start = *std::unique_ptr<ThreadStart>(static_cast<ThreadStart*>(given));
    HandlerStack room;
    return start.body(start.argument);
}

void install_handlers()
{
    ::sem_init(&crash.happened, 0, 0);
    ::sem_init(&crash.reported, 0, 0);
    std::thread(report_crash).detach();

    void* first_use[1];
    ::backtrace(first_use, 1); // loads its library now, not inside a handler

    thread_local HandlerStack room_of_first_thread;
    (void)room_of_first_thread;
    struct sigaction action {};
    action.sa_sigaction = on_fatal_signal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (int signal : FATAL_SIGNALS)
        ::sigaction(signal, &action, nullptr);
    std::set_terminate(on_terminate);
    set_fault_reporter(on_task_fault);
}

}

// Stands before the C library's function of this name, for the libraries too: only the thread itself can ask
// for its handlers' stack, and most threads are started by libraries.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, ThreadBody body,
                              void* argument) noexcept
{
    static const auto create =
        reinterpret_cast<decltype(&::pthread_create)>(::dlsym(RTLD_NEXT, "pthread_create"));
    auto start = std::make_unique<ThreadStart>(body, argument);
    int error = create(thread, attributes, run_with_handler_stack, start.get());
    if (error == 0)
        (void)start.release(); // it is the thread's now
    return error;
}

void init_crash_reporter()
{
    static std::once_flag once;
    std::call_once(once, install_handlers);
    log_info(LOG, "[CrashReporter] Crash reporter initialized");
}
