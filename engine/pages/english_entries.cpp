#include "engine/pages/english_entries.h"

#include <utility>

namespace mivora {

CandidateEntry make_english_entry(const std::string& word, const std::string& typed,
                                  int32_t weight) {
  Candidate candidate;
  candidate.text = word;
  candidate.source = CandidateSource::english;
  candidate.code = candidate.input_code = typed;
  candidate.score = candidate.weight = weight;
  return make_text_candidate_entry(std::move(candidate), typed.size());
}

}  // namespace mivora
