#include "language/words.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include <unicode/brkiter.h>
#include <unicode/locid.h>
#include <unicode/unistr.h>

#include "base/text.h"
#include "language/sentences.h"

namespace {

// People draw breath before these, and behind the endings below.
constexpr std::u32string_view LINKING_WORDS[] = {
    // clang-format off
    U"and", U"but", U"because", U"that", U"who", U"which", U"when", U"where", U"if", U"so", U"or", U"then",
    U"und", U"aber", U"weil", U"dass", U"wenn", U"oder", U"sondern", U"denn", U"als", U"ob",
    U"et", U"mais", U"parce", U"que", U"qui", U"quand", U"si", U"ou", U"donc",
    U"pero", U"porque", U"cuando", U"ma", U"perché", U"che", U"quando", U"mas", U"se",
    U"en", U"maar", U"omdat", U"dat", U"och", U"men", U"att", U"som", U"og", U"fordi",
    U"ale", U"że", U"bo", U"żeby", U"który", U"która", U"którzy", U"które",
    U"который", U"которая", U"которые", U"которое", U"и", U"но", U"что", U"потому", U"чтобы", U"когда", U"если",
    U"ve", U"ama", U"çünkü", U"ki", U"και", U"αλλά", U"γιατί", U"ότι", U"που", U"να",
    U"لكن", U"لأن", U"الذي", U"التي", U"ثم", U"אבל", U"כי", U"और", U"लेकिन", U"क्योंकि", U"कि", U"तो", U"जो",
    U"và", U"nhưng", U"vì", U"mà", U"dan", U"tapi", U"karena", U"yang",
    U"因为", U"所以", U"但是", U"可是", U"然后", U"而且", U"如果", U"虽然", U"不过",
    U"でも", U"だから", U"それで", U"그리고", U"하지만", U"그런데", U"แต่", U"และ", U"เพราะ", U"ที่", U"ว่า",
    // clang-format on
};
constexpr std::u32string_view CLAUSE_ENDINGS[] = {
    U"了", U"吗",   U"呢",   U"吧",   U"啊", U"呀", U"啦", U"けど", U"から", U"ので", U"ね",
    U"よ", U"는데", U"지만", U"니까", U"고", U"면", U"서", U"요",   U"ครับ",  U"ค่ะ",   U"นะ",
};

// The starts of words, each with the marks around it: a dash or "♪" stands with the word behind it.
std::vector<std::size_t> piece_starts(std::u32string_view text)
{
    std::vector<std::size_t> starts = {0};
    auto holds_word = [&](std::size_t from, std::size_t to) {
        return std::ranges::any_of(text.substr(from, to - from), is_alphanumeric);
    };
    for (std::size_t start : word_starts(text))
        if (holds_word(starts.back(), start) && holds_word(start, text.size()))
            starts.push_back(start);
    return starts;
}

// Whether people would draw breath there, though nothing marks it.
bool parts_phrases(std::u32string_view before, std::u32string_view behind, bool has_blank)
{
    const std::u32string_view word = behind.substr(0, behind.find(U' '));
    return std::ranges::any_of(CLAUSE_ENDINGS, [&](auto ending) { return before.ends_with(ending); }) ||
           std::ranges::any_of(LINKING_WORDS,
                               [&](auto link) { return has_blank ? word == link : word.starts_with(link); });
}

// What speaks against a cut at each of the starts: nothing where a sentence ends, more than 1 within a
// clause.
std::vector<double> find_bonds(std::u32string_view text, std::span<const std::size_t> starts)
{
    const std::vector<std::size_t> sentences = sentence_ends(text), clauses = clause_ends(text);
    std::vector<double> bonds;
    for (std::size_t start : starts) {
        std::size_t end = start; // of the word before
        while (end > 0 && !is_alphanumeric(text[end - 1]))
            end--;
        auto lies_between = [&](const std::vector<std::size_t>& ends) {
            auto next = std::ranges::lower_bound(ends, end);
            return next != ends.end() && *next <= start;
        };
        const std::u32string_view before = text.substr(0, end);
        const std::size_t length = end - (before.find_last_of(U' ') + 1);
        if (lies_between(sentences))
            bonds.push_back(0);
        else if (lies_between(clauses))
            bonds.push_back(0.6);
        else if (parts_phrases(before, text.substr(start), end < start))
            bonds.push_back(1.05);
        else // articles, prepositions and the like are short, and belong to what follows
            bonds.push_back(end < start && length <= 4 ? 1.5 : 1.25);
    }
    return bonds;
}

}

std::vector<std::size_t> word_starts(std::u32string_view text)
{
    const auto units = icu::UnicodeString::fromUTF32(reinterpret_cast<const UChar32*>(text.data()),
                                                     static_cast<std::int32_t>(text.size()));
    UErrorCode error = U_ZERO_ERROR;
    // By phrases in Japanese, where particles are words; other languages are not touched by that.
    std::unique_ptr<icu::BreakIterator> lines(
        icu::BreakIterator::createLineInstance(icu::Locale("ja@lw=phrase"), error));
    std::unique_ptr<icu::BreakIterator> words(
        icu::BreakIterator::createWordInstance(icu::Locale::getRoot(), error));
    if (text.empty() || U_FAILURE(error))
        return {};
    lines->setText(units);
    words->setText(units);

    // A line may break where a word begins, but also inside a Chinese word, behind a hyphen and in
    // "行って".
    std::vector<std::size_t> starts;
    for (std::int32_t at = lines->first(); at < units.length() && at != icu::BreakIterator::DONE;
         at = lines->next())
        if (words->isBoundary(at) && (at == 0 || !std::u16string_view(u"-っッ").contains(units[at - 1])))
            starts.push_back(static_cast<std::size_t>(units.countChar32(0, at)));
    return starts;
}

std::vector<std::size_t> likely_cuts(std::u32string_view text, std::span<const std::size_t> places,
                                     std::size_t reach)
{
    const std::vector<std::size_t> starts = piece_starts(text);
    if (starts.size() <= places.size())
        return {};
    const std::vector<double> bonds = find_bonds(text, starts);
    auto distance = [](std::size_t one, std::size_t other) {
        return one > other ? one - other : other - one;
    };
    std::vector<std::size_t> cuts;
    std::size_t last = 0; // of the starts
    for (std::size_t i = 0; i < places.size(); i++) {
        const std::size_t end = starts.size() - (places.size() - i) + 1; // leaves one for each later place
        std::size_t nearest = last + 1;
        for (std::size_t at = nearest; at < end; at++)
            if (distance(starts[at], places[i]) < distance(starts[nearest], places[i]))
                nearest = at;
        auto cost = [&](std::size_t at) {
            return static_cast<double>(distance(at, nearest)) + static_cast<double>(reach) * bonds[at];
        };
        std::size_t best = nearest;
        for (std::size_t at = last + 1; at < end; at++)
            if (distance(at, nearest) <= reach && cost(at) < cost(best))
                best = at;
        cuts.push_back(starts[best]);
        last = best;
    }
    return cuts;
}

std::vector<std::string> cut_text(std::u32string_view text, std::span<const std::size_t> cuts)
{
    std::vector<std::string> pieces;
    std::size_t begin = 0;
    auto add = [&](std::size_t end) { pieces.emplace_back(trim(to_utf8(text.substr(begin, end - begin)))); };
    for (std::size_t cut : cuts) {
        add(cut);
        begin = cut;
    }
    add(text.size());
    return pieces;
}
