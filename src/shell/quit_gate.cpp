#include "shell/quit_gate.h"

#include "base/events.h"
#include "base/log.h"

namespace {

constexpr const char* LOG = "lumastra_lib::window";

}

bool QuitGate::may_quit(std::optional<std::string_view> work)
{
    if (!work || m_confirmed)
        return true;
    if (m_question.with([](auto& question) { return std::exchange(question, std::nullopt); })) {
        m_confirmed = true;
        log_warn(LOG, "[Window] Exit requested again while the confirmation was open; honouring it");
        return true;
    }
    m_question.set(std::string(*work));
    log_info(LOG, "[Window] Exit requested while {} work is in flight; asking the frontend", *work);
    emit_event("confirm-quit", *work);
    return false;
}

void QuitGate::page_listens()
{
    if (auto question = m_question.copy())
        emit_event("confirm-quit", *question);
}

void QuitGate::answer(bool accept)
{
    m_question.set(std::nullopt);
    m_confirmed = accept;
    log_info(LOG, "[Window] {}", accept ? "Quit confirmed by the user" : "Quit declined; staying open");
}

QuitGate& quit_gate()
{
    static QuitGate gate;
    return gate;
}
