// What a child process prints arrives in pieces; this gives it line by line.
#pragma once

#include <string>
#include <string_view>

#include "base/text.h"

class JoinedLines
{
public:
    // Lines that are no UTF-8 are left out.
    template <class Read>
    void add(std::string_view piece, const Read& read)
    {
        m_rest.append(piece);
        std::size_t end = m_rest.rfind('\n');
        if (end == std::string::npos)
            return;
        for (std::string_view line : split_lines(std::string_view(m_rest).substr(0, end + 1)))
            if (is_valid_utf8(line))
                read(line);
        m_rest.erase(0, end + 1);
    }

private:
    std::string m_rest;
};
