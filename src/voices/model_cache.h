// The one model that an engine keeps loaded, and the lock that lets one synthesis at a time use it.
#pragma once

#include <condition_variable>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>

#include "base/result.h"

class SpeechModel;

// A lock that remembers when an exception left its holder: what it guards may be broken then.
class MarkedLock
{
public:
    class Holder
    {
    public:
        explicit Holder(MarkedLock& lock);
        Holder(Holder&& other) noexcept;
        Holder& operator=(Holder&&) = delete;
        ~Holder();

    private:
        MarkedLock* m_lock; // null when moved from
        int m_exceptions;   // under way when it was taken
    };

    Result<Holder> hold(std::stop_token stop = {}); // waits for its turn
    bool forget_failure();                          // true when there was one

private:
    std::mutex m_mutex;
    std::condition_variable_any m_released;
    bool m_is_held = false, m_has_failed = false; // guarded by m_mutex
};

class ModelCache
{
public:
    using Load = std::function<Result<std::unique_ptr<SpeechModel>>(const std::filesystem::path& folder,
                                                                    std::stop_token stop)>;

    // Held by a synthesis from its first cue to its last, and while a model is loaded ahead of time.
    MarkedLock& synthesis() { return m_synthesis; }

    // The model of that folder, loaded unless it is here already and sound. A failure leaves the old one in
    // place. It lives as long as someone holds it, whatever clear() does meanwhile.
    Result<std::shared_ptr<SpeechModel>> model(const std::filesystem::path& folder, const Load& load,
                                               std::stop_token stop = {});
    bool clear(); // false when it was empty

private:
    MarkedLock m_synthesis;
    std::mutex m_mutex;
    std::filesystem::path m_folder;       // guarded by m_mutex
    std::shared_ptr<SpeechModel> m_model; // guarded by m_mutex
};
