// Answers that several tables give.
#pragma once

#include <optional>
#include <type_traits>

#include "base/json.h"
#include "base/result.h"

template <class T>
JsonRecord or_null(const std::optional<T>& value)
{
    return value ? JsonRecord(*value) : JsonRecord(nullptr);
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
