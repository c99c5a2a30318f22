#include "pipeline/film_ear.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "pipeline/log.h"
#include "projects/project_facts.h"

namespace {

std::string name_of(const SoundSpan& stretch)
{
    return fmt::format("{}-{}", stretch.start, stretch.end);
}

std::string mark_of(const fs::path& file)
{
    const auto stamp = file_stamp(file);
    return stamp ? fmt::format("{} {}", stamp->modified_ns, stamp->bytes) : "";
}

Gender gender_from(std::string_view text)
{
    constexpr Gender GENDERS[] = {Gender::Female, Gender::Male};
    const auto* found = std::ranges::find(GENDERS, text, gender_text);
    return found == std::end(GENDERS) ? Gender::Unknown : *found;
}

}

FilmEar::FilmEar(const fs::path& project_folder, std::stop_token stop)
    : m_voices(film_voices(project_folder)), m_memory(voice_dir(project_folder) / "genders.json"),
      m_stop(std::move(stop)), m_heard(read_json_file(m_memory).value_or(Json()))
{
    const std::string mark = mark_of(m_voices);
    if (!m_heard.is_object() || member_or(m_heard, "voices", "") != mark)
        m_heard = Json{{"voices", mark}};
}

Result<std::vector<Gender>> FilmEar::listen(std::span<const SoundSpan> stretches)
{
    std::vector<SoundSpan> unheard;
    std::ranges::copy_if(stretches, std::back_inserter(unheard),
                         [&](const SoundSpan& stretch) { return !m_heard.contains(name_of(stretch)); });
    if (!unheard.empty()) {
        if (!m_sound)
            m_sound = TRY(load_gender_audio(m_voices, m_stop));
        const std::vector<GenderEstimate> heard = detect_gender_per_segment(*m_sound, unheard, m_stop);
        if (m_stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        for (std::size_t i = 0; i < unheard.size(); ++i)
            m_heard[name_of(unheard[i])] = gender_text(heard[i].gender);
        if (Result<> written = write_file_atomic(m_memory, json_text(m_heard)); !written)
            log_warn(PIPELINE_LOG, "[Pipeline] The film will be listened to again: {}", written.error());
    }
    std::vector<Gender> genders;
    for (const SoundSpan& stretch : stretches)
        genders.push_back(gender_from(member_or(m_heard, name_of(stretch), "")));
    return genders;
}
