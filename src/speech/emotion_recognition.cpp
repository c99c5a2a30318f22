/*
 * Finds emotion, sound event and language for each subtitle line by cutting its stretch out of the
 * audio and giving it to SenseVoice. The whole sound is loaded first, then the subtitles, and a
 * recognizer only when there are lines and the caller brought none. Each record begins as
 * "unknown" and is filled in only when something was heard, so a line that cannot be used keeps
 * its place and does not end the run. A failure to load, or a cancellation, returns an error
 * without records.
 */
#include "speech/emotion_recognition.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "media/audio.h"
#include "subtitles/srt.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::emotion_recognition";
constexpr std::uint32_t SAMPLE_RATE = 16000;
constexpr double SHORTEST_LINE = 0.2; // seconds

// An empty tag and the model's own word for unknown both become the word that a record starts
// with.
std::string emotion_of_tag(std::string_view tag)
{
    std::string emotion = to_lower(clean_sense_voice_tag(tag));
    return emotion.empty() || emotion == "emo_unknown" ? "unknown" : emotion;
}

// Nothing for a line that is too short or not in the sound.
std::span<const float> samples_of(const SegmentEmotion& line, std::span<const float> samples)
{
    const auto first = saturate<std::uint64_t>(line.start * SAMPLE_RATE);
    // The last line often ends a little behind the sound.
    const auto last =
        std::min<std::uint64_t>(saturate<std::uint64_t>(line.end * SAMPLE_RATE), samples.size());
    // Also true for a line that begins behind the end of the sound, as `last` was cut to it. Must
    // come before the unsigned subtraction below, which would wrap.
    if (first >= last) {
        log_warn(LOG,
                 "[EmotionRecognition] Segment {} has invalid range [{}, {}] (total {} samples), skipping",
                 line.index, first, last, samples.size());
        return {};
    }
    const double seconds = static_cast<double>(last - first) / SAMPLE_RATE;
    // A line from 1.0 to 1.15 s has 2400 samples, 0.15 s, and is left out.
    if (seconds < SHORTEST_LINE) {
        log_info(LOG, "[EmotionRecognition] Segment {} too short ({:.2f}s), marking unknown", line.index,
                 seconds);
        return {};
    }
    return samples.subspan(first, last - first);
}

}

void to_json(JsonRecord& json, const SegmentEmotion& emotion)
{
    json = {{"index", emotion.index},     {"start", emotion.start}, {"end", emotion.end},
            {"emotion", emotion.emotion}, {"event", emotion.event}, {"lang", emotion.lang}};
}

Result<std::vector<SegmentEmotion>> recognize_emotions(const EmotionRequest& request,
                                                       const MediaProgress& progress, std::stop_token stop)
{
    log_info(LOG, "[EmotionRecognition] Loading audio: {}", request.audio);
    const std::vector<float> samples = TRY(load_analysis_row(request.audio, SAMPLE_RATE, stop));
    log_info(LOG, "[EmotionRecognition] Parsing SRT: {}", request.subtitles);
    const std::vector<SrtCue> lines = TRY(read_srt_file(request.subtitles));
    log_info(LOG, "[EmotionRecognition] {} segments to process", lines.size());
    std::vector<SegmentEmotion> emotions;
    // Returns before a recognizer is needed, so subtitles without lines load no model.
    if (lines.empty())
        return emotions;

    auto recognizer = request.recognizer;
    if (recognizer)
        log_info(LOG, "[EmotionRecognition] Reusing external recognizer");
    else
        recognizer = TRY(SenseVoiceRecognizer::create(request.model_dir));

    for (const SrtCue& line : lines) {
        // Looked at between lines, so a decoding under way is finished first. The records made so
        // far are dropped.
        if (stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        // Counts the finished lines, as the new record is added only afterwards: at the third of
        // four lines it reports 50 and "3/4". The division stays below 100 here, which is left for
        // the end.
        progress(static_cast<int>(emotions.size() * 100 / lines.size()),
                 fmt::format("Recognizing emotion {}/{}...", emotions.size() + 1, lines.size()));
        // Added before the sound is looked at, so that skipped lines have a record too. The
        // reference holds until the next record is added.
        SegmentEmotion& emotion = emotions.emplace_back(
            SegmentEmotion{line.index, to_seconds(line.start), to_seconds(line.end), "unknown", "", ""});
        const std::span<const float> sound = samples_of(emotion, samples);
        if (sound.empty())
            continue;
        // Without a result the record keeps "unknown" and its empty texts, and the run goes on.
        if (auto heard = recognizer->decode(sound)) {
            emotion.emotion = emotion_of_tag(heard->emotion);
            emotion.event = clean_sense_voice_tag(heard->event);
            emotion.lang = clean_sense_voice_tag(heard->lang);
        }
        log_info(LOG, "[EmotionRecognition] Segment {} [{:.2f}-{:.2f}s]: emotion={}, event={}, lang={}",
                 emotion.index, emotion.start, emotion.end, emotion.emotion, emotion.event, emotion.lang);
    }
    progress(100, "Emotion recognition complete");
    log_info(LOG, "[EmotionRecognition] Done. {} segments processed", emotions.size());
    return emotions;
}
