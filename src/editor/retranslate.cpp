#include "editor/retranslate.h"

#include <algorithm>
#include <set>

#include "base/error_text.h"
#include "base/events.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "editor/log.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"
#include "translation/source_language.h"

namespace {

constexpr const char* FAILED = "ERR_TRANSLATION_FAILED";

std::string without_blanks(std::string_view text)
{
    std::u32string kept = to_code_points(text);
    std::erase_if(kept, is_white_space);
    return to_utf8(kept);
}

// ---- What the machine ever said ----

// Knows the user's wording by its not being the machine's. Each translation adds to it, so that one that was
// undone since is still recognised.
class MachineWording
{
public:
    explicit MachineWording(const fs::path& project_folder)
        : m_file(srt_dir(project_folder) / "target_machine_wording.json"), m_texts(read(project_folder))
    {
        for (const std::string& text : m_texts) {
            m_lines.emplace(trim(text));
            m_flow += without_blanks(text);
        }
    }

    bool is_by_hand(std::string_view text, bool rearranged) const
    {
        if (m_texts.empty() || trim(text).empty() || m_lines.contains(trim(text)))
            return false;
        // A merged line is two of the machine's, a split one part of one.
        return !rearranged || m_flow.find(without_blanks(text)) == std::string::npos;
    }

    Result<> add(const std::vector<std::string>& texts)
    {
        m_texts.insert(m_texts.end(), texts.begin(), texts.end());
        return write_file_atomic(m_file, json_text(Json(m_texts)));
    }

private:
    // A translation of the whole film that came later than the file takes its place.
    std::vector<std::string> read(const fs::path& project_folder) const
    {
        const fs::path committed = resolve_with_legacy_path(project_folder, srt_dir, "target.srt");
        auto stamp = file_stamp(m_file), committed_stamp = file_stamp(committed);
        if (stamp && (!committed_stamp || stamp->modified_ns >= committed_stamp->modified_ns)) {
            Result<Json> json = read_json_file(m_file);
            auto texts = json ? read_json_as<std::vector<std::string>>(*json)
                              : Result<std::vector<std::string>>(std::unexpected(json.error()));
            if (texts)
                return *std::move(texts);
            log_error(EDITOR_LOG, "[Editor] {} is unreadable ({}); falling back to target.srt",
                      m_file.string(), texts.error());
        }
        std::vector<std::string> texts;
        for (SrtCue& cue : read_srt_file(committed).value_or(std::vector<SrtCue>()))
            texts.push_back(std::move(cue.text));
        return texts;
    }

    fs::path m_file;
    std::vector<std::string> m_texts;
    std::set<std::string, std::less<>> m_lines;
    std::string m_flow; // all of it without blanks
};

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
    const fs::path folder = TRY(open_edited_project(id)).folder;
    const Json record = TRY(read_json_file(folder / "project.json"));
    const TranslationWishes wishes = TRY(read_wishes(record, order.texts));

    MachineWording wording(folder);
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
