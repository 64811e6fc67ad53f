#pragma once

// Reading rows of ln P, one a slot, and comparing sentences by them. In a row, −1000 or
// less means that the character is not allowed.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

#include "vexa/reranker.h"

namespace vexa {

using Rows = std::vector<std::vector<float>>;

inline constexpr int32_t kLatinLetter = -2;  // a column: whatever the slot likes best

// The best sentences, with `per_slot` characters tried in each slot.
std::vector<ScoredSentence> best_sentences(const Rows& rows, const std::vector<std::string>& chars,
                                           size_t per_slot, size_t keep);

double latin_letter_ln_p(const std::vector<float>& row);
double slot_ln_p(const std::vector<float>& row, int32_t column);
bool sentence_ln_p(const Rows& rows, const std::vector<int32_t>& columns, double* total);

// Of the sentence with that text, or else from the other scores; NaN when unknown.
double path_ln_p(const std::vector<ScoredSentence>& sentences,
                 const std::unordered_map<std::string, double>& others, const std::string& text);

// Whether a sentence takes the place of the first candidate.
bool replaces_lead(double candidate, double lead, double margin);

using Stale = std::function<bool()>;  // true once nobody waits for the result any more

// Steps 0 to count − 1, until one fails or the work is stale. `stale` may be empty.
bool run_until_stale(size_t count, const Stale& stale, const std::function<bool(size_t)>& step);

// Adds the weighted language-model score to each sentence and sorts them anew.
std::vector<ScoredSentence> rerank_by_lm(std::vector<ScoredSentence> sentences,
                                         const std::vector<double>& lm_scores, double weight);

}  // namespace vexa
