/*
 * Speaks the cues of a subtitle file with one model and one voice, and joins the clips into a
 * track. synthesize_srt() takes the engine's lock, gets the model from the cache, clones the voice
 * and hands over to a Synthesis object that lives for this call. There each cue is fetched from
 * the store of spoken clips or spoken anew; then the clips are paced, described in a metadata file
 * and placed on the track. A cue that fails is usually noted and passed over, while cancelling, a
 * full disk or an engine's own rule ends the whole call. Preloading and releasing use the same
 * cache.
 */
#include "voices/synthesis.h"

#include <algorithm>
#include <cmath>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/system.h"
#include "base/text.h"
#include "base/time.h"
#include "media/wav.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"
#include "voices/clip_track.h"
#include "voices/cue_speech.h"
#include "voices/pacing.h"

namespace {

// In characters. A longer cue is dropped with a reason, not cut.
constexpr std::size_t LONGEST_TEXT = 400;

// The voice of the project itself, where the caller chose none.
std::optional<fs::path> find_reference(const EngineRules& rules, const SynthesisRequest& request)
{
    // The caller's choice comes first. Otherwise the project is taken to be the folder above the
    // one that holds the subtitles. Finding nothing is no error here; synthesize_srt() decides
    // whether the engine can do without.
    if (request.reference)
        return request.reference;
    if (fs::path voices = film_voices(request.subtitles.parent_path().parent_path()); path_exists(voices)) {
        log_info(rules.log,
                 "[{}] No reference audio provided; using project vocals as voice-clone reference: {}",
                 rules.tag, voices.string());
        return voices;
    }
    log_warn(rules.log, "[{}] No reference audio available: nothing tells the model how to sound", rules.tag);
    return {};
}

// Samples between 16-bit steps come out as faint noise instead of as distortion.
class Dither
{
public:
    // The sum of two even draws lies between -1 and 1 and is mostly near 0. Divided by 32767 it
    // moves a sample by one 16-bit step at most.
    float next() { return draw() + draw(); }

private:
    float draw()
    {
        // A xorshift generator: the state must not be 0, or it would stay 0. The fixed start makes
        // the same speech give the same bytes each time.
        m_state ^= m_state << 13, m_state ^= m_state >> 7, m_state ^= m_state << 17;
        return static_cast<float>(m_state) * 0x1p-64f - 0.5f;
    }
    std::uint64_t m_state = 0xDEADBEEF; // each clip begins alike
};

std::vector<std::int16_t> clip_samples(std::span<const float> speech, bool dithered)
{
    std::vector<std::int16_t> samples;
    samples.reserve(speech.size());
    Dither dither;
    // The noise can push a sample at full scale beyond 1, hence the clamp after adding it.
    for (float sample : speech)
        samples.push_back(
            to_sample16(dithered ? std::clamp(sample + dither.next() / 32767, -1.f, 1.f) : sample));
    return samples;
}

// One call: the cues of one file with one voice.
class Synthesis
{
public:
    // Rooms that the caller did not give are worked out from all cues, even when only one is to be
    // spoken, because speak() looks them up by the cue's index.
    Synthesis(const EngineRules& rules, const SynthesisRequest& request, SpeechModel& model,
              ClonedVoice& voice, std::string voice_mark, fs::path clip_folder, std::vector<SrtCue> cues)
        : m_rules(rules), m_request(request), m_model(model), m_voice(voice),
          m_voice_mark(std::move(voice_mark)), m_clip_folder(std::move(clip_folder)), m_cues(std::move(cues)),
          m_rate(model.sample_rate()),
          m_rooms(request.rooms.empty() ? find_line_rooms(m_cues) : request.rooms)
    {}

    // The metadata is written after pacing, so it holds the values that pacing left in the clips.
    // With only one cue wanted, the result is the path of its clip, and no track is written.
    Result<SynthesisOutcome> run()
    {
        TRY(speak_cues());
        report(92);
        if (m_request.only_cue)
            read_preview_clip(m_clips, m_rate);
        else
            TRY(pace_clips(m_clips, m_rate));
        if (m_clips.empty() && m_request.only_cue)
            return failure("Single segment synthesis failed: {}", summarize_unvoiced_cues(m_dropped));
        // Carries a code of its own, unlike the failure for a single cue above.
        if (m_clips.empty())
            return coded_failure(NOTHING_SPOKEN, "No audio clips were generated: {}",
                                 summarize_unvoiced_cues(m_dropped));
        keep_metadata();
        if (m_request.only_cue)
            return SynthesisOutcome{m_clips.front().path, m_dropped, {}};
        return join_clips();
    }

private:
    void report(int percent) const
    {
        if (m_request.progress)
            m_request.progress(percent);
    }

