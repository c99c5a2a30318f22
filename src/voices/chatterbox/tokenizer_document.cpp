/*
 * Puts the tokenizer's JSON into the program's read-only data when it is assembled and hands it
 * out as a view, with no file to read at run time and no copy.
 */
#include "voices/chatterbox/tokenizer_document.h"

// The end label stands before the licence, which keeps the licence out of the JSON. `.previous`
// leads back to the section that was open before; without it, what follows would land in .rodata.
asm(".section .rodata\n"
    ".global chatterbox_tokenizer_json\n"
    "chatterbox_tokenizer_json:\n"
    ".incbin \"" CHATTERBOX_FOLDER "/tokenizer.json\"\n"
    ".global chatterbox_tokenizer_json_end\n"
    "chatterbox_tokenizer_json_end:\n"
    ".incbin \"" CHATTERBOX_FOLDER "/tokenizer_license.txt\"\n"
    ".previous\n");

// C linkage keeps the names unmangled, so they match the labels above.
extern "C" const char chatterbox_tokenizer_json[], chatterbox_tokenizer_json_end[];

std::string_view chatterbox_tokenizer_document()
{
    return {chatterbox_tokenizer_json, chatterbox_tokenizer_json_end};
}
