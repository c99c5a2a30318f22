// Child processes. Arguments are a list, never a shell line. A child leads a process group of its own, reads
// an empty input unless it is given a pipe, and inherits no other file of ours.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/open_file.h"
#include "base/result.h"

enum class ChildStream { Null, Pipe };

struct ProcessOptions {
    std::vector<std::string> arguments;                           // the program first; found in PATH
    std::vector<std::pair<std::string, std::string>> environment; // added to ours
    std::filesystem::path folder;                                 // empty: ours
    ChildStream input = ChildStream::Null;
    ChildStream output = ChildStream::Null;
    ChildStream errors = ChildStream::Null;
};

class ChildProcess
{
public:
    static Result<ChildProcess> start(const ProcessOptions& options);
    ChildProcess(ChildProcess&&) noexcept = default;
    ChildProcess& operator=(ChildProcess&&) = delete;
    ~ChildProcess(); // kills and reaps a child that still runs

    // Our ends of the pipes, -1 where there is none. Blocking; owned by this object.
    int input() const { return m_input; }
    int output() const { return m_output; }
    int errors() const { return m_errors; }
    void close_input() { m_input.close(); }

    // The exit code; 128 + signal for a child that a signal ended.
    int wait();
    // Ends the child and what it started. May come from any thread, also after the end.
    void kill() noexcept;
    int pid() const;

private:
    struct State;
    friend void kill_all_children() noexcept;
    explicit ChildProcess(std::shared_ptr<State> state);
    std::shared_ptr<State> m_state; // also known to kill_all_children()
    OpenFile m_input, m_output, m_errors;
};

// For a program that is about to end without its destructors.
void kill_all_children() noexcept;

struct ProcessResult {
    int exit_code = 0;
    std::string output;
    std::string errors;
};

// Sees the pieces as they arrive, on the calling thread for output and errors alike.
struct ProcessWatch {
    std::function<void(std::string_view)> output;
    std::function<void(std::string_view)> errors;
};

// Starts, collects output and errors, waits. A stopped token kills the child at once; the result then is the
// killed child's, and the caller asks its token which of the two it was. With a watch, that stream's text is
// handed over and not kept.
Result<ProcessResult> run_process(ProcessOptions options, std::stop_token stop = {},
                                  const ProcessWatch& watch = {});
// The same for a child that runs already, started with pipes for its output and errors.
Result<ProcessResult> follow_process(ChildProcess child, std::stop_token stop = {},
                                     const ProcessWatch& watch = {});

// False, with errno, when not all could be written; resumes after interrupts.
bool write_all(int file, std::string_view bytes);
// Reads until `size` bytes are there or the stream ends; how many it got.
std::size_t read_full(int file, char* buffer, std::size_t size);
