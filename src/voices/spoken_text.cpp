/*
 * Turns a subtitle's text into what a speech model is given, and cuts long texts into pieces.
 * prepare_spoken_text() runs three steps whose order matters: numbers are written out, then
 * punctuation is cleaned, then the start and end of the line are put right.
 * split_text_for_synthesis() and halve_text() work apart from that and return the text whole where
 * no cut is needed or possible. The work is done on code points, so a position is a character and
 * no cut falls inside a UTF-8 sequence.
 */
#include "voices/spoken_text.h"

#include <algorithm>

#include "base/text.h"
#include "language/scripts.h"
#include "language/sentences.h"
#include "language/words.h"
#include "voices/text_normalizer.h"

namespace {

constexpr std::u32string_view SENTENCE_ENDS = U"!.;?！；？。";
constexpr std::u32string_view CLOSING_MARKS = U"，。！？；：、”’」』】）》"; // no blank before them
constexpr std::u32string_view OPENING_MARKS = U"（【「『《“‘";               // none after these
constexpr std::u32string_view CJK_TRAILING_MARKS = U"、。〈〉《》「」『』【】！（），：；？–—…·";
constexpr std::u32string_view LEADING_MARKS = U".…。";
constexpr std::u32string_view SPOKEN_SIGNS = U"+%$€£°#&@="; // at the end of "C++", "50%"
constexpr std::u32string_view INVISIBLE = U"\u00AD\u200B\u200C\u200D\uFEFF";

constexpr std::size_t SHORT_TEXT = 50; // characters; is spoken in one piece
constexpr std::size_t LONGEST_PIECE = 150;

struct BracketPair {
    char32_t open, close;
};
// Round brackets are not among them and stay as they are.
constexpr BracketPair BRACKET_PAIRS[] = {
    {U'[', U']'}, {U'{', U'}'}, {U'【', U'】'}, {U'『', U'』'}, {U'「', U'」'}};

bool is_one_of(std::u32string_view marks, char32_t c)
{
    return marks.find(c) != marks.npos;
}
bool is_ascii_digit(char32_t c)
{
    return c >= U'0' && c <= U'9';
}
bool is_ascii_letter(char32_t c)
{
    return (c >= U'a' && c <= U'z') || (c >= U'A' && c <= U'Z');
}
bool is_ascii_word(char32_t c)
{
    return is_ascii_letter(c) || is_ascii_digit(c);
}
bool is_ascii_punctuation_char(char32_t c)
{
    return c > U' ' && c < 0x7F && !is_ascii_word(c);
}
// The search goes on behind the inserted text, so it ends even when `to` contains `from`.
void replace_every(std::u32string& text, std::u32string_view from, std::u32string_view to)
{
    for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
        text.replace(at, from.size(), to);
}
// One pass does not do: "！！！" becomes "！！" in the first and "！" in the second. `to` must not
// contain `from`, or this would not end.
void replace_until_none(std::u32string& text, std::u32string_view from, std::u32string_view to)
{
    while (text.find(from) != text.npos)
        replace_every(text, from, to);
}

// A tab separates words and becomes a blank. Line breaks stay for now; tidy_tts_text() turns them
// into blanks.
std::u32string visible_characters(std::string_view text)
{
    std::u32string visible;
    for (char32_t c : to_code_points(text)) {
        bool is_control = c < 0x20 || (c >= 0x7F && c < 0xA0);
        if (c == U'\t')
            visible += U' ';
        else if ((!is_control || c == U'\n') && !is_one_of(INVISIBLE, c))
            visible += c;
    }
    return visible;
}

// "Wait..." ends with one stop, "3...2" has one between two words, "What...?" has a mark already.
std::u32string end_ellipses(std::u32string_view text, char32_t stop)
{
    std::u32string ended;
    for (std::size_t i = 0; i < text.size();) {
        const std::size_t end = std::min(text.find_first_not_of(LEADING_MARKS, i), text.size());
        // A single "." or "。" is copied, which keeps "3.5" whole. Two or more marks, or one "…",
        // count as an ellipsis.
        if (end < i + 2 && text[i] != U'…') {
            ended += text[i++];
            continue;
        }
        const bool has_mark = (i > 0 && is_one_of(U"?!,？！，", text[i - 1])) ||
                              (end < text.size() && is_one_of(U"?!,？！，", text[end]));
        if (!has_mark)
            ended += stop;
        // "3...2" becomes "3. 2"; without the blank it would read as the decimal number 3.2. The
        // Chinese stop needs none.
        if (stop == U'.' && end < text.size() && is_alphanumeric(text[end]))
            ended += U' ';
        i = end;
    }
    return ended;
}

// Replacing both marks of a pair is what brings the loop to its end. Nested ones all become
// quotes: "[a [b] c]" turns first into "a [b" c] and then into "a "b" c". A bracket without its
// partner stays.
void quote_asides(std::u32string& text)
{
    for (auto [open, close] : BRACKET_PAIRS) {
        std::size_t begin = 0, end = 0;
        while ((begin = text.find(open)) != text.npos && (end = text.find(close, begin)) != text.npos)
            text[begin] = text[end] = U'"';
    }
}

// Does the Latin run at `at`, seen in the direction of `step`, need a blank beside Chinese? Words do, "3.5"
// does, "2024" does not.
bool latin_run_qualifies(std::u32string_view text, std::size_t at, int step)
{
    bool has_inner_mark = false;
    for (; at < text.size(); at += step) { // below 0 it wraps around
        char32_t c = text[at];
        if (is_ascii_letter(c))
            return true;
        if (!is_ascii_digit(c) && !is_one_of(U"+-./:_", c))
            break;
        // Looks to the right even when the run is read leftwards, so the point in "3.5" is
        // recognised from either side.
        if ((c == U'.' || c == U'/') && at + 1 < text.size() && is_ascii_word(text[at + 1]))
            has_inner_mark = true;
    }
    return has_inner_mark;
}

// "用iPhone拍" becomes "用 iPhone 拍", while "在2024年" stays as it is.
std::u32string part_scripts(std::u32string_view text)
{
    std::u32string parted;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (i > 0 &&
            ((is_ascii_word(text[i]) && is_chinese_or_kana(text[i - 1]) && latin_run_qualifies(text, i, 1)) ||
             (is_chinese_or_kana(text[i]) && is_ascii_word(text[i - 1]) &&
              latin_run_qualifies(text, i - 1, -1))))
            parted += U' ';
        parted += text[i];
    }
    return parted;
}

