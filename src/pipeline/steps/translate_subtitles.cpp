// The recognised subtitles in the target language, line by line.
#include <algorithm>

#include "account/auth.h"
#include "account/service.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "language/source_language.h"
#include "pipeline/log.h"
#include "pipeline/project_files.h"
#include "pipeline/steps/steps.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "speakers/cue_speakers.h"
#include "translation/gender_split.h"
#include "translation/translate.h"

namespace {

constexpr const char* FAILED = "ERR_TRANSLATION_FAILED";

// A new translation makes these wrong.
constexpr std::string_view OLD_TRANSLATION[] = {
    "srt/target.srt",          "target.srt",       "srt/target.srt.tts_snapshot",
    "target.srt.tts_snapshot", "voice/_tts_*tmp/", "_tts_*tmp/"};

// What an unfinished translation has so far.
fs::path kept_batches_path(const fs::path& project_dir)
{
    // The translation client gets this path as its store, and run_translation_step removes the
    // file only after success, so a run that failed leaves it for the next one.
    return srt_dir(project_dir) / "translated_batches.json";
}

void forget_kept_batches(const fs::path& project_dir)
{
    std::error_code ignored;
    // Removing a file that is not there is no error for fs::remove, and any other failure is
    // ignored.
    fs::remove(kept_batches_path(project_dir), ignored);
}

fs::path edited_translation(const fs::path& project_dir)
{
    return srt_dir(project_dir) / "target_edit.srt";
}

// What the user wrote while there was no translation, say because the service had failed.
Result<std::vector<SrtCue>> read_own_lines(const fs::path& project_dir)
{
    const fs::path edited = edited_translation(project_dir);
    if (is_missing(edited) || has_machine_wording(project_dir)) // else it holds an old translation, too
        return std::vector<SrtCue>();
    std::vector<SrtCue> own = TRY(read_srt_file(edited));
    // An empty cue is a line that the user has not written. Left in, it would be locked as the
    // user's own text and the line would stay blank in target.srt.
    std::erase_if(own, [](const SrtCue& cue) { return trim(cue.text).empty(); });
    return own;
}

// Matches by exact start and end, since numbers can shift when lines are split or joined. Of two
// cues with the same times the first one wins. The pointer goes into `own`, which has to outlive
// it.
const SrtCue* find_own(std::span<const SrtCue> own, const SrtCue& line)
{
    auto found = std::ranges::find_if(
        own, [&](const SrtCue& cue) { return cue.start == line.start && cue.end == line.end; });
    return found == own.end() ? nullptr : &*found;
}

struct Languages {
    std::string source, target;

