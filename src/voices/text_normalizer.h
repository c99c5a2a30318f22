// Numbers as they are spoken: "$3.50 at 10:05" is "three dollars and fifty cents at ten oh five".
#pragma once

#include <string>
#include <string_view>

// For English and Chinese; any other language keeps its digits, as does a line in another script than its
// language's.
std::string normalize_tts_text(std::string_view text, std::string_view language);
