#include "subtitles/ass.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>

#include <unicode/uchar.h>

#include "base/files.h"
#include "base/normal_form.h"
#include "base/numbers.h"
#include "base/text.h"
#include "subtitles/fonts.h"
#include "subtitles/reading_time.h"
#include "subtitles/text_layout.h"

namespace {

int whole(double value)
{
    return saturate<int>(value);
}

bool is_at_top(const SubtitleStyle& style)
{
    return style.alignment >= 7;
}

// The style's sizes in pixels of this picture.
struct Layout {
    Layout(const SubtitleStyle& style, VideoSize picture)
    {
        double scale = picture.height / 1080.0;
        bool portrait = picture.height > picture.width;
        font_size = std::max(style.font_size * scale, 12.0);
        side_margin = std::max(picture.width * (portrait ? 0.075 : 0.15), 5.0);
        outline = std::max(style.outline_width * scale, 1.0);
        edge_margin = whole(std::max(is_at_top(style) ? picture.height * 0.05 : whole(font_size) * 0.8, 5.0));
    }
    double font_size;
    double side_margin;
    double outline;
    int edge_margin; // between the text and the top or bottom of the picture
};

// What stands behind the letters.
struct Border {
    int kind; // 1: outline and shadow, 3: a box
    std::string outline_color;
    std::string back_color;
    double width;
};

Border border_of(const SubtitleStyle& style, const Layout& layout)
{
    const std::string& back = style.back_color;
    unsigned alpha = 0;
    bool readable = back.size() >= 8 && back.starts_with("&H") &&
                    std::from_chars(&back[2], &back[4], alpha, 16).ptr == &back[4];
    if (!readable || alpha == 0x00)
        return {3, back, back, layout.outline};
    if (alpha == 0xFF)
        return {1, style.outline_color, "&H00000000", layout.outline};
    // A box would be darker where lines overlap: a thick outline of the same colour stands for it.
    return {1, back, "&H00000000", std::max(whole(layout.font_size) * 0.2, 2.0)};
}

// The white of an HDR film's numbers is the sun, and a page's is far below.
std::string color_in_film(const std::string& color, const SubtitleStyle& style)
{
    const double white = style.color_transfer == "smpte2084"      ? 0.58
                         : style.color_transfer == "arib-std-b67" ? 0.75
                                                                  : 1;
    std::uint32_t parts = 0; // alpha, blue, green, red
    if (color.size() != 10 || !color.starts_with("&H") ||
        std::from_chars(&color[2], &color[2] + 8, parts, 16).ptr != &color[2] + 8)
        return color;
    auto dimmed = [&](int shift) { return std::lround((parts >> shift & 0xFF) * white); };
    return fmt::format("&H{:02X}{:02X}{:02X}{:02X}", parts >> 24, dimmed(16), dimmed(8), dimmed(0));
}

std::string format_ass_style_line(std::string_view name, const TextFont& font, const SubtitleStyle& style,
                                  const Layout& layout)
{
    Border border = border_of(style, layout);
    return fmt::format(
        "Style: {},{},{},{},&H000000FF,{},{},0,0,0,0,100,100,0,0,{},{:.0f},{:.0f},{},{},{},{},-1\n", name,
        subtitle_font(font), whole(layout.font_size), color_in_film(style.primary_color, style),
        color_in_film(border.outline_color, style), color_in_film(border.back_color, style), border.kind,
        border.width, style.shadow_width, style.alignment, whole(layout.side_margin),
        whole(layout.side_margin), layout.edge_margin);
}

constexpr std::string_view STYLE_FIELDS =
    "Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, Italic, "
    "Underline, StrikeOut, ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, "
    "Alignment, MarginL, MarginR, MarginV, Encoding";

// Everything before the first line of dialogue.
std::string build_ass_document(VideoSize picture, std::string_view style_lines)
{
    return fmt::format(R"([Script Info]
Title: Lumastra Subtitles
ScriptType: v4.00+
WrapStyle: 0
ScaledBorderAndShadow: yes
PlayResX: {}
PlayResY: {}

[V4+ Styles]
Format: {}
{}
[Events]
Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text
)",
                       picture.width, picture.height, STYLE_FIELDS, style_lines);
}

std::string format_ass_time(std::chrono::milliseconds time)
{
    std::int64_t hundredths = time.count() / 10;
    return fmt::format("{}:{:02}:{:02}.{:02}", hundredths / 360'000, hundredths / 6000 % 60,
                       hundredths / 100 % 60, hundredths % 100);
}

std::string dialogue_line(const SrtCue& cue, std::string_view style, std::string_view text)
{
    return fmt::format("Dialogue: 0,{},{},{},,0,0,0,,{}\n", format_ass_time(cue.start),
                       format_ass_time(cue.end), style, text);
}

bool is_digit(char32_t character)
{
    return u_isdigit(static_cast<UChar32>(character));
}

