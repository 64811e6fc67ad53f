// Translates shuangpin keys through their full-pinyin readings and mixes what that
// finds with the layout's own candidates.

#include <algorithm>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "engine/dict/reading.h"
#include "engine/translate/page_cutting.h"
#include "engine/translate/page_grouping.h"
#include "engine/translate/pinyin_translator.h"

namespace mivora {

using namespace pinyin_internal;

namespace {

constexpr size_t kLongInput = 25;  // keys; words for the front of longer input are not bridged
// How many candidates each reading is asked for when no pool is wanted. The smaller number applies
// as soon as fewest_single_keys is above 0.
constexpr int32_t kAskedOfPairs = 30;
constexpr int32_t kAskedOfSingleKeys = 12;
constexpr size_t kLeadingWholes = 7;  // of the layout, where it leads
constexpr size_t kLeadingBridged = 3;

using Entries = std::vector<CandidateEntry>;

// Makes a candidate for `typed` letters of a reading stand for `keys`.
void refer_to_keys(std::string_view typed, size_t keys, CandidateEntry* entry) {
  Candidate& candidate = entry->candidate;
  const std::string letters = letters_of(candidate.syllables);
  const auto set_code = [&](std::string* code) {
    // An empty code, or one that only repeats the typed letters, becomes the letters of the
    // syllables. A different code is kept.
    if (code->empty() || *code == typed) *code = letters;
  };
  set_code(&candidate.code);
  candidate.input_code = typed;
  candidate.bridged = true;
  TextSelectionAction& action = *entry->text_action();
  // Until here consumed counted letters of the reading. If five letters came from four keys, it
  // goes from 5 to 4.
  action.consumed = keys;
  action.boundaries.clear();
  for (CandidateCanonicalVariant& variant : action.variants) {
    set_code(&variant.code);
    variant.input_code = letters;
  }
}

// The first of each list, then the second of each, and so on.
Entries interleave(std::vector<Entries> lists) {
  Entries all;
  size_t longest = 0;
  for (const Entries& list : lists) longest = std::max(longest, list.size());
  for (size_t rank = 0; rank < longest; ++rank) {
    for (Entries& list : lists) {
      // Lists of 3, 1 and 2 entries come out as a1 b1 c1 a2 c2 a3.
      if (rank < list.size()) all.push_back(std::move(list[rank]));
    }
  }
  return all;
}

// One entry of each text.
class Merged {
 public:
  explicit Merged(Entries* entries) : entries_(*entries) {}

  // Takes entries from `from` on until `most` were new; returns where it stopped.
  size_t take(Entries* list, size_t from, size_t end, size_t most) {
    size_t i = from;
    // A repeated text moves the position on without counting as taken. With `most` at 3 and the
    // second entry a repeat, four entries are passed and 4 is returned.
    for (size_t taken = 0; i < std::min(end, list->size()) && taken < most; ++i) {
      // The text is recorded before the entry is moved, because the move may leave it empty.
      if (!texts_.insert((*list)[i].candidate.text).second) continue;
      entries_.push_back(std::move((*list)[i]));
      ++taken;
    }
    return i;
  }

