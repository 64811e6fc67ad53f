#pragma once

// What the settings application asks about the user's words, learned choices,
// disabled entries and candidate orders, and what it hears: JSON documents of the
// types lexiconRequest and lexiconResult.
//
// Readers take nothing but what a writer here could have written; on failure they
// leave the record as it was.

#include <cstdint>
#include <string>
#include <vector>

#include "formats/user_data_results.h"
#include "formats/user_dict_records.h"

namespace mivora {

inline constexpr uint64_t kMaxLexiconPage = 128;  // entries a request names or asks for

enum class LexiconControlOperation : int32_t {
  none = 0,
  query = 1,
  add = 2,
  replace = 3,
  remove = 4,  // "delete"
  import = 5,
  save = 6,
  clear = 7,
  query_system_entry_status = 8,
  disable_system_entry = 9,
  restore_system_entry = 10,
  query_candidate_order = 11,
  set_candidate_order = 12,
  clear_candidate_order = 13,
};

// Only the members of the operation travel.
struct LexiconControlRequest {
  LexiconControlOperation operation = LexiconControlOperation::none;
  UserDictKind kind = UserDictKind::pinyin;
  LexiconResource resource = LexiconResource::user_words;
  std::string query;
  bool exact_text = false;
  uint64_t offset = 0;
  uint64_t limit = 32;
  std::string text;
  std::string code;
  std::string syllables;
  std::string old_text;
  std::string old_code;
  std::string source_path;
  std::vector<std::string> texts;
  std::vector<LexiconEntryKey> entries;                  // to delete
  std::vector<ManualCandidateOrderEntry> order_entries;  // "entries" of a candidate order
  uint64_t expected_version = 0;
};

struct LexiconControlResult {
  LexiconControlOperation operation = LexiconControlOperation::none;
  bool succeeded = false;
  uint32_t error_code = 0;          // as `wire_errno` counts
  UserDictQueryResult query;        // of the two listings
  CandidateOrderQueryResult order;  // of the three about candidate orders
};

bool decode_lexicon_request(const std::string& text, LexiconControlRequest* request);
bool encode_lexicon_request(const LexiconControlRequest& request, std::string* text);
bool decode_lexicon_result(const std::string& text, LexiconControlResult* result);
// False, too, for a result that no frame holds.
bool encode_lexicon_result(const LexiconControlResult& result, std::string* text);

}  // namespace mivora
