// Texts as the lines of a picture, in every script.
#pragma once

#include <string>
#include <string_view>

#include "subtitles/fonts.h"

// Breaks a text into lines of at most `width` pixels, where its language allows. Its own line breaks stay.
std::string wrap_subtitle_text(std::string_view text, double width, const TextFont& font, double font_size);

// Puts an invisible mark before each line that needs one, so that all read in the direction of the whole
// text, also a line that begins with a foreign name.
std::string mark_direction(std::string_view lines);
