#pragma once

// Records of the user's words and choices, as the stores keep them and as the
// settings application sees them. Plain values.

#include <cstdint>
#include <string>

namespace mivora {

enum class UserDictKind : int32_t { pinyin = 0, wubi = 1 };

// Names one user word, or one learned candidate, for deletion.
struct LexiconEntryKey {
  std::string text;
  std::string code;
};

// One row of a listing.
struct UserDictEntryInfo {
  std::string text;
  std::string code;
  int32_t frequency = 0;
  uint64_t sequence = 0;  // larger is newer
  std::string syllables;  // "ni:hao"
};

// One place in the candidate order that the user fixed for a typed code.
struct ManualCandidateOrderEntry {
  std::string text;
  std::string code;
  std::string syllables;

  bool operator==(const ManualCandidateOrderEntry&) const = default;
};

}  // namespace mivora
