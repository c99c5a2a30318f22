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

Result<CueTimes> parse_time_line(std::string_view line)
{
    std::size_t arrow = line.find(ARROW);
    if (arrow == std::string_view::npos || line.find(ARROW, arrow + 1) != std::string_view::npos)
        return coded_failure("ERR_SUBTITLE_PARSE", "Invalid subtitle format");
    milliseconds start = TRY(parse_srt_timestamp(trim(line.substr(0, arrow))));
    milliseconds end = TRY(parse_srt_timestamp(trim(line.substr(arrow + ARROW.size()))));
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

// Cuts the first line off, without its end; nothing when no text is left.
std::optional<std::string_view> take_line(std::string_view& text)
{
    if (text.empty())
        return {};
    std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (line.ends_with('\r'))
        line.remove_suffix(1);
    return line;
}

// Reads cue after cue. After a damaged one it goes on at the next line that could begin a cue.
class SrtReader
{
public:
    explicit SrtReader(std::string_view text) : m_rest(text) { next_line(); }

    std::vector<SrtCue> read()
    {
        std::vector<SrtCue> cues;
        cues.reserve(m_rest.size() / 64); // a short line of text; growing costs more than the reading
        while (skip_blank_lines())
            if (std::optional<CueTimes> times = read_times())
                if (std::string text = read_text(); !text.empty())
                    cues.push_back(
                        {static_cast<int>(cues.size()) + 1, times->start, times->end, std::move(text), {}});
        return cues;
    }

private:
    void next_line() { m_line = take_line(m_rest); }

    bool skip_blank_lines()
    {
        while (m_line && is_blank(*m_line))
            next_line();
        return m_line.has_value();
    }

    // The line with the cue's number, which some files leave out, and the line with its times.
    std::optional<CueTimes> read_times()
    {
        m_number++;
        if (!m_line->contains(ARROW) || !parse_time_line(*m_line)) {
            m_number = parse_number<std::int32_t>(trim(*m_line)).value_or(m_number);
            next_line();
            if (!m_line)
                return {};
        }
        Result<CueTimes> times = parse_time_line(*m_line);
        if (!times) {
            // Left in place: it may be the next cue's number.
            log_warn(LOG, "[SRT] Skipping cue {}: invalid timestamp line {}: {}", m_number, trim(*m_line),
                     times.error());
            return {};
        }
        next_line();
        if (times->end < times->start) {
            log_warn(LOG, "[SRT] Subtitle {} has end < start ({} < {}), skipping", m_number,
                     format_srt_timestamp(times->end), format_srt_timestamp(times->start));
            return {};
        }
        warn_of_odd_duration(m_number, times->end - times->start);
        return *times;
    }

    std::string read_text()
    {
        std::string text;
        for (; m_line && !is_blank(*m_line); next_line()) {
            if (!text.empty())
                text += '\n';
            text += *m_line;
        }
        if (text.empty())
            log_debug(LOG, "[SRT] Subtitle {} has empty content, skipping", m_number);
        return text;
    }

    std::optional<std::string_view> m_line; // the one to be looked at next; nothing at the end
    std::string_view m_rest;                // behind it
    std::int64_t m_number = 0;              // as the file counts; only the log speaks of it
};

// A blank line would end the cue, and what follows would be lost.
void append_without_blank_lines(std::string& out, std::string_view text)
{
    std::size_t begin = out.size();
    while (auto line = take_line(text))
        if (!is_blank(*line))
            out.append(out.size() > begin ? "\n" : "").append(*line);
}

}

std::vector<SrtCue> parse_srt(std::string_view text)
{
    if (text.starts_with(BYTE_ORDER_MARK))
        text.remove_prefix(BYTE_ORDER_MARK.size());
    return SrtReader(text).read();
}

Result<std::vector<SrtCue>> read_srt_file(const fs::path& file)
{
    Result<std::string> text = read_file(file);
    if (text && !is_valid_utf8(*text))
        text = failure("{} is not UTF-8 text", file.string());
    if (!text) {
        log_error(LOG, "[SRT] Failed to read SRT file: {}", text.error());
        return coded_failure("ERR_SUBTITLE_PARSE", "Failed to read subtitle file");
    }
    return parse_srt(*text);
}

Result<> write_srt_file(const fs::path& file, std::span<const SrtCue> cues)
{
    std::string text;
    text.reserve(cues.size() * 96);
    for (const SrtCue& cue : cues) {
        text += fmt::format("{}\n{} --> {}\n", cue.index, format_srt_timestamp(cue.start),
                            format_srt_timestamp(cue.end));
        append_without_blank_lines(text, strip_term_markers(cue.text, MarkerBlank::After));
        text += "\n\n";
    }
    if (Result<> written = write_file_atomic(file, text); !written) {
        log_error(LOG, "[SRT] Failed to write SRT file: {}", written.error());
        return coded_failure("ERR_SUBTITLE_PARSE", "Failed to write subtitle file");
    }
    return {};
}

Result<milliseconds> parse_srt_timestamp(std::string_view text)
{
    std::size_t first = text.find(':');
    std::size_t second = text.find(':', first + 1);
    if (second == std::string_view::npos || text.find(':', second + 1) != std::string_view::npos)
        return failure("Invalid time format: {}", replace_all(std::string(text), ",", "."));
    std::string_view seconds = text.substr(second + 1);
    std::string_view fraction;
    if (std::size_t point = seconds.find_first_of(",."); point != std::string_view::npos) {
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

fs::path srt_dir(const fs::path& project_folder)
{
    return project_folder / "srt";
}
