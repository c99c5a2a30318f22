#include "subtitles/srt.h"

#include <algorithm>
#include <memory>

#include <unicode/regex.h>
#include <unicode/uchar.h>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"

using std::chrono::milliseconds;

namespace {

constexpr const char* LOG = "lumastra_lib::services::srt";
constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
constexpr milliseconds UNTIL_READ{4000}; // a cue that the file gives no time

// Machine translations and careless editors write numbers and times in characters of all kinds; here each
// becomes the usual one.
std::u32string with_usual_characters(std::string_view text)
{
    constexpr std::u32string_view FOREIGN = U"：，،٫．。−=＞→", USUAL = U":,,,..-->>";
    std::u32string characters = to_code_points(text);
    for (char32_t& character : characters) {
        const auto code = static_cast<UChar32>(character);
        if (int digit = u_charDigitValue(code); digit >= 0)
            character = U'0' + static_cast<char32_t>(digit);
        else if (is_white_space(character) || u_hasBinaryProperty(code, UCHAR_BIDI_CONTROL))
            character = U' ';
        else if (u_charType(code) == U_DASH_PUNCTUATION)
            character = U'-';
        else if (std::size_t at = FOREIGN.find(character); at != FOREIGN.npos)
            character = USUAL[at];
    }
    return characters;
}

std::unique_ptr<icu::RegexPattern> line_form(const std::string& form)
{
    UErrorCode error = U_ZERO_ERROR;
    UParseError place;
    return std::unique_ptr<icu::RegexPattern>(
        icu::RegexPattern::compile(icu::UnicodeString::fromUTF8(form), place, error));
}

// The line that begins a cue, wherever it stands.
struct TimeLine {
    std::string start, end; // empty when damaged
    std::string text;       // the cue's first line, where it stands behind the times
};

// "00:00:01,500 --> 00:00:02,500" or "00:01,500 -> 00:02,500", perhaps with the cue's number before it.
// Settings behind the times, such as a place in the picture, are left out.
std::optional<TimeLine> read_time_line(std::string_view line)
{
    static const std::string TIME = R"((-?\d+ *: *\d+(?: *: *\d+(?: *[:.,] *\d+)?| *[.,] *\d+)))";
    static const auto WHOLE =
        line_form(R"( *(?:\d+[.)]? +)?)" + TIME + R"( *(?:-[- ]*+(?:>|&gt;)*|(?:>|&gt;)+) *)" + TIME +
                  R"((?: +(?:\w+:\w.*|(.*)))?)");
    static const auto DAMAGED = line_form(R"( *-?\d\w*+ *: *\w++ *[:.,] *\w++.*(?:[- ]>|&gt;).*)");

    if (!line.contains(':') && !line.contains("："))
        return {}; // as most lines of text; the forms take longer
    const std::u32string characters = with_usual_characters(line);
    const auto units = icu::UnicodeString::fromUTF32(reinterpret_cast<const UChar32*>(characters.data()),
                                                     static_cast<std::int32_t>(characters.size()));
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<icu::RegexMatcher> whole(WHOLE->matcher(units, error));
    if (!whole->matches(error)) {
        error = U_ZERO_ERROR; // an endless line is too much for it
        const std::unique_ptr<icu::RegexMatcher> damaged(DAMAGED->matcher(units, error));
        return damaged->matches(error) ? std::optional(TimeLine()) : std::nullopt;
    }
    auto time = [&](int group) {
        std::string text;
        whole->group(group, error).toUTF8String(text);
        std::erase(text, ' ');
        return text;
    };
    const auto behind = static_cast<std::size_t>(whole->group(3, error).countChar32());
    const std::u32string as_written = to_code_points(line);
    return TimeLine{time(1), time(2), to_utf8(as_written.substr(as_written.size() - behind))};
}

struct CueTimes {
    milliseconds start, end;
};

Result<CueTimes> parse_times(const TimeLine& line)
{
    const bool is_before_film = line.start.starts_with('-'); // which may still show its end
    const milliseconds start = TRY(parse_srt_timestamp(is_before_film ? "0:0:0" : line.start));
    const milliseconds end = TRY(parse_srt_timestamp(line.end));
    return CueTimes{start, end};
}

bool is_blank(std::string_view line)
{
    return trim_start(line).empty();
}

// 32 bits: so that the sum of the parts in milliseconds cannot overflow.
Result<std::uint32_t> parse_time_part(std::string_view name, std::string_view text)
{
    std::string_view digits = text.starts_with('+') ? text.substr(1) : text;
    if (auto value = parse_number<std::uint32_t>(digits))
        return *value;
    return failure("Failed to parse {}: {}", name, text);
}

// "5" means 500 ms; digits behind the third are dropped.
Result<std::uint32_t> parse_fraction(std::string_view digits)
{
    char thousandths[] = {'0', '0', '0'};
    digits.copy(thousandths, 3);
    if (auto value = parse_number<std::uint32_t>({thousandths, 3}))
        return *value;
    return failure("Failed to parse milliseconds: {}", digits);
}

void warn_of_odd_duration(std::int64_t number, milliseconds duration)
{
    if (duration < milliseconds(100))
        log_warn(LOG, "[SRT] Subtitle {} has very short duration ({}ms)", number, duration.count());
    if (duration > milliseconds(30'000))
        log_warn(LOG, "[SRT] Subtitle {} has very long duration ({}ms)", number, duration.count());
}

// Cuts the first line off, without its end and marks of the encoding, which also stand amid files that were
// joined; nothing when no text is left.
std::optional<std::string_view> take_line(std::string_view& text)
{
    if (text.empty())
        return {};
    std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (line.ends_with('\r'))
        line.remove_suffix(1);
    while (line.starts_with(BYTE_ORDER_MARK))
        line.remove_prefix(BYTE_ORDER_MARK.size());
    return line;
}

// A cue begins at its times, and the number before them. All other lines are text of the cue before, whether
// blank lines stand between them or not: some programs write one behind every line, others none at all.
class SrtReader
{
public:
    std::vector<SrtCue> read(std::string_view text)
    {
        m_cues.reserve(text.size() / 64); // a short line of text; growing costs more than the reading
        while (auto line = take_line(text)) {
            if (is_blank(*line))
                continue;
            if (auto times = read_time_line(*line))
                begin_cue(*line, *times);
            else
                add_text(*line);
        }
        give_missing_times();
        return std::move(m_cues);
    }

    int left_out() const { return m_left_out; }

private:
    void begin_cue(std::string_view line, const TimeLine& written)
    {
        take_number();
        Result<CueTimes> times = parse_times(written);
        m_in_cue = times.has_value(); // after damaged times, the text belongs to nobody
        if (!times) {
            log_warn(LOG, "[SRT] Skipping cue {}: invalid timestamp line {}: {}", m_number, trim(line),
                     times.error());
            m_left_out++;
            return;
        }
        warn_of_odd_duration(m_number, times->end - times->start);
        m_cues.push_back(
            {static_cast<int>(m_cues.size()) + 1, times->start, times->end, written.text, {}, m_number});
    }

    // One that ends where it begins, or before, would never show.
    void give_missing_times()
    {
        for (std::size_t i = 0; i < m_cues.size(); ++i) {
            SrtCue& cue = m_cues[i];
            if (cue.end > cue.start)
                continue;
            cue.end = cue.start + UNTIL_READ;
            if (i + 1 < m_cues.size() && m_cues[i + 1].start > cue.start)
                cue.end = std::min(cue.end, m_cues[i + 1].start);
        }
    }

    // The line before the times, unless the file does without numbers: then it is text.
    void take_number()
    {
        std::string digits(trim(to_utf8(with_usual_characters(m_last_line))));
        if (digits.ends_with('.'))
            digits.pop_back();
        const auto number = parse_number<std::int32_t>(digits);
        const bool is_behind_text = m_in_cue && m_cues.back().text.size() > m_last_line.size();
        if (!m_has_numbers || (is_behind_text && number == m_number + 1))
            m_has_numbers = number.has_value();
        m_number = *m_has_numbers ? number.value_or(m_number + 1) : m_number + 1;
        if (*m_has_numbers && number && m_in_cue) {
            std::string& text = m_cues.back().text;
            text.resize(text.size() - m_last_line.size());
            if (text.ends_with('\n'))
                text.pop_back();
        }
        m_last_line = {};
    }

    void add_text(std::string_view line)
    {
        m_last_line = line;
        if (!m_in_cue)
            return;
        std::string& text = m_cues.back().text;
        if (!text.empty())
            text += '\n';
        text += line;
    }

    std::vector<SrtCue> m_cues;
    bool m_in_cue = false;             // the last of them still gets text
    std::string_view m_last_line;      // of text, since the last times
    std::optional<bool> m_has_numbers; // decided by the first cue, or a later number that fits the count
    std::int64_t m_number = 0;         // as the file counts
    int m_left_out = 0;
};

// Other programs end a cue at a blank line, and everybody begins one at its times.
void append_text(std::string& out, std::string_view text)
{
    std::size_t begin = out.size();
    while (auto line = take_line(text)) {
        if (is_blank(*line))
            continue;
        out.append(out.size() > begin ? "\n" : "");
        if (read_time_line(*line))
            out.append("\u2060"); // invisible; such a line would begin a cue
        out.append(*line);
    }
}

// Old programs end their lines with a carriage return alone.
std::string with_line_feeds(std::string text)
{
    for (std::size_t at = text.find('\r'); at != std::string::npos; at = text.find('\r', at + 1))
        if (at + 1 == text.size() || text[at + 1] != '\n')
            text[at] = '\n';
    return text;
}

// Of the tag that `text` begins with; 0 when that is no tag.
std::size_t tag_length(std::string_view text)
{
    std::size_t end = text.find(text.starts_with('{') ? '}' : '>');
    if (end == std::string_view::npos)
        return 0;
    std::string_view name = text.substr(1, end - 1);
    if (text.starts_with('{'))
        return name.starts_with('\\') ? end + 1 : 0;
    if (name.starts_with('/'))
        name.remove_prefix(1);
    std::string word = ascii_lower(name.substr(0, name.find_first_of(" /")));
    constexpr std::string_view TAGS[] = {"i", "b", "u", "s", "font"};
    return std::ranges::find(TAGS, word) != std::end(TAGS) ? end + 1 : 0;
}

}

std::vector<SrtCue> parse_srt(std::string_view text, int* left_out)
{
    SrtReader reader;
    std::vector<SrtCue> cues = reader.read(text.contains('\r') ? with_line_feeds(std::string(text)) : text);
    if (left_out)
        *left_out = reader.left_out();
    return cues;
}

Result<std::vector<SrtCue>> read_srt_file(const fs::path& file, int* left_out)
{
    Result<std::string> text = read_file(file);
    if (!text) {
        log_error(LOG, "[SRT] Failed to read SRT file: {}", text.error());
        return coded_failure(text.error().kind, "ERR_SUBTITLE_PARSE", "Failed to read subtitle file");
    }
    if (!is_valid_utf8(*text)) {
        log_error(LOG, "[SRT] Failed to read SRT file: {} is not UTF-8 text", file.string());
        return coded_failure("ERR_SUBTITLE_ENCODING", "The subtitle file is not encoded as UTF-8");
    }
    return parse_srt(*text, left_out);
}

Result<std::vector<SrtCue>> read_srt_file_if_any(const fs::path& file)
{
    if (is_missing(file))
        return std::vector<SrtCue>();
    Result<std::vector<SrtCue>> cues = read_srt_file(file);
    if (cues || cues.error().kind == ErrorKind::Unreadable)
        return cues;
    return std::vector<SrtCue>();
}

std::string srt_file_text(std::span<const SrtCue> cues)
{
    std::string text;
    text.reserve(cues.size() * 96);
    for (const SrtCue& cue : cues) {
        text += fmt::format("{}\n{} --> {}\n", cue.index, format_srt_timestamp(cue.start),
                            format_srt_timestamp(cue.end));
        append_text(text, with_line_feeds(strip_term_markers(cue.text, MarkerBlank::After)));
        text += "\n\n";
    }
    return text;
}

Result<> write_srt_file(const fs::path& file, std::span<const SrtCue> cues)
{
    if (Result<> written = write_user_file(file, srt_file_text(cues)); !written) {
        log_error(LOG, "[SRT] Failed to write SRT file: {}", written.error());
        return coded_failure(written.error().kind, "ERR_SUBTITLE_PARSE", "Failed to write subtitle file");
    }
    return {};
}

Result<milliseconds> parse_srt_timestamp(std::string_view text)
{
    std::size_t first = text.find(':');
    std::size_t second = text.find(':', first + 1);
    if (first != std::string_view::npos && second == std::string_view::npos &&
        text.find_first_of(",.", first) != std::string_view::npos)
        return parse_srt_timestamp("0:" + std::string(text)); // "01:02,500", without hours
    std::size_t third = text.find(':', second + 1);           // "00:00:01:500"
    if (second == std::string_view::npos || (third != std::string_view::npos && third + 4 != text.size()))
        return failure("Invalid time format: {}", replace_all(std::string(text), ",", "."));
    std::string_view seconds = text.substr(second + 1);
    std::string_view fraction;
    if (std::size_t point = seconds.find_first_of(",.:"); point != std::string_view::npos) {
        fraction = seconds.substr(point + 1);
        fraction = fraction.substr(0, fraction.find_first_of(",."));
        seconds = seconds.substr(0, point);
    }
    return std::chrono::hours(TRY(parse_time_part("hours", text.substr(0, first)))) +
           std::chrono::minutes(TRY(parse_time_part("minutes", text.substr(first + 1, second - first - 1)))) +
           std::chrono::seconds(TRY(parse_time_part("seconds", seconds))) +
           milliseconds(TRY(parse_fraction(fraction)));
}

std::string format_srt_timestamp(milliseconds time)
{
    std::int64_t total = time.count();
    return fmt::format("{:02}:{:02}:{:02},{:03}", total / 3'600'000, total / 60'000 % 60, total / 1000 % 60,
                       total % 1000);
}

std::string strip_term_markers(std::string_view text, MarkerBlank blank)
{
    std::string kept;
    while (true) {
        std::size_t open = text.find('[');
        std::size_t close = text.find(']', open);
        kept += text.substr(0, open);
        if (open == std::string_view::npos || close == std::string_view::npos) {
            if (open != std::string_view::npos)
                kept += text.substr(open);
            return kept;
        }
        std::string_view group = text.substr(open + 1, close - open - 1);
        text.remove_prefix(close + 1);
        if (!group.starts_with("TERM:") && !group.starts_with("term:"))
            kept.append("[").append(group).append("]");
        else if (blank == MarkerBlank::After && text.starts_with(' '))
            text.remove_prefix(1);
        else if (blank == MarkerBlank::Before && kept.ends_with(' '))
            kept.pop_back();
    }
}

bool has_words(std::string_view text)
{
    return std::ranges::any_of(to_code_points(visible_subtitle_text(text)), is_alphanumeric);
}

std::string visible_subtitle_text(std::string_view text)
{
    const std::string unmarked = strip_term_markers(text, MarkerBlank::Before);
    std::string_view rest = unmarked;
    std::string visible;
    while (!rest.empty()) {
        std::size_t open = std::min(rest.find_first_of("<{"), rest.size());
        visible += rest.substr(0, open);
        rest.remove_prefix(open);
        std::size_t length = tag_length(rest);
        if (length == 0 && !rest.empty())
            visible += rest[length++];
        rest.remove_prefix(length);
    }
    return visible;
}
