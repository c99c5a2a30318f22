// What several tables make their rows of.
#pragma once

#include <optional>
#include <type_traits>

#include "base/json.h"
#include "base/result.h"
#include "commands/command.h"

// For a function that needs nothing but the shell and its arguments.
template <class Answer, class... Parameters>
auto with_shell(Answer (*function)(WindowShell&, Parameters...))
{
    return [function](const CallContext& call, std::remove_cvref_t<Parameters>... values) {
        return function(call.shell, values...);
    };
}

// {"success": true}, for functions that have nothing to answer.
template <class... Parameters>
auto succeeds(Result<> (*function)(Parameters...))
{
    return [function](std::remove_cvref_t<Parameters>... values) -> Result<JsonRecord> {
        TRY(function(values...));
        return JsonRecord{{"success", true}};
    };
}
