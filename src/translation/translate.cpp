/*
 * Sends subtitle texts to a service in batches and gathers one result for each line, with a
 * fallback where none came. translate_cue_texts checks its input, runs BatchedTranslation and
 * fills the gaps; translate_srt wraps it for a file on disk. For each batch, translate picks the
 * open lines, and order_lines calls back into order for them. The methods share m_results, where
 * an empty optional means still open, so the constructor has to settle locked, blank and kept
 * lines before run starts. Once the batches are through, check_whole judges the translation as a
 * whole.
 */
#include "translation/translate.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "language/scripts.h"
#include "language/source_language.h"
#include "subtitles/srt.h"
#include "translation/glossary_terms.h"
#include "translation/line_answers.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::translate";
constexpr double CONTEXT_SHARE = 0.3; // of the lines translated so far
constexpr std::size_t MOST_CONTEXT = 60;
constexpr std::size_t NEARBY = 5; // lines behind those of a request that it is told of, where they are known
constexpr std::size_t MOST_LEFT_OUT = 10; // lines that may stay as they are; fewer in a short film

// "Okay" and "Taxi!" may read the same in every language. In bytes, so that a Chinese character counts as a
// short word.
bool is_telling(std::string_view text)
{
    // Three Chinese characters take nine bytes in UTF-8 and pass; the four bytes of "Okay" do not.
    return to_utf8(plain_letters(text)).size() >= 8;
}

// One text after the other in batches, each with what was translated before it.
class BatchedTranslation
{
public:
    // Keeps references to its arguments, apart from the token, so the caller's objects must
    // outlive this one. `current`, where given, needs a text for each line, as it is read by line
    // here; translate_cue_texts checks that first.
    BatchedTranslation(const TranslationClient& client, const std::vector<std::string>& texts,
                       const TranslationWishes& wishes, const LineProgress& progress, std::stop_token stop,
                       const std::optional<CurrentTranslation>& current)
        : m_client(client), m_texts(texts), m_wishes(wishes), m_progress(progress), m_stop(stop),
          m_current(current), m_results(texts.size())
    {
        for (const std::string& text : texts)
            m_total_weight += weight(text);
        if (current) {
            m_locked.insert(current->locked.begin(), current->locked.end());
            // One unlocked line that has a text already makes the whole run a retranslation.
            // Locked lines alone do not: they then serve as context for ordinary batches.
            for (std::size_t line = 0; line < texts.size(); line++)
                m_is_retranslation |= !m_locked.contains(line) && !trim(current->texts[line]).empty();
        }
        // With a result set here, translate does not ask for these lines. A locked line takes the
        // current text even if that is blank.
        for (std::size_t line = 0; line < texts.size(); line++)
            if (texts[line].empty() || m_locked.contains(line))
                m_results[line] = current ? current->texts[line] : "";
        // Comes last, because the comparison of wishes depends on m_is_retranslation, and because
        // lines settled above must not be overwritten.
        take_kept_lines();
    }

    // Why the service gave up on a batch, and no further one was sent, or what is wrong with the whole.
    Result<> run()
    {
        for (std::size_t first = 0; first < m_texts.size(); first += m_client.batch_size) {
            std::size_t end = std::min(first + m_client.batch_size, m_texts.size());
            // The first failure ends the run and skips check_whole; what earlier batches brought
            // stays in m_results and still reaches the caller.
            TRY(translate(first, end));
            // Lines that needed no request count too, so that the sum reaches m_total_weight at
            // the end.
            for (std::size_t line = first; line < end; line++)
                m_done_weight += weight(m_texts[line]);
            report(0);
        }
        return check_whole();
    }

    bool is_retranslation() const { return m_is_retranslation; }

    // One for each line; nothing where the service gave nothing.
    std::vector<std::optional<std::string>> take_results() { return std::move(m_results); }

private:
    // Long lines count more than short ones.
    static double weight(const std::string& text)
    {
        // At least 1, so that blank lines move the progress and report does not divide by zero.
        return static_cast<double>(std::max<std::size_t>(character_count(text), 1));
    }

