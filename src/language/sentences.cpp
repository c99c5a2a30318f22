#include "language/sentences.h"

#include <algorithm>

#include <unicode/uchar.h>

#include "base/text.h"
#include "language/scripts.h"

namespace {

// Before a name or a number; as they are written, so that "2 st." and "i maj." still end sentences.
constexpr std::u32string_view ABBREVIATIONS[] = {
    // clang-format off
    U"Adm", U"Avv", U"Capt", U"Col", U"Dhr", U"Dl", U"Doç", U"Dr", U"Dra", U"EE", U"Frl", U"Gen", U"Gov", U"Hr",
    U"Hrn", U"Ing", U"Lt", U"Maj", U"Mevr", U"Mlle", U"Mme", U"Mr", U"Mrs", U"Ms", U"Mt", U"Nr", U"Prof", U"Sgt",
    U"Sig", U"Sr", U"Sra", U"Srta", U"St", U"TS", U"Проф",
    U"avv", U"bijv", U"bl.a", U"bzw", U"ca", U"d.h", U"dott", U"dr", U"dra", U"e.g", U"f.eks", U"hr", U"i.e", U"ing",
    U"nr", U"prof", U"sig", U"sr", U"sra", U"t.ex", U"tzn", U"tzv", U"vs", U"z.B", U"κ", U"κα", U"проф", U"т.е", U"т.к",
    U"ул", U"د", U"डॉ", U"ডা", U"ดร",
    // clang-format on
};
// German ordinals are written like the end of a sentence, and German nouns like its beginning.
constexpr std::u32string_view ORDINAL_NOUNS[] = {
    U"Januar",    U"Februar", U"März",     U"April",    U"Mai",         U"Juni",      U"Juli",  U"August",
    U"September", U"Oktober", U"November", U"Dezember", U"Jahrhundert", U"Weltkrieg", U"Stock", U"Klasse",
};

bool is_lower(char32_t c)
{
    return u_isULowercase(static_cast<UChar32>(c));
}
bool is_upper(char32_t c)
{
    return u_isUUppercase(static_cast<UChar32>(c));
}
bool is_cased(char32_t c)
{
    return is_lower(c) || is_upper(c);
}
bool is_digit(char32_t c)
{
    return u_isdigit(static_cast<UChar32>(c));
}
bool is_dot(char32_t c)
{
    return c == U'.' || c == U'…' || c == U'．';
}

// Reads the marks of a text, one run such as `?!"` after the other.
class Marks
{
public:
    explicit Marks(std::u32string_view text)
        : m_text(text),
          m_is_greek(std::ranges::any_of(text, [](char32_t c) { return c >= 0x391 && c <= 0x3C9; })),
          m_has_capitals(std::ranges::count_if(text, is_upper) > 1)
    {}

    bool next()
    {
        m_begin = m_end;
        while (m_begin < m_text.size() && !is_mark(m_text[m_begin]))
            m_begin++;
        m_end = m_begin;
        while (m_end < m_text.size() && is_mark(m_text[m_end]))
            m_end++;
        m_marks = m_text.substr(m_begin, m_end - m_begin);
        const std::size_t end_of_marks = m_end;
        while (m_end < m_text.size() && is_closing(m_end))
            m_end++;
        // French has a blank before it.
        if (std::size_t quote = first_visible(m_end);
            quote < m_text.size() && m_text[quote] == U'»' && !is_visible(quote + 1))
            m_end = quote + 1;
        m_is_quoted = m_end > end_of_marks;
        m_follower = first_visible(m_end);
        return !m_marks.empty();
    }
    std::size_t end() const { return m_end; }

