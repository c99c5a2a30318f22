// What the machine ever said in a film's translation. Any other wording is the user's own, and stays when all
// is translated anew. Each translation adds to it, so that one that was undone since is still recognised.
#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "projects/file_changes.h"

class MachineWording
{
public:
    // Fails when it cannot be read just now: the user's own lines would pass for the machine's.
    static Result<MachineWording> read(const std::filesystem::path& project_folder);

    // Places, from 0. `rearranged` are those of lines that were merged or split.
    std::vector<std::size_t> find_lines_by_hand(std::span<const std::string> lines,
                                                const std::set<std::size_t>& rearranged = {}) const;
    Result<> add(const std::vector<std::string>& texts); // one for each line; blank where it said nothing

private:
    MachineWording(std::filesystem::path file, std::vector<std::string> texts);
    bool was_said_here(std::span<const std::string> lines, std::size_t line) const;

    std::filesystem::path m_file;
    std::vector<std::string> m_texts;
    std::multimap<std::string, std::size_t, std::less<>> m_places; // of each text
    std::string m_flow;                                            // all of it without blanks
};

// Adds to a change of the translation that what stood there is kept as the machine's, unless it is known
// already.
Result<> keep_machine_wording(FileChanges& changes, const std::filesystem::path& project_folder);
