#include "speech/sensevoice_lines.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "language/sentences.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::services::sensevoice_asr";

constexpr double LONGEST_CHUNK = 20;
constexpr double LONGEST_PIECE = 19.5; // leaves room for the lead-in
constexpr double LEAD_IN = 0.5;        // before the first word, which the detector notices late
constexpr double CHUNK_GAP = 0.05;

constexpr double PAUSE = 1.2; // ends a line

std::vector<SpeechSegment> cut_long_speech(std::span<const SpeechSegment> speech, double duration)
{
    std::vector<SpeechSegment> pieces;
    for (auto [start, end] : speech) {
        end = std::min(end, duration);
        double count = std::ceil((end - start) / LONGEST_PIECE);
        double length = (end - start) / count;
        for (double piece = 0; piece < count; piece++)
            pieces.push_back({start + piece * length, start + (piece + 1) * length});
    }
    return pieces;
}

bool is_special_token(std::string_view token)
{
    return token.empty() || token == "<unk>" || (token.starts_with("<|") && token.ends_with("|>"));
}

// Word starts are marked; the user sees a blank.
std::string token_display_text(const std::string& token)
{
    constexpr std::string_view WORD_START = "\u2581";
    return token.starts_with(WORD_START) ? " " + token.substr(WORD_START.size()) : token;
}

bool has_word(std::u32string_view text)
{
    return std::ranges::any_of(text, is_alphanumeric);
}

// The clauses of what was said without a pause.
void add_lines(std::span<const TimedToken> tokens, std::vector<TimedSegment>& lines)
{
    std::u32string text;
    std::vector<std::size_t> places; // where tokens begin
    for (const TimedToken& token : tokens) {
        places.push_back(text.size());
        text += to_code_points(token.text);
    }
    std::vector<std::size_t> ends = clause_ends(text);
    ends.push_back(text.size());
    std::size_t begin = 0;
    for (std::size_t end : ends) {
        while (begin < end && is_white_space(text[begin]))
            begin++;
        auto time_at = [&](std::size_t character) {
            auto token =
                std::ranges::upper_bound(places, std::min(begin + character, end - 1)) - places.begin() - 1;
            return to_milliseconds(tokens[static_cast<std::size_t>(token)].time);
        };
        if (std::u32string_view clause = std::u32string_view(text).substr(begin, end - begin);
            has_word(clause))
            std::ranges::move(readable_segments(clause, time_at), std::back_inserter(lines));
        begin = end;
    }
}

// A token's time is where it begins, so a line needs some time behind its last one.
void space_lines(std::vector<TimedSegment>& lines)
{
    auto previous_end = 0ms;
    for (std::size_t i = 0; i < lines.size(); i++) {
        TimedSegment& line = lines[i];
        auto end = line.end + 300ms;
        if (i + 1 < lines.size())
            end = std::min(end, std::max(lines[i + 1].start - 50ms, line.end));
        line.start = std::max(line.start, previous_end);
        line.end = std::max(end, line.start + 200ms);
        previous_end = line.end;
    }
}

}

std::vector<SpeechSegment> fixed_chunks(double duration)
{
    std::vector<SpeechSegment> chunks;
    for (double start = 0; start < duration; start += LONGEST_CHUNK)
        chunks.push_back({start, std::min(start + LONGEST_CHUNK, duration)});
    return chunks;
}

std::vector<SpeechSegment> pack_chunks(std::span<const SpeechSegment> speech, double duration)
{
    std::vector<SpeechSegment> chunks;
    for (auto [start, end] : cut_long_speech(speech, duration)) {
        if (chunks.empty())
            chunks.push_back({std::max(start - LEAD_IN, 0.0), end});
        else if (end - chunks.back().start <= LONGEST_CHUNK)
            chunks.back().end = end;
        else
            chunks.push_back({std::max(start - LEAD_IN, chunks.back().end + CHUNK_GAP), end});
    }
    return chunks;
}

std::vector<TimedToken> place_tokens(std::span<const std::string> tokens, std::span<const float> timestamps,
                                     SpeechSegment chunk)
{
    const bool timed = timestamps.size() == tokens.size();
    if (!timed && !timestamps.empty())
        log_warn(LOG, "[SenseVoiceAsr] Token/timestamp length mismatch ({} vs {}), distributing text evenly",
                 tokens.size(), timestamps.size());
    std::vector<TimedToken> placed;
    for (std::size_t i = 0; i < tokens.size(); i++)
        if (!is_special_token(tokens[i]))
            placed.push_back(
                {timed ? timestamps[i] + chunk.start : chunk.start, token_display_text(tokens[i])});
    if (!timed)
        for (std::size_t i = 1; i < placed.size(); i++)
            placed[i].time +=
                (chunk.end - chunk.start) * static_cast<double>(i) / static_cast<double>(placed.size() - 1);
    return placed;
}

std::vector<TimedSegment> build_lines(std::span<const TimedToken> tokens)
{
    std::vector<TimedSegment> lines;
    std::size_t begin = 0;
    for (std::size_t i = 1; i <= tokens.size(); i++)
        // A mark behind a pause belongs to what was said before.
        if (i == tokens.size() ||
            (tokens[i].time - tokens[i - 1].time > PAUSE && has_word(to_code_points(tokens[i].text)))) {
            add_lines(tokens.subspan(begin, i - begin), lines);
            begin = i;
        }
    space_lines(lines);
    return lines;
}
