#include "translation/translate.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/encoding.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "subtitles/srt.h"
#include "translation/glossary_terms.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::translate";
constexpr double CONTEXT_SHARE = 0.3; // of the lines translated so far
constexpr std::size_t MOST_CONTEXT = 60;
constexpr std::size_t MOST_LEFT_OUT = 10; // of a batch without any answer; more are no whim of the service

// One text after the other in batches, each with what was translated before it.
class BatchedTranslation
{
public:
    BatchedTranslation(const TranslationClient& client, const std::vector<std::string>& texts,
                       const TranslationWishes& wishes, const LineProgress& progress, std::stop_token stop,
                       const std::optional<CurrentTranslation>& current)
        : m_client(client), m_texts(texts), m_wishes(wishes), m_progress(progress), m_stop(stop),
          m_current(current), m_results(texts.size())
    {
        for (const std::string& text : texts)
            m_total_weight += weight(text);
        if (current)
            m_locked.insert(current->locked.begin(), current->locked.end());
        if (!client.kept_batches.empty())
            m_kept = read_json_file(client.kept_batches).value_or(Json());
    }

    // Why the service gave up on a batch. No further one is sent then.
    Result<> run()
    {
        for (std::size_t first = 0; first < m_texts.size(); first += m_client.batch_size) {
            std::size_t end = std::min(first + m_client.batch_size, m_texts.size());
            double batch_weight = 0;
            for (std::size_t line = first; line < end; line++)
                batch_weight += weight(m_texts[line]);
            TRY(translate(first, end, batch_weight));
            m_done_weight += batch_weight;
            report(0);
        }
        if (m_answers.given == 0 && m_answers.missing > 0)
            return nothing_translated();
        return {};
    }

    // One for each line; nothing where the service gave nothing.
    std::vector<std::optional<std::string>> take_results() { return std::move(m_results); }

private:
    // Long lines count more than short ones.
    static double weight(const std::string& text)
    {
        return static_cast<double>(std::max<std::size_t>(character_count(text), 1));
    }

    struct Answers { // to lines that have words
        std::size_t given = 0, missing = 0;
    };

    static std::unexpected<ErrorText> nothing_translated()
    {
        return coded_failure(TRANSLATION_TASK.failed_code, "The service translated no line");
    }

    void accept(std::size_t line, std::string text)
    {
        if (!trim(text).empty())
            m_done.push_back({line, m_texts[line], text});
        m_results[line] = std::move(text);
    }

    void keep_current_text(std::size_t line) { accept(line, m_current ? m_current->texts[line] : ""); }

    Result<> translate(std::size_t first, std::size_t end, double batch_weight)
    {
        std::vector<std::size_t> lines; // to be sent
        for (std::size_t line = first; line < end; line++)
            if (!m_texts[line].empty())
                lines.push_back(line);
        bool all_locked =
            std::ranges::all_of(lines, [&](std::size_t line) { return m_locked.contains(line); });
        if (all_locked) {
            for (std::size_t line = first; line < end; line++)
                if (lines.empty() || !m_texts[line].empty())
                    keep_current_text(line);
            log_info(LOG, "[Translate] Lines {} to {} need no translation, skipped", first + 1, end);
            return {};
        }

        auto progress = [&](double fraction, std::string_view) {
            report(std::floor(std::clamp(fraction, 0.0, 1.0) * batch_weight));
        };
        const JsonRecord order = request(lines);
        const std::string name = hex_encode(sha256(json_text(order)));
        TaskResult found = kept_batch(name);
        const bool is_new = found.empty();
        if (is_new)
            found = TRY(run_service_task_with_retries(m_client, TRANSLATION_TASK, order, progress, m_stop));
        const Answers answers = take(lines, found);
        log_info(LOG, "[Translate] Lines {} to {}: {} {}, {} left out", first + 1, end, lines.size(),
                 is_new ? "sent" : "kept from an earlier start", answers.missing);
        if (is_new && answers.given > 0)
            keep_batch(name, found);
        if (answers.given == 0 && answers.missing > MOST_LEFT_OUT)
            return nothing_translated();
        m_answers.given += answers.given;
        m_answers.missing += answers.missing;
        return {};
    }

    // A batch is known by all that was asked of the service, what came before it included: with other wishes
    // or lines it is another one.
    TaskResult kept_batch(const std::string& name) const
    {
        const Json batch = member_or(m_kept, name, Json());
        TaskResult texts;
        for (const auto& [line, text] : batch.items())
            if (text.is_string())
                texts.emplace(line, text.get<std::string>());
        return texts;
    }

    void keep_batch(const std::string& name, const TaskResult& texts)
    {
        if (m_client.kept_batches.empty())
            return;
        if (!m_kept.is_object())
            m_kept = Json::object();
        m_kept[name] = texts;
        if (Result<> written = write_user_file(m_client.kept_batches, json_text(m_kept)); !written)
            log_warn(LOG, "[Translate] A translated batch was not kept: {}", written.error());
    }

