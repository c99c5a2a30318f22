// A file that is there, and of which nobody can tell what it holds, as on a network disk that stumbles.
#pragma once

#include <doctest/doctest.h>

#include "base/files.h"

class OutOfReach
{
public:
    explicit OutOfReach(const fs::path& file) : m_file(file), m_kept(file.string() + ".kept")
    {
        fs::rename(m_file, m_kept);
        fs::create_symlink(m_file.filename(), m_file); // a link to itself
    }
    ~OutOfReach()
    {
        CHECK_MESSAGE(fs::is_symlink(m_file), m_file.string(), " was written anew");
        fs::rename(m_kept, m_file);
    }
    OutOfReach(const OutOfReach&) = delete;

private:
    fs::path m_file, m_kept;
};
