// How the tokenizers of speech models join characters into the longer symbols that their vocabularies have.
#pragma once

#include <cstddef>
#include <string>
#include <unordered_map>
#include <vector>

using PairRanks = std::unordered_map<std::string, std::size_t>; // "left right": the lowest is joined first

void merge_pairs(const PairRanks& ranks, std::vector<std::string>& symbols); // as long as there is one
