// A file, socket or pipe by its number, closed when its owner goes.
#pragma once

#include <utility>

#include <fcntl.h>
#include <unistd.h>

class OpenFile
{
public:
    OpenFile() = default;
    explicit OpenFile(int number) : m_number(number) {} // below 0: it could not be opened
    OpenFile(OpenFile&& other) noexcept : m_number(std::exchange(other.m_number, -1)) {}
    OpenFile& operator=(OpenFile&& other) noexcept
    {
        std::swap(m_number, other.m_number);
        return *this;
    }
    ~OpenFile() { (void)close(); }

    explicit operator bool() const { return m_number >= 0; }
    operator int() const { return m_number; }

    // False, with errno, when bytes that were written before did not reach the disk after all.
    bool close() { return m_number < 0 || ::close(std::exchange(m_number, -1)) == 0; }

private:
    int m_number = -1;
};

// Neither end is inherited by child processes.
struct Pipe {
    OpenFile read, write;

    // False, with errno, when the system gives none.
    bool open()
    {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0)
            return false;
        read = OpenFile(ends[0]);
        write = OpenFile(ends[1]);
        return true;
    }
};
