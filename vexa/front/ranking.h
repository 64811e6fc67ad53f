#pragma once

// What the ranking of a first page and the composing of sentences both ask about its
// entries.

#include <string>
#include <vector>

#include "engine/candidates/candidate.h"
#include "vexa/reranker.h"

namespace mivora {

class FuzzyPinyin;

// Whether choosing the entry turns exactly the typed input into text.
bool takes_whole_input(const CandidateEntry& entry, const std::string& input);

// How much of the reading only fuzzy rules reach.
double fuzzy_units(const FuzzyPinyin* fuzzy, const CandidateEntry& entry, const std::string& input);

std::string letters_of(const std::string& text);  // a to z

// A fixed number of digits, for keys of memos.
std::string key_number(double value);

}  // namespace mivora
