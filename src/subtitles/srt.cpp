#include "subtitles/srt.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"

using std::chrono::milliseconds;

namespace {

constexpr const char* LOG = "lumastra_lib::services::srt";
constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
constexpr std::string_view ARROW = "-->";

struct CueTimes {
    milliseconds start, end;
};

// "00:00:01,500 --> ..." or "00:01,500 --> ...", damaged or not: a line that begins a cue, wherever it
// stands.
bool begins_cue(std::string_view line)
{
    std::size_t arrow = line.find(ARROW);
    if (arrow == std::string_view::npos)
        return false;
    std::string_view start = trim(line.substr(0, arrow));
    if (start.starts_with('-'))
        start.remove_prefix(1);
    auto colons = std::ranges::count(start, ':');
    return colons > 0 && start[0] >= '0' && start[0] <= '9' &&
           (colons > 1 || start.find_first_of(",.") != std::string_view::npos);
}

// What some programs write behind the times, such as a place in the picture, is left out.
Result<CueTimes> parse_time_line(std::string_view line)
{
    std::size_t arrow = line.find(ARROW);
    std::string_view behind = trim(line.substr(arrow + ARROW.size()));
    std::string_view from = trim(line.substr(0, arrow));
    if (from.starts_with('-')) // moved to before the film, which may still show its end
        from = "0:0:0";
    milliseconds start = TRY(parse_srt_timestamp(from));
    milliseconds end = TRY(parse_srt_timestamp(behind.substr(0, behind.find_first_of(" \t"))));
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
            if (begins_cue(*line))
                begin_cue(*line);
            else
                add_text(*line);
        }
        return std::move(m_cues);
    }

private:
    void begin_cue(std::string_view line)
    {
        take_number();
        m_in_cue = false; // after damaged times, the text belongs to nobody
        Result<CueTimes> times = parse_time_line(line);
        if (!times) {
            log_warn(LOG, "[SRT] Skipping cue {}: invalid timestamp line {}: {}", m_number, trim(line),
                     times.error());
            return;
        }
        if (times->end < times->start) {
            log_warn(LOG, "[SRT] Subtitle {} has end < start ({} < {}), skipping", m_number,
                     format_srt_timestamp(times->end), format_srt_timestamp(times->start));
            return;
        }
        warn_of_odd_duration(m_number, times->end - times->start);
        m_cues.push_back({static_cast<int>(m_cues.size()) + 1, times->start, times->end, {}, {}, m_number});
        m_in_cue = true;
    }

    // The line before the times, unless the file does without numbers: then it is text.
    void take_number()
    {
        std::string_view digits = trim(m_last_line);
        auto number = parse_number<std::int32_t>(digits.substr(0, digits.size() - digits.ends_with('.')));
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
};

// Other programs end a cue at a blank line, and everybody begins one at its times.
void append_text(std::string& out, std::string_view text)
{
    std::size_t begin = out.size();
    while (auto line = take_line(text)) {
        if (is_blank(*line))
            continue;
        out.append(out.size() > begin ? "\n" : "");
        if (begins_cue(*line))
            out.append(replace_all(std::string(*line), ARROW, "->"));
        else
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

std::vector<SrtCue> parse_srt(std::string_view text)
{
    if (text.find('\r') != std::string_view::npos)
        return SrtReader().read(with_line_feeds(std::string(text)));
    return SrtReader().read(text);
}

Result<std::vector<SrtCue>> read_srt_file(const fs::path& file)
{
    Result<std::string> text = read_file(file);
    if (!text) {
        log_error(LOG, "[SRT] Failed to read SRT file: {}", text.error());
        return coded_failure("ERR_SUBTITLE_PARSE", "Failed to read subtitle file");
    }
    if (!is_valid_utf8(*text)) {
        log_error(LOG, "[SRT] Failed to read SRT file: {} is not UTF-8 text", file.string());
        return coded_failure("ERR_SUBTITLE_ENCODING", "The subtitle file is not encoded as UTF-8");
    }
    return parse_srt(*text);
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
