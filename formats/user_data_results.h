#pragma once

// What a listing of the user's words and choices answers. Plain values.

#include <cstdint>
#include <string>
#include <vector>

#include "formats/user_dict_records.h"

namespace mivora {

enum class LexiconResource : int32_t {
  user_words = 0,
  candidate_preferences = 1,
  disabled_entries = 2,
  candidate_order = 3,
};

struct UserDictQueryResult {
  uint64_t resource_total = 0;  // entries of the store
  uint64_t match_total = 0;     // of them, those that match the query
  uint64_t offset = 0;
  bool has_more = false;
  std::vector<UserDictEntryInfo> entries;
};

enum class CandidateOrderReason : int32_t {
  dictionary = 0,
  user_word = 1,
  learned = 2,
  manual = 3
};

struct CandidateOrderEntryInfo {
  std::string text;
  std::string code;
  std::string syllables;
  CandidateOrderReason reason = CandidateOrderReason::dictionary;
  bool available = false;
};

struct CandidateOrderQueryResult {
  std::string input_code;
  uint64_t version = 0;
  bool has_more = false;
  std::vector<CandidateOrderEntryInfo> entries;
  std::vector<ManualCandidateOrderEntry> manual_entries;
};

}  // namespace mivora