    Result<> translate(std::size_t first, std::size_t end)
    {
        std::vector<std::size_t> lines;
        for (std::size_t line = first; line < end; line++)
            if (!m_results[line])
                lines.push_back(line);
        if (lines.empty()) {
            log_info(LOG, "[Translate] Lines {} to {} need no translation, skipped", first + 1, end);
            return {};
        }
        LineTexts found;
        Result<> ordered = order_lines(
            m_texts, lines, [&](std::span<const std::size_t> missing) { return order(missing); }, found);
        log_info(LOG, "[Translate] Lines {} to {}: {} asked for, {} left out", first + 1, end, lines.size(),
                 lines.size() - found.size());
        // An empty `found` is in vain too. With 11 or more open lines such a batch ends the run;
        // with 10 or fewer the run goes on and check_whole decides.
        const bool is_in_vain =
            std::ranges::none_of(found, [](const auto& each) { return has_words(each.second); });
        if (is_in_vain && lines.size() > MOST_LEFT_OUT && ordered)
            ordered = nothing_translated();
        // Done after a failure as well: answers that came before it are stored and, unless in
        // vain, written to disk, where the next run finds them.
        for (auto& [line, text] : found)
            m_results[line] = std::move(text);
        if (!is_in_vain)
            keep_lines();
        return ordered;
    }

    std::unexpected<ErrorText> nothing_translated() const
    {
        if (!m_untranslated.empty())
            return coded_failure(
                TRANSLATION_TASK.failed_code,
                "Translation appears untranslated — output is too similar to source text. The "
                "LLM may have returned the source text. Please retry.");
        return coded_failure(TRANSLATION_TASK.failed_code, "The service translated no line");
    }

    // `missing` must be ascending and not empty, as its first line tells the batch. Answers that
    // is_untranslated rejects are dropped from the returned texts, as if the service had left
    // those lines out.
    Result<LineTexts> order(std::span<const std::size_t> missing)
    {
        std::vector<std::size_t> lines(missing.begin(), missing.end());
        const std::size_t batch = missing.front() / m_client.batch_size;
        if (m_is_retranslation) // the service sees the user's own wording between them
            for (std::size_t line : m_locked)
                if (line / m_client.batch_size == batch && !m_texts[line].empty())
                    lines.insert(std::ranges::lower_bound(lines, line), line);
        double all = 0;
        for (std::size_t line : lines)
            all += weight(m_texts[line]);
        auto progress = [&](double fraction, std::string_view) {
            report(std::floor(std::clamp(fraction, 0.0, 1.0) * all));
        };
        const TaskResult answer = TRY(run_service_task_with_retries(
            m_client, TRANSLATION_TASK, request(lines, context_of(lines)), progress, m_stop));
        // The locked lines added above are not passed here: they were sent to be seen, and keep
        // their text.
        LineTexts texts = texts_of_lines(answer, m_texts, missing, missing);
        std::erase_if(texts, [&](const auto& each) { return is_untranslated(each.first, each.second); });
        for (const auto& [line, text] : texts) // for the context of further requests
            if (!text.empty())
                m_results[line] = text;
        return texts;
    }

    // Some answer with what they were asked, or in another language.
    bool is_untranslated(std::size_t line, const std::string& text)
    {
        const std::string& source = m_texts[line];
        if (text.empty() || !is_telling(source))
            return false;
        auto primary = [](std::string_view language) { return language.substr(0, language.find('-')); };
        // "zh-CN" and "zh-TW" share the primary part "zh". Between such languages a line may
        // rightly read the same, so an unchanged text passes if it is written in the target
        // language.
        const bool is_related = primary(m_wishes.source_language) == primary(m_wishes.target_language);
        if (is_written_in(text, m_wishes.target_language) &&
            (is_related || plain_letters(source) != plain_letters(text)))
            return false;
        // Stays in the set even if a later request brings a good answer, which is why check_whole
        // looks at m_results first.
        m_untranslated.insert(line);
        return true;
    }

