/*
 * Picks installed fonts for subtitle text with fontconfig and measures text in them with HarfBuzz.
 * The public functions go through with_family, which builds one Family for a font name and
 * language, keeps it, and runs the work on it. A Family holds fontconfig's sorted list, and a font
 * is known everywhere by its place in that list, 0 being the best. Texts are cut into runs of one
 * font, and for a width each run is cut again by script and shaped by that font's Face.
 */
#include "subtitles/fonts.h"

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include <fontconfig/fontconfig.h>
#include <hb-ot.h>
#include <hb.h>
#include <unicode/uchar.h>
#include <unicode/uscript.h>

#include "base/guarded.h"
#include "base/log.h"
#include "base/released_by.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::fonts";

// Scripts that a font lacks get fonts that go with it. Symbola has outlines for emoji; those in colours
// cannot be drawn.
constexpr const char* FONT_CONFIGURATION = R"(<?xml version="1.0"?>
<!DOCTYPE fontconfig SYSTEM "fonts.dtd">
<fontconfig>
  <include ignore_missing="yes">/etc/fonts/fonts.conf</include>
  <selectfont><rejectfont>
    <pattern><patelt name="color"><bool>true</bool></patelt></pattern>
  </rejectfont></selectfont>
  <alias binding="strong">
    <family>sans-serif</family>
    <prefer><family>Noto Sans</family><family>DejaVu Sans</family><family>Symbola</family></prefer>
  </alias>
</fontconfig>
)";

using Pattern = std::unique_ptr<FcPattern, ReleasedBy<FcPatternDestroy>>;
using Fonts = std::unique_ptr<FcFontSet, ReleasedBy<FcFontSetDestroy>>;
using ShapingFont = std::unique_ptr<hb_font_t, ReleasedBy<hb_font_destroy>>;
using ShapingBuffer = std::unique_ptr<hb_buffer_t, ReleasedBy<hb_buffer_destroy>>;

// Kept until the program ends.
FcConfig* font_configuration()
{
    // Built at the first call and shared by all families. A font installed later goes unseen until
    // the program starts again.
    static FcConfig* const configuration = [] {
        FcConfig* own = FcConfigCreate();
        // FcFalse keeps fontconfig from complaining about faults in the text.
        FcConfigParseAndLoadFromMemory(own, reinterpret_cast<const FcChar8*>(FONT_CONFIGURATION), FcFalse);
        // Comes after the parsing, which says what folders to scan and what fonts to reject.
        FcConfigBuildFonts(own);
        return own;
    }();
    return configuration;
}

// How one language code is told to fontconfig, and how the CJK families for it end.
struct CharacterShapes {
    std::string_view language;
    const char *fontconfig, *noto; // their names for it
};
// Codes are compared whole, so "ja-JP" does not find "ja" and gets the last row, which has to stay
// last. The empty code is a text without a language and gets simplified Chinese shapes.
constexpr CharacterShapes SHAPES[] = {
    {"ja", "ja", "JP"},
    {"ko", "ko", "KR"},
    {"zh-TW", "zh-tw", "TC"},
    {"zh-Hant", "zh-tw", "TC"},
    {"zh-HK", "zh-hk", "HK"},
    {"zh", "zh-cn", "SC"},
    {"zh-CN", "zh-cn", "SC"},
    {"zh-Hans", "zh-cn", "SC"},
    {"yue", "zh-cn", "SC"},
    {"", "zh-cn", "SC"},
    // The last for all others, whose quotation marks are narrower than Chinese ones.
    {"others", "en", "KR"},
};

