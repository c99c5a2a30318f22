// What a language model makes of lines that it should answer one by one.
#pragma once

#include <string>

#include "base/json.h"

struct ModelHabits {
    std::size_t most_lines = 0; // then the answer is cut off; 0: never
    bool joins = false; // a sentence of several lines stands in the first of them, the others are blank
    bool merges_numbers = false; // ... under the number "3-5"
    std::size_t echoes = 0;      // each so many lines comes back as it was sent
    bool is_careless = false;    // numbers, entities and tags stand in the texts, the last line comes first
};

// `order` is the request, `result` the texts by their keys; gives the result as it is sent.
std::string answer_as_model(const Json& order, const Json& result, const ModelHabits& habits);
