#include "separation/windows.h"

#include <algorithm>

Windows::Windows(const WindowGrid& grid, std::uint64_t total) : m_grid(grid), m_total(total), m_starts{0}
{
    if (total <= grid.window)
        return;
    const std::size_t hop = grid.window - grid.overlap;
    const std::uint64_t last = grid.fits_track ? total - grid.window : total - 1;
    while (m_starts.back() + hop <= last)
        m_starts.push_back(m_starts.back() + hop);
    if (grid.fits_track && m_starts.back() < last)
        m_starts.push_back(last);
}

std::size_t Windows::length(std::size_t index) const
{
    return std::min<std::uint64_t>(m_total - m_starts[index], m_grid.window);
}

std::uint64_t Windows::finished(std::size_t index) const
{
    return index + 1 < m_starts.size() ? m_starts[index + 1] : m_total;
}

float Windows::weight(std::size_t index, std::size_t frame) const
{
    auto ramp = [&](std::size_t step) {
        return static_cast<float>(step) / static_cast<float>(m_grid.overlap - 1);
    };
    const std::size_t from_end = m_grid.window - 1 - frame;
    if (frame < m_grid.overlap && (index > 0 || !m_grid.fits_track))
        return ramp(frame);
    if (from_end < m_grid.overlap && (index + 1 < m_starts.size() || !m_grid.fits_track))
        return ramp(from_end);
    return 1;
}

Windows::Resume Windows::resume(std::uint64_t kept) const
{
    if (kept >= m_total)
        return {m_starts.size(), m_starts.size(), m_total};
    Resume resume;
    resume.window = static_cast<std::size_t>(std::ranges::upper_bound(m_starts, kept) - m_starts.begin()) - 1;
    resume.frame = m_starts[resume.window];
    resume.primed = resume.window;
    while (resume.primed > 0 && m_starts[resume.primed - 1] + m_grid.window > resume.frame)
        resume.primed--;
    return resume;
}
