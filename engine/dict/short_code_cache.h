#pragma once

// The best candidates of short inputs, worked out when the dictionary was built:
// one walk over the typed letters instead of a search.
//
// The file (.topn.bin), all numbers little-endian and unsigned unless said:
//   0   8  "MVTOPN" 04 00
//   8   4  version, 4
//  12   4  header size, 64
//  16   4  file size
//  20   4  key count
//  24   4  unit count
//  28   4  key count again
//  32   4  posting count
//  36   4  entry count of the dictionary
//  40   4  where the units begin, 64
//  44   4  where the lists begin
//  48   4  where the postings begin
//  52   8  fingerprint of the dictionary
//  60   4  0
// Units: a double-array trie over the keys in the units of darts-clone, whose
// values number the lists. Lists: the first posting of each key, with bit 31 for
// "authoritative". Postings: entry number, then signed score; up to the next list.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/dict/candidate_store.h"
#include "platform/mapped_file.h"

namespace mivora {

struct QueryTrace;

class ShortCodeCache {
 public:
  // The file must have been made from exactly this dictionary, which has to stay
  // open for as long as the cache is loaded.
  bool load(const std::string& path, const CandidateStoreView& store);
  void unload();
  bool loaded() const { return units_ != nullptr; }

  // In stored order. `authoritative` (may be null) tells that nothing else needs
  // to be asked. Disabled entries are included.
  std::vector<Candidate> lookup(std::string_view code, int limit, QueryTrace* trace = nullptr,
                                bool* authoritative = nullptr) const;

 private:
  bool check();
  bool find(std::string_view code, uint32_t* key) const;
  uint32_t list_start(uint32_t key) const;  // up to and with `key_count_`

  MappedFile file_;
  CandidateStoreView store_;
  const char* units_ = nullptr;
  const char* lists_ = nullptr;
  const char* postings_ = nullptr;
  uint32_t unit_count_ = 0;
  uint32_t key_count_ = 0;
  uint32_t posting_count_ = 0;
};

}  // namespace mivora
