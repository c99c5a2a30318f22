// The fonts that subtitles are drawn with, and how wide a text gets in them. Whoever draws names these fonts,
// so that what was measured is what is seen. Any thread may ask.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct TextFont {
    std::string family;
    std::string language; // a code such as "ja": each shapes Chinese characters in its own way
};

// The installed font that stands for it.
std::string subtitle_font(const TextFont& font);

// The first one that has a text's letters, so that no word is drawn in two fonts; Chinese, Japanese and
// Korean ones may come from another. For long texts it may lack a rare one.
TextFont font_for_text(std::string_view text, const TextFont& wish);

struct FontRun {
    std::string font, text;
};

// The text in pieces of one installed font each, with other fonts for the characters that `font` lacks. What
// none has is left out.
std::vector<FontRun> subtitle_font_runs(std::string_view text, const TextFont& font);

// In pixels, as ffmpeg draws it in one line. `font_size` is that of the ASS style.
double subtitle_text_width(std::string_view text, const TextFont& font, double font_size);