    // Few lines that the service always leaves out do not hold the film up.
    Result<> check_whole()
    {
        std::size_t asked = 0, left_out = 0, telling = 0;
        std::vector<std::size_t> untranslated;
        std::string sources, translations;
        for (std::size_t line = 0; line < m_texts.size(); line++) {
            if (m_locked.contains(line) || !has_words(m_texts[line]))
                continue;
            asked++;
            telling += is_telling(m_texts[line]);
            if (m_results[line]) {
                // Short lines prove little one by one. Joined, they can be long enough to tell the
                // language, so the results are also judged as one text.
                sources += m_texts[line];
                translations += *m_results[line];
            } else if (m_untranslated.contains(line)) {
                untranslated.push_back(line);
            } else {
                left_out++;
            }
        }
        // A twentieth, within 1 and 10: 15 lines allow 1, 100 allow 5, and from 200 on it is 10.
        const std::size_t few = std::clamp<std::size_t>(asked / 20, 1, MOST_LEFT_OUT);
        const bool is_foreign = is_telling(sources) && !is_written_in(translations, m_wishes.target_language);
        // Lines in `untranslated` are telling ones, so they are measured against those. Of 100
        // lines with 60 telling, 31 rejected ones fail (62 > 60), while 30 do not.
        if (is_foreign || (untranslated.size() > few && 2 * untranslated.size() > telling)) {
            std::error_code ignored; // the short lines, which prove nothing, are no better than the others
            // Were the file to stay, the next run would take the same bad lines from it again. The
            // emptied results turn the lines into fallbacks.
            fs::remove(m_client.kept_batches, ignored);
            std::ranges::fill(m_results, std::nullopt);
            if (!is_foreign)
                return nothing_translated();
            return coded_failure(TRANSLATION_TASK.failed_code,
                                 "Translation appears to return the source language instead of the target. "
                                 "Please retry or check the translation service.");
        }
        if (left_out > 0 && left_out + untranslated.size() == asked)
            return nothing_translated();
        // The results stay here, so the caller gets the error together with the lines that were
        // translated.
        if (left_out > few)
            return coded_failure("ERR_TRANSLATION_INCOMPLETE", "{} / {}", left_out, asked);
        // With a result these lines no longer count as fallbacks. In a retranslation they stay
        // open instead and fall back to their current text, which is likely better than the
        // source.
        if (untranslated.size() <= few && !m_is_retranslation)
            for (std::size_t line : untranslated)
                m_results[line] = m_texts[line]; // a name, or the film speaks that language here
        return {};
    }

    // Only what was made from the same text, and with the same wishes.
    void take_kept_lines()
    {
        if (m_client.kept_batches.empty())
            return;
        const Json kept = read_json_file(m_client.kept_batches).value_or(Json());
        // A request without lines holds just the action, languages, glossary and settings, so its
        // text identifies the wishes. If one of them differs, the whole file is passed over.
        if (member_or(kept, "wishes", "") != json_text(request({}, "")))
            return;
        const Json lines = member_or(kept, "lines", Json::object());
        for (const auto& [place, texts] : lines.items()) {
            // A key that is no number becomes m_texts.size() and so fails the range check below.
            // The stored source must equal the present one, or an edited subtitle would get the
            // translation of its old wording.
            const std::size_t line = parse_number<std::size_t>(place).value_or(m_texts.size());
            auto pair = read_json_as<std::vector<std::string>>(texts);
            if (line < m_texts.size() && !m_results[line] && pair && pair->size() == 2 &&
                pair->front() == m_texts[line])
                m_results[line] = pair->back();
        }
    }

    // Rewrites the file with the state of all batches so far, not just the last one. Locked lines
    // are the user's and stay out. A failed write costs a later run its head start but does not
    // stop this one.
    void keep_lines() const
    {
        if (m_client.kept_batches.empty())
            return;
        Json lines = Json::object();
        for (std::size_t line = 0; line < m_texts.size(); line++)
            if (m_results[line] && !m_locked.contains(line))
                lines[std::to_string(line)] = {m_texts[line], *m_results[line]};
        const Json kept{{"wishes", json_text(request({}, ""))}, {"lines", std::move(lines)}};
        if (Result<> written = write_user_file(m_client.kept_batches, json_text(kept)); !written)
            log_warn(LOG, "[Translate] A translated batch was not kept: {}", written.error());
    }

