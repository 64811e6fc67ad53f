#pragma once

// Keeps the pages of one composition free of repeats.

#include <cstddef>
#include <cstdint>
#include <string>
#include <unordered_set>

#include "engine/candidates/candidate.h"

namespace mivora {

// Entries with equal identities are one candidate: they look the same, and choosing
// them does the same.
std::string paging_identity(const CandidateEntry& entry);

// Notes what was shown or placed. A text is shown once, however much of the input it
// stands for.
class PagingAdmission {
 public:
  PagingAdmission() = default;
  explicit PagingAdmission(size_t input_length) : input_length_(input_length) {}

  void see(const CandidateEntry& entry);
  bool admit(const CandidateEntry& entry);  // false for a repeat, else notes it
  bool seen(const CandidateEntry& entry) const;

  size_t input_length() const { return input_length_; }
  int extension_count() const { return extension_count_; }
  // Emoji that are laid out later join them.
  std::unordered_set<std::string>& texts() { return texts_; }
  const std::unordered_set<std::string>& texts() const { return texts_; }

 private:
  size_t input_length_ = 0;
  std::unordered_set<std::string> identities_;  // of shown entries and of replacements
  std::unordered_set<std::string> texts_;
  int32_t extension_count_ = 0;
};

}  // namespace mivora
