// The fonts that subtitles are drawn with, and how wide a text gets in them.
#pragma once

#include <string>
#include <string_view>

// For ffmpeg, as the text of a fonts.conf. The styles' usual font comes with another system: here a font of
// the same look stands in, and scripts that it lacks get fonts that go with it.
extern const char* const FONT_CONFIGURATION;

// In pixels, as ffmpeg draws it in one line, with other fonts for the characters that `font` lacks.
// `font_size` is that of the ASS style. Any thread may ask.
double subtitle_text_width(std::string_view text, const std::string& font, double font_size);