    bool end_sentence() const
    {
        if (std::ranges::none_of(m_marks, [&](char32_t c) { return is_sentence_end(c); }) || is_in_word())
            return false;
        const bool goes_on = is_lower(first_letter_behind());
        // "Stop!" he said. 「待って！」と彼は言った。 "멈춰!"라고 했다.
        if (m_is_quoted &&
            (goes_on || (m_end < m_text.size() && (m_text[m_end] == U'と' || is_hangul(m_text[m_end])))))
            return false;
        if (!is_dot(m_marks.back()))
            return true;
        if (m_marks != U".")
            return !goes_on;
        // Some texts have no capitals but the first.
        const bool is_number = m_begin > 0 && is_digit(m_text[m_begin - 1]);
        return !(goes_on && (m_has_capitals || is_number)) && !is_part_of_name();
    }
    bool end_clause() const { return m_marks != U"." && !is_in_word(); }

private:
    bool is_visible(std::size_t at) const { return at < m_text.size() && !is_white_space(m_text[at]); }
    std::size_t first_visible(std::size_t at) const
    {
        while (at < m_text.size() && is_white_space(m_text[at]))
            at++;
        return at;
    }
    bool is_closing(std::size_t at) const
    {
        const char32_t c = m_text[at];
        const auto type = u_charType(static_cast<UChar32>(c));
        if (type == U_END_PUNCTUATION || type == U_FINAL_PUNCTUATION)
            return true;
        // German and Danish close with what opens elsewhere.
        return (type == U_INITIAL_PUNCTUATION || c == U'"' || c == U'\'') &&
               (at + 1 == m_text.size() || !is_alphanumeric(m_text[at + 1]));
    }
    static bool is_mark(char32_t c)
    {
        return c == U'…' || u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_TERMINAL_PUNCTUATION);
    }
    bool is_sentence_end(char32_t c) const
    {
        return c == U'…' || c == U'។' || (m_is_greek && c == U';') ||
               u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_S_TERM);
    }

    // "3.5", "12:30", "example.com", but not "你好,我" or "What?Now".
    bool is_in_word() const
    {
        if (m_begin == 0 || m_end == m_text.size())
            return false;
        const char32_t before = m_text[m_begin - 1], after = m_text[m_end];
        if (is_digit(before) && is_digit(after))
            return true;
        return m_marks.size() == 1 && (m_marks == U"." || m_marks == U":") &&
               (is_cased(before) || is_digit(before)) && (is_cased(after) || is_digit(after));
    }
    char32_t first_letter_behind() const
    {
        std::size_t at = m_follower;
        while (at < m_text.size() && !is_alphanumeric(m_text[at]))
            at++;
        return at < m_text.size() ? m_text[at] : U'\0';
    }

    // "Mr.", "J. K.", "24." before "Dezember"
    bool is_part_of_name() const
    {
        std::size_t begin = m_begin;
        while (begin > 0 && (is_alphanumeric(m_text[begin - 1]) || m_text[begin - 1] == U'.' ||
                             u_charType(static_cast<UChar32>(m_text[begin - 1])) == U_COMBINING_SPACING_MARK))
            begin--;
        const std::u32string_view word = m_text.substr(begin, m_begin - begin);
        if (word.empty())
            return false;
        if (std::ranges::find(ABBREVIATIONS, word) != std::end(ABBREVIATIONS))
            return true;
        const std::u32string_view rest = m_text.substr(m_follower);
        if (std::ranges::all_of(word, is_digit))
            return word.size() <= 2 && std::ranges::any_of(ORDINAL_NOUNS, [&](std::u32string_view noun) {
                       return rest.starts_with(noun);
                   });
        // "J. K.", "z. B."; but "You and I.", "É.", "Это Я."
        const char32_t letter = word.back();
        const bool is_alone = word.size() == 1 || word[word.size() - 2] == U'.';
        const bool is_in_row = rest.size() > 1 && rest[1] == U'.';
        return is_alone && !rest.empty() && !std::u32string_view(U"IÉЯ").contains(letter) &&
               (is_in_row || is_upper(letter));
    }

    std::u32string_view m_text;
    bool m_is_greek; // whose question mark is a semicolon
    bool m_has_capitals;
    std::u32string_view m_marks;
    std::size_t m_begin = 0, m_end = 0; // with closing quotes
    std::size_t m_follower = 0;         // the first visible character behind
    bool m_is_quoted = false;
};

}

std::vector<std::size_t> sentence_ends(std::u32string_view text)
{
    std::vector<std::size_t> ends;
    for (Marks marks(text); marks.next();)
        if (marks.end_sentence())
            ends.push_back(marks.end());
    return ends;
}

bool ends_sentence(std::string_view text)
{
    const std::u32string characters = to_code_points(trim(text));
    const std::vector<std::size_t> ends = sentence_ends(characters);
    return !ends.empty() && ends.back() == characters.size();
}

std::vector<std::size_t> clause_ends(std::u32string_view text)
{
    std::vector<std::size_t> ends;
    for (Marks marks(text); marks.next();)
        if (marks.end_sentence() || marks.end_clause())
            ends.push_back(marks.end());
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
