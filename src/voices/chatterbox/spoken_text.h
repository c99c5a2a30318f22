// A cue's text as the Chatterbox model learned to read it.
#pragma once

#include <string>
#include <string_view>

// Numbers written out, plain punctuation with a mark at the end, small letters, each apart from its marks
// ("z\u0307" for "\u017B"). An empty text stays empty.
std::string prepare_chatterbox_text(std::string_view text, std::string_view language);
