#pragma once

// The scale on which sentences compete: thousandths of a natural logarithm inside,
// and the band of candidate scores that they get on a page.

#include <cstdint>

namespace mivora {

int64_t word_score(int32_t weight);     // of one word in a sentence
int32_t sentence_score(int64_t score);  // 45,000,000 to 49,999,999

}  // namespace mivora
