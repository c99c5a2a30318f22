#include "pipeline/steps/speaker_voices.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "pipeline/given_voices.h"
#include "pipeline/log.h"
#include "pipeline/voice_groups.h"
#include "projects/project.h"
#include "projects/project_facts.h"
#include "voices/role_choice.h"
#include "voices/voice_reference.h"

namespace {

constexpr const char* VOICES = "speaker_voice_map";

}

VoiceFinder::VoiceFinder()
    : recording_of_role([](const fs::path& project_folder, const Json& settings, std::stop_token stop) {
          return ensure_role_audio(project_folder, settings, shared_s3_client(), std::move(stop));
      })
{}

SpeakerVoices::SpeakerVoices(const StepContext& context, const SpeechPlan& plan,
                             const SpeakerAnalysis& analysis, VoiceFinder finder)
    : m_context(context), m_plan(plan), m_analysis(analysis), m_finder(std::move(finder))
{}

Result<ChosenVoice> SpeakerVoices::choose(const std::string& speaker, const std::string& file_name)
{
    const std::string given = voice_of_speaker(m_context.project, speaker);
    const bool clone = given == CLONE_VOICE;
    if (!given.empty() && !clone)
        return use_given(speaker, given);
    if (speaker == UNKNOWN_SPEAKER)
        return project_voice();
    // Within one language, speakers without a voice of their own share the project's.
    bool is_made_for_gender = gender_of_label(speaker) != Gender::Unknown;
    if (!clone && !m_plan.crosses_languages && !is_made_for_gender)
        return project_voice();
    ChosenVoice chosen = TRY(find_one(speaker, file_name, clone));
    if (!chosen.voice.empty() && chosen.voice != CLONE_VOICE)
        m_chosen[speaker] = chosen.voice;
    return chosen;
}

Result<ChosenVoice> SpeakerVoices::use_given(const std::string& speaker, const std::string& voice)
{
    if (!is_cloud_voice_value(voice)) {
        std::optional<fs::path> recording = m_finder.recording_of_role(
            m_context.project_dir, with_builtin_role(m_context.project, voice), m_context.stop);
        if (!recording)
            m_context.tell(VOICE_MISSING);
        return ChosenVoice{voice, std::move(recording)};
    }
    if (m_plan.route->engine) {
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

Result<ChosenVoice> SpeakerVoices::find_one(const std::string& speaker, const std::string& file_name,
                                            bool clone)
{
    Gender gender = gender_of_label(speaker);
    std::vector<std::string> used;
    for (const auto& [other, voice] : m_chosen)
        used.push_back(voice);

    std::optional<SpeakerVoice> found;
    if (gender != Gender::Unknown && !clone) {
        found = m_finder.role(m_context.project_dir, m_context.project, m_plan.language, gender_text(gender),
                              used, m_context.stop);
    } else {
        found = TRY(m_finder.own_or_role({.project_folder = m_context.project_dir,
                                          .speaker = speaker,
                                          .file_name = file_name,
                                          .source_audio = film_voices(m_context.project_dir),
                                          .turns = m_analysis.turns,
                                          .language = m_plan.language,
                                          .settings = m_context.project,
                                          .clone = clone,
                                          .gender = clone ? Gender::Unknown : hear_gender(speaker),
                                          .used = used},
                                         m_context.stop));
    }
    if (found)
        return ChosenVoice{found->voice, found->reference};
    if (!clone) {
        log_warn(PIPELINE_LOG, "[Pipeline] Speaker {}: no built-in voice found, using the project's",
                 speaker);
        return project_voice();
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

// What most of the speaker's turns sound like.
Gender SpeakerVoices::hear_gender(const std::string& speaker)
{
    if (!m_sound) {
        Result<GenderAudio> sound = load_gender_audio(film_voices(m_context.project_dir), m_context.stop);
        if (!sound)
            log_warn(PIPELINE_LOG, "[Pipeline] Speakers' genders cannot be heard: {}", sound.error());
        m_sound = std::move(sound).value_or(GenderAudio{});
    }
    std::vector<SoundSpan> turns;
    for (const SpeakerTurn& turn : m_analysis.turns)
        if (turn.speaker == speaker)
            turns.push_back({turn.start, turn.end});
    const std::vector<GenderEstimate> votes = detect_gender_per_segment(*m_sound, turns, m_context.stop);
    const auto males = std::ranges::count(votes, Gender::Male, &GenderEstimate::gender);
    const auto females = std::ranges::count(votes, Gender::Female, &GenderEstimate::gender);
    log_info(PIPELINE_LOG, "[Pipeline] Speaker {} segment gender: {} male + {} female votes ({} segments)",
             speaker, males, females, votes.size());
    return males > females ? Gender::Male : females > males ? Gender::Female : Gender::Unknown;
}

ChosenVoice SpeakerVoices::project_voice() const
{
    if (m_plan.lacks_voice)
        m_context.tell(VOICE_MISSING);
    std::string role = m_plan.clones() ? "" : member_or(m_context.project, "target_role", "");
    if (!is_cloud_voice_value(role))
        role = m_plan.clones() || m_plan.route->engine
                   ? ""
                   : member_or(m_context.project, "bytedance_speaker", "");
    return {role, m_plan.reference};
}

void SpeakerVoices::store() const
{
    auto stored = change_project(m_context.project_id, [&](Json& record) {
        Json& voices = record[VOICES];
        if (!voices.is_object())
            voices = Json::object();
        for (const auto& [speaker, voice] : m_chosen)
            if (gender_of_label(speaker) == Gender::Unknown &&
                (!voices.contains(speaker) || member_or(voices[speaker], "auto", false)))
                voices[speaker] = {{"role", voice}, {"ref_audio", nullptr}, {"auto", true}};
    });
    if (!stored)
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to save speaker_voice_map to project.json: {}",
                 stored.error());
}
