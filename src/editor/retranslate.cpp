#include "editor/retranslate.h"

#include <algorithm>
#include <set>

#include "base/error_text.h"
#include "base/events.h"
#include "base/log.h"
#include "editor/log.h"
#include "editor/machine_wording.h"
#include "editor/open_for_change.h"
#include "projects/project_facts.h"
#include "translation/source_language.h"

namespace {

constexpr const char* FAILED = "ERR_TRANSLATION_FAILED";

std::vector<std::size_t> find_lines_by_hand(const MachineWording& wording, const RetranslationOrder& order)
{
    const std::set<std::uint64_t> rearranged(order.rearranged.begin(), order.rearranged.end());
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < order.current.size(); ++i)
        if (wording.is_by_hand(order.current[i], rearranged.contains(i)))
            places.push_back(i);
    return places;
}

// ---- The translation ----

Result<TranslationWishes> read_wishes(const Json& record, const std::vector<std::string>& texts)
{
    TranslationWishes wishes{spoken_language(record), target_language(record), collect_glossary_terms(record),
                             read_translation_settings(record)};
    if (wishes.target_language.empty())
        wishes.target_language = "en";
    if (wishes.source_language.empty())
        wishes.source_language = infer_source_language(fmt::format("{}", fmt::join(texts, " "))).value_or("");
    if (wishes.source_language.empty())
        return coded_failure(FAILED, "Source language not determined for this project");
    return wishes;
}

// What came from the machine this time.
std::vector<std::string> new_wording(const TranslatedTexts& translated,
                                     const std::vector<std::size_t>& locked)
{
    std::set<std::size_t> kept(locked.begin(), locked.end());
    for (std::size_t number : translated.fallbacks)
        kept.insert(number - 1);
    std::vector<std::string> texts;
    for (std::size_t i = 0; i < translated.texts.size(); ++i)
        if (!kept.contains(i))
            texts.push_back(translated.texts[i]);
    return texts;
}

}

Result<Retranslation> retranslate_all(const std::string& id, const RetranslationOrder& order,
                                      std::stop_token stop)
{
    if (order.texts.size() != order.current.size())
        return coded_failure(FAILED, "texts/current length mismatch: {} vs {}", order.texts.size(),
                             order.current.size());
    EditedProject project = TRY(open_for_change(id));
    project.lock.unlock();
    const TranslationWishes wishes = TRY(read_wishes(*project.record, order.texts));

    MachineWording wording(project.folder);
    const std::vector<std::size_t> by_hand = find_lines_by_hand(wording, order);
    const std::vector<std::size_t> locked = order.include_edited ? std::vector<std::size_t>() : by_hand;
    log_info(EDITOR_LOG, "[Editor] retranslate_all: project={}, lines={}, edited={}, locked={}, {}→{}", id,
             order.texts.size(), by_hand.size(), locked.size(), wishes.source_language,
             wishes.target_language);
    LineProgress progress = [&](std::size_t done, std::size_t total) {
        emit_event("editor-retranslate-progress", {{"project_id", id}, {"done", done}, {"total", total}});
    };
    TranslatedTexts translated =
        TRY(translate_cue_texts(new_translation_client(), order.texts, wishes, progress, std::move(stop),
                                CurrentTranslation{order.current, locked}));
    const std::vector<std::string> added = new_wording(translated, locked);
    if (translated.error && added.empty())
        return std::unexpected(*translated.error);
    if (Result<> saved = wording.add(added); !saved)
        log_error(EDITOR_LOG,
                  "[Editor] Machine wording was not saved: {} - the next re-translation will read this run's "
                  "rows as human wording",
                  saved.error());
    return Retranslation{std::move(translated), locked, by_hand.size()};
}