// The fonts for texts, the best first; the later ones help out with characters.
Fonts find_fonts(const TextFont& font)
{
    const CharacterShapes* shapes = std::ranges::find(SHAPES, font.language, &CharacterShapes::language);
    if (shapes == std::end(SHAPES))
        shapes = std::prev(shapes);
    // The styles' usual font comes with another system: one of the same look stands in.
    std::string family = font.family == "Source Han Sans SC" ? "Noto Sans CJK SC" : font.family;
    // The last two letters choose the shapes: "Noto Sans CJK SC" for "ja" becomes "Noto Sans CJK
    // JP". For this each code in the table has two letters.
    if (family.contains(" CJK "))
        family.replace(family.size() - 2, 2, shapes->noto);

    // The name added first weighs more; the one asked for stays as the second choice.
    Pattern wanted(FcPatternCreate());
    for (const std::string& name : {family, font.family})
        FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(name.c_str()));
    FcPatternAddString(wanted.get(), FC_LANG, reinterpret_cast<const FcChar8*>(shapes->fontconfig));
    FcPatternAddBool(wanted.get(), FC_OUTLINE, FcTrue);
    FcConfigSubstitute(font_configuration(), wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    FcResult result;
    // FcTrue drops fonts that add no characters to those before them, so that the list stays short
    // to search.
    return Fonts(FcFontSort(font_configuration(), wanted.get(), FcTrue, nullptr, &result));
}

// The first value for the key, or an empty text when the pattern has none, as the pointer then
// stays null.
std::string text_of(const FcPattern* font, const char* key)
{
    FcChar8* text = nullptr;
    FcPatternGetString(font, key, 0, &text);
    return text ? reinterpret_cast<const char*>(text) : "";
}

// A font from its file, measured in shares of the font size.
class Face
{
public:
    explicit Face(const FcPattern* font)
    {
        int index = 0;
        // The low 16 bits are the face's place in a collection file. Fontconfig keeps the instance
        // of a variable font in the bits above, which are masked off below.
        FcPatternGetInteger(font, FC_INDEX, 0, &index);
        hb_blob_t* bytes = hb_blob_create_from_file(text_of(font, FC_FILE).c_str());
        hb_face_t* face = hb_face_create(bytes, static_cast<unsigned>(index) & 0xFFFF);
        m_font.reset(hb_font_create(face));
        // ASS sizes are those of a whole line, from the highest to the lowest point.
        hb_position_t above = 0, below = 0;
        hb_ot_metrics_get_position(m_font.get(), HB_OT_METRICS_TAG_HORIZONTAL_CLIPPING_ASCENT, &above);
        hb_ot_metrics_get_position(m_font.get(), HB_OT_METRICS_TAG_HORIZONTAL_CLIPPING_DESCENT, &below);
        // A font without these metrics leaves both at 0; then the em square stands in, so that
        // width never divides by 0.
        m_line_height = above + below > 0 ? above + below : static_cast<int>(hb_face_get_upem(face));
        // The font holds its own reference to the face, and the face one to the bytes, so only
        // ours are given up here.
        hb_face_destroy(face);
        hb_blob_destroy(bytes);
    }

    // In shares of the font size: advances of 1500 units at a line height of 1200 give 1.25. The
    // text should be of one script, as it is shaped in one go.
    double width(std::u32string_view text) const
    {
        ShapingBuffer buffer(hb_buffer_create());
        hb_buffer_add_utf32(buffer.get(), reinterpret_cast<const std::uint32_t*>(text.data()),
                            static_cast<int>(text.size()), 0, static_cast<int>(text.size()));
        // Takes script and direction from the characters themselves. One buffer has one script,
        // hence the cutting in Family::width.
        hb_buffer_guess_segment_properties(buffer.get());
        if (hb_buffer_get_script(buffer.get()) == HB_SCRIPT_HANGUL) // Korean blanks are wider
            hb_buffer_set_language(buffer.get(), hb_language_from_string("ko", -1));
        constexpr hb_feature_t NO_KERNING{HB_TAG('k', 'e', 'r', 'n'), 0, HB_FEATURE_GLOBAL_START,
                                          HB_FEATURE_GLOBAL_END}; // as ASS documents are drawn
        hb_shape(m_font.get(), buffer.get(), &NO_KERNING, 1);
        unsigned count = 0;
        const hb_glyph_position_t* glyphs = hb_buffer_get_glyph_positions(buffer.get(), &count);
        double sum = 0;
        for (unsigned i = 0; i < count; i++)
            sum += glyphs[i].x_advance;
        return sum / m_line_height;
    }

private:
    ShapingFont m_font;
    // In font units like the advances, so that the units cancel out.
    int m_line_height;
};

