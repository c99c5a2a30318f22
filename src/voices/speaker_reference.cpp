/*
 * Cuts one speaker's stretches out of a film's sound, joins them into a mono recording and turns
 * that into a voice to speak with. run_voice_clone_step() drives it: the recording is written
 * first, because cloning and gender detection both read that file. A clone then refers to the
 * recording, or to its copy without pauses; otherwise the speaker's gender picks a built-in role.
 * An empty result means that no voice was found, which is not an error. Cancelling is looked at
 * once more at the end, before any result is handed out.
 */
#include "voices/speaker_reference.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "media/audio.h"
#include "media/resample.h"
#include "media/wav.h"
#include "models/model_registry.h"
#include "projects/project_facts.h"
#include "speech/vad_analyzer.h"
#include "voices/role_choice.h"
#include "voices/voice_reference.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";
constexpr std::uint32_t RATE = 44100;
// LONGEST caps both what is read of one part and the finished recording. SHORTEST is asked for
// twice: of the marked parts together, and of the speech that the VAD finds later.
constexpr double LONGEST = 15, SHORTEST = 1; // seconds
constexpr float PEAK = 0.707f;

// A long film's sound is not read whole for 15 seconds of it.
class SourceAudio
{
public:
    // A WAV file stays open and is read by range at its own rate. Whatever does not open as WAV,
    // or states a rate of 0, is decoded whole to mono at RATE instead, so a failed WavReader is
    // not yet an error.
    static Result<SourceAudio> open(const fs::path& file, std::stop_token stop)
    {
        SourceAudio source;
        if (Result<WavReader> wav = WavReader::open(file); wav && wav->format().sample_rate > 0) {
            source.m_rate = wav->format().sample_rate;
            source.m_frames = wav->frames_present();
            source.m_wav = *std::move(wav);
            return source;
        }
        source.m_samples = TRY(load_audio_mono_f32(file, RATE, std::move(stop)));
        source.m_frames = source.m_samples.size();
        return source;
    }

    // At 44.1 kHz; what lies behind the end is left out.
    Result<std::vector<float>> read(double start, double end) const
    {
        // Seconds become frames by the source's own rate: 2.0 to 3.5 s at 48000 Hz is frames 96000
        // to 168000. `first` is held to the end of the sound and `last` to no less than `first`,
        // so a span that is reversed or lies behind the end gives no samples instead of a negative
        // length.
        const auto first = std::min(m_frames, saturate<std::uint64_t>(start * m_rate));
        const auto last = std::clamp(saturate<std::uint64_t>(end * m_rate), first, m_frames);
        if (!m_wav)
            return std::vector(m_samples.begin() + first, m_samples.begin() + last);
        std::vector<float> samples = TRY(m_wav->read_mono(first, last - first));
        // Resampling comes after the cut, so only the wanted range is converted and not the whole
        // film.
        return m_rate == RATE ? samples : resample_sinc(samples, m_rate, RATE);
    }

private:
    std::optional<WavReader> m_wav;
    std::vector<float> m_samples; // of what is no WAV file
    std::uint32_t m_rate = RATE;
    std::uint64_t m_frames = 0;
};

// Up to 15 seconds of the speaker's speech, one part after the other. False when there is too little.
Result<bool> extract_speaker_audio(const SpeakerVoiceRequest& request, const fs::path& target,
                                   std::stop_token stop)
{
    double total = 0;
    for (const SoundSpan& part : request.speech)
        total += std::max(0.0, part.end - part.start);
    // Judged by the marked times alone, before the source is opened, so a speaker with too little
    // to say costs no decoding. A reversed part counts as 0 and takes nothing from the others.
    if (total < SHORTEST) {
        log_warn(LOG, "[Diarize Native] Speaker '{}' total duration {:.2f}s < min {:.2f}s", request.speaker,
                 total, SHORTEST);
        return false;
    }
    const SourceAudio source = TRY(SourceAudio::open(request.source_audio, stop));
    constexpr std::size_t MOST = static_cast<std::size_t>(LONGEST * RATE);
    std::vector<float> samples;
    for (const SoundSpan& part : request.speech) {
        // One part alone may fill the recording, so no more than 15 seconds of it are read.
        std::vector<float> heard = TRY(source.read(part.start, std::min(part.end, part.start + LONGEST)));
        samples.insert(samples.end(), heard.begin(), heard.end());
        // Parts of 6, 7 and 5 s reach 18 s with the third; the loop ends there and the resize
        // below cuts the sum to 15 s, which is 661500 samples.
        if (samples.size() >= MOST)
            break;
    }
    samples.resize(std::min(samples.size(), MOST));
    // Has to come before the scaling below, which divides by the peak.
    if (is_silent(samples, RATE)) { // an engine would make up a voice
        log_warn(LOG, "[Diarize Native] No audio found for speaker '{}'", request.speaker);
        return false;
    }
    float peak = 0;
    for (float sample : samples)
        peak = std::max(peak, std::abs(sample));
    // One factor for all parts keeps their loudness relative to each other. A peak of 0.35 gives a
    // factor of 2.02, and the loudest sample ends at 0.707; a recording that is louder than that
    // is turned down.
    for (float& sample : samples)
        sample *= PEAK / peak;
    WavWriter writer = TRY(
        WavWriter::create(target, {.sample_rate = RATE, .bits_per_sample = 32, .kind = SampleKind::Float}));
    TRY(writer.write(samples));
    TRY(writer.finish());
    log_info(LOG, "[Diarize Native] Extracted {} samples ({:.1f}s) for speaker '{}' → {}", samples.size(),
             static_cast<double>(samples.size()) / RATE, request.speaker, target.string());
    return true;
}