    // "zh" and "zh-CN" are one language.
    bool are_same() const { return language_display_name(source) == language_display_name(target); }
    // Compares what stands before the first hyphen: "pt-BR" and "pt-PT" both give "pt" and are
    // related. Without a hyphen find gives npos, and substr then takes the whole code.
    bool are_related() const
    {
        return source.substr(0, source.find('-')) == target.substr(0, target.find('-'));
    }
};

std::vector<std::string> texts_of(std::span<const SrtCue> cues)
{
    std::vector<std::string> texts;
    for (const SrtCue& cue : cues)
        texts.push_back(cue.text);
    return texts;
}

// The project's own settings come first. A missing target becomes "en", but a missing source is
// inferred from the text, and if that fails too, the translation ends with an error instead of a
// guess.
Result<Languages> find_languages(const Json& project, std::span<const SrtCue> lines)
{
    Languages languages{spoken_language(project), target_language(project)};
    if (languages.target.empty()) {
        log_warn(PIPELINE_LOG, "[Pipeline] target_language not found in project data, defaulting to 'en'");
        languages.target = "en";
    }
    // All lines are joined into one text, which gives the inference more to go by than a single
    // short line would.
    if (languages.source.empty())
        languages.source =
            infer_source_language(fmt::format("{}", fmt::join(texts_of(lines), " "))).value_or("");
    if (languages.source.empty())
        return coded_failure(FAILED, "Cannot determine source language: source_language=auto, original_lang "
                                     "missing, and language cannot be inferred from subtitle text");
    log_info(PIPELINE_LOG, "[Pipeline] Subtitle translation: {} ({}) -> {} ({})", languages.source,
             language_display_name(languages.source), languages.target,
             language_display_name(languages.target));
    return languages;
}

// The lines of original.srt as they were before an earlier translation split some; the file holds them again.
Result<std::vector<SrtCue>> take_whole_lines(const fs::path& project_dir, const fs::path& file)
{
    std::vector<SrtCue> cues = TRY(read_srt_file(file));
    const std::vector<CueOrigin> origins = TRY(read_cue_origins(project_dir, cues.size()));
    std::vector<SrtCue> lines = merge_presplit_children(cues, origins);
    // Fewer lines than cues means that something was joined, for instance 12 cues with two split
    // pairs giving 10 lines. Otherwise the file is left untouched.
    if (lines.size() < cues.size()) {
        log_info(PIPELINE_LOG,
                 "[Pipeline] original.srt contains pre-split lines — {} cues become {} lines again",
                 cues.size(), lines.size());
        TRY(write_srt_file(file, lines));
    }
    std::error_code ignored;
    // The map goes only after the whole lines are written. If that write fails, TRY leaves before
    // this, and the split file still has the map that belongs to it.
    fs::remove(gender_split_map_path(project_dir), ignored);
    return lines;
}

struct SplitLines {
    std::vector<SrtCue> cues;
    Json map = Json::array(); // one entry for each line that was split
};

// Lines with two voices of different gender become two, where each voice is chosen by its gender.
SplitLines split_shared_lines(const StepContext& context, const Languages& languages,
                              std::vector<SrtCue> lines, std::span<const SrtCue> own)
{
    int clone_mode = member_or(context.project, "voice_clone_mode", 0);
    // Each of these cases gives the lines back unchanged with an empty map, which
    // write_translation takes to mean that original.srt needs no rewriting.
    if (!has_several_speakers(context.project) || languages.are_same() || languages.are_related() ||
        (clone_mode != 0 && clone_mode != 1))
        return {std::move(lines)};
    auto speakers = load_speaker_analysis(context.project_dir);
    if (!speakers)
        log_warn(PIPELINE_LOG,
                 "[Pipeline] Skipping gender pre-split: {} has an unreadable speaker analysis: {}",
                 context.project_dir, speakers.error());
    // An analysis that is absent or unreadable only costs the split; the translation goes on with
    // whole lines.
    if (!speakers || !*speakers)
        return {std::move(lines)};
    std::vector<PresplitPlan> plans =
        detect_gender_for_presplit(lines, **speakers, film_voices(context.project_dir), context.stop);
    std::vector<std::string> labels;
    // One label for each line in the same order, because `corrected` below is indexed by the
    // plan's position in `lines`.
    for (const SrtCue& line : lines)
        labels.push_back((*speakers)->speaker_of(line.index));
    const std::vector<bool> corrected = find_corrected_cues(lines, labels, **speakers);
    // Drops the plans for lines whose speaker the user corrected or whose translation the user
    // wrote. Splitting the latter would also change its times, and find_own would no longer match
    // it to the user's text.
    std::erase_if(plans, [&](const PresplitPlan& plan) { // what the user said of a line holds
        return corrected[plan.position] || find_own(own, lines[plan.position]);
    });
    std::vector<std::vector<SrtCue>> parts(lines.size());
    std::size_t count = lines.size();
    for (const PresplitPlan& plan : plans) {
        parts[plan.position] = gender_split_subtitles(lines[plan.position], plan);
        // Adds what each split brings beyond its own line: 10 lines of which two become two parts
        // each give 10 + 1 + 1 = 12.
        count += parts[plan.position].size() - 1;
    }
    SplitLines split;
    // A loop of its own, because every entry records the final count, which is known only when all
    // plans have been worked through. It must also come before the lines are moved out below, as
    // it still reads them. A plan that left its line in one part gets no entry.
    for (const PresplitPlan& plan : plans)
        if (parts[plan.position].size() > 1)
            split.map.push_back(gender_split_entry(lines[plan.position], plan, parts[plan.position], count));
    // No parts means that the line had no plan, so it passes as it is. Otherwise the parts take
    // its place, which keeps the cues in their order.
    for (std::size_t i = 0; i < lines.size(); i++) {
        if (parts[i].empty())
            split.cues.push_back(std::move(lines[i]));
        else
            std::ranges::move(parts[i], std::back_inserter(split.cues));
    }
    if (!split.map.empty())
        log_info(PIPELINE_LOG, "[Pipeline] Pre-split {} subtitles at gender transitions before translation",
                 split.map.size());
    return split;
}

// With what the user wrote, which `current` has.
Result<std::vector<std::string>> translate(const StepContext& context, const std::vector<std::string>& texts,
                                           const CurrentTranslation& current, const Languages& languages)
{
    std::vector<GlossaryEntry> glossary = TRY(collect_glossary_terms(context.project));
    TranslationWishes wishes{languages.source, languages.target, std::move(glossary),
                             read_translation_settings(context.project)};
    log_info(PIPELINE_LOG,
             "[Pipeline] Translating {} subtitles with {} glossary entries, style={}, domain={}",
             texts.size(), wishes.glossary.size(), wishes.settings.style, wishes.settings.domain);
    auto progress = [&](std::size_t done, std::size_t total) {
        context.surroundings.send(translation_progress(context.project_id, done, total));
        // Whole percent, rounded down: 45 of 120 gives 4500 / 120 = 37.
        context.report(static_cast<int>(done * 100 / total));
    };
    TranslationClient client = new_translation_client();
    client.kept_batches = kept_batches_path(context.project_dir);
    TranslatedTexts translated =
        TRY(translate_cue_texts(client, texts, wishes, progress, context.stop, current));
    // Logged before the error is looked at, so the numbers of these lines are on record even if
    // the run failed. The user is told only further down, once there is a translation to speak of.
    if (!translated.fallbacks.empty())
        log_warn(PIPELINE_LOG, "[Pipeline] {} translations fell back to original: 1-based indices={}",
                 translated.fallbacks.size(), fmt::join(translated.fallbacks, ", "));
    // The call can succeed and still carry an error inside its result, which TRY does not see.
    if (translated.error)
        return std::unexpected(*translated.error);
    if (!translated.fallbacks.empty())
        context.tell(LINES_LEFT_OUT);
    return std::move(translated.texts);
}

// Reads everything it needs before it deletes the old translation, then splits, translates and
// writes. Each write has its place in the order, so that files left by a run that broke off do not
// contradict each other.
Result<> write_translation(const StepContext& context)
{
    const fs::path folder = srt_dir(context.project_dir), target = folder / "target.srt";
    (void)make_folder(folder);
    const fs::path original = resolve_with_legacy_path(context.project_dir, srt_dir, "original.srt");
    if (!path_exists(original))
        return coded_failure("ERR_FILE_NOT_FOUND", "Missing original subtitle file");
    std::vector<SrtCue> lines = TRY(take_whole_lines(context.project_dir, original));
    const std::vector<SrtCue> own = TRY(read_own_lines(context.project_dir));
    std::error_code ignored;
    // If the user did write lines, the file stays until run_translation_step has succeeded, so a
    // failed translation does not lose them.
    if (own.empty()) // the editor would bring the old text back
        fs::remove(edited_translation(context.project_dir), ignored);
    // Comes after both reads: if the original or the user's lines cannot be read, the old
    // translation is still there.
    clean_outputs(OLD_TRANSLATION, context.project_dir, context.project);
    // Without lines there is nothing to infer a language from, so this has to return before
    // find_languages. The result is an empty target.srt and no call to the service.
    if (lines.empty())
        return write_srt_file(target, lines);

    const Languages languages = TRY(find_languages(context.project, lines));
    SplitLines split = split_shared_lines(context, languages, std::move(lines), own);
    const std::vector<std::string> texts = texts_of(split.cues);
    // `texts` has one entry for each cue, empty where the user wrote nothing, and `locked` lists
    // the positions that are taken. If only the second of three lines is the user's, that is {"",
    // "own words", ""} and {1}.
    CurrentTranslation current{std::vector<std::string>(texts.size()), {}};
    for (std::size_t i = 0; i < texts.size(); i++)
        if (const SrtCue* written = find_own(own, split.cues[i])) {
            current.texts[i] = written->text;
            current.locked.push_back(i);
        }
    // Within one language the original wording serves as the translation, and the service is not
    // called. The user's own lines are still laid over it below.
    std::vector<std::string> translations = texts;
    if (!languages.are_same())
        translations = TRY(translate(context, texts, current, languages));

    // The map counts only beside files of as many cues as it says: whatever ends the program here, it never
    // speaks of other lines.
    if (!split.map.empty()) {
        TRY(write_file_atomic(gender_split_map_path(context.project_dir), pretty_json_text(split.map)));
        TRY(write_srt_file(folder / "original.srt", split.cues));
    }
    // Only now may the cues take the translated text, since original.srt was written from the same
    // objects just above.
    for (std::size_t i = 0; i < texts.size(); i++)
        split.cues[i].text = translations[i];
    // target.srt gets the user's words, while the list of machine wordings gets an empty text at
    // that place, so the two differ exactly where the user wrote.
    for (std::size_t i : current.locked) {
        split.cues[i].text = current.texts[i];
        translations[i].clear();
    }
    TRY(write_srt_file(target, split.cues));
    if (own.empty())
        return {};
    // The editor then knows the user's own lines, and leaves them when the whole film is translated again.
    return write_file_atomic(context.project_dir / MACHINE_WORDING, json_text(Json(translations)));
}

}

// A login is needed only where the service will be called; within one language write_translation
// copies the text and needs none.
Result<> can_translate(const Json& project)
{
    if (load_auth_token() || Languages{spoken_language(project), target_language(project)}.are_same())
        return {};
    return not_logged_in();
}

// All cleaning up waits for a translation that succeeded. On a failure or a cancel TRY leaves
// first, and the kept batches and the user's edits remain for the next attempt.
Result<> run_translation_step(const StepContext& context)
{
    TRY(write_translation(context));
    forget_kept_batches(context.project_dir);
    // It was made from what the editor left: that is no pending change any more.
    std::error_code ignored;
    fs::remove(edited_translation(context.project_dir), ignored);
    for (const fs::path& file : files_edited_in_place(context.project_dir))
        fs::remove(pre_edit_path(file), ignored);
    return {};
}
