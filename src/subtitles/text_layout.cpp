#include "subtitles/text_layout.h"

#include <algorithm>
#include <memory>
#include <vector>

#include <unicode/brkiter.h>
#include <unicode/uchar.h>

#include "base/text.h"
#include "language/words.h"

namespace {

using Breaks = std::unique_ptr<icu::BreakIterator>;

// The text cut wherever `breaks` allows; nothing is lost.
std::vector<std::string> cut(std::string_view text, icu::BreakIterator& breaks)
{
    const auto units =
        icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())));
    breaks.setText(units);
    std::vector<std::string> pieces;
    for (std::int32_t from = breaks.first(), to = breaks.next(); to != icu::BreakIterator::DONE;
         from = to, to = breaks.next())
        units.tempSubStringBetween(from, to).toUTF8String(pieces.emplace_back());
    return pieces;
}

bool is_hangul(char32_t character)
{
    return character >= U'\uAC00' && character <= U'\uD7A3';
}

bool is_ideograph(char32_t character)
{
    return u_hasBinaryProperty(static_cast<UChar32>(character), UCHAR_IDEOGRAPHIC);
}

// What must stay on one line. Korean is broken at its blanks and Chinese between words, though each character
// could stand alone.
std::vector<std::string> unbreakable_pieces(std::string_view text, icu::BreakIterator& line_breaks)
{
    const std::vector<std::size_t> words = word_starts(to_code_points(text));
    std::vector<std::string> pieces;
    char32_t last = 0;
    std::size_t at = 0; // characters before the piece
    for (std::string& piece : cut(text, line_breaks)) {
        std::u32string characters = to_code_points(piece);
        char32_t first = characters.front();
        bool is_within_word =
            is_ideograph(last) && is_ideograph(first) && !std::ranges::binary_search(words, at);
        if (is_within_word || (is_hangul(last) && is_hangul(first)))
            pieces.back() += piece;
        else
            pieces.push_back(std::move(piece));
        last = characters.back();
        at += characters.size();
    }
    return pieces;
}

struct Piece {
    std::string text;
    double width, visible_width; // the latter without the blank at its end
    bool begins_line = false;
};

using Lines = std::vector<std::string>;

Lines fill_lines(const std::vector<Piece>& pieces, double width)
{
    Lines lines;
    double filled = 0;
    for (const Piece& piece : pieces) {
        if (lines.empty() || piece.begins_line || filled + piece.visible_width > width) {
            lines.emplace_back();
            filled = 0;
        }
        lines.back() += piece.text;
        filled += piece.width;
    }
    return lines;
}

// No more lines than needed, and those as even as they get: nobody likes a single word on the last one.
Lines fill_evenly(const std::vector<Piece>& pieces, double width)
{
    Lines lines = fill_lines(pieces, width);
    double too_narrow = 0;
    for (const Piece& piece : pieces)
        too_narrow = std::max(too_narrow, piece.visible_width - 1);
    while (width - too_narrow > 1) {
        const double middle = (too_narrow + width) / 2;
        Lines narrower = fill_lines(pieces, middle);
        if (narrower.size() > lines.size()) {
            too_narrow = middle;
        } else {
            lines = std::move(narrower);
            width = middle;
        }
    }
    return lines;
}

}

std::string wrap_subtitle_text(std::string_view text, double width, const TextFont& font, double font_size)
{
    UErrorCode error = U_ZERO_ERROR;
    // By phrases in Japanese; other languages are not touched by that.
    const Breaks line_breaks(icu::BreakIterator::createLineInstance(icu::Locale("ja@lw=phrase"), error));
    const Breaks letters(icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), error));
    if (!(width > 0) || !(font_size > 0) || U_FAILURE(error))
        return std::string(text);
    auto measured = [&](std::string piece) {
        const double visible = subtitle_text_width(trim_end(piece), font, font_size);
        const double whole = subtitle_text_width(piece, font, font_size);
        return Piece{std::move(piece), whole, visible};
    };

    std::string wrapped;
    for (std::string_view paragraph : split(text, '\n')) {
        std::vector<Piece> pieces;
        for (const std::string& word : unbreakable_pieces(paragraph, *line_breaks)) {
            Piece whole = measured(word);
            if (whole.visible_width <= width) {
                pieces.push_back(std::move(whole));
                continue;
            }
            const std::size_t first = pieces.size();
            for (std::string& letter : cut(word, *letters))
                pieces.push_back(measured(std::move(letter)));
            pieces[first].begins_line = true;
        }
        for (const std::string& line : fill_evenly(pieces, width))
            if (std::string_view visible = trim(line); !visible.empty())
                wrapped.append(wrapped.empty() ? "" : "\n").append(visible);
    }
    return wrapped.empty() ? std::string(text) : wrapped;
}

std::string mark_direction(std::string_view lines)
{
    int to_left = 0, to_right = 0; // words, so that a long name does not outweigh the sentence around it
    UCharDirection word = U_OTHER_NEUTRAL;
    for (char32_t character : to_code_points(lines)) {
        UCharDirection direction = u_charDirection(static_cast<UChar32>(character));
        if (is_white_space(character))
            word = U_OTHER_NEUTRAL;
        if (word != U_OTHER_NEUTRAL || !is_alphabetic(character))
            continue;
        word = direction;
        (direction == U_LEFT_TO_RIGHT ? to_right : to_left)++;
    }
    if (to_left == 0)
        return std::string(lines);
    // "Hello, Tom!" is Arabic; an English line rather says one foreign word among several of its own.
    std::string mark = to_left >= to_right ? "\u200F" : "\u200E";
    return mark + replace_all(std::string(lines), "\n", "\n" + mark);
}
