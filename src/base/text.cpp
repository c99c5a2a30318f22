/*
 * Walks, cuts and converts UTF-8 text with the help of ICU. Counting, converting and cutting by
 * characters go through next_character, which moves a byte position on, so they agree on where a
 * character ends. Case mapping takes a detour over ICU's UTF-16 strings. What comes back as a
 * string_view is a slice of the caller's text, which must outlive it.
 */
#include "base/text.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

namespace {

constexpr char32_t REPLACEMENT = 0xFFFD;

// Reads the character at `at` and moves behind it. Broken bytes give U+FFFD, one for each maximal subpart.
char32_t next_character(std::string_view text, std::size_t& at)
{
    // U8_NEXT moves the position itself, by at least one byte, so the loops over `at` come to an
    // end. It reads before it checks: the callers here make sure that `at` lies before the end.
    auto position = static_cast<std::int32_t>(at);
    UChar32 character;
    U8_NEXT(reinterpret_cast<const std::uint8_t*>(text.data()), position,
            static_cast<std::int32_t>(text.size()), character);
    at = static_cast<std::size_t>(position);
    return character < 0 ? REPLACEMENT : static_cast<char32_t>(character);
}

void append_utf8(std::string& text, char32_t character)
{
    char bytes[4];
    std::int32_t length = 0;
    // Writes one to four bytes without looking at the buffer's size; U+FFFD, for one, takes three.
    U8_APPEND_UNSAFE(bytes, length, static_cast<UChar32>(character));
    text.append(bytes, static_cast<std::size_t>(length));
}

icu::UnicodeString to_icu(std::string_view text)
{
    return icu::UnicodeString::fromUTF8(
        icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())));
}

}

std::string to_lower(std::string_view text)
{
    std::string lower;
    // The root locale keeps the result independent of the user's language: under Turkish rules "I"
    // would become a dotless "ı".
    to_icu(text).toLower(icu::Locale::getRoot()).toUTF8String(lower);
    return lower;
}

std::string to_upper(std::string_view text)
{
    std::string upper;
    to_icu(text).toUpper(icu::Locale::getRoot()).toUTF8String(upper);
    return upper;
}

std::string ascii_lower(std::string_view text)
{
    std::string lower(text);
    // The bytes of longer UTF-8 characters lie outside A to Z, so they pass unchanged and the
    // length stays the same.
    for (char& byte : lower)
        if (byte >= 'A' && byte <= 'Z')
            byte += 'a' - 'A';
    return lower;
}

std::string_view trim_start(std::string_view text)
{
    for (std::size_t at = 0; at < text.size();) {
        std::size_t begin = at;
        if (!is_white_space(next_character(text, at)))
            return text.substr(begin);
    }
    return text.substr(text.size());
}

std::string_view trim_end(std::string_view text)
{
    auto end = static_cast<std::int32_t>(text.size());
    while (end > 0) {
        std::int32_t begin = end;
        UChar32 character;
        U8_PREV(reinterpret_cast<const std::uint8_t*>(text.data()), 0, begin, character);
        // Broken bytes end the trimming here, as they do in trim_start, where they arrive as
        // U+FFFD: neither is white space.
        if (character < 0 || !is_white_space(static_cast<char32_t>(character)))
            break;
        end = begin;
    }
    return text.substr(0, static_cast<std::size_t>(end));
}

std::string_view trim(std::string_view text)
{
    return trim_end(trim_start(text));
}

bool is_valid_utf8(std::string_view text)
{
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    auto size = static_cast<std::int32_t>(text.size());
    for (std::int32_t at = 0; at < size;) {
        UChar32 character;
        U8_NEXT(bytes, at, size, character);
        if (character < 0)
            return false;
    }
    return true;
}

std::string replace_invalid_utf8(std::string_view text)
{
    std::string valid;
    // A first guess: one broken byte grows into the three bytes of U+FFFD.
    valid.reserve(text.size());
    for (std::size_t at = 0; at < text.size();)
        append_utf8(valid, next_character(text, at));
    return valid;
}

bool is_white_space(char32_t character)
{
    return u_isUWhiteSpace(static_cast<UChar32>(character));
}

bool is_alphabetic(char32_t character)
{
    return u_isUAlphabetic(static_cast<UChar32>(character));
}

bool is_alphanumeric(char32_t character)
{
    constexpr std::uint32_t NUMBERS = U_GC_ND_MASK | U_GC_NL_MASK | U_GC_NO_MASK;
    return is_alphabetic(character) || (U_GET_GC_MASK(static_cast<UChar32>(character)) & NUMBERS);
}

std::u32string to_code_points(std::string_view text)
{
    std::u32string characters;
    for (std::size_t at = 0; at < text.size();)
        characters.push_back(next_character(text, at));
    return characters;
}

std::string to_utf8(std::u32string_view characters)
{
    std::string text;
    for (char32_t character : characters)
        append_utf8(text, character);
    return text;
}

std::size_t character_count(std::string_view text)
{
    std::size_t count = 0;
    for (std::size_t at = 0; at < text.size(); count++)
        next_character(text, at);
    return count;
}

std::string_view first_characters(std::string_view text, std::size_t count)
{
    std::size_t at = 0;
    while (count-- > 0 && at < text.size())
        next_character(text, at);
    return text.substr(0, at);
}

std::string_view cut_to_bytes(std::string_view text, std::size_t bytes)
{
    if (text.size() <= bytes)
        return text;
    // Bytes of the form 10xxxxxx continue a character, so a cut before one would split it. "aé"
    // has the bytes 61 C3 A9: cut to 2, text[2] is A9, so the cut moves to 1 and "a" remains.
    while (bytes > 0 && (static_cast<unsigned char>(text[bytes]) & 0xC0) == 0x80)
        bytes--;
    return text.substr(0, bytes);
}

std::vector<std::string_view> split(std::string_view text, char separator)
{
    std::vector<std::string_view> parts;
    while (true) {
        std::size_t end = text.find(separator);
        // Without a further separator `end` is npos and substr takes the whole rest. So there is
        // at least one part, even for an empty text, and "a,,b" gives "a", "" and "b".
        parts.push_back(text.substr(0, end));
        if (end == std::string_view::npos)
            return parts;
        text.remove_prefix(end + 1);
    }
}

std::vector<std::string_view> split_lines(std::string_view text)
{
    std::vector<std::string_view> lines = split(text, '\n');
    // back() relies on split giving at least one part. "a\r\nb\n" comes as "a\r", "b" and "", and
    // leaves as "a" and "b"; an empty text has no lines.
    if (lines.back().empty())
        lines.pop_back();
    for (std::string_view& line : lines)
        if (line.ends_with('\r'))
            line.remove_suffix(1);
    return lines;
}

std::string replace_all(std::string text, std::string_view from, std::string_view to)
{
    // The search goes on behind the inserted text, so that "a" to "aa" makes "aabaa" of "aba" and
    // ends.
    for (std::size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size()))
        text.replace(at, from.size(), to);
    return text;
}
