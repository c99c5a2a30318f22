// Names for projects that are made from files.
#pragma once

#include <set>
#include <span>
#include <string>

#include "batch/batch_item.h"

class ProjectNames
{
public:
    // Avoids the names of these items and those of the projects that the queue makes.
    explicit ProjectNames(std::span<const BatchItem> items);

    // The file's name without its extension, or "name (2)" and so on; the next call avoids it too.
    std::string take(const std::string& file);

private:
    std::set<std::string> m_taken;
};
