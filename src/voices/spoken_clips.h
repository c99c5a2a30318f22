// Speech as an engine or the cloud gave it, kept in the project from one dub to the next: what is to be said
// again in the same way is neither spoken nor paid for twice.
#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>

#include "base/json.h"
#include "voices/clip_timing.h"

class SpokenClips
{
public:
    explicit SpokenClips(const std::filesystem::path& project_folder);

    // `recipe` is all that the sound depends on. Puts the clip at its path and says how it was spoken; false
    // when it has to be spoken.
    bool fetch(const Json& recipe, ClipTiming& clip);
    // For a clip that is as it was spoken, before anybody paces it. Trouble is only logged.
    void keep(const Json& recipe, const ClipTiming& clip);
    // Removes what nobody fetched or kept since this object was made: no line needs it any more.
    void forget_others() const;

private:
    std::filesystem::path m_folder;
    std::set<std::string> m_in_use; // file names without their ending
};

// For a recipe: tells recordings apart by what is in them.
std::string voice_mark(const std::optional<std::filesystem::path>& recording);
