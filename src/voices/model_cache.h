// The one model that an engine keeps loaded, and the lock that lets one synthesis at a time use it.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string_view>

#include "base/result.h"

class SpeechModel;

// A lock that remembers when an exception left its holder: what it guards may be broken.
class MarkedLock
{
public:
    class Holder
    {
    public:
        explicit Holder(MarkedLock& lock);
        ~Holder();
        Holder(const Holder&) = delete;
        Holder& operator=(const Holder&) = delete;

    private:
        MarkedLock& m_lock;
        int m_exceptions; // under way when it was taken
    };

    // "<name> poisoned: ..." when an earlier holder failed. Ask while holding it.
    Result<> check(std::string_view name) const;

private:
    std::mutex m_mutex;
    bool m_failed = false; // guarded by m_mutex
};

class ModelCache
{
public:
    using Load = std::function<Result<std::unique_ptr<SpeechModel>>(const std::filesystem::path& folder)>;

    // Held by a synthesis from its first cue to its last, and while a model is loaded ahead of time.
    MarkedLock& synthesis() { return m_synthesis; }

    // The model of that folder, loaded unless it is here already. A failure leaves the old one in place. It
    // lives as long as someone holds it, whatever clear() does meanwhile.
    Result<std::shared_ptr<SpeechModel>> model(const std::filesystem::path& folder, const Load& load);
    bool holds(const std::filesystem::path& folder) const;
    bool clear(); // false when it was empty

private:
    MarkedLock m_synthesis;
    mutable std::mutex m_mutex;
    std::filesystem::path m_folder;       // guarded by m_mutex
    std::shared_ptr<SpeechModel> m_model; // guarded by m_mutex
};
