// Copying a film, for somebody who watches: it may take minutes.
#pragma once

#include <cstdint>
#include <functional>

#include "base/files.h"

using CopyProgress = std::function<void(std::uint64_t copied)>; // bytes
Result<> copy_file_atomic(const fs::path& source, const fs::path& target, std::stop_token stop,
                          const CopyProgress& progress);
