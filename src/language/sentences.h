// Where sentences and their parts end, and how they are joined, in the scripts of all languages. The text
// itself tells which it is: films mix languages, and recognisers mistake them. Places are counted in
// characters.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// The place behind each sentence that ends in the text, with its closing quotes. "3.5", "www.example.com",
// "Mr.", "24. Dezember" and "J. K." end none.
std::vector<std::size_t> sentence_ends(std::u32string_view text);
bool ends_sentence(std::string_view text);

// The place behind each sentence and each comma, colon and the like; in scripts without blanks, also where
// there is one.
std::vector<std::size_t> clause_ends(std::u32string_view text);

// Two parts of one text as one; between them stands a blank or nothing.
std::string join_texts(std::string_view before, std::string_view after);
