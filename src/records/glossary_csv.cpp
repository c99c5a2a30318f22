#include "records/glossary_csv.h"

#include <algorithm>
#include <optional>

#include "base/log.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::glossary";
constexpr std::string_view BYTE_ORDER_MARK = "\uFEFF";

constexpr std::string_view SOURCE_TITLES[] = {"source", "source term", "source_term", "term", "原文",
                                              "来源",   "來源",        "术语",        "術語"};
constexpr std::string_view TARGET_TITLES[] = {"target", "translation", "译文", "譯文"}; // their beginnings

using Fields = std::vector<std::string>;

struct Row {
    Fields fields;
    std::size_t end = 0; // where the next row begins
};

enum class Quotes { SpanLines, EndWithLine };

// Nothing when a quote that may span lines is never closed.
std::optional<Row> read_row(std::string_view text, std::size_t at, char separator, Quotes quotes)
{
    Row row{{""}, text.size()};
    bool in_quotes = false;
    bool spans_lines = false; // the open quote began its field: 5" is no such quote
    for (; at < text.size(); ++at) {
        char character = text[at];
        if (character == '\n' && !(in_quotes && spans_lines)) {
            row.end = at + 1;
            break;
        }
        if (character == '"' && in_quotes && text.substr(at + 1).starts_with('"')) {
            row.fields.back() += text[++at];
        } else if (character == '"') {
            in_quotes = !in_quotes;
            spans_lines = quotes == Quotes::SpanLines && trim(row.fields.back()).empty();
        } else if (character == separator && !in_quotes) {
            row.fields.emplace_back();
        } else {
            row.fields.back() += character;
        }
    }
    if (in_quotes && spans_lines)
        return {};
    for (std::string& field : row.fields)
        field = std::string(trim(field));
    return row;
}

// A quote that nothing closes must not swallow the rest of the file: it then reaches to the line's end.
Row read_row(std::string_view text, std::size_t at, char separator)
{
    std::optional<Row> row = read_row(text, at, separator, Quotes::SpanLines);
    return row ? *std::move(row) : *read_row(text, at, separator, Quotes::EndWithLine);
}

// Spreadsheets of many countries write semicolons, since the comma is in their numbers; others write tabs.
// The one under which most of the first rows have as many fields as the first.
char separator_of(std::string_view text)
{
    constexpr int LOOKED_AT = 50;
    char best = ',';
    int most = 0;
    for (char separator : {'\t', ',', ';'}) {
        std::size_t at = text.size() - trim_start(text).size(), width = 0;
        int alike = 0;
        for (int rows = 0; rows < LOOKED_AT && at < text.size(); ++rows) {
            auto [fields, end] = read_row(text, at, separator);
            if (width == 0)
                width = fields.size();
            if (width > 1 && fields.size() == width)
                ++alike;
            at = end;
        }
        if (alike > most) {
            most = alike;
            best = separator;
        }
    }
    return best;
}

bool is_title_row(const Fields& fields)
{
    if (std::ranges::find(SOURCE_TITLES, to_lower(fields[0])) != std::end(SOURCE_TITLES))
        return true;
    const std::string second = fields.size() > 1 ? to_lower(fields[1]) : "";
    return std::ranges::any_of(TARGET_TITLES,
                               [&](std::string_view title) { return second.starts_with(title); });
}

bool has_value(const Fields& fields, std::size_t index, std::initializer_list<std::string_view> values)
{
    return index < fields.size() && std::ranges::find(values, to_lower(fields[index])) != values.end();
}

std::string quoted(const std::string& term)
{
    if (term.find_first_of(",\"\n") == std::string::npos)
        return term;
    return '"' + replace_all(term, "\"", "\"\"") + '"';
}

}

std::vector<GlossaryEntry> parse_glossary_csv(std::string_view text)
{
    if (text.starts_with(BYTE_ORDER_MARK))
        text.remove_prefix(BYTE_ORDER_MARK.size());
    char separator = separator_of(text);
    std::vector<GlossaryEntry> entries;
    std::size_t line = 1;
    for (std::size_t at = 0; at < text.size();) {
        auto [fields, end] = read_row(text, at, separator);
        std::string_view row = text.substr(at, end - at);
        bool is_title = at == 0 && is_title_row(fields);
        if (fields.size() >= 2 && !is_title)
            entries.push_back({.source = fields[0],
                               .target = fields[1],
                               .case_sensitive = has_value(fields, 2, {"true", "1", "yes"}),
                               .whole_word = !has_value(fields, 3, {"false", "0", "no"})});
        else if (!is_title && !trim(row).empty())
            log_warn(LOG, "[Glossary] CSV line {} skipped (need at least 2 columns): {}", line, trim(row));
        line += static_cast<std::size_t>(std::ranges::count(row, '\n'));
        at = end;
    }
    return entries;
}

std::string glossary_csv_text(std::span<const GlossaryEntry> entries)
{
    std::string text = "source,target,case_sensitive,whole_word";
    for (const GlossaryEntry& entry : entries)
        text += fmt::format("\n{},{},{},{}", quoted(entry.source), quoted(entry.target), entry.case_sensitive,
                            entry.whole_word);
    return text;
}
