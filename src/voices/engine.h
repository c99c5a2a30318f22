// What a local speech engine is to the rest of the program. It loads a model, takes a voice from a recording,
// and says one text at a time with it. All else is done once for all engines, in synthesis.h: cues, retries,
// pacing, the track.
//
//     SpeechEngine MOSS_ENGINE{{.tag = "TtsNative", ..., .load = load_moss}};
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "voices/model_cache.h"

struct SpeechTask {
    std::string_view text;  // as EngineRules::prepare_text left it
    double seconds = 0;     // the time that the speech should fill; 0 or less: there is none
    std::uint64_t seed = 0; // the same seed gives the same samples
};

enum class SpeechEnd {
    Spoken,  // the model came to the end of the text
    Stopped, // it was still speaking when its time was up
    CutOff,  // the same, and it can speak no longer than this: the text is too long for it
};

struct Speech {
    std::vector<float> samples; // one channel at the model's rate, full scale 1, nothing trimmed or levelled
    SpeechEnd end = SpeechEnd::Spoken;
    std::string trouble; // why there are no samples; another seed may help
};

// A voice taken from a recording. Used by one thread at a time; a stopped token ends a call soon, with any
// error.
class ClonedVoice
{
public:
    virtual ~ClonedVoice() = default;
    // An error means that no other seed will help: the cue is lost, or the call (EngineRules::error_ends).
    virtual Result<Speech> speak(const SpeechTask& task, std::stop_token stop) = 0;
};

class SpeechModel
{
public:
    virtual ~SpeechModel() = default;
    virtual std::uint32_t sample_rate() const = 0; // of the speech
    // Long texts are spoken in pieces. 0 tokens: the text cannot be spoken.
    virtual Result<std::size_t> count_tokens(std::string_view text) = 0;
    // Any sound file. Without one only for engines that can do without (EngineRules::needs_reference).
    // `language` is a code such as "en" or "pt-BR". The voice does not outlive the model.
    virtual Result<std::unique_ptr<ClonedVoice>>
    clone_voice(const std::optional<std::filesystem::path>& reference, const std::string& language,
                std::stop_token stop) = 0;
};

// One attempt at a text, for EngineRules::judge.
struct Attempt {
    int number = 0;     // 0, 1, 2
    double window = 0;  // SpeechTask::seconds
    double spoken = 0;  // seconds, as the model spoke it
    double trimmed = 0; // with its long pauses shortened
    int peak = 0;       // of 32768
    SpeechEnd end = SpeechEnd::Spoken;

    // What is longer repeats itself. A short answer takes a second, however short its cue is.
    double longest() const { return 2.5 * std::max(window, 1.0); }
};

struct Verdict {
    std::string complaint; // "too_short: ..."; none: the attempt is good
    // When every attempt has a complaint, the first of the highest worth is taken. 0: never this one.
    double worth = 0;
};

enum class TextLimit { CharactersAsWritten, CharactersAsSpoken }; // 400 of them
enum class ErrorEnds { Cue, Call };

// In what the engines differ.
struct EngineRules {
    std::string_view tag;            // before its lines in the log, as "TtsNative"
    const char* log = nullptr;       // the log's target
    std::string_view scratch_folder; // beside the output, where the caller gives no folder for the clips

    // Without a recording: the error that ends the call, or nothing for an engine that speaks all the same.
    std::string_view needs_reference;
    TextLimit text_limit = TextLimit::CharactersAsWritten;
    std::optional<std::size_t> tokens_at_once; // longer texts are split; nothing: never
    bool lost_piece_leaves_gap = false;        // a piece without speech leaves its pause behind
    std::uint64_t seed_per_cue = 0;            // seed = cue x this + attempt x 1000 + 42
    ErrorEnds error_ends = ErrorEnds::Cue;
    bool dithered = false;          // its clips are
    bool needs_adjusted_srt = true; // a call that cannot write it fails
    bool release_waits = true;      // until a synthesis under way is over

    // Progress: before or after each cue, from one percentage to another.
    bool reports_before_cue = true;
    int first_percent = 10, last_percent = 90;

    // Gets the cue as it is read: one line, without tags.
    std::string (*prepare_text)(std::string_view text, std::string_view language) = nullptr;
    Verdict (*judge)(const Attempt& attempt) = nullptr;
    Result<std::unique_ptr<SpeechModel>> (*load)(const std::filesystem::path& model_folder,
                                                 std::stop_token stop) = nullptr;
};

// One for each engine in the program: it keeps the model between calls.
struct SpeechEngine {
    EngineRules rules;
    ModelCache cache = {};
};
