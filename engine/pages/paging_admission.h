#pragma once

// Keeps the pages of one composition free of repeats.

#include <cstddef>
#include <string>

#include "engine/candidates/candidate.h"
#include "engine/pages/paging_state.h"

namespace mivora {

// Entries with equal identities are one candidate: they look the same, and choosing
// them does the same.
std::string paging_identity(const CandidateEntry& entry);

// Notes in a paging state what was shown or placed. A text is shown once, however
// much of the input it stands for.
class PagingAdmission {
 public:
  PagingAdmission(PagingState& state, size_t input_length)
      : state_(&state), input_length_(input_length) {}

  void see(const CandidateEntry& entry);
  bool admit(const CandidateEntry& entry);  // false for a repeat, else notes it
  bool seen(const CandidateEntry& entry) const;

  size_t input_length() const { return input_length_; }
  int extension_count() const { return state_->extension_count; }

 private:
  PagingState* state_;
  size_t input_length_;
};

}  // namespace mivora
