// What the machine ever said in a film's translation. Any other wording is the user's own, and stays when all
// is translated anew. Each translation adds to it, so that one that was undone since is still recognised.
#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "projects/file_changes.h"

class MachineWording
{
public:
    explicit MachineWording(const std::filesystem::path& project_folder);

    // `rearranged`: the line was merged or split.
    bool is_by_hand(std::string_view text, bool rearranged) const;
    Result<> add(const std::vector<std::string>& texts);

private:
    std::filesystem::path m_file;
    std::vector<std::string> m_texts;
    std::set<std::string, std::less<>> m_lines;
    std::string m_flow; // all of it without blanks
};

// Adds to a change of the translation that what stood there is kept as the machine's, unless it is known
// already.
void keep_machine_wording(FileChanges& changes, const std::filesystem::path& project_folder);