// Blanks, accents, and marks that nobody sees.
bool goes_with_neighbour(char32_t character)
{
    auto code = static_cast<UChar32>(character);
    return is_white_space(character) || u_charType(code) == U_NON_SPACING_MARK ||
           u_hasBinaryProperty(code, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

// Goes by script alone: digits and punctuation belong to no single script and give false.
bool is_european_letter(char32_t character)
{
    UErrorCode error = U_ZERO_ERROR;
    UScriptCode script = uscript_getScript(static_cast<UChar32>(character), &error);
    return script == USCRIPT_LATIN || script == USCRIPT_GREEK || script == USCRIPT_CYRILLIC;
}

// Outlines show a skin's colour as a patch beside the person.
bool is_skin_tone(char32_t character)
{
    return character >= U'\U0001F3FB' && character <= U'\U0001F3FF';
}

// One wanted font with its helpers. m_faces runs parallel to m_fonts. Runs and widths fill caches,
// so those methods are not const and need with_family around them.
class Family
{
public:
    explicit Family(const TextFont& font) : m_fonts(find_fonts(font))
    {
        // Without a list there are no faces: names come out empty and widths 0.
        m_faces.resize(m_fonts ? static_cast<std::size_t>(m_fonts->nfont) : 0);
        log_info(LOG, "[Fonts] '{}' is drawn with '{}'", font.family, font_name(0));
    }

    // The first one that has all the European letters of a text but one in 200 characters, else one that
    // lacks few. Where most letters are Arabic or the like, those count in their place.
    std::size_t font_for(std::string_view text) const
    {
        const std::u32string characters = to_code_points(text);
        std::map<char32_t, std::size_t> letters; // and how often each stands there
        std::size_t european = 0, other = 0;
        for (char32_t character : characters)
            if (is_alphabetic(character) && character < 0x2E80) { // Chinese, Japanese and Korean come later
                letters[character]++;
                (is_european_letter(character) ? european : other)++;
            }
        // Only the larger group counts, and a tie goes to the European letters. In an Arabic text
        // with a few Latin names, the Latin letters are dropped here.
        std::erase_if(letters, [&](const auto& letter) {
            return is_european_letter(letter.first) != (european >= other);
        });
        std::size_t best = 0, fewest = characters.size();
        // The division is in whole numbers: 450 characters allow 2 missing letters, fewer than 200
        // allow none. An empty text skips the loop and gets font 0.
        for (std::size_t font = 0; fewest > characters.size() / 200 && font < m_faces.size(); font++) {
            std::size_t missing = 0;
            for (auto [letter, times] : letters)
                missing += has_character(font, letter) ? 0 : times;
            // Strictly fewer, so that among equals the earlier and better font stays.
            if (missing < fewest) {
                fewest = missing;
                best = font;
            }
        }
        return best;
    }

    struct Run {
        std::size_t font;
        std::u32string text;
    };

    // If font 0 lacks only the Chinese character, "a 日b" becomes "a " in font 0, "日" in a helper
    // and "b" in font 0 again.
    std::vector<Run> runs(std::string_view text)
    {
        std::vector<Run> runs;
        for (char32_t character : to_code_points(text)) {
            if (is_skin_tone(character))
                continue;
            // Blanks and accents stay in the run before them, so they never split one. At the
            // start of a text they get font 0, even when the list is empty.
            std::optional<std::size_t> font = runs.empty() ? 0 : runs.back().font;
            if (!goes_with_neighbour(character))
                font = font_of(character);
            if (!font)
                continue;
            if (runs.empty() || runs.back().font != *font)
                runs.push_back({*font, {}});
            runs.back().text += character;
        }
        return runs;
    }

    // Empty for a place outside the list, which happens when no font was found.
    std::string font_name(std::size_t font) const
    {
        return font < m_faces.size() ? text_of(m_fonts->fonts[font], FC_FAMILY) : "";
    }

    double width(std::string_view text)
    {
        double sum = 0;
        for (const auto& [font, characters] : runs(text))
            for (std::size_t begin = 0, end = 0; font < m_faces.size() && begin < characters.size();
                 begin = end) {
                // The end always lies behind the beginning, since the first character cannot break
                // off, so the loop moves on.
                end = end_of_script(characters, begin);
                sum += face(font).width(std::u32string_view(characters).substr(begin, end - begin));
            }
        return sum;
    }

private:
    // USCRIPT_COMMON and USCRIPT_INHERITED, the smallest values, go with any script.
    static std::size_t end_of_script(std::u32string_view characters, std::size_t begin)
    {
        // In "abc, где" the comma and the blank stay with the Latin letters, and the cut comes
        // before "г". Taking the larger value keeps a real script once one is found.
        UScriptCode script = USCRIPT_COMMON;
        std::size_t end = begin;
        for (; end < characters.size(); end++) {
            UErrorCode error = U_ZERO_ERROR;
            UScriptCode next = uscript_getScript(static_cast<UChar32>(characters[end]), &error);
            if (script > USCRIPT_INHERITED && next > USCRIPT_INHERITED && next != script)
                break;
            script = std::max(script, next);
        }
        return end;
    }

    // The first that has the character.
    std::optional<std::size_t> font_of(char32_t character)
    {
        // An entry that exists but is empty means that no font has the character; it too is
        // remembered, so the list is searched once per character.
        auto [known, is_new] = m_font_of.try_emplace(character);
        for (std::size_t i = 0; is_new && !known->second && i < m_faces.size(); i++)
            if (has_character(i, character))
                known->second = i;
        return known->second;
    }

    // Asks the pattern's character set, which needs no font file to be opened. `font` must be a
    // place in the list.
    bool has_character(std::size_t font, char32_t character) const
    {
        FcCharSet* characters = nullptr;
        return FcPatternGetCharSet(m_fonts->fonts[font], FC_CHARSET, 0, &characters) == FcResultMatch &&
               FcCharSetHasChar(characters, character);
    }

    // The reference stays good while the Family lives: faces are held by pointer and never
    // replaced.
    const Face& face(std::size_t font)
    {
        if (!m_faces[font])
            m_faces[font] = std::make_unique<Face>(m_fonts->fonts[font]);
        return *m_faces[font];
    }

    // Owns the patterns that names, character sets and faces are read from. It never changes, so
    // m_font_of cannot go stale.
    Fonts m_fonts;
    std::vector<std::unique_ptr<Face>> m_faces; // opened when a text needs them
    std::unordered_map<char32_t, std::optional<std::size_t>> m_font_of;
};

// Each family is looked up once.
template <class Use>
auto with_family(const TextFont& font, Use use)
{
    // Even measuring changes a Family's caches, so the whole work runs inside Guarded and hands
    // back its own result.
    static Guarded<std::map<std::pair<std::string, std::string>, Family>> families;
    return families.with([&](auto& known) {
        // The language is part of the key, because it changes which fonts are found.
        const std::pair name(font.family, font.language);
        auto family = known.find(name);
        if (family == known.end())
            family = known.emplace(name, Family(font)).first;
        return use(family->second);
    });
}

}

std::string subtitle_font(const TextFont& font)
{
    return with_family(font, [](const Family& fonts) { return fonts.font_name(0); });
}

TextFont font_for_text(std::string_view text, const TextFont& wish)
{
    return with_family(wish, [&](const Family& fonts) {
        std::size_t font = fonts.font_for(text);
        // When the best font will do, the wish goes back as it came, not under the name of the
        // installed font.
        return font == 0 ? wish : TextFont{fonts.font_name(font), wish.language};
    });
}

std::vector<FontRun> subtitle_font_runs(std::string_view text, const TextFont& font)
{
    return with_family(font, [&](Family& fonts) {
        std::vector<FontRun> runs;
        for (const auto& [number, characters] : fonts.runs(text))
            runs.push_back({fonts.font_name(number), to_utf8(characters)});
        return runs;
    });
}

double subtitle_text_width(std::string_view text, const TextFont& font, double font_size)
{
    // Widths grow evenly with the size, so one Family serves all sizes: 1.25 shares at size 40 are
    // 50 pixels.
    return font_size * with_family(font, [&](Family& fonts) { return fonts.width(text); });
}
