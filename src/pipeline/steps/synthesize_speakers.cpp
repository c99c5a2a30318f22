/*
 * Speaks a dub with several speakers and joins their clips into one track. Each speaker's lines go
 * into a file of their own, numbered from 1, are spoken into a folder of clips, and are then put
 * back under their numbers in the film. SpokenLines gathers clips, timings and losses across the
 * speakers; from it the adjusted subtitles and the track are made. Two numberings are therefore in
 * use, and what speak() returns must be translated before it is mixed with the rest.
 */
#include "pipeline/steps/synthesize_speakers.h"

#include <algorithm>

#include "account/auth.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "media/wav.h"
#include "pipeline/log.h"
#include "pipeline/voice_groups.h"
#include "projects/project_facts.h"
#include "voices/clip_mix.h"
#include "voices/clip_timing.h"
#include "voices/clip_track.h"
#include "voices/professional.h"
#include "voices/role_choice.h"
#include "voices/tts_platform.h"

namespace {

// ---- Whose voice ----

// For the speakers who have none of their own.
ChosenVoice project_voice(const StepContext& context, const SpeechPlan& plan)
{
    // A target_role that is not an online voice is dropped from the name, since a built-in voice
    // is carried by plan.reference. Without an engine, bytedance_speaker takes its place; with
    // cloning, the name stays empty.
    std::string role = plan.clones() ? "" : member_or(context.project, "target_role", "");
    if (!is_cloud_voice_value(role))
        role = plan.clones() || plan.route->engine ? "" : member_or(context.project, "bytedance_speaker", "");
    return {role, plan.reference};
}

// Asks for the speaker's own voice and falls back to the project's. An error from choose() is
// passed on and is not a reason to fall back.
Result<ChosenVoice> find_voice(const StepContext& context, const SpeechPlan& plan, SpeakerVoices& voices,
                               const std::string& speaker, const std::string& file_name)
{
    const std::optional<ChosenVoice> own = TRY(voices.choose(speaker, file_name));
    // A voice is missing if the speaker's own has neither a recording nor an online name, or if
    // there is no own voice and the plan lacks the shared one. The dub goes on in both cases.
    if (own ? !own->reference && !is_cloud_voice_value(own->voice) : plan.lacks_voice)
        context.tell(VOICE_MISSING);
    return own.value_or(project_voice(context, plan));
}

// ---- Speaking ----

// One speaker's lines in a file of their own, numbered from 1, and the folder that gets their clips.
struct SpeakerFiles {
    fs::path subtitles, clips;
};

Result<SpeakerFiles> write_lines(const StepContext& context, const VoiceGroup& group, const std::string& name)
{
    SpeakerFiles files{srt_dir(context.project_dir) / fmt::format("target_speaker_{}.srt", name),
                       voice_dir(context.project_dir) / "clips" / name};
    if (Result<> made = make_folder(files.clips); !made)
        return failure("Failed to create speaker clips directory: {}", made.error());
    // Renumbers a copy: cues 3, 7 and 9 of the film become 1, 2 and 3 in the file. The group keeps
    // its numbers, which are the way back.
    std::vector<SrtCue> lines = group.cues;
    for (std::size_t i = 0; i < lines.size(); ++i)
        lines[i].index = static_cast<int>(i) + 1;
    if (auto written = write_srt_file(files.subtitles, lines); !written)
        return failure("Failed to write temporary subtitle: {}", written.error());
    return files;
}

// What is known of each line of the film, for the group's own.
template <class T>
std::vector<T> of_group(const VoiceGroup& group, const std::vector<T>& of_all)
{
    // Takes the film's number as a place: cue 7 gets entry 6. The film's cues must therefore be
    // numbered from 1 without gaps, and the group must not be renumbered; at() throws for a number
    // beyond the list.
    std::vector<T> of_lines;
    for (const SrtCue& cue : group.cues)
        of_lines.push_back(of_all.at(static_cast<std::size_t>(cue.index) - 1));
    return of_lines;
}

Result<std::vector<std::string>> emotions_of(const StepContext& context, const SpeechPlan& plan,
                                             const VoiceGroup& group)
{
    // Feelings are looked up for the whole film and then picked by number. The speaker's own file
    // would not do, as its numbers start again at 1.
    const std::vector<SrtCue> cues = TRY(read_srt_file(plan.subtitles));
    return of_group(group, cue_emotions(context.project_dir, cues));
}

// Speaks one group, online if the route has no engine, else locally. Either way the clips land in
// files.clips, and the dropped cues carry the numbers of the speaker's file, not the film's.
Result<std::vector<DroppedCue>> speak(const StepContext& context, const SpeechPlan& plan,
                                      const VoiceGroup& group, const SpeakerFiles& files,
                                      const ChosenVoice& voice, SpokenClips& spoken,
                                      const SynthesisProgress& progress)
{
    const std::vector<LineRoom> rooms = of_group(group, plan.rooms);
    if (!plan.route->engine) {
        // Loaded again for each speaker, so a login that ends during the dub is noticed at the
        // next one.
        std::optional<std::string> token = load_auth_token();
        if (!token)
            return coded_failure("ERR_AUTH_REQUIRED",
                                 "Professional TTS requires an account — choose a local voice instead");
        // Read back from the speaker's file, so the lines have the numbers that the clips are
        // later sought by.
        std::vector<SrtCue> lines = TRY(read_srt_file(files.subtitles));
        // A name that is not an online voice is passed as "", which leaves the reference to say
        // how the speaker sounds.
        CloudVoice cloud{*token, is_cloud_voice_value(voice.voice) ? voice.voice : "", voice.reference};
        const std::vector<std::string> emotions = TRY(emotions_of(context, plan, group));
        ProfessionalClips clips = TRY(professional_cue_loop(cloud, {.cues = lines,
                                                                    .rooms = rooms,
                                                                    .emotions = emotions,
                                                                    .clip_folder = files.clips,
                                                                    .spoken = &spoken,
                                                                    .progress = progress,
                                                                    .stop = context.stop}));
        return std::move(clips.dropped);
    }
    // track.wav lies in the speaker's clip folder and goes away with it in tidy_up(); the film's
    // track is made from the single clips.
    SynthesisOutcome outcome = TRY(route_and_synthesize({.tts_model = std::string(plan.route->tier),
                                                         .synthesis = {.subtitles = files.subtitles,
                                                                       .output = files.clips / "track.wav",
                                                                       .reference = voice.reference,
                                                                       .clip_folder = files.clips,
                                                                       .rooms = rooms,
                                                                       .language = plan.language,
                                                                       .spoken = &spoken,
                                                                       .progress = progress,
                                                                       .stop = context.stop}}));
    // The engine can also change while speaking, after the plan was made, so this is told here as
    // well.
    if (outcome.used_fallback)
        context.tell(OTHER_ENGINE);
    return std::move(outcome.dropped_cues);
}

// Numbers from 1, as speak() does, so that speak_group() can translate both alike.
std::vector<DroppedCue> all_lines(const VoiceGroup& group, const std::string& reason)
{
    std::vector<DroppedCue> dropped;
    for (std::size_t i = 0; i < group.cues.size(); ++i)
        dropped.push_back({static_cast<int>(i) + 1, reason});
    return dropped;
}

// What the lines became, under their places in the whole film.
struct SpokenLines {
    std::vector<SpeakerClip> clips;
    Json rows = Json::object(); // for the editor
    std::vector<DroppedCue> dropped;
};

void collect_clips(const SpeechPlan& plan, const VoiceGroup& group, const fs::path& folder,
                   SpokenLines& lines)
{
    const std::vector<LineRoom> rooms = of_group(group, plan.rooms);
    // Without readable timings the clips are still used; only the editor's rows stay empty.
    Json timings = read_json_file(folder / "clips_metadata.json").value_or(Json::object());
    for (std::size_t i = 0; i < group.cues.size(); ++i) {
        const SrtCue& cue = group.cues[i];
        int number = static_cast<int>(i) + 1;
        fs::path file = clip_path(folder, number);
        // No second entry among the dropped: clips that were not made are for speak() to report.
        if (!path_exists(file))
            continue;
        const auto wav = WavReader::open(file);
        // A header can promise more than the file holds: with 48000 frames announced and 30000
        // there, the clip was cut short. It is dropped with its reason, and the other lines go on.
        if (!wav || wav->frames_present() < wav->frames()) {
            lines.dropped.push_back({cue.index, wav ? "the clip ends too early" : wav.error()});
            continue;
        }
        // 48000 frames at a rate of 24000 last 2 seconds. The lower bound of 1 keeps a rate of 0
        // from dividing by zero.
        const double seconds = static_cast<double>(wav->frames()) / std::max(wav->format().sample_rate, 1u);
        lines.clips.push_back({file, rooms[i].start, seconds, group.speaker, cue});
        // The row moves from the speaker's number to the film's: "2" becomes "7" if the group's
        // second line is cue 7. Otherwise the rows of different speakers would overwrite each
        // other.
        if (auto row = timings.find(std::to_string(number)); row != timings.end())
            lines.rows[std::to_string(cue.index)] = *row;
    }
}

// Writes, speaks and collects one group, adding to `lines` only after the speaking has succeeded
// or has merely yielded nothing.
Result<> speak_group(const StepContext& context, const SpeechPlan& plan, const VoiceGroup& group,
                     const std::string& name, const ChosenVoice& voice, SpokenClips& spoken,
                     const SynthesisProgress& progress, SpokenLines& lines)
{
    log_info(PIPELINE_LOG, "[Pipeline] Synthesizing speaker {} with {} segments, voice: {}", group.speaker,
             group.cues.size(), voice.voice.empty() ? "the project's" : voice.voice);
    const SpeakerFiles files = TRY(write_lines(context, group, name));
    auto lost = speak(context, plan, group, files, voice, spoken, progress);
    // Comes before the result is judged, so that a stop is reported as a stop and not as a failed
    // speaker.
    if (context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    // One failure is tolerated: a speaker of whom nothing could be spoken counts as having lost
    // every line. Other errors end the dub.
    const auto coded = lost ? std::nullopt : parse_error_code(lost.error());
    if (coded && coded->code == NOTHING_SPOKEN)
        lost = all_lines(group, std::string(coded->message)); // one "Hm." must not cost the whole film
    if (!lost)
        return failure("Speaker {} synthesis failed: {}", group.speaker, lost.error());
    // Back to the film's numbers: 2 becomes 7 in a group of cues 3, 7 and 9. This may happen only
    // once, and before the cues join those of other speakers. Numbers outside the group are left
    // alone.
    for (DroppedCue& cue : *lost)
        if (cue.index >= 1 && cue.index <= static_cast<int>(group.cues.size()))
            cue.index = group.cues[static_cast<std::size_t>(cue.index) - 1].index;
    if (!lost->empty())
        log_warn(PIPELINE_LOG, "[Pipeline] Speaker {} dubbing has holes: {}", group.speaker,
                 summarize_unvoiced_cues(*lost));
    lines.dropped.insert(lines.dropped.end(), lost->begin(), lost->end());
    collect_clips(plan, group, files.clips, lines);
    return {};
}

// ---- One track ----

Result<> lay_on_track(const StepContext& context, const SpeechPlan& plan, SpokenLines& lines)
{
    // Bound by reference, so what the steps below do to the clips stays in `lines`.
    auto& [clips, rows, dropped] = lines;
    // Single silent speakers were let through earlier; a film without one clip is an error after
    // all.
    if (clips.empty())
        return coded_failure(NOTHING_SPOKEN, "No line could be spoken: {}", summarize_unvoiced_cues(dropped));
    // The subtitles are written from the clips after they have taken turns, so that text and track
    // follow the same clips. Levelling comes last before the merge, which needs the final files.
    take_turns(clips);
    TRY(write_adjusted_srt(plan.subtitles, heard_lines(clips)));
    level_speakers(clips);
    auto merged = merge_clips_with_timing(clips, voice_dir(context.project_dir) / "target.wav");
    if (merged)
        return {};
    std::string lost = dropped.empty() ? "" : fmt::format(" ({})", summarize_unvoiced_cues(dropped));
    return failure("Failed to concat multi-speaker audio: {}{}", merged.error(), lost);
}

// The clips were only for the track; the editor wants to know how they were spoken.
void tidy_up(const StepContext& context, std::span<const std::string> names, const Json& rows)
{
    std::error_code ignored;
    const fs::path folder = voice_dir(context.project_dir) / "clips";
    // Removes only what was made for these speakers; other things in the folder stay. What cannot
    // be removed is left behind without an error.
    for (const std::string& name : names) {
        fs::remove_all(folder / name, ignored);
        for (const char* ending : {".srt", "_adjusted.srt"})
            fs::remove(srt_dir(context.project_dir) / fmt::format("target_speaker_{}{}", name, ending),
                       ignored);
    }
    // Replaces the speakers' separate timings, deleted above with their folders, by one file under
    // the film's numbers.
    if (auto written = write_file_atomic(folder / "clips_metadata.json", pretty_json_text(rows)); !written)
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to write merged clips_metadata.json: {}", written.error());
}

}

// Returns the lines that could not be spoken, by their numbers in the film. A failure of one
// speaker ends the whole, except where speak_group() turns it into lost lines.
Result<std::vector<DroppedCue>> synthesize_speakers(const StepContext& context, const SpeechPlan& plan,
                                                    const SpeakerAnalysis& analysis, SpokenClips& spoken)
{
    const Result<std::vector<SrtCue>> cues = read_srt_file(plan.subtitles);
    if (!cues)
        return failure("Failed to parse subtitles: {}", cues.error());
    SpeakerVoices voices(context.project_dir, context.project, analysis, context.stop);
    const std::vector<VoiceGroup> groups = TRY(voices.group_lines(*cues));
    if (groups.empty())
        return coded_failure(NOTHING_SPOKEN, "There is no word in {}", plan.subtitles.string());
    const std::vector<std::string> names = file_names_of(groups);
    // Percent of all speakers together. speaker_progress() gets a speaker's place and their number
    // to fit one speaker's progress into it.
    SynthesisProgress whole = [&](int percent) { context.report(percent); };

    SpokenLines lines;
    // The order matters: each choice counts the voices given to earlier groups as used, and
    // voice_of_line() relies on the same order.
    for (std::size_t i = 0; i < groups.size(); ++i) {
        if (context.stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        const ChosenVoice voice = TRY(find_voice(context, plan, voices, groups[i].speaker, names[i]));
        TRY(speak_group(context, plan, groups[i], names[i], voice, spoken,
                        speaker_progress(whole, static_cast<int>(i), static_cast<int>(groups.size())),
                        lines));
    }
    // Stored once all have spoken but before the track is made, so a failed merge does not lose
    // the voices. A dub that ends within the loop stores none.
    voices.store(context.project_id);
    TRY(lay_on_track(context, plan, lines));
    // Reached only with a finished track; after a failure the clips stay where they are.
    tidy_up(context, names, lines.rows);
    return std::move(lines.dropped);
}
