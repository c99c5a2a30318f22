#include "speech/subtitle_merger.h"

#include <algorithm>
#include <cmath>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "language/scripts.h"
#include "language/sentences.h"
#include "media/wav.h"
#include "subtitles/srt.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::services::subtitle_merger";

constexpr auto LONGEST_GAP = 500ms;
constexpr auto TOUCHING = 200ms;
constexpr auto LONGEST_SENTENCE = 10s;
constexpr std::size_t LONGEST_TEXT = 200; // characters
constexpr auto LATE = 500ms;              // by which a word may come after its cue
constexpr float SILENCE = 0.01F;          // of full scale

// What recognisers learned from the ends of videos, and say where nobody speaks.
constexpr std::string_view CLOSING_PHRASES[] = {
    "you",
    "you you",
    "bye",
    "bye bye",
    "thank you",
    "thank you for watching",
    "thank you so much for watching",
    "thanks for watching",
    "thanks for your viewing",
    "thank you for your viewing",
    "subtitles",
    "谢谢观看",
    "感谢观看",
    "謝謝觀看",
    "感謝觀看",
    "谢谢大家",
    "ご視聴ありがとうございました",
    "시청해주셔서 감사합니다",
    "vielen dank",
    "vielen dank fürs zuschauen",
    "merci",
    "merci d'avoir regardé cette vidéo",
    "gracias",
    "gracias por ver el video",
    "obrigado por assistir",
    "grazie per la visione",
    "продолжение следует",
    "спасибо за просмотр",
    "izlediğiniz için teşekkürler",
    "dziękuję za uwagę",
    "شكرا للمشاهدة",
};
constexpr std::string_view CREDITS[] = {
    // a name follows
    "subtitles by", "by subtitles", "transcribed by", "untertitel", "sous-titres", "subtítulos", "legendas",
    "sottotitoli",  "ondertitel",   "napisy",         "субтитры",   "altyazı",     "字幕",       "자막",
};

bool is_closing_phrase(std::string_view text)
{
    const std::u32string letters = plain_letters(text);
    return std::ranges::any_of(CLOSING_PHRASES,
                               [&](auto phrase) { return letters == plain_letters(phrase); }) ||
           std::ranges::any_of(CREDITS,
                               [&](auto credit) { return letters.starts_with(plain_letters(credit)); });
}

bool is_silent(const WavReader& sound, const SrtCue& cue)
{
    auto frame_at = [&](std::chrono::milliseconds time) {
        const auto frame = static_cast<std::uint64_t>(std::max<std::int64_t>(time.count(), 0)) *
                           sound.format().sample_rate / 1000;
        return std::min(frame, sound.frames_present());
    };
    const std::uint64_t begin = frame_at(cue.start), end = frame_at(cue.end + LATE);
    auto samples = sound.read_mono(begin, end - begin);
    return samples && std::ranges::all_of(*samples, [](float sample) { return std::abs(sample) < SILENCE; });
}

void remove_invented_closings(std::vector<SrtCue>& cues, const std::filesystem::path& sound_file)
{
    auto sound = WavReader::open(sound_file);
    if (!sound) {
        log_warn(LOG, "[SubtitleMerger] Closing phrases stay: {}", sound.error());
        return;
    }
    std::erase_if(cues,
                  [&](const SrtCue& cue) { return is_closing_phrase(cue.text) && is_silent(*sound, cue); });
}

std::string join_cues(std::string_view text, std::string_view next, bool paused)
{
    text = trim(text);
    next = trim(next);
    // Where words have no blanks between them, one stands for a pause.
    if (paused && !text.empty() && !next.empty() && is_alphanumeric(to_code_points(text).back()) &&
        is_alphanumeric(to_code_points(next).front()))
        return fmt::format("{} {}", text, next);
    return join_texts(text, next);
}

bool ends_before(std::string_view joined, std::string_view text)
{
    const std::vector<std::size_t> ends = sentence_ends(to_code_points(joined));
    return std::ranges::binary_search(ends, character_count(trim(text)));
}

// Cues joined for as long as a sentence goes on.
std::vector<SrtCue> join_into_sentences(std::span<const SrtCue> cues)
{
    std::vector<SrtCue> sentences;
    for (std::size_t i = 0; i < cues.size(); i++) {
        const SrtCue& cue = cues[i];
        if (!sentences.empty()) {
            SrtCue& sentence = sentences.back();
            std::string joined = join_cues(sentence.text, cue.text, cue.start - sentence.end > TOUCHING);
            if (cue.start - sentence.end <= LONGEST_GAP && cue.end - sentence.start <= LONGEST_SENTENCE &&
                character_count(joined) <= LONGEST_TEXT && !ends_before(joined, sentence.text)) {
                sentence.text = std::move(joined);
                sentence.end = cue.end;
                continue;
            }
        }
        sentences.push_back(cue);
        sentences.back().index = static_cast<int>(sentences.size());
    }
    return sentences;
}

}

void merge_subtitles_after_asr(const std::filesystem::path& srt, const std::filesystem::path& sound)
{
    if (!path_exists(srt))
        return;
    auto cues = read_srt_file(srt);
    if (!cues) {
        log_warn(LOG, "[Pipeline] Failed to parse subtitle file, skipping merge: {}", cues.error());
        return;
    }
    const std::size_t count = cues->size();
    remove_invented_closings(*cues, sound);
    const std::vector<SrtCue> sentences = join_into_sentences(*cues);
    log_info(LOG, "[SubtitleMerger] Subtitle merging complete: {} -> {} entries", count, sentences.size());
    if (Result<> written = write_srt_file(srt, sentences); !written)
        log_warn(LOG, "[Pipeline] Failed to write merged subtitles: {}", written.error());
}
