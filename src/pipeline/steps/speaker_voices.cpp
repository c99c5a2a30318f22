/*
 * Sorts a dub's lines by speaker and settles a voice for each: one the project holds already, a
 * clone, a newly found built-in voice, or nothing, which leaves the speaker with the project's
 * voice. group_lines() has to run first, because it fills m_groups and m_given, which hearing a
 * gender and finding a speaker's speech rely on. choose() then goes speaker by speaker and keeps
 * its picks in m_chosen, so that the next search is told what is taken. store() writes those picks
 * into the project, while voice_of_line() replays the choosing for a single line and stores
 * nothing.
 */
#include "pipeline/steps/speaker_voices.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "pipeline/log.h"
#include "projects/project.h"
#include "speakers/cue_speakers.h"
#include "speakers/line_speakers.h"
#include "voices/role_choice.h"
#include "voices/routing.h"
#include "voices/voice_reference.h"

namespace {

constexpr const char* VOICES = "speaker_voice_map";

// Of most of them; unknown when there are as many of each.
Gender main_gender(std::span<const Gender> heard)
{
    // Unknown entries count for neither side: one Male among two Unknown still gives Male. No
    // entries at all is a tie of 0 and 0, thus Unknown.
    const auto males = std::ranges::count(heard, Gender::Male);
    const auto females = std::ranges::count(heard, Gender::Female);
    return males > females ? Gender::Male : females > males ? Gender::Female : Gender::Unknown;
}

}

VoiceFinder::VoiceFinder()
    : recording_of_role([](const fs::path& project_folder, const Json& settings, std::stop_token stop) {
          // The shared client is fetched when a recording is asked for, not when the finder is
          // made, so a test that replaces this function never touches it.
          return ensure_role_audio(project_folder, settings, shared_s3_client(), std::move(stop));
      })
{}

// The ear is built from m_folder and m_stop, not from the parameters, which have been moved from
// by then. This works because both members are declared before m_ear; keep that order in the
// class.
SpeakerVoices::SpeakerVoices(fs::path project_folder, const Json& project, const SpeakerAnalysis& analysis,
                             std::stop_token stop, VoiceFinder finder)
    : m_folder(std::move(project_folder)), m_project(project), m_analysis(analysis), m_stop(std::move(stop)),
      m_finder(std::move(finder)), m_ear(m_folder, m_stop)
{}

Result<std::vector<VoiceGroup>> SpeakerVoices::group_lines(std::span<const SrtCue> cues)
{
    std::vector<std::string> speakers = TRY(find_cue_speakers(m_folder, cues));
    std::vector<std::string> people;
    // Corrections are looked up by person, so the gender in a label is taken off first.
    for (const std::string& speaker : speakers)
        people.emplace_back(without_gender(speaker));
    const std::vector<bool> corrected = find_corrected_cues(cues, people, m_analysis);
    // m_given holds the cues' own numbers, not their positions here, since later calls see only
    // one group's cues and could not use a position.
    for (std::size_t i = 0; i < cues.size(); ++i)
        if (corrected[i])
            m_given.insert(cues[i].index);
    auto has_one_voice = [&](const std::string& speaker) {
        return !chosen_voice(m_project, speaker).empty();
    };
    // Someone with one chosen voice needs no split by gender. Without the gender in the label, all
    // of that person's lines fall into the same group below.
    for (std::string& speaker : speakers)
        if (has_one_voice(speaker))
            speaker = std::string(without_gender(speaker));
    std::vector<VoiceGroup> groups = group_by_speaker(cues, speakers);
    for (VoiceGroup& group : groups)
        group.has_one_voice = has_one_voice(group.speaker);
    // Only a dub into another language splits speakers by what is heard. The result is plain
    // groups, so a recording that cannot be heard does not make group_lines() fail here.
    if (crosses_languages(m_project))
        groups = separate_genders(std::move(groups),
                                  [&](std::span<const SrtCue> lines) { return hear_genders(lines); });
    for (const VoiceGroup& group : groups)
        log_info(PIPELINE_LOG, "[Pipeline] Speaker {} has {} lines", group.speaker, group.cues.size());
    // Kept for hear_gender() and find_one(), which look speakers up by exactly these labels. The
    // caller gets a copy of its own.
    m_groups = groups;
    return groups;
}

// Gives "" both when there is no voice and when a stored one no longer fits; choose() then treats
// the speaker as new. A voice that was chosen outright is returned without listening.
std::string SpeakerVoices::given_voice(const std::string& speaker)
{
    const std::string voice = voice_of_speaker(m_project, speaker);
    if (voice.empty() || !chosen_voice(m_project, speaker).empty())
        return voice;
    // It was chosen by what the speaker's lines sounded like; the user may have given them others since.
    const std::string gender = gender_of_role(voice);
    const Gender heard = hear_gender(speaker);
    // Doubt keeps the voice: it is dropped only if both genders are known and differ. A woman's
    // voice stored for lines that now sound like a man's gives "", but stays if the lines cannot
    // be told.
    return gender.empty() || heard == Gender::Unknown || gender == gender_text(heard) ? voice : "";
}

