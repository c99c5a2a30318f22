#include "translation/srt_correction.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"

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

    auto says_something = [](const std::string& text) { return !trim(text).empty(); };
    corrected.fallback_count = static_cast<std::size_t>(std::ranges::count_if(texts, says_something));
    std::vector<TextPair> pairs;
    for (std::size_t first = 0; first < texts.size(); first += client.batch_size) {
        auto batch = std::span(texts).subspan(first, std::min(client.batch_size, texts.size() - first));
        auto report = [&](double fraction, std::string_view) {
            auto part = saturate<std::size_t>(std::ceil(fraction * static_cast<double>(batch.size())));
            if (progress)
                progress(first + std::min(part, batch.size()), texts.size());
        };
        auto found = run_service_task_with_retries(
            client, CORRECTION_TASK, correct_request(batch, language_name, pairs), report, stop);
        if (stop.stop_requested())
            return failure(ErrorKind::Cancelled, "cancelled");
        if (!found) // each further batch would keep the film waiting as long
            break;
        for (std::size_t place = first; place < first + batch.size(); ++place) {
            auto text = found->find(std::to_string(place - first + 1));
            if (text == found->end() || !says_something(text->second))
                continue;
            corrected.fallback_count -= says_something(texts[place]);
            corrected.texts[place] = text->second;
            pairs.push_back({place, texts[place], text->second});
        }
        report(1, "");
    }
    log_info(LOG, "[Correction] Complete: {} subtitles, {} fell back to original", texts.size(),
             corrected.fallback_count);
    return corrected;
}