bool is_letter(char32_t character)
{
    return character < 0x2E80 && is_alphabetic(character); // Chinese, Japanese and Korean come later
}

// Chinese and Japanese subtitles do without these: a gap says the same.
constexpr std::u32string_view PAUSES = U"，。、；";

// Not beside a blank, or at the edge of what stands in quotes or brackets.
bool is_gap_between(std::u32string_view before, std::u32string_view after)
{
    constexpr std::u32string_view OPENING = U"([{（［【《〈「『“‘",
                                  CLOSING = U",.;:!?)]}…：！？）］】》〉」』”’";
    if (before.empty() || after.empty() || is_white_space(before.back()) || is_white_space(after[0]))
        return false;
    bool is_quoted = std::ranges::count(before, U'"') % 2 == 1;
    if (is_quoted && (before.back() == U'"' || after[0] == U'"'))
        return false;
    return !OPENING.contains(before.back()) && !CLOSING.contains(after[0]);
}

std::string pauses_to_gaps(std::string_view text)
{
    const std::u32string characters = to_code_points(text);
    std::u32string spaced;
    for (std::size_t at = 0; at < characters.size(); at++) {
        char32_t character = characters[at];
        const std::u32string_view after = std::u32string_view(characters).substr(at + 1);
        auto is_between = [&](bool (*kind)(char32_t)) {
            return at > 0 && !after.empty() && kind(characters[at - 1]) && kind(after[0]);
        };
        if (is_between(is_digit)) { // "5，000", "12：30": a line could break there
            character = character == U'，' ? U',' : character == U'：' ? U':' : character;
        } else if (character == U'’' && is_between(is_letter)) {
            character = U'\''; // Chinese fonts give the other one the width of a whole character
        } else if (PAUSES.contains(character)) {
            if (!is_gap_between(spaced,
                                after.substr(std::min(after.find_first_not_of(PAUSES), after.size()))))
                continue;
            character = U' ';
        }
        if (character != U' ' || !spaced.ends_with(U' '))
            spaced += character;
    }
    return std::string(trim(to_utf8(spaced)));
}

std::string escape_ass_text(std::string text)
{
    // An invisible character keeps a backslash from making a command of the letter behind it.
    for (auto [from, to] : {std::pair{"\\", "\\\u2060"}, {"{", "\\{"}, {"}", "\\}"}, {"\n", "\\N"}})
        text = replace_all(std::move(text), from, to);
    return text;
}

// One font for a whole film: the next line does not look different for a letter.
TextFont font_for_film(std::span<const SrtCue> cues, const TextFont& wish)
{
    std::string text;
    for (const SrtCue& cue : cues)
        text += to_nfc(visible_subtitle_text(cue.text));
    return font_for_text(text, wish);
}

// Puts texts into lines of one width, as dialogue.
struct TextSetter {
    double width;
    double font_size;

    std::string operator()(std::string_view cue_text, const TextFont& style_font) const
    {
        const std::string visible = to_nfc(visible_subtitle_text(cue_text));
        const TextFont font = font_for_text(visible, style_font);
        std::string text;
        for (const FontRun& run : subtitle_font_runs(visible, font))
            text += run.text; // without what cannot be drawn
        text = mark_direction(wrap_subtitle_text(pauses_to_gaps(text), width, font, font_size));

        std::string dialogue, current = subtitle_font(style_font);
        for (FontRun& run : subtitle_font_runs(text, font)) {
            if (run.font != current)
                dialogue += fmt::format("{{\\fn{}}}", run.font);
            dialogue += escape_ass_text(std::move(run.text));
            current = std::move(run.font);
        }
        return dialogue;
    }
};

Result<> write_document(const fs::path& ass, std::string_view document)
{
    (void)make_folder(ass.parent_path()); // old projects have none for subtitles
    if (Result<> written = write_file_atomic(ass, document); !written)
        return failure("Failed to write ASS file: {}", written.error());
    return {};
}

// The cue of the same number, else the one that begins nearest; null only in an empty list. Numbers say
// nothing once the user has merged or split lines of one language.
const SrtCue* find_source_cue(std::span<const SrtCue> source, const SrtCue& target, bool same_count)
{
    auto found = same_count ? std::ranges::find(source, target.index, &SrtCue::index) : source.end();
    if (found == source.end())
        found = std::ranges::min_element(source, {},
                                         [&](const SrtCue& cue) { return abs(cue.start - target.start); });
    return found == source.end() ? nullptr : &*found;
}

std::optional<int> font_size_of(const Json& wish)
{
    static const std::map<std::string, int> NAMED = {
        {"small", 22}, {"medium", 32}, {"large", 54}, {"extra_large", 76}};
    if (wish.is_string()) {
        auto named = NAMED.find(wish.get<std::string>());
        return named == NAMED.end() ? std::optional<int>{} : named->second;
    }
    if (wish == 11) // small, as older projects say it
        return NAMED.at("small");
    if (wish.is_number_integer())
        return saturate<int>(wish.get<double>());
    return {};
}