    void drop(const SrtCue& cue, std::string reason)
    {
        log_warn(m_rules.log, "[{}] Skipping segment {}: {}", m_rules.tag, cue.index, reason);
        m_dropped.push_back({cue.index, std::move(reason)});
    }

    Result<> speak_cues()
    {
        std::vector<const SrtCue*> selected;
        for (const SrtCue& cue : m_cues)
            if (!m_request.only_cue || cue.index == *m_request.only_cue)
                selected.push_back(&cue);
        // Progress goes by characters, not by cues. With a range of 10 to 90 percent and cues of
        // 10 and 30 characters, the first one done gives 10 * 80 / 40 = 20, so 30 percent. An
        // empty cue weighs 1, which keeps `total` above 0.
        auto weight = [](const SrtCue* cue) { return std::max<std::size_t>(character_count(cue->text), 1); };
        std::size_t total = 0, done = 0;
        for (const SrtCue* cue : selected)
            total += weight(cue);

        for (std::size_t i = 0; i < selected.size(); ++i) {
            auto report_cue = [&] {
                int share = static_cast<int>(done * (m_rules.last_percent - m_rules.first_percent) / total);
                report(m_rules.first_percent + share);
            };
            if (m_request.stop.stop_requested())
                return std::unexpected(user_cancelled_error());
            if (m_rules.reports_before_cue)
                report_cue();
            // An error here ends the whole call. A cue that was merely dropped comes back as
            // success.
            TRY(speak(*selected[i]));
            done += weight(selected[i]);
            if (!m_rules.reports_before_cue)
                report_cue();
        }
        return {};
    }