// Sees only the direct neighbours of a blank, so runs of blanks must have been reduced to one
// before. "你好 ，" becomes "你好，".
std::u32string without_blanks_at_marks(std::u32string_view text)
{
    std::u32string kept;
    for (std::size_t i = 0; i < text.size(); ++i) {
        bool before_mark = i + 1 < text.size() && is_one_of(CLOSING_MARKS, text[i + 1]);
        bool after_mark = i > 0 && is_one_of(OPENING_MARKS, text[i - 1]);
        if (text[i] != U' ' || !(before_mark || after_mark))
            kept += text[i];
    }
    return kept;
}

// `text` must not be empty. "你好，" becomes "你好。", the comma giving way to the stop; "50%" keeps its
// sign and becomes "50%。"; a text that ends with "好。”" is finished already.
std::string end_cjk_sentence(std::u32string text)
{
    char32_t last = text.back();
    if (is_one_of(SENTENCE_ENDS, last))
        return to_utf8(text);
    bool quote_has_end =
        is_one_of(U"\"”’", last) && text.size() > 1 && is_one_of(SENTENCE_ENDS, text[text.size() - 2]);
    if (quote_has_end)
        return to_utf8(text);
    if (last != U'"' && !is_one_of(SPOKEN_SIGNS, last) &&
        (is_ascii_punctuation_char(last) || is_one_of(CJK_TRAILING_MARKS, last)))
        text.pop_back();
    return to_utf8(text + U'。');
}

std::size_t word_count(std::u32string_view text)
{
    std::size_t words = 0;
    for (std::size_t i = 0; i < text.size(); ++i)
        words += !is_white_space(text[i]) && (i == 0 || is_white_space(text[i - 1]));
    return words;
}

// Cut at as few of the places as keep the pieces short.
std::vector<std::string> fill_pieces(std::u32string_view text, std::vector<std::size_t> places)
{
    // The end of the text counts as a place too, so the last stretch is measured like the others.
    places.push_back(text.size());
    std::vector<std::size_t> cuts;
    std::size_t begin = 0, last = 0;
    for (std::size_t place : places) {
        // With places at 60, 120, 200 and 260, the stretch up to 200 is too long, so the cut goes
        // to 120, and the remaining 140 characters fit. A stretch without a place inside it stays
        // whole, however long.
        if (place - begin > LONGEST_PIECE && last > begin) {
            cuts.push_back(last);
            begin = last;
        }
        last = place;
    }
    return cut_text(text, cuts);
}

}

