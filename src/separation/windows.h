// A track cut into windows, for models that hear one length at a time. Neighbours overlap and fade into each
// other.
#pragma once

#include <cstdint>
#include <vector>

struct WindowGrid {
    std::size_t window, overlap; // frames
    // The last window begins early enough to end with the track, and the track's ends do not fade. Else the
    // last window reaches beyond the track.
    bool fits_track;
};

class Windows
{
public:
    // Where a run goes on that has `frame` frames already.
    struct Resume {
        std::size_t window = 0; // the first whose frames are still to be written
        std::size_t primed = 0; // from here on they reach into it, and are heard again
        std::uint64_t frame = 0;
    };

    Windows(const WindowGrid& grid, std::uint64_t total);

    std::size_t count() const { return m_starts.size(); }
    std::uint64_t start(std::size_t index) const { return m_starts[index]; }
    std::size_t length(std::size_t index) const; // within the track
    // No later window reaches the frames before this.
    std::uint64_t finished(std::size_t index) const;
    // How much the window counts at one of its frames: 0 to 1.
    float weight(std::size_t index, std::size_t frame) const;
    Resume resume(std::uint64_t kept) const;

private:
    WindowGrid m_grid;
    std::uint64_t m_total;
    std::vector<std::uint64_t> m_starts;
};