    // What is known around these lines: a share of those before them, and all that stand between and just
    // behind.
    std::string context_of(const std::vector<std::size_t>& lines) const
    {
        // `lines` must be ascending and not empty. Known lines are gathered in order up to five
        // behind the last one asked for, and `before` counts those ahead of the first.
        const std::size_t end = std::min(lines.back() + 1 + NEARBY, m_texts.size());
        std::vector<TextPair> known;
        std::size_t before = 0;
        for (std::size_t line = 0; line < end; line++) {
            if (!m_results[line] || trim(*m_results[line]).empty() || std::ranges::binary_search(lines, line))
                continue;
            known.push_back({line, m_texts[line], *m_results[line]});
            before += line < lines.front();
        }
        // With 100 known lines before and 5 behind, the share is 30 and the last 30 + 105 - 100 =
        // 35 are taken: the nearest 30 and the 5. With 200 before, 65 are cut to 60, at the cost
        // of the earliest.
        const auto share = static_cast<std::size_t>(std::ceil(CONTEXT_SHARE * static_cast<double>(before)));
        return context_lines(std::span(known).last(std::min(share + known.size() - before, MOST_CONTEXT)));
    }

    // Also called without lines to compare wishes, so whatever changes a translation belongs in
    // here. Blank settings are left out, and so is the domain "general", which makes it equal to
    // none.
    JsonRecord request(const std::vector<std::size_t>& lines, const std::string& context) const
    {
        std::vector<std::string> texts, current;
        std::vector<std::size_t> locked;
        for (std::size_t line : lines) {
            texts.push_back(m_texts[line]);
            // Runs parallel to `texts`. m_current has a value here, since the constructor sets
            // m_is_retranslation only if it was given one.
            if (m_is_retranslation)
                current.push_back(m_current->texts[line]);
            if (m_locked.contains(line))
                locked.push_back(line);
        }
        JsonRecord request{{"action", m_is_retranslation ? "retranslate" : "batch"},
                           {"texts", texts},
                           {"source_language", language_display_name(m_wishes.source_language)},
                           {"target_language", language_display_name(m_wishes.target_language)}};
        if (!context.empty())
            request["context"] = context;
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
        if (m_is_retranslation) {
            request["reference_translations"] = current;
            request["locked_indices"] = locked;
        }
        return request;
    }

    // `part` is what is done of the current batch. The value never goes back.
    void report(double part)
    {
        auto total = static_cast<double>(m_texts.size());
        // Turns weight into a number of lines: with weights 10, 10 and 20, a done weight of 20
        // gives 20 * 3 / 40 = 1.5, reported as 2 of 3.
        auto lines = static_cast<std::size_t>(std::round((m_done_weight + part) * total / m_total_weight));
        // A repeated request starts again from a small fraction; the maximum hides that step back.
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
    bool m_is_retranslation = false; // else the texts that there are stand in the context alone
    // No value means still open, while an empty string is a result.
    std::vector<std::optional<std::string>> m_results;
    std::set<std::size_t> m_untranslated; // lines whose answer was in the wrong language at least once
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
    // Looked at before the outcome, since a stop can come when the batches have already finished.
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "cancelled");

    TranslatedTexts translated;
    // The error travels inside the value, so that the lines translated before it are not lost.
    if (!finished)
        translated.error = std::move(finished).error();
    std::vector<std::string> sources, made; // of the lines that the service translated
    for (std::optional<std::string>& text : batches.take_results()) {
        // One text is added in each round, so the size is the place of the present line, from 0.
        std::size_t line = translated.texts.size();
        if (!text)
            translated.fallbacks.push_back(line + 1);
        if (text) {
            sources.push_back(texts[line]);
            made.push_back(*text);
        }
        const std::string& fallback = batches.is_retranslation() ? current->texts[line] : texts[line];
        translated.texts.push_back(text ? std::move(*text) : fallback);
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
    // Being cancelled returns here, before the output is written.
    TranslatedTexts translated = TRY(
        translate_cue_texts(new_translation_client(), texts, {source_language, target_language}, {}, stop));
    // Without a single changed line there is nothing worth writing. Otherwise the partly
    // translated file is written and the error goes along in the result.
    if (translated.error && translated.texts == texts)
        return std::unexpected(*translated.error);
    for (std::size_t line = 0; line < cues.size(); line++)
        cues[line].text = translated.texts[line];
    TRY(write_srt_file(output, cues));
    return translated;
}
