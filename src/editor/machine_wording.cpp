#include "editor/machine_wording.h"

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "editor/log.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"

namespace {

std::string without_blanks(std::string_view text)
{
    std::u32string kept = to_code_points(text);
    std::erase_if(kept, is_white_space);
    return to_utf8(kept);
}

std::vector<std::string> committed_texts(const fs::path& project_folder)
{
    std::vector<std::string> texts;
    const fs::path committed = resolve_with_legacy_path(project_folder, srt_dir, "target.srt");
    for (SrtCue& cue : read_srt_file(committed).value_or(std::vector<SrtCue>()))
        texts.push_back(std::move(cue.text));
    return texts;
}

std::vector<std::string> read_texts(const fs::path& project_folder)
{
    if (has_machine_wording(project_folder)) {
        const fs::path file = project_folder / MACHINE_WORDING;
        Result<Json> json = read_json_file(file);
        auto texts = json ? read_json_as<std::vector<std::string>>(*json)
                          : Result<std::vector<std::string>>(std::unexpected(json.error()));
        if (texts)
            return *std::move(texts);
        log_error(EDITOR_LOG, "[Editor] {} is unreadable ({}); falling back to target.srt", file.string(),
                  texts.error());
    }
    return committed_texts(project_folder);
}

}

MachineWording::MachineWording(const fs::path& project_folder)
    : m_file(project_folder / MACHINE_WORDING), m_texts(read_texts(project_folder))
{
    for (const std::string& text : m_texts) {
        m_lines.emplace(trim(text));
        m_flow += without_blanks(text);
    }
}

bool MachineWording::is_by_hand(std::string_view text, bool rearranged) const
{
    if (m_texts.empty() || trim(text).empty() || m_lines.contains(trim(text)))
        return false;
    // A merged line is two of the machine's, a split one part of one.
    return !rearranged || m_flow.find(without_blanks(text)) == std::string::npos;
}

Result<> MachineWording::add(const std::vector<std::string>& texts)
{
    m_texts.insert(m_texts.end(), texts.begin(), texts.end());
    return write_file_atomic(m_file, json_text(Json(m_texts)));
}

void keep_machine_wording(FileChanges& changes, const fs::path& project_folder)
{
    if (has_machine_wording(project_folder))
        return;
    if (std::vector<std::string> texts = committed_texts(project_folder); !texts.empty())
        changes[MACHINE_WORDING] = json_text(Json(texts));
}