std::string clean_tts_punctuation(std::string_view original)
{
    std::u32string text = visible_characters(original);
    // One Chinese or kana character anywhere decides the stop for the whole text.
    text = end_ellipses(text, std::ranges::any_of(text, is_chinese_or_kana) ? U'。' : U'.');
    for (std::u32string_view mark : {U"！", U"？", U"，", U","})
        replace_until_none(text, std::u32string(mark) + std::u32string(mark), mark);
    replace_every(text, U"！？", U"？！");
    quote_asides(text);
    // This may add blanks beside existing ones, so it runs before blanks are reduced, and the
    // removal at marks comes after both.
    text = part_scripts(text);
    replace_until_none(text, U"  ", U" ");
    return std::string(trim(to_utf8(without_blanks_at_marks(text))));
}

std::string tidy_tts_text(std::string_view original)
{
    std::u32string text = to_code_points(trim(original));
    std::ranges::replace_if(
        text, [](char32_t c) { return c == U'\r' || c == U'\n'; }, U' ');
    replace_until_none(text, U"  ", U" ");
    std::u32string_view begun = text;
    auto begins_with_decimal = [&] { return begun.size() > 1 && is_ascii_digit(begun[1]); }; // ".5"
    // "... well" loses its dots and the blank after them, but ".5" keeps its point.
    while (!begun.empty() && is_one_of(LEADING_MARKS, begun.front()) && !begins_with_decimal()) {
        begun.remove_prefix(1);
        while (!begun.empty() && is_white_space(begun.front()))
            begun.remove_prefix(1);
    }
    // A text of nothing but such marks is left as it was instead of becoming empty.
    if (!begun.empty())
        text = std::u32string(begun);
    if (text.empty())
        return {};
    if (std::ranges::any_of(text, is_chinese_or_kana))
        return end_cjk_sentence(std::move(text));

    std::string first = to_utf8(text.substr(0, 1));
    std::string line = (to_lower(first) == first ? to_upper(first) : first) + to_utf8(text.substr(1));
    // "Hello" and "C++" get a full stop; a line that ends with other punctuation, even a comma,
    // gets nothing more.
    if (is_alphanumeric(text.back()) || is_one_of(SPOKEN_SIGNS, text.back()))
        line += '.';
    // Fewer than five words count as short: "yes" becomes "Yes." behind eight blanks.
    return word_count(text) < 5 ? std::string(8, ' ') + line : line;
}

std::string prepare_spoken_text(std::string_view text, std::string_view language)
{
    return tidy_tts_text(clean_tts_punctuation(normalize_tts_text(text, language)));
}

// Sentences are gathered into pieces first. Only a piece that is still over 150 characters, such
// as one long sentence, is cut again at its clauses, and where it has none it stays too long.
std::vector<std::string> split_text_for_synthesis(std::string_view original)
{
    const std::u32string text = to_code_points(original);
    if (text.size() <= SHORT_TEXT)
        return {std::string(original)};
    std::vector<std::string> pieces;
    for (std::string& sentences : fill_pieces(text, sentence_ends(text)))
        if (const std::u32string characters = to_code_points(sentences); characters.size() > LONGEST_PIECE)
            std::ranges::move(fill_pieces(characters, clause_ends(characters)), std::back_inserter(pieces));
        else if (!sentences.empty())
            pieces.push_back(std::move(sentences));
    // With fewer than two pieces the original string is returned, not a rebuilt one.
    return pieces.size() < 2 ? std::vector{std::string(original)} : pieces;
}

std::vector<std::string> halve_text(std::string_view original)
{
    const std::u32string text = to_code_points(original);
    std::vector<std::size_t> cut;
    // Asks for a single cut near the middle, for 200 characters around 100. A result of one piece
    // tells the caller that halving got nowhere.
    if (text.size() > SHORT_TEXT)
        cut = likely_cuts(text, std::vector{text.size() / 2}, word_starts(text).size() / 4);
    return cut.empty() ? std::vector{std::string(original)} : cut_text(text, cut);
}
