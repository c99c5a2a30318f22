#include "speakers/line_alignment.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "language/chinese.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

// The same in either script of Chinese. Some words are written with another character on the way there and
// back.
std::u32string normalised(std::string_view text)
{
    return to_code_points(to_simplified_chinese(to_traditional_chinese(text)));
}

struct LineCharacter {
    std::size_t line = 0, place = 0;
    char32_t character = 0;
};

std::vector<LineCharacter> spoken_characters(std::span<const std::u32string> texts)
{
    std::vector<LineCharacter> characters;
    for (std::size_t line = 0; line < texts.size(); line++)
        for (std::size_t place = 0; place < texts[line].size(); place++)
            if (is_alphanumeric(texts[line][place]))
                characters.push_back({line, place, texts[line][place]});
    return characters;
}

// The marks behind a span's last character belong to it.
void take_marks(std::vector<SpokenSpan>& spans, std::u32string_view text)
{
    for (std::size_t i = 0; i < spans.size(); i++) {
        const std::size_t next = i + 1 < spans.size() ? spans[i + 1].from : text.size();
        while (spans[i].to < next && !is_alphanumeric(text[spans[i].to]))
            spans[i].to++;
    }
}

}

std::vector<std::vector<SpokenSpan>> align_chunks_to_lines(std::span<const SrtCue> lines,
                                                           std::span<const TimedSegment> chunks)
{
    std::vector<std::u32string> texts;
    for (const SrtCue& line : lines)
        texts.push_back(normalised(line.text));
    const std::vector<LineCharacter> characters = spoken_characters(texts);
    std::vector<std::vector<SpokenSpan>> spans(lines.size());
    std::span<const LineCharacter> rest = characters;
    for (const TimedSegment& chunk : chunks) {
        std::u32string spoken = normalised(chunk.text);
        std::erase_if(spoken, [](char32_t c) { return !is_alphanumeric(c); });
        if (spoken.empty() || spoken.size() > rest.size() ||
            !std::ranges::equal(spoken, rest.first(spoken.size()), {}, {}, &LineCharacter::character))
            continue;
        // The same words may come again later, and the recogniser may have heard them twice here. The silence
        // before a line belongs to it: it begins with its voice, the piece perhaps long before.
        const SrtCue& first = lines[rest[0].line];
        const milliseconds silence = rest[0].line == 0 ? 0ms : lines[rest[0].line - 1].end;
        if (chunk.end <= silence || chunk.start >= first.end)
            continue;
        const milliseconds start = std::max(chunk.start, first.start), end = std::max(chunk.end, start);
        for (const LineCharacter& at : rest.first(spoken.size())) {
            std::vector<SpokenSpan>& own = spans[at.line];
            if (&at == &rest[0] || at.line != (&at - 1)->line)
                own.push_back({start, end, at.place, at.place});
            own.back().to = at.place + 1;
        }
        rest = rest.subspan(spoken.size());
    }

    std::size_t count = 0;
    for (std::size_t line = 0; line < lines.size(); line++) {
        take_marks(spans[line], texts[line]);
        count += spans[line].size();
    }
    if (count == 0)
        log_info(LOG, "[Pipeline] No raw ASR chunks aligned; using proportional text distribution");
    else
        log_info(LOG, "[Pipeline] Aligned {} raw ASR chunks to {} SRT segments", count, lines.size());
    return spans;
}
