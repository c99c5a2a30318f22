#include "speech/simplified_chinese.h"

#include <memory>

#include <unicode/translit.h>

std::string to_simplified_chinese(std::string_view text)
{
    static const std::unique_ptr<const icu::Transliterator> simplify = [] {
        UErrorCode error = U_ZERO_ERROR;
        return std::unique_ptr<const icu::Transliterator>(
            icu::Transliterator::createInstance("Hant-Hans", UTRANS_FORWARD, error));
    }();
    if (!simplify)
        return std::string(text);
    auto characters =
        icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())));
    simplify->transliterate(characters);
    std::string simplified;
    return characters.toUTF8String(simplified);
}
