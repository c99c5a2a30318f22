#include <cstdlib>

#include <unistd.h>

#include "base/files.h"
#include "base/text.h"
#include "subtitles/srt.h"

// Whatever the reader makes of a text must survive being written and read again.
extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    static const fs::path file = fs::temp_directory_path() / fmt::format("lumastra-fuzz-{}.srt", ::getpid());
    std::vector<SrtCue> cues = parse_srt({bytes, size});
    for (const SrtCue& cue : cues)
        if (cue.end < cue.start || cue.text.contains("\n\n"))
            std::abort();
    if (!write_srt_file(file, cues))
        std::abort();
    if (is_valid_utf8({bytes, size}) && read_srt_file(file).value().size() != cues.size())
        std::abort();
    return 0;
}
