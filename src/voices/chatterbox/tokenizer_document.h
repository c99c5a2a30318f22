// The tokenizer of the public Chatterbox Multilingual model, with its licence behind it.
#pragma once

#include <string_view>

std::string_view chatterbox_tokenizer_document();
