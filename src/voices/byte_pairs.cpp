#include "voices/byte_pairs.h"

#include <limits>

void merge_pairs(const PairRanks& ranks, std::vector<std::string>& symbols)
{
    for (;;) {
        std::size_t first = 0, first_rank = std::numeric_limits<std::size_t>::max();
        for (std::size_t index = 1; index < symbols.size(); index++) {
            auto pair = ranks.find(symbols[index - 1] + ' ' + symbols[index]);
            if (pair != ranks.end() && pair->second < first_rank)
                first = index, first_rank = pair->second;
        }
        if (first == 0)
            return;
        symbols[first - 1] += symbols[first];
        symbols.erase(symbols.begin() + static_cast<std::ptrdiff_t>(first));
    }
}