    JsonRecord request(const std::vector<std::size_t>& lines) const
    {
        std::vector<std::string> texts, current;
        std::vector<std::size_t> locked;
        for (std::size_t line : lines) {
            texts.push_back(m_texts[line]);
            if (m_current)
                current.push_back(m_current->texts[line]);
            if (m_locked.contains(line))
                locked.push_back(line);
        }
        JsonRecord request{{"action", m_current ? "retranslate" : "batch"},
                           {"texts", texts},
                           {"source_language", language_display_name(m_wishes.source_language)},
                           {"target_language", language_display_name(m_wishes.target_language)}};
        auto share = static_cast<std::size_t>(std::ceil(CONTEXT_SHARE * static_cast<double>(m_done.size())));
        if (share > 0)
            request["context"] = context_lines(std::span(m_done).last(std::min(share, MOST_CONTEXT)));
        request["indices"] = lines;
        if (!m_wishes.glossary.empty())
            request["glossary"] = m_wishes.glossary;
        const TranslationSettings& settings = m_wishes.settings;
        if (!settings.style.empty())
            request["style"] = settings.style;
        if (!settings.domain.empty() && settings.domain != "general")
            request["domain"] = settings.domain;
        if (!settings.custom_instructions.empty())
            request["custom_instructions"] = settings.custom_instructions;
        if (m_current) {
            request["reference_translations"] = current;
            request["locked_indices"] = locked;
        }
        return request;
    }

    // What else the service sends than translations of these lines is not looked at.
    Answers take(const std::vector<std::size_t>& lines, const TaskResult& found)
    {
        Answers answers;
        for (std::size_t line : lines) {
            if (m_locked.contains(line)) {
                keep_current_text(line);
                continue;
            }
            auto entry = found.find(std::to_string(line));
            std::string text = entry == found.end() ? "" : entry->second;
            if (!trim(text).empty()) {
                answers.given++;
            } else if (has_words(m_texts[line])) {
                log_warn(LOG, "[Translate] Batch result missing translation for global_idx={}", line);
                answers.missing++;
                continue;
            } else {
                text = m_texts[line]; // "♪" is the same in every language
            }
            accept(line, replace_all(replace_all(std::move(text), "\r\n", "\n"), "\r", "\n"));
        }
        return answers;
    }

    // `part` is what is done of the current batch. The value never goes back.
    void report(double part)
    {
        auto total = static_cast<double>(m_texts.size());
        auto lines = static_cast<std::size_t>(std::round((m_done_weight + part) * total / m_total_weight));
        m_reported = std::max(m_reported, std::min(lines, m_texts.size()));
        if (m_progress)
            m_progress(m_reported, m_texts.size());
    }

    const TranslationClient& m_client;
    const std::vector<std::string>& m_texts;
    const TranslationWishes& m_wishes;
    const LineProgress& m_progress;
    std::stop_token m_stop;
    const std::optional<CurrentTranslation>& m_current;
    std::set<std::size_t> m_locked;
    Json m_kept; // the texts of earlier batches, by the batch's name
    std::vector<std::optional<std::string>> m_results;
    std::vector<TextPair> m_done; // in the order in which they came, the user's own wording among them
    Answers m_answers;
    double m_total_weight = 0, m_done_weight = 0;
    std::size_t m_reported = 0;
};

}

Result<TranslatedTexts> translate_cue_texts(const TranslationClient& client,
                                            const std::vector<std::string>& texts,
                                            const TranslationWishes& wishes, const LineProgress& progress,
                                            std::stop_token stop,
                                            const std::optional<CurrentTranslation>& current)
{
    if (current && current->texts.size() != texts.size())
        return coded_failure(TRANSLATION_TASK.failed_code,
                             "current translations length {} != texts length {}", current->texts.size(),
                             texts.size());
    BatchedTranslation batches(client, texts, wishes, progress, stop, current);
    Result<> finished = batches.run();
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "cancelled");

    TranslatedTexts translated;
    if (!finished)
        translated.error = std::move(finished).error();
    std::vector<std::string> sources, made; // of the lines that the service translated
    for (std::optional<std::string>& text : batches.take_results()) {
        std::size_t line = translated.texts.size();
        if (!text)
            translated.fallbacks.push_back(line + 1);
        if (text) {
            sources.push_back(texts[line]);
            made.push_back(*text);
        }
        translated.texts.push_back(text ? std::move(*text) : current ? current->texts[line] : texts[line]);
    }
    log_missing_terms(wishes.glossary, sources, made);
    return translated;
}

Result<TranslatedTexts> translate_srt(const std::string& input, const std::string& output,
                                      const std::string& source_language, const std::string& target_language,
                                      std::stop_token stop)
{
    std::vector<SrtCue> cues = TRY(read_srt_file(input));
    if (cues.empty())
        return coded_failure("ERR_SUBTITLE_PARSE", "The file holds no subtitles");
    std::vector<std::string> texts;
    for (const SrtCue& cue : cues)
        texts.push_back(cue.text);
    TranslatedTexts translated = TRY(
        translate_cue_texts(new_translation_client(), texts, {source_language, target_language}, {}, stop));
    if (translated.error && translated.fallbacks.size() == texts.size())
        return std::unexpected(*translated.error);
    for (std::size_t line = 0; line < cues.size(); line++)
        cues[line].text = translated.texts[line];
    TRY(write_srt_file(output, cues));
    return translated;
}
