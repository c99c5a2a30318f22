// A cue's text as the Chatterbox model reads it best.
#pragma once

#include <string>
#include <string_view>

// Numbers written out, plain punctuation with a mark at the end, and letters that the model does not know in
// place of which it knows one ("g" for "\u011F"). An empty text stays empty.
std::string prepare_chatterbox_text(std::string_view text, std::string_view language);

std::string normalize_chatterbox_punctuation(std::string_view text);
std::string fold_to_vocabulary(std::string_view text);
