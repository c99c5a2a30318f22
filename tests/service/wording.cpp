#include "service/wording.h"

#include <algorithm>

#include "base/text.h"

namespace {

std::u32string_view alphabet_of(std::string_view language)
{
    if (language == "Chinese" || language == "Traditional Chinese")
        return U"我你他人山水火土木日月天地大小上下中心手口目耳足";
    if (language == "Japanese")
        return U"あいうえおかきくけこさしすせそたちつてとなにぬねの";
    if (language == "Korean")
        return U"가나다라마바사아자차카타파하고노도로모보소오조초";
    return {};
}

// Vowels become vowels, so that it can be spoken.
char32_t other_letter(char32_t letter)
{
    constexpr std::u32string_view VOWELS = U"aeiouaAEIOUA",
                                  CONSONANTS = U"bcdfghjklmnpqrstvwxyzbBCDFGHJKLMNPQRSTVWXYZB";
    for (std::u32string_view letters : {VOWELS, CONSONANTS})
        if (std::size_t at = letters.find(letter); at != std::u32string_view::npos)
            return letters[at + 1];
    return U"aeiou"[letter % 5]; // from another script
}

}

std::string stand_in_translation(std::string_view text, std::string_view language,
                                 const std::vector<GlossaryPair>& glossary)
{
    const std::u32string_view alphabet = alphabet_of(language);
    std::string translation;
    while (!text.empty()) {
        auto term = std::ranges::find_if(glossary, [&](const GlossaryPair& pair) {
            return !pair.source.empty() && text.starts_with(pair.source);
        });
        if (term != glossary.end()) {
            translation += term->target;
            text.remove_prefix(term->source.size());
            continue;
        }
        std::size_t tag = text.starts_with('<') ? text.find('>') : std::string_view::npos;
        std::string_view piece =
            tag == std::string_view::npos ? first_characters(text, 1) : text.substr(0, tag + 1);
        text.remove_prefix(piece.size());
        char32_t letter = to_code_points(piece).front();
        if (letter == U'<' || !is_alphabetic(letter))
            translation += piece;
        else
            translation += to_utf8(std::u32string(1, alphabet.empty() ? other_letter(letter)
                                                                      : alphabet[letter % alphabet.size()]));
    }
    return translation;
}
