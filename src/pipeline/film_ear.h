// Whether the film's people sound female or male, stretch by stretch.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "speakers/gender_native.h"

// What was heard once is kept beside the film's voices: a line spoken alone does not wait for the whole film.
class FilmEar
{
public:
    FilmEar(const std::filesystem::path& project_folder, std::stop_token stop);

    // One gender for each stretch.
    Result<std::vector<Gender>> listen(std::span<const SoundSpan> stretches);

private:
    std::filesystem::path m_voices, m_memory;
    std::stop_token m_stop;
    Json m_heard; // {"voices": which file, "1.5-3": "male"}
    std::optional<GenderAudio> m_sound;
};