 private:
  Entries& entries_;
  std::unordered_set<std::string> texts_;
};

}  // namespace

// False when the keys have no reading through full pinyin.
bool PinyinTranslator::bridge_translate(const TranslationRequest& request,
                                        TranslationResult* result) {
  int fewest_single_keys = 0;
  const std::vector<ShuangpinBridgeReading> readings =
      shuangpin_bridge_readings(request.input, &fewest_single_keys);
  // Nothing has been written to the result at this point.
  if (readings.empty()) return false;
  const size_t length = request.input.size();
  const bool pool = request.pool_whole_cap > 0;
  TranslationResult base = shuangpin_scheme_list(request);
  bool more = has_more(base);

  std::vector<Entries> bridged_wholes(readings.size());
  Entries bridged_parts;
  for (size_t k = 0; k < readings.size(); ++k) {
    const ShuangpinBridgeReading& reading = readings[k];
    TranslationRequest bridged;
    bridged.scheme = request.scheme;
    bridged.input = reading.text;
    bridged.page_size = pool                     ? request.page_size
                        : fewest_single_keys > 0 ? kAskedOfSingleKeys
                                                 : kAskedOfPairs;
    // Only the first reading may ask for partial matches, and only for shorter input with single
    // keys in it.
    bridged.partial = k == 0 && length < kLongInput && fewest_single_keys > 0;
    bridged.pool_whole_cap = request.pool_whole_cap;
    bridged.budget = request.budget;
    bridged.scorer = request.scorer;
    for (const ShuangpinBridgeToken& token : reading.tokens) {
      // The bridge holds these ends as state during the call below. They are cleared right after
      // it, or the ends of one reading would add up with those of the next.
      bridge_->typed_span_ends_.push_back(token.reading_end);
    }
    TranslationResult found = bridge_->translate(bridged);
    bridge_->typed_span_ends_.clear();
    more = more || has_more(found);

    for (CandidateEntry& entry : found.entries) {
      const TextSelectionAction* action = entry.text_action();
      if (action == nullptr) continue;
      // An entry must stop where a token of the reading ends. With ends at 2 and 5, consumed 5
      // gives two units, while consumed 3 fits no token and the entry is dropped.
      const auto token =
          std::find_if(reading.tokens.begin(), reading.tokens.end(),
                       [action](const auto& t) { return t.reading_end == action->consumed; });
      // One too many when no token was found, but the test below then stops before it uses the
      // number.
      const auto units = static_cast<size_t>(token - reading.tokens.begin()) + 1;
      if (token == reading.tokens.end() ||
          !shuangpin_bridge_spells(reading, units, entry.candidate.syllables)) {
        continue;
      }
      refer_to_keys(std::string_view(reading.text).substr(0, action->consumed), token->key_end,
                    &entry);
      // Length is in keys, so this has to wait until refer_to_keys has turned consumed into keys.
      if (covers_input(entry, length)) {
        bridged_wholes[k].push_back(std::move(entry));
      } else if (k == 0) {
        // Candidates for the front of the input come from the first reading alone; those of later
        // readings are dropped.
        bridged_parts.push_back(std::move(entry));
      }
    }
  }

  Entries wholes, parts;
  for (CandidateEntry& entry : base.entries) {
    (covers_input(entry, length) ? wholes : parts).push_back(std::move(entry));
  }
  Entries bridged = interleave(std::move(bridged_wholes));
  // Where the layout itself reads every key, its candidates lead.
  const bool layout_leads =
      fewest_single_keys == 0 ||
      std::any_of(wholes.begin(), wholes.end(), [](const CandidateEntry& entry) {
        return has_letter_unit(entry.candidate.syllables);
      });
  // Both sources go through one Merged, so a text found by both stays once, in the place where it
  // was taken first.
  Merged merged(&result->entries);
  const size_t all = wholes.size() + bridged.size();
  if (layout_leads) {
    // With ten own and five bridged wholes, all different, the order is own 1 to 7, bridged 1 to
    // 3, own 8 to 10, bridged 4 and 5. The returned positions let the second round go on where the
    // first stopped.
    const size_t own = merged.take(&wholes, 0, kLeadingWholes, all);
    const size_t next = merged.take(&bridged, 0, all, kLeadingBridged);
    merged.take(&wholes, own, all, all);
    merged.take(&bridged, next, all, all);
  } else {
    merged.take(&bridged, 0, all, all);
    merged.take(&wholes, 0, all, all);
  }
  std::unordered_set<std::string> known_parts;
  for (Entries* list : {&parts, &bridged_parts}) {
    for (CandidateEntry& entry : *list) {
      // The same text for a different number of keys is another choice and stays. The layout's
      // parts come first, so they win over equal bridged ones.
      const std::string key =
          entry.candidate.text + '\x1f' + std::to_string(entry.text_action()->consumed);
      if (known_parts.insert(key).second) result->entries.push_back(std::move(entry));
    }
  }
  group_parts_after_leading_wholes(length, &result->entries);

  result->status = base.status;
  // The layout found nothing but the bridge did, so the answer is not empty. It is raised to
  // partial, not to complete.
  if (base.status == TranslationStatus::nothing && !result->entries.empty()) {
    result->status = TranslationStatus::partial;
  }
  result->sentence = base.sentence;
  if (pool) {
    // The readings were searched after the base list, so the deadline is looked at again: time may
    // have run out since.
    result->extent_complete =
        base.extent_complete && (request.budget == nullptr || !request.budget->deadline.passed());
    cut_pool(request, result);
  } else {
    result->extent_complete = base.extent_complete && result->status == TranslationStatus::complete;
    cut_page(request, 0, more, result);
  }
  return true;
}

}  // namespace mivora
