// The fonts that subtitles are drawn with, and how wide a text gets in them. Whoever draws names these fonts,
// so that what was measured is what is seen. Any thread may ask.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// The installed font that stands for a style's `family`.
std::string subtitle_font(const std::string& family);

struct FontRun {
    std::string font, text;
};

// The text in pieces of one font each, with other fonts for the characters that the family's own lacks. What
// no font has is left out.
std::vector<FontRun> subtitle_font_runs(std::string_view text, const std::string& family);

// In pixels, as ffmpeg draws it in one line. `font_size` is that of the ASS style.
double subtitle_text_width(std::string_view text, const std::string& family, double font_size);
