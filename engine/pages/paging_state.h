#pragma once

// The pool from which the pages after the first are cut, and what it was built
// for. Emptied by every new composition.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

struct PagingTail;

// The entries of a pool that holds everything.
constexpr int kWholePool = 1 << 20;

// A pool serves as long as its key stays the same.
struct PagingKey {
  uint64_t revision = 0;  // the composition's
  std::string input;
  uint64_t lead_key = 0;  // the first page as it was shown
  bool later_segments = false;
  bool aux_active = false;

  bool operator==(const PagingKey&) const = default;
};

struct PagingState {
  bool valid = false;
  PagingKey key;
  uint64_t caret = 0;  // counts only with key.later_segments
  int32_t start = 0;   // global index of the first entry of the pool
  std::vector<CandidateEntry> pool;
  std::vector<uint8_t> pool_aux;     // 1: fits the typed aux code
  std::shared_ptr<PagingTail> tail;  // what follows the pool, still to be made into entries
  int32_t tail_size = 0;             // so many
  bool exhausted = false;            // no larger build will add anything
  int32_t limit = 0;                 // of the last build, in entries
  uint32_t extra = 0;
  bool incomplete = false;
  int32_t timeouts = 0;  // outlives an invalid state of the same key
  bool aux_mismatch = false;

  // The global index behind the last entry, that of the tail included.
  int32_t end() const { return made_end() + tail_size; }
  int32_t made_end() const { return start + static_cast<int32_t>(pool.size()); }

  // What was shown or placed, kept by PagingAdmission. Emoji that are laid out later
  // join the texts.
  std::unordered_set<std::string> seen;  // identities of shown entries and of replacements
  std::unordered_set<std::string> seen_texts;
  int32_t extension_count = 0;
};

}  // namespace mivora
