#pragma once

// Where readings with English words go on the first page: the best one may take a
// place of its own, the others follow the page's candidates.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/candidates/slot_request.h"
#include "engine/candidates/translation.h"
#include "engine/config/config.h"
#include "engine/english/english_lane.h"

namespace mivora {

struct EnglishLaneEntries {
  std::optional<CandidateEntry> lead;
  int32_t slot = 0;  // the lead's place on the page, from 1; 0 without a lead
  std::vector<CandidateEntry> followers;
};

// For the first page of a pinyin composition. Nothing when the setting is off or
// no reading has an English word. `resources` may be null. With `offer_first_word`
// an English word at the front is also offered alone.
std::optional<EnglishLaneEntries> english_lane_for_page(const std::string& input,
                                                        const Config& config,
                                                        const PinyinResourceSet* resources,
                                                        const Dict& dict, bool offer_first_word,
                                                        const TranslationResult& page,
                                                        const std::vector<SlotRequest>& requests);

// Places requests and lane together; what the page cannot hold goes to its later entries.
void place_with_english_lane(std::vector<SlotRequest> requests, EnglishLaneEntries lane,
                             int32_t page_size, TranslationResult& page);

// For a page that is put together in another way: the request for the lead, which
// it takes out of the lane; and, after placing it, the two steps that remain.
SlotRequest english_lane_request(EnglishLaneEntries& lane);
void keep_followers_with_their_word(std::vector<CandidateEntry>& entries, std::string_view word);
// Puts the followers, and the lead `word` if it stands behind `index`, in front of
// the later entries. Returns how many these are.
int32_t set_aside_english_lane(std::vector<CandidateEntry> followers, std::string_view word,
                               int32_t index, TranslationResult& page);

// The steps of `english_lane_for_page`.

enum class EnglishLanePlace : int32_t {
  none = 0,
  first = 1,      // clearly better than the Chinese reading
  ambiguous = 2,  // about as good
  follower = 3,   // clearly worse
};
EnglishLanePlace english_lane_place(const EnglishLaneResult& result, double margin);

// `word_requested`: the English word for the typed letters has a place already.
EnglishLaneEntries english_lane_entries(const EnglishLaneResult& result, const std::string& input,
                                        const Config::EnglishConfig& english,
                                        const EnglishLexicon& lexicon, bool word_requested,
                                        bool offer_first_word,
                                        const std::function<bool(const std::string&)>& present,
                                        bool spaced);

// The same but for spaces and the case of ASCII letters.
bool same_words(std::string_view a, std::string_view b);

}  // namespace mivora
