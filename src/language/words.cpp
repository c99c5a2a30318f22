#include "language/words.h"

#include <memory>

#include <unicode/brkiter.h>
#include <unicode/locid.h>
#include <unicode/unistr.h>

std::vector<std::size_t> word_starts(std::u32string_view text)
{
    const auto units = icu::UnicodeString::fromUTF32(reinterpret_cast<const UChar32*>(text.data()),
                                                     static_cast<std::int32_t>(text.size()));
    UErrorCode error = U_ZERO_ERROR;
    std::unique_ptr<icu::BreakIterator> lines(
        icu::BreakIterator::createLineInstance(icu::Locale::getRoot(), error));
    std::unique_ptr<icu::BreakIterator> words(
        icu::BreakIterator::createWordInstance(icu::Locale::getRoot(), error));
    if (text.empty() || U_FAILURE(error))
        return {};
    lines->setText(units);
    words->setText(units);

    // A line may break where a word begins, but also inside a Chinese word and behind a hyphen.
    std::vector<std::size_t> starts;
    for (std::int32_t at = lines->first(); at < units.length() && at != icu::BreakIterator::DONE;
         at = lines->next())
        if (words->isBoundary(at) && (at == 0 || units[at - 1] != u'-'))
            starts.push_back(static_cast<std::size_t>(units.countChar32(0, at)));
    return starts;
}
