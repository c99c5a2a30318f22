#include "app/single_instance.h"

#include <cstring>
#include <thread>

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "base/encoding.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/open_file.h"
#include "base/process.h"
#include "base/tasks.h"

namespace {

constexpr const char* LOG = "lumastra_lib";
constexpr int TIME_TO_HAND_OVER_MS = 10000;
constexpr std::size_t LONGEST_MESSAGE = 1 << 20;

// Where the instance of this folder listens. The name lives in memory alone, so that no crash leaves one
// behind.
struct Address {
    sockaddr_un name{.sun_family = AF_UNIX};
    socklen_t size = 0;

    explicit Address(const fs::path& folder)
    {
        std::string text = "lumastra-" + hex_encode(sha256(folder.string())).substr(0, 32);
        text.copy(name.sun_path + 1, text.size());
        size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + text.size());
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&name); }
};

bool is_same_user(int socket)
{
    ucred peer{};
    socklen_t size = sizeof peer;
    return ::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == ::getuid();
}

void limit_waiting(int socket, int seconds = 2)
{
    timeval time{.tv_sec = seconds, .tv_usec = 0};
    ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
    ::setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &time, sizeof time);
}

enum class Answer { NobodyListens /* yet, or any more */, Taken, Hangs };

Answer hand_over(const Address& address, const std::vector<std::string>& arguments)
{
    OpenFile socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::connect(socket, address.get(), address.size) != 0)
        return Answer::NobodyListens;
    limit_waiting(socket, TIME_TO_HAND_OVER_MS / 1000);
    if (!is_same_user(socket))
        return Answer::Taken;
    write_all(socket, json_text(Json(arguments)));
    ::shutdown(socket, SHUT_WR);
    char complaint; // comes from an instance whose window hangs; one that works just hangs up
    return ::recv(socket, &complaint, 1, 0) == 0 ? Answer::Taken : Answer::Hangs;
}

class RunningInstance : public SingleInstance
{
public:
    RunningInstance(OpenFile lock, const Address& address) : m_lock(std::move(lock)), m_address(address) {}
    ~RunningInstance() override { stop_listening(); }

    void stop_listening() override
    {
        ::shutdown(m_listener, SHUT_RDWR); // ends accept(), and refuses who comes later
        if (m_thread.joinable())
            m_thread.join();
    }

    void listen(SecondStart on_second_start) override
    {
        m_on_second_start = std::move(on_second_start);
        if (::bind(m_listener, m_address.get(), m_address.size) != 0 || ::listen(m_listener, 8) != 0)
            log_warn(LOG, "[SingleInstance] A second start cannot reach this one: {}", std::strerror(errno));
        else
            m_thread = std::thread([this] { take_calls(); });
    }

private:
    void take_calls()
    {
        while (true) {
            OpenFile caller(::accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC));
            if (!caller && errno != EINTR && errno != ECONNABORTED)
                return;
            if (caller && is_same_user(caller))
                run_guarded("second start", [&] { take_call(caller); });
        }
    }
    void take_call(int caller)
    {
        limit_waiting(caller);
        std::string message(LONGEST_MESSAGE, '\0');
        message.resize(read_full(caller, message.data(), message.size()));
        Result<Json> sent = parse_json(message);
        if (sent && !m_on_second_start(
                        read_json_as<std::vector<std::string>>(*sent).value_or(std::vector<std::string>{})))
            write_all(caller, "!");
    }

    OpenFile m_lock; // held while we live; the system lets go of it when we die
    Address m_address;
    OpenFile m_listener{::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    SecondStart m_on_second_start;
    std::thread m_thread;
};

}

Result<std::unique_ptr<SingleInstance>> SingleInstance::claim(const fs::path& data_folder,
                                                              const std::vector<std::string>& arguments)
{
    std::error_code error;
    fs::create_directories(data_folder, error);
    fs::path folder = fs::weakly_canonical(data_folder, error);
    Address address(folder);
    OpenFile lock(::open((folder / "running.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    // The other instance may be just starting or just ending.
    for (int waited = 0; waited < TIME_TO_HAND_OVER_MS; waited += 50) {
        if (::flock(lock, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK)
            return std::make_unique<RunningInstance>(std::move(lock), address);
        const Answer answer = hand_over(address, arguments);
        if (answer == Answer::Taken)
            return nullptr;
        if (answer == Answer::Hangs)
            break;
        ::poll(nullptr, 0, 50);
    }
    return failure("Another instance has {} and does not answer", folder.string());
}
