// What a machine may run out of, for as long as the object lives.
#pragma once

#include <csignal>

#include <sys/resource.h>

class Limit
{
public:
    Limit(__rlimit_resource resource, rlim_t most) : m_resource(resource)
    {
        ::getrlimit(resource, &m_before);
        rlimit lower{most, m_before.rlim_max};
        ::setrlimit(resource, &lower);
    }
    ~Limit() { ::setrlimit(m_resource, &m_before); }
    Limit(const Limit&) = delete;

private:
    __rlimit_resource m_resource;
    rlimit m_before{};
};

// No byte reaches the disk.
struct FullDisk {
    Limit limit{(std::signal(SIGXFSZ, SIG_IGN), RLIMIT_FSIZE), 0};
};

// No file can be opened, though all are there.
struct NoFileOpens {
    Limit limit{RLIMIT_NOFILE, 0};
};
