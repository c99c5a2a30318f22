// Every way of ending the program passes this gate. While work runs, the user is asked first.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <string_view>

#include "base/guarded.h"

class QuitGate
{
public:
    // May the program end now? `work` is what runs, "pipeline" or "download"; the page then gets the question
    // as "confirm-quit". A second request while the question is open is honoured, so that a page that cannot
    // answer never keeps the program open.
    bool may_quit(std::optional<std::string_view> work);

    // A page that was loaded meanwhile knows nothing of an open question, and gets it, too.
    void page_listens();

    // The page's answer. After "yes" every request is let through, until a "no" to any question on the way
    // out.
    void answer(bool accept);

private:
    Guarded<std::optional<std::string>> m_question; // the open one
    std::atomic<bool> m_confirmed = false;
};

QuitGate& quit_gate(); // the program's own
