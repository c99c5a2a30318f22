#include "voices/cue_speech.h"

#include <algorithm>
#include <cmath>

#include "base/error_text.h"
#include "base/log.h"
#include "base/text.h"
#include "media/audio.h"
#include "media/wav.h"
#include "voices/pause_trimming.h"
#include "voices/reference_audio.h"
#include "voices/spoken_text.h"

namespace {

constexpr int ATTEMPTS = 3;
constexpr double PAUSE_BETWEEN_PIECES = 0.3; // seconds

struct Piece {
    std::vector<float> samples;
    double raw_seconds = 0, removed_seconds = 0;
    std::uint64_t seed = 0;
    std::uint32_t attempts = 0; // up to this one
    SpeechEnd end = SpeechEnd::Spoken;
};

struct Attempts {
    std::optional<Piece> best;
    std::string complaint; // about the last one
};

int peak_of(std::span<const float> samples)
{
    int peak = 0;
    for (float sample : samples)
        peak = std::max(peak, std::abs(int{to_sample16(sample)}));
    return peak;
}

class CueSpeaker
{
public:
    CueSpeaker(const EngineRules& rules, SpeechModel& model, ClonedVoice& voice, const CueText& cue,
               std::stop_token stop)
        : m_rules(rules), m_model(model), m_voice(voice), m_cue(cue), m_stop(std::move(stop)),
          m_rate(model.sample_rate())
    {}

    Result<SpokenCue> speak()
    {
        std::vector<std::string> texts = TRY(pieces_of_text());
        SpokenCue spoken;
        for (std::size_t i = 0; i < texts.size(); ++i) {
            const auto count = static_cast<double>(texts.size());
            const double window =
                texts.size() == 1
                    ? m_cue.window
                    : std::max(1.0, (m_cue.window - (count - 1) * PAUSE_BETWEEN_PIECES) / count);
            auto say_trouble = [&](std::string_view trouble) {
                spoken.troubles.push_back(texts.size() == 1 ? std::string(trouble)
                                                            : fmt::format("chunk {} failed: {}", i, trouble));
            };
            Result<Attempts> tried = try_text(texts[i], window);
            if (m_stop.stop_requested())
                return std::unexpected(user_cancelled_error());
            if (!tried && m_rules.error_ends == ErrorEnds::Call)
                return std::unexpected(tried.error());
            if (!tried || !tried->best) {
                say_trouble(tried ? tried->complaint : tried.error());
                if (m_rules.lost_piece_leaves_gap)
                    add_pause(spoken);
                continue;
            }
            if (tried->best->end == SpeechEnd::CutOff) {
                if (std::vector<std::string> halves = halve_text(texts[i]); halves.size() == 2) {
                    texts[i] = halves[1];
                    texts.insert(texts.begin() + i, halves[0]);
                    --i; // the first half is next
                    continue;
                }
                say_trouble("its end is missing: the text is too long to be spoken at once");
            }
            add(spoken, std::move(*tried->best));
        }
        if (texts.size() > 1) {
            spoken.seed.reset();
            normalize_peak(spoken.samples); // each comes out as loud as the model likes
        }
        return spoken;
    }

private:
    Result<std::vector<std::string>> pieces_of_text()
    {
        if (!m_rules.tokens_at_once)
            return std::vector{m_cue.text};
        std::size_t tokens = TRY(m_model.count_tokens(m_cue.text));
        if (tokens == 0)
            return failure("Empty tokenization");
        if (tokens <= *m_rules.tokens_at_once)
            return std::vector{m_cue.text};
        return split_text_for_synthesis(m_cue.text);
    }

    // A failure is the engine's: no other seed would help.
    Result<Attempts> try_text(const std::string& text, double window)
    {
        Attempts attempts;
        double best_worth = 0;
        for (int number = 0; number < ATTEMPTS && !m_stop.stop_requested(); ++number) {
            const std::uint64_t seed = m_cue.index * m_rules.seed_per_cue + number * 1000 + 42;
            Speech speech = TRY(m_voice.speak({text, window, seed}, m_stop));
            Verdict verdict{.complaint = speech.trouble.empty() ? "no sound" : speech.trouble};
            Piece piece{.raw_seconds = static_cast<double>(speech.samples.size()) / m_rate,
                        .seed = seed,
                        .attempts = static_cast<std::uint32_t>(number + 1),
                        .end = speech.end};
            if (!is_silent(speech.samples, m_rate)) {
                TrimmedSpeech trimmed = trim_long_pauses(speech.samples, m_rate);
                piece.samples = std::move(trimmed.samples);
                piece.removed_seconds = trimmed.removed_seconds;
                verdict = m_rules.judge({.number = number,
                                         .window = window,
                                         .spoken = piece.raw_seconds,
                                         .trimmed = static_cast<double>(piece.samples.size()) / m_rate,
                                         .peak = peak_of(piece.samples),
                                         .end = speech.end});
            }
            if (verdict.complaint.empty()) {
                attempts.best = std::move(piece);
                return attempts;
            }
            log_warn(m_rules.log, "[{}] Segment {} {} (attempt {}/{}) \"{}\"", m_rules.tag, m_cue.index,
                     verdict.complaint, number + 1, ATTEMPTS, first_characters(trim(text), 30));
            attempts.complaint = verdict.complaint;
            if (verdict.worth > best_worth) {
                best_worth = verdict.worth;
                attempts.best = std::move(piece);
            }
        }
        if (attempts.best)
            log_warn(m_rules.log, "[{}] Segment {}: attempt {} is delivered instead of losing the subtitle",
                     m_rules.tag, m_cue.index, attempts.best->attempts);
        return attempts;
    }

    void add_pause(SpokenCue& spoken) const
    {
        if (!spoken.samples.empty())
            spoken.samples.resize(spoken.samples.size() +
                                  static_cast<std::size_t>(PAUSE_BETWEEN_PIECES * m_rate));
    }

    void add(SpokenCue& spoken, Piece piece) const
    {
        add_pause(spoken);
        spoken.samples.insert(spoken.samples.end(), piece.samples.begin(), piece.samples.end());
        spoken.raw_seconds += piece.raw_seconds;
        spoken.removed_seconds += piece.removed_seconds;
        spoken.attempts += piece.attempts;
        spoken.seed = piece.seed;
    }

    const EngineRules& m_rules;
    SpeechModel& m_model;
    ClonedVoice& m_voice;
    const CueText& m_cue;
    std::stop_token m_stop;
    std::uint32_t m_rate;
};

}

Result<SpokenCue> speak_cue(const EngineRules& rules, SpeechModel& model, ClonedVoice& voice,
                            const CueText& cue, std::stop_token stop)
{
    return CueSpeaker(rules, model, voice, cue, std::move(stop)).speak();
}
