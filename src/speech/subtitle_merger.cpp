#include "speech/subtitle_merger.h"

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::services::subtitle_merger";

constexpr auto LONGEST_GAP = 500ms;
constexpr auto LONGEST_SENTENCE = 10s;
constexpr std::size_t LONGEST_TEXT = 200; // characters
constexpr std::u32string_view SENTENCE_ENDS = U"。！？；.!?;";
constexpr std::u32string_view CLAUSE_ENDS = U"，、,.";

bool is_punctuation(char32_t character)
{
    return SENTENCE_ENDS.contains(character) || CLAUSE_ENDS.contains(character);
}

// Where the sentence that begins with the first cue ends.
std::size_t length_of_sentence(std::span<const SrtCue> cues)
{
    std::size_t characters = character_count(cues[0].text);
    for (std::size_t next = 1; next < cues.size(); next++) {
        const SrtCue& last = cues[next - 1];
        characters += character_count(cues[next].text);
        std::u32string text = to_code_points(trim(last.text));
        if (cues[next].start - last.end > LONGEST_GAP || cues[next].end - cues[0].start > LONGEST_SENTENCE ||
            characters > LONGEST_TEXT || (!text.empty() && SENTENCE_ENDS.contains(text.back())))
            return next;
    }
    return cues.size();
}

// What stands between two parts of a sentence.
std::string_view joint(char32_t before, char32_t after, std::string_view language)
{
    bool writes_blanks = language != "zh" && language != "yue" && language != "ja";
    if (is_punctuation(before))
        return writes_blanks && CLAUSE_ENDS.contains(before) ? " " : "";
    if (is_punctuation(after))
        return "";
    return writes_blanks ? ", " : "，";
}

std::string single_spaced(std::u32string_view text)
{
    std::u32string spaced;
    for (char32_t character : text)
        if (!is_white_space(character))
            spaced += character;
        else if (!spaced.ends_with(U' '))
            spaced += U' ';
    return std::string(trim(to_utf8(spaced)));
}

}

void merge_subtitles_after_asr(const std::filesystem::path& srt, std::string_view language)
{
    if (!path_exists(srt))
        return;
    auto cues = read_srt_file(srt);
    if (!cues) {
        log_warn(LOG, "[Pipeline] Failed to parse subtitle file, skipping merge: {}", cues.error());
        return;
    }
    std::vector<SrtCue> sentences;
    for (std::span<const SrtCue> rest = *cues; !rest.empty();) {
        std::size_t length = length_of_sentence(rest);
        sentences.push_back(merge_segments_into_sentences(rest.first(length),
                                                          static_cast<int>(sentences.size()) + 1, language));
        rest = rest.subspan(length);
    }
    log_info(LOG, "[SubtitleMerger] Subtitle merging complete: {} -> {} entries", cues->size(),
             sentences.size());
    if (Result<> written = write_srt_file(srt, sentences); !written)
        log_warn(LOG, "[Pipeline] Failed to write merged subtitles: {}", written.error());
}

SrtCue merge_segments_into_sentences(std::span<const SrtCue> group, int index, std::string_view language)
{
    SrtCue sentence = group.front();
    sentence.index = index;
    if (group.size() == 1)
        return sentence;
    sentence.end = group.back().end;
    std::u32string text;
    for (const SrtCue& cue : group) {
        std::u32string part = to_code_points(trim(cue.text));
        if (part.empty())
            continue;
        if (!text.empty())
            text += to_code_points(joint(text.back(), part.front(), language));
        text += part;
    }
    sentence.text = single_spaced(text);
    return sentence;
}