    // Afterwards the cue is among the clips, among the dropped, or in both when only some of its
    // chunks failed. An error is returned only for what must end the call.
    Result<> speak(const SrtCue& cue)
    {
        // Indices start at 1, rooms at 0. The cues therefore have to be numbered to match the
        // rooms; at() throws for a number beyond them.
        const LineRoom& room = m_rooms.at(static_cast<std::size_t>(cue.index) - 1);
        ClipTiming clip = new_clip(cue.index, room, m_clip_folder);
        const double window = to_seconds(cue.end - cue.start);
        const std::string line = replace_all(visible_subtitle_text(cue.text), "\n", " ");
        const std::string_view written = trim(line);
        const std::string prepared = m_rules.prepare_text(written, m_request.language);
        if (std::optional<std::string> reason = why_unspeakable(written, prepared, room)) {
            drop(cue, *std::move(reason));
            return {};
        }

        const Json recipe = recipe_of(cue, prepared, window);
        // A hit fills in the clip's timing and puts its sound in place, so the model is not used
        // for this cue.
        if (m_request.spoken && m_request.spoken->fetch(recipe, clip)) {
            add_clip(std::move(clip));
            return {};
        }

        Result<SpokenCue> spoken = speak_guarded({cue.index, prepared, window});
        // Asked before the result is looked at, so that a line broken off by the stop is neither
        // stored nor reported as a fault of the engine.
        if (m_request.stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        // No samples at all is treated as a failure made of the chunks' troubles. It comes before
        // the ErrorEnds test and so costs only this cue, even with an engine whose errors end the
        // call.
        if (spoken && spoken->samples.empty())
            spoken = failure("{}", fmt::join(spoken->troubles, "; "));
        else if (!spoken && m_rules.error_ends == ErrorEnds::Call)
            return std::unexpected(spoken.error());
        Result<> kept = spoken ? write_clip(clip, *spoken) : failure("{}", spoken.error());
        // A clip with failed chunks is used this time but not stored, so the next run tries the
        // line again.
        if (kept && m_request.spoken && spoken->troubles.empty())
            m_request.spoken->keep(recipe, clip);
        if (kept)
            add_clip(std::move(clip));
        // The cues that follow would need room on the same disk, so going on would be of no use.
        if (!kept && kept.error().kind == ErrorKind::DiskFull)
            return kept;
        if (!kept)
            drop(cue, fmt::format("synthesis failed: {}", kept.error()));
        else if (!spoken->troubles.empty()) // it has a clip all the same
            drop(cue, fmt::format("{} of its chunks failed: {}", spoken->troubles.size(),
                                  fmt::join(spoken->troubles, "; ")));
        return {};
    }

    // All that the clip's samples depend on. Another version of the program may speak otherwise.
    Json recipe_of(const SrtCue& cue, const std::string& prepared, double window) const
    {
        // With a seed_per_cue of 0 the last entry is 0 for each cue, and a line that merely moved
        // to another number is still found in the store. With any other value its number counts.
        // The voice goes in by the content of its recording, not by its path.
        return Json::array({APP_VERSION, m_rules.tag, m_request.model_folder.filename().string(),
                            m_voice_mark, m_request.language, prepared, window,
                            cue.index * m_rules.seed_per_cue});
    }

    // A shortage of memory in one line must not cost the others.
    Result<SpokenCue> speak_guarded(const CueText& cue)
    {
        // An exception becomes an ordinary failure; whether that costs one line or the call is
        // then up to error_ends.
        try {
            return speak_cue(m_rules, m_model, m_voice, cue, m_request.stop);
        } catch (const std::exception& error) {
            return failure("{}", error.what());
        }
    }

    std::optional<std::string> why_unspeakable(std::string_view written, std::string_view prepared,
                                               const LineRoom& room) const
    {
        if (!has_words(written))
            return "empty text";
        if (!room.exists())
            return std::string(NO_ROOM);
        // The two lengths can differ, since preparing a text may write out its numbers or add
        // blanks. The engine's rules say which one counts.
        const std::string_view counted =
            m_rules.text_limit == TextLimit::CharactersAsSpoken ? prepared : written;
        const std::size_t length = character_count(counted);
        if (length > LONGEST_TEXT)
            return fmt::format("text too long ({} chars > {})", length, LONGEST_TEXT);
        return {};
    }

    Result<> write_clip(ClipTiming& clip, const SpokenCue& spoken) const
    {
        const std::vector<std::int16_t> samples = clip_samples(spoken.samples, m_rules.dithered);
        TRY(write_wav(clip.path, samples, m_rate));
        clip.raw_duration = round2(spoken.raw_seconds);
        // Set only when something was cut away: 4.2 s raw with 0.5 s removed gives 3.7. The final
        // duration is counted from the samples written, so 88200 of them at 44100 Hz are 2.0 s.
        if (spoken.removed_seconds > 0)
            clip.trimmed_duration = round2(spoken.raw_seconds - spoken.removed_seconds);
        clip.final_duration = round2(static_cast<double>(samples.size()) / m_rate);
        clip.seed = spoken.seed;
        clip.attempts = spoken.attempts;
        return {};
    }

    // Fetched and newly spoken clips both pass through here, so both reach the pacing in the same
    // state, with the cue's own length as effective duration and no stretching noted.
    void add_clip(ClipTiming clip)
    {
        clip.original_duration = clip.effective_duration = round2(clip.original_duration);
        clip.wsola = "none";
        m_clips.push_back(std::move(clip));
    }

    // Clips in a scratch folder go away with it, so they get no metadata. A single cue is merged
    // into the file to keep the rows of the others. The clips can be used without this file, so
    // trouble is only logged.
    void keep_metadata() const
    {
        if (!m_request.clip_folder)
            return;
        Result<> written = write_clips_metadata(
            m_clip_folder, m_clips, m_request.only_cue ? MetadataFile::Merge : MetadataFile::Replace);
        if (!written)
            log_warn(m_rules.log, "[{}] Failed to write clips_metadata.json: {}", m_rules.tag,
                     written.error());
    }

    // The track is written before the subtitles that follow its placing. If those fail,
    // needs_adjusted_srt decides whether the call fails too or only logs it; the track is on disk
    // in either case.
    Result<SynthesisOutcome> join_clips()
    {
        report(96);
        const std::vector<PlacedClip> placed = place_clips(m_clips, m_rate, m_dropped);
        TRY(concat_clips_to_track(placed, m_request.output, m_rate));
        SynthesisOutcome outcome{m_request.output, m_dropped, {}};
        Result<fs::path> adjusted = write_adjusted_srt(m_request.subtitles, m_cues, placed, m_rate);
        if (adjusted)
            outcome.adjusted_srt_path = *std::move(adjusted);
        else if (m_rules.needs_adjusted_srt)
            return std::unexpected(adjusted.error());
        else
            log_warn(m_rules.log, "[{}] {}", m_rules.tag, adjusted.error());
        report(100);
        if (m_dropped.empty())
            log_info(m_rules.log, "[{}] Synthesis complete: {}", m_rules.tag, m_request.output.string());
        else
            log_warn(m_rules.log, "[{}] Synthesis complete with holes: {} ({})", m_rules.tag,
                     m_request.output.string(), summarize_unvoiced_cues(m_dropped));
        return outcome;
    }

    const EngineRules& m_rules;
    const SynthesisRequest& m_request;
    SpeechModel& m_model;
    ClonedVoice& m_voice;
    const std::string m_voice_mark;
    const fs::path m_clip_folder;
    // Must stay declared before m_rooms: members are initialised in the order of declaration, and
    // the rooms are worked out from these cues.
    const std::vector<SrtCue> m_cues;
    const std::uint32_t m_rate;
    const std::vector<LineRoom> m_rooms;
    std::vector<ClipTiming> m_clips;
    std::vector<DroppedCue> m_dropped;
};

}

Result<SynthesisOutcome> synthesize_srt(SpeechEngine& engine, const SynthesisRequest& request)
{
    const EngineRules& rules = engine.rules;
    log_info(rules.log, "[{}] synthesize_srt(): subtitle={}, output={}, model_dir={}, lang={}", rules.tag,
             request.subtitles.string(), request.output.string(), request.model_folder.string(),
             request.language);
    const std::optional<fs::path> reference = find_reference(rules, request);
    // Checked before the lock, so a call that cannot succeed does not wait for another to finish.
    if (!reference && !rules.needs_reference.empty())
        return failure("{}", rules.needs_reference);

    // Held until this function returns, so syntheses with the same engine run one after the other.
    // The request's stop token also ends the waiting.
    MarkedLock::Holder alone = TRY(engine.cache.synthesis().hold(request.stop));
    if (request.progress)
        request.progress(2);
    std::shared_ptr<SpeechModel> model =
        TRY(engine.cache.model(request.model_folder, rules.load, request.stop));

    // Declared outside the `if` so that the folder lasts until the clips in it have been joined.
    std::optional<StagingGuard> scratch; // goes with its clips, however this ends
    if (!request.clip_folder)
        scratch.emplace(sibling_path(request.output, rules.scratch_folder));
    const fs::path clip_folder = scratch ? scratch->path() : *request.clip_folder;
    if (Result<> made = make_folder(clip_folder); !made)
        return failure("Failed to create clip dir: {}", made.error());

    std::vector<SrtCue> cues = TRY(read_srt_file(request.subtitles));
    if (cues.empty())
        return failure("No subtitles found in SRT file");
    Result<std::unique_ptr<ClonedVoice>> voice =
        model->clone_voice(reference, request.language, request.stop);
    // Comes before the test of `voice`, so that a cloning broken off by the user is reported as
    // cancelled and not as failed.
    if (request.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (!voice)
        return std::unexpected(voice.error());
    // The recording is hashed only when there is a store whose recipes need the mark.
    return Synthesis(rules, request, *model, **voice, request.spoken ? voice_mark(reference) : "",
                     clip_folder, std::move(cues))
        .run();
}

Result<> preload_engine(SpeechEngine& engine, const fs::path& model_folder)
{
    // Waits for a running synthesis to end, and takes no stop token.
    MarkedLock::Holder alone = TRY(engine.cache.synthesis().hold());
    TRY(engine.cache.model(model_folder, engine.rules.load));
    log_info(engine.rules.log, "[{}] preload: sessions loaded and cached", engine.rules.tag);
    return {};
}

Result<> release_engine(SpeechEngine& engine)
{
    std::optional<MarkedLock::Holder> alone;
    // An engine that does not wait may have its cache cleared during a synthesis. That call holds
    // its model by a shared_ptr of its own, so the model lasts until it is done.
    if (engine.rules.release_waits)
        alone.emplace(TRY(engine.cache.synthesis().hold()));
    if (engine.cache.clear())
        log_info(engine.rules.log, "[{}] release: session cache cleared", engine.rules.tag);
    return {};
}