// An error ends the dub, an empty optional means the project's voice, and anything else is the
// speaker's own. A stored voice other than a clone is taken before any search.
Result<std::optional<ChosenVoice>> SpeakerVoices::choose(const std::string& speaker,
                                                         const std::string& file_name)
{
    const std::string given = given_voice(speaker);
    const bool clone = given == CLONE_VOICE;
    if (!given.empty() && !clone)
        return TRY(use_given(speaker, given));
    // Within one language, speakers without a voice of their own share the project's.
    const bool is_made_for_gender = gender_of_label(speaker) != Gender::Unknown;
    // Without a clone and within one language, only a label that carries a gender goes on to the
    // search. The unknown speaker never does, not even with a clone assigned, as nobody's speech
    // could serve for it.
    if (speaker == UNKNOWN_SPEAKER || (!clone && !crosses_languages(m_project) && !is_made_for_gender))
        return std::nullopt;
    std::optional<ChosenVoice> chosen = TRY(find_one(speaker, file_name, clone));
    // Clones stay out of m_chosen: that map feeds the list of used voices and store(), which
    // writes its entries as automatically given roles.
    if (chosen && !clone)
        m_chosen[speaker] = chosen->voice;
    return chosen;
}

Result<ChosenVoice> SpeakerVoices::use_given(const std::string& speaker, const std::string& voice)
{
    TRY(check_own_voice(voice));
    // A missing recording is no error here. The voice is returned with an empty reference, and
    // whoever speaks the line has to deal with that.
    if (!is_cloud_voice_value(voice))
        return ChosenVoice{voice,
                           m_finder.recording_of_role(m_folder, with_builtin_role(m_project, voice), m_stop)};
    // A route with an engine speaks locally and cannot use an online voice. Stopping is
    // deliberate: any other voice would replace one that was assigned by name.
    if (choose_speech_route(wanted_quality(m_project), dub_language(m_project)).engine) {
        log_error(PIPELINE_LOG,
                  "[Pipeline] Speaker {} has ByteDance voice {} but tts_quality is not professional, "
                  "aborting TTS",
                  speaker, voice);
        return coded_failure("ERR_BYTEDANCE_VOICE_REQUIRES_PROFESSIONAL",
                             "Speaker {} is assigned a ByteDance online voice, which only works with "
                             "Professional TTS. Switch the TTS model back to Professional, or assign a "
                             "built-in voice to this speaker, then retry.",
                             speaker);
    }
    return ChosenVoice{voice, {}};
}

// Looks for a voice that the project does not settle. The result for nothing found depends on
// `clone`: an error for a clone, an empty optional otherwise.
Result<std::optional<ChosenVoice>> SpeakerVoices::find_one(const std::string& speaker,
                                                           const std::string& file_name, bool clone)
{
    const Gender gender = gender_of_label(speaker);
    const std::string language = dub_language(m_project);
    const std::vector<std::string> used = voices_of_others(speaker);

    std::optional<SpeakerVoice> found;
    // The label tells the gender already, so a built-in voice is sought directly, without the
    // speaker's speech.
    if (gender != Gender::Unknown && !clone) {
        found = m_finder.role(m_folder, m_project, language, gender_text(gender), used, m_stop);
    } else {
        // A clone passes Unknown as gender, which also saves listening to the lines. A failure of
        // this search ends choose(), unlike an empty result, which is judged below.
        found = TRY(m_finder.own_or_role({.project_folder = m_folder,
                                          .speaker = speaker,
                                          .file_name = file_name,
                                          .source_audio = film_voices(m_folder),
                                          .speech = find_speech(speaker, m_groups, m_analysis.turns, m_given),
                                          .language = language,
                                          .settings = m_project,
                                          .clone = clone,
                                          .gender = clone ? Gender::Unknown : hear_gender(speaker),
                                          .used = used},
                                         m_stop));
    }
    // Not finding a built-in voice only costs the speaker a voice apart from the others. A clone
    // was asked for, so its absence is reported instead of being covered by another voice.
    if (found)
        return ChosenVoice{found->voice, found->reference};
    if (!clone) {
        log_warn(PIPELINE_LOG, "[Pipeline] Speaker {}: no built-in voice found, using the project's",
                 speaker);
        return std::nullopt;
    }
    log_error(PIPELINE_LOG,
              "[Pipeline] Speaker {} has no usable clone reference (no/insufficient speech segments), "
              "aborting TTS",
              speaker);
    return coded_failure("ERR_CLONE_REFERENCE_MISSING",
                         "Speaker {} has no usable reference audio for voice cloning. Open the editor to "
                         "assign a built-in voice to this speaker (or fix its segment assignment), then "
                         "retry.",
                         speaker);
}

