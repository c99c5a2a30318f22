#include "editor/retranslate.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/events.h"
#include "base/log.h"
#include "editor/log.h"
#include "editor/open_for_change.h"
#include "language/source_language.h"
#include "projects/project_facts.h"
#include "translation/machine_wording.h"

namespace {

constexpr const char* FAILED = "ERR_TRANSLATION_FAILED";

Result<TranslationWishes> read_wishes(const Json& record, const std::vector<std::string>& texts)
{
    std::vector<GlossaryEntry> glossary = TRY(collect_glossary_terms(record));
    TranslationWishes wishes{spoken_language(record), target_language(record), std::move(glossary),
                             read_translation_settings(record)};
    if (wishes.target_language.empty())
        wishes.target_language = "en";
    if (wishes.source_language.empty())
        wishes.source_language = infer_source_language(fmt::format("{}", fmt::join(texts, " "))).value_or("");
    if (wishes.source_language.empty())
        return coded_failure(FAILED, "Source language not determined for this project");
    return wishes;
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

    MachineWording wording = TRY(MachineWording::read(project.folder));
    const std::vector<std::size_t> by_hand =
        wording.find_lines_by_hand(order.current, {order.rearranged.begin(), order.rearranged.end()});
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
    std::vector<std::string> added = translated.texts; // blank where a line kept its text
    for (std::size_t i = 0; i < added.size(); ++i)
        if (added[i] == order.current[i])
            added[i].clear();
    if (translated.error && std::ranges::all_of(added, &std::string::empty))
        return std::unexpected(*translated.error);
    if (Result<> saved = wording.add(added); !saved)
        log_error(EDITOR_LOG,
                  "[Editor] Machine wording was not saved: {} - the next re-translation will read this run's "
                  "rows as human wording",
                  saved.error());
    return Retranslation{std::move(translated), locked, by_hand.size()};
}
