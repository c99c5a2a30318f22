/*
 * Has the service correct subtitle texts batch by batch and returns a full list in which
 * unanswered lines keep their original text. Each batch goes through order_lines, which calls back
 * for a task as long as lines are missing; the answers then become context for the next batch.
 * Batches therefore have to run one after another.
 */
#include "translation/srt_correction.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "base/log.h"
#include "base/numbers.h"
#include "subtitles/srt.h"
#include "translation/line_answers.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::srt_correction";
constexpr std::size_t CONTEXT_PAIRS = 10;

JsonRecord correct_request(std::span<const std::string> texts, std::string_view language,
                           std::span<const TextPair> pairs)
{
    JsonRecord request{{"action", "correct"}, {"texts", texts}, {"source_language", language}};
    if (!pairs.empty())
        request["context"] = context_lines(pairs.last(std::min(pairs.size(), CONTEXT_PAIRS)));
    return request;
}

}

Result<CorrectedTexts> correct_subtitle_texts(const TranslationClient& client,
                                              const std::vector<std::string>& texts,
                                              std::string_view language,
                                              const std::function<void(std::size_t, std::size_t)>& progress,
                                              std::stop_token stop)
{
    CorrectedTexts corrected{texts};
    if (texts.empty())
        return corrected;
    std::string language_name = language_display_name(language);
    log_info(LOG, "[Correction] Starting LLM correction: {} subtitles, source={}, batch_size={}",
             texts.size(), language_name, client.batch_size);

    // Starts as if no line were answered and drops with each answer: of 5 texts with words, 3
    // answers leave 2.
    corrected.fallback_count = static_cast<std::size_t>(std::ranges::count_if(texts, has_words));
    std::vector<TextPair> pairs;
    std::size_t reported = 0;
    // Needs a batch size above 0 to advance. 450 texts at 200 each give batches from 0, 200 and
    // 400, the last with 50 lines.
    for (std::size_t first = 0; first < texts.size(); first += client.batch_size) {
        std::vector<std::size_t> lines(std::min(client.batch_size, texts.size() - first));
        std::iota(lines.begin(), lines.end(), first);
        auto report = [&](double fraction, std::string_view) {
            auto part = saturate<std::size_t>(std::ceil(fraction * static_cast<double>(lines.size())));
            // Never goes back, although a repeated order starts again at 0: in the batch from 200,
            // a fraction of 0.5 reports 300, and a later 0.25, worth 250, still reports 300.
            reported = std::max(reported, first + std::min(part, lines.size()));
            if (progress)
                progress(reported, texts.size());
        };
        auto order = [&](std::span<const std::size_t> missing) -> Result<LineTexts> {
            std::vector<std::string> sent;
            std::vector<std::size_t> keys;
            for (std::size_t line : missing) {
                sent.push_back(texts[line]);
                keys.push_back(sent.size());
            }
            TaskResult answer = TRY(run_service_task_with_retries(
                client, CORRECTION_TASK, correct_request(sent, language_name, pairs), report, stop));
            return texts_of_lines(answer, texts, missing, keys);
        };
        LineTexts found;
        Result<> ordered = order_lines(texts, lines, order, found);
        if (stop.stop_requested())
            return failure(ErrorKind::Cancelled, "cancelled");
        // Runs also after a failed order, to keep what was found. The map is sorted by line, so
        // the pairs stay in film order and the last ten are the nearest.
        for (auto& [line, text] : found) {
            corrected.fallback_count -= has_words(texts[line]);
            // Must precede the move below, which empties the text. An empty answer is no use as
            // context.
            if (!text.empty())
                pairs.push_back({line, texts[line], text});
            corrected.texts[line] = std::move(text);
        }
        if (!ordered) // each further batch would keep the film waiting as long
            break;
        // Brings the count to the end of the batch even if no progress was reported.
        report(1, "");
    }
    log_info(LOG, "[Correction] Complete: {} subtitles, {} fell back to original", texts.size(),
             corrected.fallback_count);
    return corrected;
}
