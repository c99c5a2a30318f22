#include "subtitles/fonts.h"

#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

#include <fontconfig/fontconfig.h>
#include <hb-ot.h>
#include <hb.h>
#include <unicode/uscript.h>

#include "base/guarded.h"
#include "base/log.h"
#include "base/released_by.h"
#include "base/text.h"

const char* const FONT_CONFIGURATION = R"(<?xml version="1.0"?>
<!DOCTYPE fontconfig SYSTEM "fonts.dtd">
<fontconfig>
  <include ignore_missing="yes">/etc/fonts/fonts.conf</include>
  <alias binding="same">
    <family>Microsoft YaHei</family>
    <accept><family>Noto Sans CJK SC</family></accept>
  </alias>
  <alias binding="strong">
    <family>sans-serif</family>
    <prefer><family>Noto Sans</family><family>Noto Sans Hebrew</family><family>DejaVu Sans</family></prefer>
  </alias>
</fontconfig>
)";

namespace {

constexpr const char* LOG = "lumastra_lib::services::fonts";

using Pattern = std::unique_ptr<FcPattern, ReleasedBy<FcPatternDestroy>>;
using Fonts = std::unique_ptr<FcFontSet, ReleasedBy<FcFontSetDestroy>>;
using ShapingFont = std::unique_ptr<hb_font_t, ReleasedBy<hb_font_destroy>>;
using ShapingBuffer = std::unique_ptr<hb_buffer_t, ReleasedBy<hb_buffer_destroy>>;

// The same fonts as ffmpeg's; kept until the program ends.
FcConfig* font_configuration()
{
    static FcConfig* const configuration = [] {
        FcConfig* own = FcConfigCreate();
        FcConfigParseAndLoadFromMemory(own, reinterpret_cast<const FcChar8*>(FONT_CONFIGURATION), FcFalse);
        FcConfigBuildFonts(own);
        return own;
    }();
    return configuration;
}

// The fonts for a family's texts, the best first; the later ones help out with characters.
Fonts find_fonts(const std::string& family)
{
    Pattern wanted(FcPatternCreate());
    FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family.c_str()));
    FcPatternAddBool(wanted.get(), FC_OUTLINE, FcTrue);
    FcConfigSubstitute(font_configuration(), wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    FcResult result;
    return Fonts(FcFontSort(font_configuration(), wanted.get(), FcTrue, nullptr, &result));
}

// A font from its file, measured in shares of the font size.
class Face
{
public:
    explicit Face(const FcPattern* font)
    {
        FcChar8* file = nullptr;
        int index = 0;
        FcPatternGetString(font, FC_FILE, 0, &file);
        FcPatternGetInteger(font, FC_INDEX, 0, &index);
        hb_blob_t* bytes = hb_blob_create_from_file(reinterpret_cast<const char*>(file));
        hb_face_t* face = hb_face_create(bytes, static_cast<unsigned>(index) & 0xFFFF);
        m_font.reset(hb_font_create(face));
        // ASS sizes are those of a whole line, from the highest to the lowest point.
        hb_position_t above = 0, below = 0;
        hb_ot_metrics_get_position(m_font.get(), HB_OT_METRICS_TAG_HORIZONTAL_CLIPPING_ASCENT, &above);
        hb_ot_metrics_get_position(m_font.get(), HB_OT_METRICS_TAG_HORIZONTAL_CLIPPING_DESCENT, &below);
        m_line_height = above + below > 0 ? above + below : static_cast<int>(hb_face_get_upem(face));
        hb_face_destroy(face);
        hb_blob_destroy(bytes);
    }

    double width(std::u32string_view text) const
    {
        ShapingBuffer buffer(hb_buffer_create());
        hb_buffer_add_utf32(buffer.get(), reinterpret_cast<const std::uint32_t*>(text.data()),
                            static_cast<int>(text.size()), 0, static_cast<int>(text.size()));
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
    int m_line_height;
};

class Family
{
public:
    explicit Family(const std::string& name) : m_fonts(find_fonts(name))
    {
        m_faces.resize(m_fonts ? static_cast<std::size_t>(m_fonts->nfont) : 0);
        FcChar8* first = nullptr;
        if (!m_faces.empty())
            FcPatternGetString(m_fonts->fonts[0], FC_FAMILY, 0, &first);
        log_info(LOG, "[Fonts] '{}' is drawn with '{}'", name,
                 first ? reinterpret_cast<const char*>(first) : "nothing");
    }

    double width(std::string_view text)
    {
        const std::u32string characters = to_code_points(text);
        double sum = 0;
        for (std::size_t begin = 0, end = 0; begin < characters.size(); begin = end) {
            std::size_t font = font_of(characters[begin]);
            UScriptCode script = script_of(characters[begin]);
            for (end = begin + 1; end < characters.size(); end++) {
                UScriptCode next = script_of(characters[end]);
                if (script <= USCRIPT_INHERITED)
                    script = next;
                if (font_of(characters[end]) != font || (next > USCRIPT_INHERITED && next != script))
                    break;
            }
            if (font < m_faces.size())
                sum += face(font).width(std::u32string_view(characters).substr(begin, end - begin));
        }
        return sum;
    }

private:
    // USCRIPT_COMMON and USCRIPT_INHERITED, the smallest values, go with any script.
    static UScriptCode script_of(char32_t character)
    {
        UErrorCode error = U_ZERO_ERROR;
        return uscript_getScript(static_cast<UChar32>(character), &error);
    }

    // The first that has the character; the very first when none has it, which then shows a box.
    std::size_t font_of(char32_t character)
    {
        auto [known, is_new] = m_font_of.try_emplace(character, 0);
        for (std::size_t i = 0; is_new && i < m_faces.size(); i++) {
            FcCharSet* characters = nullptr;
            if (FcPatternGetCharSet(m_fonts->fonts[i], FC_CHARSET, 0, &characters) == FcResultMatch &&
                FcCharSetHasChar(characters, character)) {
                known->second = i;
                break;
            }
        }
        return known->second;
    }

    const Face& face(std::size_t font)
    {
        if (!m_faces[font])
            m_faces[font] = std::make_unique<Face>(m_fonts->fonts[font]);
        return *m_faces[font];
    }

    Fonts m_fonts;
    std::vector<std::unique_ptr<Face>> m_faces; // opened when a text needs them
    std::unordered_map<char32_t, std::size_t> m_font_of;
};

}

double subtitle_text_width(std::string_view text, const std::string& font, double font_size)
{
    static Guarded<std::map<std::string, Family>> families;
    return font_size * families.with([&](auto& known) {
        auto family = known.find(font);
        if (family == known.end())
            family = known.emplace(font, Family(font)).first;
        return family->second.width(text);
    });
}
