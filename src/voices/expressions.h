// How a language speaks what is written in figures. Its grammar is a table of whole expressions ("$3.5M",
// "9:30am", "第2个"); at each place the first that fits is spoken. What none of them knows stays as written:
// speech models read figures well enough, but cannot undo a wrong word.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <unicode/rbnf.h>
#include <unicode/regex.h>

// An expression found in a text.
class Written
{
public:
    explicit Written(const icu::RegexMatcher& match) : m_match(match) {}
    std::string whole() const;
    // What the group "(?<name>...)" of the pattern matched; empty where it had no part in it.
    std::string operator[](const char* group) const;

private:
    const icu::RegexMatcher& m_match;
};

struct Expression {
    // ICU's, with the grammar's names in braces: "{NUMBER} ?%". Words, addresses and longer numbers around it
    // are kept out already.
    std::string_view pattern;
    std::string (*spoken)(const Written& written) = nullptr; // none: it stays as written
};

struct Definition {
    std::string_view name; // "{NUMBER}"
    std::string pattern;   // may have names that are defined below it
};

class Grammar
{
public:
    Grammar(std::span<const Definition> definitions, std::span<const Expression> expressions);
    std::string speak(std::string_view text) const; // throws when ICU has no memory for it

private:
    struct Rule {
        std::unique_ptr<icu::RegexPattern> pattern;
        std::string (*spoken)(const Written&);
    };
    std::vector<Rule> m_rules;
};

// Whole numbers in words, by the rules that ICU has for a language.
class NumberWords
{
public:
    NumberWords(const char* language, const char* usual_kind);
    std::string operator()(std::string_view digits) const { return spell(digits, m_usual_kind); }
    std::string spell(std::string_view digits, const char* kind) const; // also "1,200", "1 200"
    // One after the other, as in a telephone number.
    std::string each(std::string_view digits, std::string_view between) const;

private:
    const char* m_usual_kind;
    std::unique_ptr<icu::RuleBasedNumberFormat> m_format;
};

const Grammar& english_grammar();
const Grammar& chinese_grammar();

// "km|kg|..." for a pattern, out of the first column of a table.
template <class Table>
std::string any_of_written(const Table& table)
{
    std::string pattern;
    for (const auto& row : table)
        (pattern += pattern.empty() ? "" : "|") += "\\Q" + std::string(row.written) + "\\E";
    return pattern;
}