// A gender that the request knows spares the detection. If detection fails, the text for Unknown
// is returned and the role is chosen with that, so the step goes on.
std::string find_gender(const SpeakerVoiceRequest& request, const fs::path& recording, std::stop_token stop)
{
    if (request.gender != Gender::Unknown)
        return std::string(gender_text(request.gender));
    Result<GenderEstimate> estimate = detect_file_gender(recording, std::move(stop));
    if (!estimate)
        log_warn(LOG, "[Pipeline] Speaker {} gender detection failed: {}", request.speaker, estimate.error());
    return std::string(gender_text(estimate ? estimate->gender : Gender::Unknown));
}

}

// An extraction that returns false leaves `voice` empty and the step still succeeds; one that
// returns an error ends it, unless the user cancelled.
Result<std::optional<SpeakerVoice>> run_voice_clone_step(const SpeakerVoiceRequest& request,
                                                         std::stop_token stop)
{
    const fs::path recording = voice_dir(request.project_folder) / "speakers" / (request.file_name + ".wav");
    (void)make_folder(voice_dir(request.project_folder));
    if (Result<> made = make_folder(recording.parent_path()); !made)
        return failure("Failed to create speakers directory: {}", made.error());
    Result<bool> extracted = extract_speaker_audio(request, recording, stop);
    // After a stop the extraction may have failed just because of it. That is passed over here and
    // reported as a cancellation below.
    if (!extracted && !stop.stop_requested())
        return failure("Failed to extract audio for speaker {}: {}", request.speaker, extracted.error());
    std::optional<SpeakerVoice> voice;
    if (extracted && *extracted && request.clone)
        voice = {only_speech(recording, recording.parent_path() / (request.file_name + "_vad.wav"), stop),
                 std::string(CLONE_VOICE)};
    else if (extracted && *extracted)
        voice = apply_role_voice_settings(request.project_folder, request.settings, request.language,
                                          find_gender(request, recording, stop), request.used, stop);
    // The helpers above return a path or nothing even when they were stopped, so whatever they
    // chose is thrown away here.
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    return voice;
}

// Does not fail: a missing model, an error in the analysis or 0.8 s of speech all lead back to the
// recording as it was.
fs::path only_speech(const fs::path& recording, const fs::path& cleaned, std::stop_token stop)
{
    Result<double> speech = with_model("silero-vad", stop, [&](const fs::path& model) {
        return extract_speech_wav(recording, cleaned, model / "silero_vad.onnx", stop);
    });
    if (speech && *speech >= SHORTEST) {
        log_info(LOG, "[Pipeline] Clone reference {}: {:.1f}s of speech in {:.1f}s", recording, *speech,
                 wav_duration_secs(recording).value_or(0));
        return cleaned;
    }
    log_warn(LOG, "[Pipeline] Clone reference {} is used with its pauses: {}", recording,
             speech ? fmt::format("Silero VAD speech too short ({:.1f}s)", *speech) : speech.error());
    // What was written to `cleaned` is not used on this path and must not stay beside the
    // recording. It may not exist at all, hence the ignored error.
    std::error_code ignored;
    fs::remove(cleaned, ignored);
    return recording;
}

// The role is chosen first and then put into a copy of the settings, since ensure_role_audio()
// learns from them which audio to get. No fitting role and no audio for it both give an empty
// result; only the second is logged.
std::optional<SpeakerVoice> apply_role_voice_settings(const fs::path& project_folder, const Json& settings,
                                                      std::string_view language, std::string_view gender,
                                                      std::span<const std::string> used, std::stop_token stop)
{
    std::optional<std::string> voice = choose_builtin_role(language, gender, used, stop);
    if (!voice)
        return {};
    std::optional<fs::path> reference = ensure_role_audio(project_folder, with_builtin_role(settings, *voice),
                                                          shared_s3_client(), std::move(stop));
    if (!reference) {
        log_warn(LOG, "[Pipeline] Role {} was chosen but its audio is unavailable", *voice);
        return {};
    }
    return SpeakerVoice{*reference, *voice};
}

// The names come in the order of the speakers, so the two lists can be read side by side. "Anna
// B." becomes "Anna_B_".
std::vector<std::string> speaker_file_names(std::span<const std::string> speakers)
{
    std::vector<std::string> names;
    for (const std::string& speaker : speakers) {
        std::u32string plain = to_code_points(speaker);
        std::ranges::replace_if(
            plain, [](char32_t c) { return !is_alphanumeric(c) && c != U'-'; }, U'_');
        // 200 bytes leave room for a number and for endings such as "_vad.wav" where a file system
        // allows 255. An empty label becomes "_".
        const std::string wanted = plain.empty() ? "_" : std::string(cut_to_bytes(to_utf8(plain), 200));
        std::string name = wanted;
        // Each candidate is checked against all names given so far, not just against equal labels:
        // "Anna", "Anna_2", "Anna" become "Anna", "Anna_2", "Anna_3".
        for (int number = 2; std::ranges::find(names, name) != names.end(); ++number)
            name = fmt::format("{}_{}", wanted, number);
        names.push_back(name);
    }
    return names;
}
