#include "service/model_habits.h"

#include "base/text.h"
#include "language/sentences.h"

namespace {

struct Line {
    std::string key, source, text;
};

// In the order in which they were asked for.
std::vector<Line> lines_of(const Json& order, const Json& result)
{
    const auto sources = member_or(order, "texts", std::vector<std::string>{});
    const auto indices = member_or(order, "indices", std::vector<int>{});
    std::vector<Line> lines;
    for (std::size_t i = 0; i < sources.size(); i++) {
        std::string key = std::to_string(indices.empty() ? static_cast<int>(i) + 1 : indices[i]);
        lines.push_back({key, sources[i], result.value(key, "")});
    }
    return lines;
}

void join_sentences(std::vector<Line>& lines, bool merge_numbers)
{
    for (std::size_t i = 0; i < lines.size(); i++) {
        const std::size_t first = i;
        while (i + 1 < lines.size() && !ends_sentence(lines[i].source) &&
               std::stoi(lines[i + 1].key) == std::stoi(lines[i].key) + 1) {
            lines[first].text = join_texts(lines[first].text, lines[++i].text);
            lines[i].text.clear();
        }
        if (merge_numbers && i > first) {
            lines[first].key += "-" + lines[i].key;
            lines.erase(lines.begin() + static_cast<std::ptrdiff_t>(first) + 1,
                        lines.begin() + static_cast<std::ptrdiff_t>(i) + 1);
            i = first;
        }
    }
}

}

std::string answer_as_model(const Json& order, const Json& result, const ModelHabits& habits)
{
    std::vector<Line> lines = lines_of(order, result);
    for (std::size_t i = 0; habits.echoes > 0 && i < lines.size(); i++)
        if (std::stoul(lines[i].key) % habits.echoes == 0)
            lines[i].text = lines[i].source;
    if (habits.joins || habits.merges_numbers)
        join_sentences(lines, habits.merges_numbers);
    if (habits.most_lines > 0 && lines.size() > habits.most_lines)
        lines.resize(habits.most_lines);
    if (habits.is_careless) {
        for (Line& line : lines)
            line.text = fmt::format("[{}] {}", line.key,
                                    replace_all(replace_all(line.text, "&", "&amp;"), "\n", "<br>"));
        std::ranges::reverse(lines);
    }
    JsonRecord answer = JsonRecord::object();
    for (const Line& line : lines)
        answer[line.key] = line.text;
    return json_text(answer);
}
