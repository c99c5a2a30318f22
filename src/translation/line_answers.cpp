#include "translation/line_answers.h"

#include <algorithm>
#include <numeric>
#include <set>

#include "base/numbers.h"
#include "base/text.h"
#include "language/sentences.h"
#include "language/words.h"
#include "subtitles/srt.h"

namespace {

// ---- One text ----

std::string without_foreign_marks(std::string text, const std::string& source)
{
    constexpr std::pair<const char*, const char*> MARKS[] = {
        {"\r\n", "\n"},  {"\r", "\n"},  {"<br>", "\n"},  {"<br/>", "\n"},  {"<br />", "\n"},
        {"\\n", "\n"},   {"\\N", "\n"}, {"&nbsp;", " "}, {"&quot;", "\""}, {"&#39;", "'"},
        {"&apos;", "'"}, {"&lt;", "<"}, {"&gt;", ">"},   {"&amp;", "&"},
    };
    for (auto [mark, meaning] : MARKS)
        if (!source.contains(mark)) // the film itself may speak of it
            text = replace_all(std::move(text), mark, meaning);
    return std::string(trim(text));
}

// As the lines before stand in the request: `[7] "Hello"`.
std::string without_frame(std::string_view text, std::string_view source)
{
    if (source.empty() || !is_alphanumeric(to_code_points(first_characters(source, 1)).front()))
        return std::string(text);
    if (std::size_t end = text.find(']');
        text.starts_with('[') && end != std::string_view::npos && end > 1 &&
        text.substr(1, end - 1).find_first_not_of("0123456789-") == text.npos)
        text = trim(text.substr(end + 1));
    if (text.size() > 2 && text.find('"') == 0 && text.find('"', 1) == text.size() - 1)
        text = text.substr(1, text.size() - 2);
    return std::string(text);
}

// ---- Joined sentences ----

// About the same for the same words in every language: a Chinese character says as much as some letters.
double length_of(std::string_view text)
{
    double length = 0;
    for (char32_t character : to_code_points(text))
        length += character >= U'\u2E80' ? 2.5 : 1;
    return length;
}

// Each line gets its share of the text; the last ones get nothing when it has too few words.
std::vector<std::string> lay_over_lines(const std::string& text, std::span<const double> lengths)
{
    constexpr std::size_t REACH = 3; // words
    const std::u32string characters = to_code_points(text);
    const double all = std::accumulate(lengths.begin(), lengths.end(), 0.0);
    double before = 0;
    std::vector<std::size_t> places;
    for (double length : lengths.first(lengths.size() - 1)) {
        before += length;
        places.push_back(saturate<std::size_t>(before / all * static_cast<double>(characters.size())));
    }
    std::vector<std::string> parts = cut_text(characters, likely_cuts(characters, places, REACH));
    parts.resize(lengths.size());
    return parts;
}

// The lines of one order, some of which have an answer.
class OrderedLines
{
public:
    OrderedLines(std::span<const std::string> texts, const std::vector<std::size_t>& lines,
                 const std::set<std::size_t>& silent, LineTexts& found)
        : m_texts(texts), m_lines(lines), m_silent(silent), m_found(found)
    {}

    bool has_text(std::size_t i) const { return i < m_lines.size() && m_found.contains(m_lines[i]); }

    void lay_out_joined_sentences()
    {
        constexpr double DOUBT = 200; // characters; fewer prove little
        double asked = 0, said = 0;   // where nobody can have taken a neighbour's words
        for (std::size_t i = 0; i < m_lines.size(); i++)
            if (has_text(i) && (i == 0 || has_text(i - 1)) && (i + 1 == m_lines.size() || has_text(i + 1))) {
                asked += length_of(source(i));
                said += length_of(m_found.at(m_lines[i]));
            }
        m_rate = std::clamp((said + DOUBT) / (asked + DOUBT), 0.75, 1.3);
        for (std::size_t first = 0; first < m_lines.size(); first++) {
            std::size_t end = first;
            while (end < m_lines.size() && !has_text(end))
                end++;
            if (end > first)
                find_words_of(first, end);
            first = end;
        }
    }

private:
    const std::string& source(std::size_t i) const { return m_texts[m_lines[i]]; }

    // How much longer a translation is than its own line accounts for.
    double surplus(std::size_t i) const
    {
        return has_text(i) ? length_of(m_found.at(m_lines[i])) - m_rate * length_of(source(i)) : -HUGE_VAL;
    }

