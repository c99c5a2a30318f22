/*
 * Keeps one loaded model and drops it after a synthesis that ended in an exception. The Holder
 * marks the lock on its way out, and the next call of model() takes the mark and loads afresh.
 */
#include "voices/model_cache.h"

#include <exception>
#include <utility>

#include "base/error_text.h"
#include "models/onnx_util.h"
#include "voices/engine.h"

MarkedLock::Holder::Holder(MarkedLock& lock) : m_lock(&lock), m_exceptions(std::uncaught_exceptions()) {}

MarkedLock::Holder::Holder(Holder&& other) noexcept
    : m_lock(std::exchange(other.m_lock, nullptr)), m_exceptions(other.m_exceptions)
{}

MarkedLock::Holder::~Holder()
{
    if (!m_lock)
        return;
    std::scoped_lock lock(m_lock->m_mutex);
    m_lock->m_is_held = false;
    // Counts are compared because a holder may be taken while another exception is already under
    // way; only one that began since then marks the lock.
    m_lock->m_has_failed |= std::uncaught_exceptions() > m_exceptions;
    m_lock->m_released.notify_one();
}

Result<MarkedLock::Holder> MarkedLock::hold(std::stop_token stop)
{
    std::unique_lock lock(m_mutex);
    // A free lock is granted even if a stop was requested; only a wait is cancelled.
    if (!m_released.wait(lock, stop, [&] { return !m_is_held; }))
        return std::unexpected(user_cancelled_error());
    m_is_held = true;
    return Holder(*this);
}

bool MarkedLock::forget_failure()
{
    std::scoped_lock lock(m_mutex);
    return std::exchange(m_has_failed, false);
}

Result<std::shared_ptr<SpeechModel>> ModelCache::model(const std::filesystem::path& folder, const Load& load,
                                                       std::stop_token stop)
{
    std::scoped_lock lock(m_mutex);
    if (m_synthesis.forget_failure())
        m_model = nullptr;
    if (m_model && same_path(m_folder, folder))
        return m_model;
    Result<std::unique_ptr<SpeechModel>> loaded = load(folder, std::move(stop));
    if (!loaded && loaded.error().kind == ErrorKind::Other) // whatever its files hold, it is no model
        loaded.error().kind = ErrorKind::UnusableModel;
    // A failed load returns here, before model or folder change, so the two still belong together.
    m_model = TRY(std::move(loaded));
    m_folder = folder;
    return m_model;
}

bool ModelCache::clear()
{
    std::scoped_lock lock(m_mutex);
    return std::exchange(m_model, nullptr) != nullptr;
}
