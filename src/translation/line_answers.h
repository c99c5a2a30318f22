// Lines as a language model answers them: it leaves some out, puts a sentence that stands in several lines
// into one of them, and adds marks of other formats.
#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"
#include "translation/service_task.h"

using LineTexts = std::map<std::size_t, std::string>; // by the line's place in the film, from 0

// One request for the texts of these lines. What it does not give is asked for again.
using LineOrder = std::function<Result<LineTexts>(std::span<const std::size_t> lines)>;

// Orders all these lines, and what is missing again in smaller portions. A joined sentence is laid over the
// lines whose words it holds. `found` gets a text for each line that has one, also when a later order fails.
Result<> order_lines(std::span<const std::string> texts, const std::vector<std::size_t>& lines,
                     const LineOrder& order, LineTexts& found);

// What a task says of these lines; `keys` are the names, one for each, under which it answers.
LineTexts texts_of_lines(const TaskResult& answer, std::span<const std::string> texts,
                         std::span<const std::size_t> lines, std::span<const std::size_t> keys);