struct Colors {
    const char* back;
    const char* text;
};

// Nothing when the wishes name no background; they may hold colours of their own then.
std::optional<Colors> colors_for_background(const Json& wishes)
{
    auto background = wishes.find("bg_color");
    if (background == wishes.end() || !background->is_string())
        return {};
    if (*background == "black")
        return Colors{"&H00000000", "&H00FFFFFF"};
    if (*background == "white")
        return Colors{"&H00FFFFFF", "&H00000000"};
    return Colors{"&HFF000000", "&H00FFFFFF"};
}

}

std::optional<SubtitleStyle> resolve_subtitle_style(const Json& wishes)
{
    if (!wishes.is_object())
        return {};
    SubtitleStyle style;
    auto take_text = [&](std::string_view key, std::string& value) {
        if (std::string text = member_or(wishes, key, ""); !text.empty())
            value = text;
    };

    if (auto size = wishes.find("font_size"); size != wishes.end())
        style.font_size = font_size_of(*size).value_or(style.font_size);
    if (std::optional<Colors> colors = colors_for_background(wishes)) {
        style.back_color = colors->back;
        style.primary_color = colors->text;
    } else {
        take_text("back_color", style.back_color);
        take_text("primary_color", style.primary_color);
    }
    take_text("font_family", style.font_family);
    take_text("target_font_family", style.font_family);
    take_text("source_font_family", style.source_font_family);
    if (member_or(wishes, "subtitle_position", "") == "top")
        style.alignment = 8;
    return style;
}

Result<> convert_srt_to_ass(std::span<const SrtCue> cues, const fs::path& ass, VideoSize picture,
                            const SubtitleStyle& style)
{
    Layout layout(style, picture);
    TextSetter set_text{std::max(picture.width - 2 * layout.side_margin, 50.0), layout.font_size};

    const TextFont font = font_for_film(cues, {style.font_family, style.language});
    std::string document = build_ass_document(picture, format_ass_style_line("Default", font, style, layout));
    for (const SrtCue& cue : time_for_reading(cues))
        document += dialogue_line(cue, "Default", set_text(cue.text, font));
    return write_document(ass, document);
}

Result<> convert_srt_to_ass(const fs::path& srt, const fs::path& ass, VideoSize picture,
                            const SubtitleStyle& style)
{
    std::vector<SrtCue> cues = TRY(read_srt_file(srt));
    return convert_srt_to_ass(cues, ass, picture, style);
}

Result<> convert_bilingual_srt_to_ass(std::span<const SrtCue> source, std::span<const SrtCue> target,
                                      LanguageOrder order, const SubtitleStyle& style, VideoSize picture,
                                      const fs::path& ass)
{
    Layout layout(style, picture);
    int font_size = whole(layout.font_size);
    TextSetter set_text{std::max(picture.width - 2.0 * whole(layout.side_margin), 50.0), double(font_size)};
    const std::string& source_family =
        style.source_font_family.empty() ? style.font_family : style.source_font_family;
    const TextFont source_font = font_for_film(source, {source_family, style.source_language});
    const TextFont target_font = font_for_film(target, {style.font_family, style.language});
    std::string document =
        build_ass_document(picture, format_ass_style_line("Target", target_font, style, layout) +
                                        format_ass_style_line("Source", source_font, style, layout));

    // One event for both languages, so that cues at the same time are stacked as a whole. A low line with
    // nothing but a blank parts the two.
    const std::string gap = fmt::format("\\N{{\\fs{}\\bord0}}\\h\\N", whole(std::max(font_size * 0.3, 5.0)));
    std::vector<const SrtCue*> pairs;
    std::vector<SrtCue> longer(target.begin(), target.end()); // who reads that language needs the most time
    for (SrtCue& cue : longer) {
        pairs.push_back(find_source_cue(source, cue, source.size() == target.size()));
        if (pairs.back() && character_count(pairs.back()->text) > character_count(cue.text))
            cue.text = pairs.back()->text;
    }
    const std::vector<SrtCue> timed = time_for_reading(longer);
    for (std::size_t i = 0; i < target.size(); i++) {
        std::pair upper{"Source", set_text(pairs[i] ? pairs[i]->text : "", source_font)};
        std::pair lower{"Target", set_text(target[i].text, target_font)};
        if (order == LanguageOrder::TargetTop)
            std::swap(upper, lower);
        std::string text;
        for (const auto& [language, lines] : {upper, lower})
            if (!lines.empty())
                text += fmt::format("{}{{\\r{}}}{}", text.empty() ? "" : gap, language, lines);
        document += dialogue_line(timed[i], "Target", text);
    }
    return write_document(ass, document);
}
