#include "language/sentences.h"

#include <algorithm>
#include <span>

#include <unicode/uchar.h>

#include "base/text.h"
#include "language/scripts.h"

namespace {

// Before a name or a number; as they are written, so that "2 st." and "i maj." still end sentences.
constexpr std::u32string_view ABBREVIATIONS[] = {
    // clang-format off
    U"Adm", U"Av", U"Avv", U"Capt", U"Col", U"Dhr", U"Dl", U"Doç", U"Dr", U"Dra", U"EE", U"Frl", U"Gen", U"Gov",
    U"Hr", U"Hrn", U"Ing", U"Kl", U"Lt", U"Maj", U"Mevr", U"Mlle", U"Mme", U"Mr", U"Mrs", U"Ms", U"Mt", U"Mw", U"Np",
    U"Nr", U"Prof", U"Sgt", U"Sig", U"Sr", U"Sra", U"Srta", U"St", U"TS", U"Ul", U"Проф",
    U"avv", U"bijv", U"bl.a", U"bzw", U"ca", U"d.h", U"dott", U"dr", U"dra", U"e.g", U"f.eks", U"hr", U"i.e", U"ing",
    U"kl", U"np", U"nr", U"prof", U"sig", U"sr", U"sra", U"t.ex", U"tzn", U"tzv", U"ul", U"vs", U"z.B",
    U"κ", U"κα", U"проф", U"т.е", U"т.к", U"ул", U"د", U"डॉ", U"ডা", U"ดร",
    // clang-format on
};
// German writes ordinals like the end of a sentence and nouns like a beginning: "im 3. Stock", "4. April".
constexpr std::u32string_view BEFORE_ORDINALS[] = {U"der", U"die", U"das", U"dem", U"den", U"des",
                                                   U"im",  U"zum", U"zur", U"vom", U"beim"};
constexpr std::u32string_view BEHIND_ORDINALS[] = {
    U"Januar", U"Februar",   U"März",    U"April",    U"Mai",      U"Juni", U"Juli",
    U"August", U"September", U"Oktober", U"November", U"Dezember", U"Tag"};

bool is_lower(char32_t c)
{
    return u_isULowercase(static_cast<UChar32>(c));
}
bool is_upper(char32_t c)
{
    return u_isUUppercase(static_cast<UChar32>(c));
}
bool is_digit(char32_t c)
{
    return u_isdigit(static_cast<UChar32>(c));
}
bool is_greek(char32_t c)
{
    return c >= U'Α' && c <= U'ώ';
}
bool is_mark(char32_t c)
{
    return c == U'…' || u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_TERMINAL_PUNCTUATION);
}
bool is_one_of(std::span<const std::u32string_view> words, std::u32string_view word)
{
    return std::ranges::find(words, word) != words.end();
}

std::u32string_view without_blanks(std::u32string_view text)
{
    while (!text.empty() && is_white_space(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && is_white_space(text.back()))
        text.remove_suffix(1);
    return text;
}
std::u32string_view first_word(std::u32string_view text)
{
    auto end = std::ranges::find_if_not(text, is_alphanumeric);
    return text.substr(0, static_cast<std::size_t>(end - text.begin()));
}
// With the dots and vowel signs that it holds.
std::u32string_view last_word(std::u32string_view text)
{
    std::size_t begin = text.size();
    while (begin > 0 && (is_alphanumeric(text[begin - 1]) || text[begin - 1] == U'.' ||
                         u_charType(static_cast<UChar32>(text[begin - 1])) == U_COMBINING_SPACING_MARK))
        begin--;
    return text.substr(begin);
}

// Marks that stand together, and the text around them.
struct Marks {
    std::u32string_view before; // what there is of the sentence
    std::u32string_view marks;
    std::u32string_view quotes; // that close behind them
    std::u32string_view behind;
    bool has_capitals; // as some texts have not, but for the first letter
};

// "3.5", "12:30", "example.com", but not "你好,我" or "What?Now"
bool are_in_word(const Marks& at)
{
    if (at.before.empty() || at.behind.empty())
        return false;
    const char32_t last = at.before.back(), next = at.behind.front();
    auto is_plain = [](char32_t c) { return is_digit(c) || is_lower(c) || is_upper(c); };
    return (is_digit(last) && is_digit(next)) ||
           ((at.marks == U"." || at.marks == U":") && is_plain(last) && is_plain(next));
}

// Does the full stop belong to the word before it?
bool end_abbreviation(const Marks& at)
{
    const std::u32string_view word = last_word(at.before), behind = without_blanks(at.behind);
    if (word.empty() || behind.empty() || is_one_of(ABBREVIATIONS, word))
        return is_one_of(ABBREVIATIONS, word);
    const std::u32string_view before = without_blanks(at.before.substr(0, at.before.size() - word.size()));
    const bool begins_sentence = std::ranges::none_of(before, is_alphanumeric);
    if (std::ranges::all_of(word, is_digit)) // "1. Open the lid", "Im 3. Stock"
        return word.size() <= 2 &&
               (begins_sentence || is_one_of(BEHIND_ORDINALS, first_word(behind)) ||
                is_one_of(BEFORE_ORDINALS, to_code_points(to_lower(to_utf8(last_word(before))))));
    if (word == U"No") // "We live at No. 5"
        return !begins_sentence && is_digit(behind.front());
    // "J. K.", "z. B."; but "You and I.", "É.", "Это Я.", "O."
    const bool is_initial = word.size() == 1 || word[word.size() - 2] == U'.';
    const bool is_in_row = behind.size() > 1 && behind[1] == U'.';
    return is_initial &&
           (is_in_row || (is_upper(word.back()) && !std::u32string_view(U"IÉOЯ").contains(word.back())));
}

bool end_sentence(const Marks& at)
{
    auto is_end = [&](char32_t c) {
        return c == U'…' || c == U'។' || u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_S_TERM) ||
               (c == U';' && std::ranges::any_of(at.before, is_greek)); // their question mark
    };
    if (std::ranges::none_of(at.marks, is_end) || are_in_word(at))
        return false;
    auto next = std::ranges::find_if(at.behind, is_alphanumeric);
    const bool goes_on = next != at.behind.end() && is_lower(*next);
    // "Stop!" he said. 「待って！」と彼は言った。 "멈춰!"라고 했다.
    if (!at.quotes.empty() &&
        (goes_on || at.behind.starts_with(U'と') || (!at.behind.empty() && is_hangul(at.behind.front()))))
        return false;
    if (at.marks == U".")
        return !(goes_on && (at.has_capitals || (!at.before.empty() && is_digit(at.before.back())))) &&
               !end_abbreviation(at);
    return !goes_on || !std::u32string_view(U".…").contains(at.marks.back()); // "I… he left."
}