    // How many of the lines from `first` to `end`, beside the holder, have their words in its text.
    std::size_t count_held(std::size_t holder, std::size_t first, std::size_t end) const
    {
        const bool is_before = holder < first;
        const double length = length_of(m_found.at(m_lines[holder]));
        double room = surplus(holder);
        for (std::size_t count = 0; count < end - first; count++) {
            const std::size_t i = is_before ? first + count : end - 1 - count;
            const double needed = m_rate * length_of(source(i));
            // No translation is as long as another. A sentence that goes on is rather joined than one that
            // ended, and a line with a blank answer than one without any, which may be cut off.
            const bool is_silent = m_silent.contains(m_lines[i]);
            double least = needed / (is_silent ? 4 : 2);
            if (ends_sentence(source(is_before ? i - 1 : i)))
                least += length / 10;
            else
                least -= length * (is_silent ? 0.3 : 0.1);
            if (room < least)
                return count;
            room -= needed;
        }
        return end - first;
    }

    // These lines have no text: does a neighbour's hold their words?
    void find_words_of(std::size_t first, std::size_t end)
    {
        std::size_t holders[] = {first - 1, end}; // none before the first line
        if (surplus(holders[0]) < surplus(holders[1]))
            std::ranges::reverse(holders);
        for (std::size_t holder : holders) {
            const std::size_t count = has_text(holder) ? count_held(holder, first, end) : 0;
            if (count == 0)
                continue;
            const std::size_t from = holder == end ? end - count : holder;
            std::vector<double> lengths;
            for (std::size_t i = from; i <= from + count; i++)
                lengths.push_back(length_of(source(i)));
            const std::vector<std::string> parts = lay_over_lines(m_found.at(m_lines[holder]), lengths);
            for (std::size_t i = from; i <= from + count; i++)
                m_found[m_lines[i]] = parts[i - from];
            (holder == end ? end : first) = holder == end ? from : from + count + 1;
            if (first == end)
                return;
        }
    }

    std::span<const std::string> m_texts;
    const std::vector<std::size_t>& m_lines;
    const std::set<std::size_t>& m_silent; // lines with a blank answer
    LineTexts& m_found;
    double m_rate = 1; // characters of an answer for each that was asked
};

}

Result<> order_lines(std::span<const std::string> texts, const std::vector<std::size_t>& lines,
                     const LineOrder& order, LineTexts& found)
{
    constexpr std::size_t MOST_REQUESTS = 10; // for what is left
    constexpr int MOST_IN_VAIN = 3;           // one after the other
    int in_vain = 0;
    std::vector<std::size_t> missing = lines;
    for (std::size_t line : lines)
        if (!has_words(texts[line]))
            found[line] = texts[line]; // "♪" is the same in every language
    std::set<std::size_t> silent;      // lines with a blank answer
    for (std::size_t portion : {lines.size(), std::size_t{20}, std::size_t{2}}) {
        if (missing.size() > MOST_REQUESTS * portion)
            break;
        silent.clear();
        for (std::size_t first = 0; first < missing.size() && in_vain < MOST_IN_VAIN; first += portion) {
            const std::size_t count = std::min(portion, missing.size() - first);
            const LineTexts answer = TRY(order(std::span(missing).subspan(first, count)));
            in_vain++;
            for (const auto& [line, text] : answer) {
                if (text.empty()) {
                    silent.insert(line);
                    continue;
                }
                found[line] = text;
                in_vain = 0;
            }
        }
        OrderedLines(texts, lines, silent, found).lay_out_joined_sentences();
        std::erase_if(missing, [&](std::size_t line) { return found.contains(line); });
    }
    // Asked again, the service still says nothing where it knows what to say beside it.
    std::vector<std::size_t> blank;
    for (std::size_t i = 0; i < lines.size(); i++)
        if (silent.contains(lines[i]) && !found.contains(lines[i]) &&
            ((i > 0 && found.contains(lines[i - 1])) ||
             (i + 1 < lines.size() && found.contains(lines[i + 1]))))
            blank.push_back(lines[i]);
    for (std::size_t line : blank)
        found[line].clear();
    return {};
}

LineTexts texts_of_lines(const TaskResult& answer, std::span<const std::string> texts,
                         std::span<const std::size_t> lines, std::span<const std::size_t> keys)
{
    constexpr const char* DIGITS = "0123456789";
    LineTexts found;
    for (const auto& [key, text] : answer) {
        // "12-13" are two lines that were joined.
        auto first = parse_number<std::size_t>(key.substr(0, key.find_first_not_of(DIGITS)));
        auto last = parse_number<std::size_t>(key.substr(key.find_last_not_of(DIGITS) + 1));
        for (std::size_t i = 0; first && last && i < lines.size(); i++) {
            const std::string& source = texts[lines[i]];
            if (keys[i] < *first || keys[i] > *last || !has_words(source))
                continue;
            if (keys[i] == *first)
                found[lines[i]] = without_frame(without_foreign_marks(text, source), source);
            else
                found.try_emplace(lines[i]);
        }
    }
    for (auto& [line, text] : found)
        if (!has_words(text)) // "..." for a line that was joined
            text.clear();
    return found;
}
