// What the stand-in makes of texts: no language, but of the target's script, pronounceable, and the same for
// the same text. Tags, numbers, marks, emoji and line breaks stay.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct GlossaryPair {
    std::string source, target;
};

// `language` is an English name, such as "Japanese".
std::string stand_in_translation(std::string_view text, std::string_view language,
                                 const std::vector<GlossaryPair>& glossary = {});