std::size_t count_closing_quotes(std::u32string_view text)
{
    std::size_t count = 0;
    for (; count < text.size(); count++) {
        const char32_t c = text[count];
        const auto type = u_charType(static_cast<UChar32>(c));
        // German and Danish close with what opens elsewhere.
        const bool may_open = type == U_INITIAL_PUNCTUATION || c == U'"' || c == U'\'';
        if (type != U_END_PUNCTUATION && type != U_FINAL_PUNCTUATION &&
            !(may_open && (count + 1 == text.size() || !is_alphanumeric(text[count + 1]))))
            break;
    }
    // French has a blank before it.
    const std::u32string_view rest = without_blanks(text.substr(count));
    if (rest == U"»" || (rest.starts_with(U'»') && is_white_space(rest[1])))
        count = text.find(U'»', count) + 1;
    return count;
}

enum class Unit { Sentence, Clause };

std::vector<std::size_t> ends_of(Unit unit, std::u32string_view text)
{
    const bool has_capitals = std::ranges::count_if(text, is_upper) > 1;
    std::vector<std::size_t> ends;
    std::size_t sentence = 0; // where it begins
    for (std::size_t begin = 0, end = 0; begin < text.size(); begin = std::max(end, begin + 1)) {
        if (!is_mark(text[begin]))
            continue;
        std::size_t quotes = begin;
        while (quotes < text.size() && is_mark(text[quotes]))
            quotes++;
        end = quotes + count_closing_quotes(text.substr(quotes));
        const Marks marks{text.substr(sentence, begin - sentence), text.substr(begin, quotes - begin),
                          text.substr(quotes, end - quotes), text.substr(end), has_capitals};
        const bool is_sentence = end_sentence(marks);
        if (is_sentence || (unit == Unit::Clause && marks.marks != U"." && !are_in_word(marks)))
            ends.push_back(end);
        if (is_sentence)
            sentence = end;
    }
    return ends;
}

}

std::vector<std::size_t> sentence_ends(std::u32string_view text)
{
    return ends_of(Unit::Sentence, text);
}

bool ends_sentence(std::string_view text)
{
    const std::u32string characters = to_code_points(trim(text));
    const std::vector<std::size_t> ends = sentence_ends(characters);
    return !ends.empty() && ends.back() == characters.size();
}

std::vector<std::size_t> clause_ends(std::u32string_view text)
{
    std::vector<std::size_t> ends = ends_of(Unit::Clause, text);
    for (std::size_t at = 1; at + 1 < text.size(); at++)
        if (is_white_space(text[at]) && is_written_without_blanks(text[at - 1]) &&
            is_written_without_blanks(text[at + 1]))
            ends.push_back(at);
    std::ranges::sort(ends);
    return ends;
}

std::string join_texts(std::string_view before, std::string_view after)
{
    before = trim(before);
    after = trim(after);
    if (before.empty() || after.empty())
        return std::string(before) + std::string(after);
    const char32_t last = to_code_points(before).back(), first = to_code_points(after).front();
    auto is_wide = [](char32_t c) {
        return is_chinese_or_kana(c) || (c >= 0x3000 && c <= 0x303F) || (c >= 0xFF00 && c <= 0xFF65);
    };
    const bool has_no_blanks = is_wide(last) || is_wide(first) ||
                               (is_written_without_blanks(last) && is_written_without_blanks(first));
    const bool is_mark = u_hasBinaryProperty(static_cast<UChar32>(first), UCHAR_TERMINAL_PUNCTUATION);
    return std::string(before) + (has_no_blanks || is_mark ? "" : " ") + std::string(after);
}
