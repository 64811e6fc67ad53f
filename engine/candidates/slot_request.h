#pragma once

// Candidates that ask for a fixed place on the first page, and the traits of the
// input methods that decide which of them are offered at all.

#include <cstdint>
#include <limits>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

// Higher is placed first.
enum class PlacementPriority : int32_t {
  typo_correction = 0,
  english_lane = 1,
  english_word = 2,
  builtin_phrase = 3,
  custom_phrase = 4,
};

struct SlotRequest {
  static constexpr int32_t kLastOnPage = std::numeric_limits<int32_t>::max();

  CandidateEntry entry;
  int32_t position = 1;  // on the page, from 1
  PlacementPriority priority = PlacementPriority::english_word;
  bool needs_page = false;  // joins only a page that has entries of its own
};

// Merges the requests into the page; cuts it to `limit` entries unless 0.
void place_slot_requests(std::vector<SlotRequest> requests, std::vector<CandidateEntry>& page,
                         int32_t limit);

enum class InputMethod : int32_t { none = 0, full_pinyin = 1, shuangpin = 2, wubi = 3 };

struct MethodTraits {
  bool candidate_pages = false;
  bool pinyin_family = false;
  int32_t model_pinyin = 0;  // the models' reading: 0 none, 1 full pinyin, 2 shuangpin
  const char* name = "";     // as plugins know it
  bool fuzzy_pinyin = false;
  bool builtin_phrases = false;
  int32_t english_word = 0;  // 0 never, 1 offered, 2 only when nothing covers the whole input
  bool emoji = false;
  bool letter_words = false;
  bool two_letter_exact = false;
  bool segment_readings = false;
  bool compact_paging = false;  // the paging pool starts small and grows
};

InputMethod input_method(CompositionScheme scheme, bool shuangpin);
const MethodTraits& method_traits(InputMethod method);

}  // namespace mivora