std::vector<std::string> SpeakerVoices::voices_of_others(const std::string& speaker)
{
    std::vector<std::string> voices;
    for (const auto& [other, voice] : m_chosen)
        voices.push_back(voice);
    // The map is read as a copy, and a missing or malformed one counts as no voices. given_voice()
    // may listen to the other speaker's lines here, and may add "" for a voice that no longer
    // fits.
    if (const Json given = m_project.value(VOICES, Json()); given.is_object())
        for (const auto& [other, entry] : given.items())
            if (other != without_gender(speaker))
                voices.push_back(given_voice(other));
    return voices;
}

// One speaker's lines. Those that the user gave them count as the others do, whatever they sound like.
Result<std::vector<Gender>> SpeakerVoices::hear_genders(std::span<const SrtCue> cues)
{
    auto listen = [&](std::span<const SrtCue> lines) { return m_ear.listen(spans_of(lines)); };
    std::vector<Gender> heard = TRY(listen(cues));
    const Gender usual = main_gender(TRY(listen(telling_lines(cues, m_given))));
    // The result keeps one gender per cue, in the cues' order. If telling_lines() mostly sound
    // male, a given line heard as Female becomes Male, so it cannot pull the speaker's group
    // apart.
    for (std::size_t i = 0; i < cues.size(); ++i)
        if (m_given.contains(cues[i].index))
            heard[i] = usual;
    return heard;
}

// The label is believed before the ear. Otherwise the speaker's group is heard and the majority
// wins; a speaker without a group, such as one stored from earlier who has no line now, is
// Unknown.
Gender SpeakerVoices::hear_gender(const std::string& speaker)
{
    if (const Gender known = gender_of_label(speaker); known != Gender::Unknown)
        return known;
    auto group = std::ranges::find(m_groups, speaker, &VoiceGroup::speaker);
    if (group == m_groups.end())
        return Gender::Unknown;
    const Result<std::vector<Gender>> heard = hear_genders(group->cues);
    // Failing to hear is not fatal: the caller goes on as with an undecided gender.
    if (!heard)
        log_warn(PIPELINE_LOG, "[Pipeline] Speakers' genders cannot be heard: {}", heard.error());
    return heard ? main_gender(*heard) : Gender::Unknown;
}

void SpeakerVoices::store(const std::string& project_id) const
{
    auto stored = change_project(project_id, [&](Json& record) {
        // Indexing creates a null entry if there is none, hence the check before it is filled.
        Json& voices = record[VOICES];
        if (!voices.is_object())
            voices = Json::object();
        // The check reads the record being changed, not m_project, so a voice that was chosen
        // while the dub ran is not overwritten. Speakers whose label is nothing but a gender are
        // left out.
        for (const auto& [speaker, voice] : m_chosen)
            if (!without_gender(speaker).empty() && chosen_voice(record, speaker).empty())
                voices[speaker] = {{"role", voice}, {"ref_audio", nullptr}, {"auto", true}};
    });
    // The dub has its voices already, so a failed save is only logged.
    if (!stored)
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to save speaker_voice_map to project.json: {}",
                 stored.error());
}

// All labels go in together and the result is used by position: names[i] belongs to groups[i].
std::vector<std::string> file_names_of(std::span<const VoiceGroup> groups)
{
    std::vector<std::string> speakers;
    for (const VoiceGroup& group : groups)
        speakers.push_back(group.speaker);
    return speaker_file_names(speakers);
}

// The voice that a full dub would give the line `index`. Nothing comes back for a film with one
// speaker, without a usable analysis, or when no group has the line.
Result<std::optional<ChosenVoice>> voice_of_line(const fs::path& project_folder, const Json& project,
                                                 std::span<const SrtCue> cues, int index,
                                                 std::stop_token stop)
{
    if (!has_several_speakers(project))
        return std::nullopt;
    const Result<std::optional<SpeakerAnalysis>> analysis = load_speaker_analysis(project_folder);
    if (!analysis || !*analysis)
        return std::nullopt;
    SpeakerVoices voices(project_folder, project, **analysis, std::move(stop));
    const std::vector<VoiceGroup> groups = TRY(voices.group_lines(cues));
    const std::vector<std::string> names = file_names_of(groups);
    // Groups are taken in the order of the dub. If A has a stored voice and B and C have none, a
    // line of C skips A, chooses for B, and only then for C, with B's voice counted as used.
    for (std::size_t i = 0; i < groups.size(); ++i) {
        const std::string& speaker = groups[i].speaker;
        const bool speaks = std::ranges::find(groups[i].cues, index, &SrtCue::index) != groups[i].cues.end();
        if (!speaks && !voices.given_voice(speaker).empty())
            continue;
        // Also for those who speak earlier: what the dub gives them is no longer free.
        std::optional<ChosenVoice> chosen = TRY(voices.choose(speaker, names[i]));
        if (speaks)
            return chosen;
    }
    return std::nullopt;
}
