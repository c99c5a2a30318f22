// A subtitle's text as speech models read it best: clean punctuation, no invisible characters, whole
// sentences.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// "Wait..." ends with one full stop, [asides] become "quotes", Chinese and Latin words get a blank between
// them.
std::string clean_tts_punctuation(std::string_view text);
// Begins with a capital and ends with a mark. Blanks before short lines give the models time to begin.
std::string tidy_tts_text(std::string_view text);

// Both, after numbers were written out (text_normalizer.h).
std::string prepare_spoken_text(std::string_view text, std::string_view language);

// Pieces of up to 150 characters, as far as the text's own breaks allow. Never empty.
std::vector<std::string> split_text_for_synthesis(std::string_view text);

// Two pieces, for a text that turned out too long; one when it is short or has no break.
std::vector<std::string> halve_text(std::string_view text);
