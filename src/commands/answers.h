// Answers that several tables give.
#pragma once

#include <type_traits>

#include "base/json.h"
#include "base/result.h"

// {"success": true}, for functions that have nothing to answer.
template <class... Parameters>
auto succeeds(Result<> (*function)(Parameters...))
{
    return [function](std::remove_cvref_t<Parameters>... values) -> Result<JsonRecord> {
        TRY(function(values...));
        return JsonRecord{{"success", true}};
    };
}
