// What the user learned, ordered and hid, applied to system words and word lists.

#include <algorithm>

#include "engine/dict/dict.h"

namespace mivora {

namespace {

constexpr int32_t kNoScore = -1;  // of a learned candidate that was never scored
// For a learned candidate that has neither a score nor a weight of at least 1.
constexpr int32_t kUnweightedScore = 50'000'000;
// A word further down than this among the short codes counts as not found there.
constexpr int kShortCodesAsked = 128;

// Raises a score, but within 30 to 75 million not out of its band of 15 million:
// the bands keep whole words apart from mere beginnings.
int32_t boosted(int32_t score) {
  constexpr int32_t kBoost = 1'500'000;
  constexpr int32_t kBand = 15'000'000;
  // Comes first, because the additions below would overflow int32_t.
  if (score > INT32_MAX - kBoost) return INT32_MAX;
  if (score < 30'000'000 || score >= 75'000'000) return score + kBoost;
  // Bands begin at multiples of 15 million. 44'000'000 would become 45'500'000, but its band ends
  // at 30'000'000 + 15'000'000 - 1, so it gets 44'999'999.
  return std::min(score + kBoost, score - score % kBand + kBand - 1);
}

// Text, code and reading together make the identity here; score, weight and source do not matter.
// Learned candidates are matched more loosely, by text alone.
bool same_candidate(const Candidate& a, const ManualCandidateOrderEntry& b) {
  return a.text == b.text && a.code == b.code && a.syllables == b.syllables;
}

// Returns a reference to one of its arguments, so neither may be a temporary if the result is
// kept.
const std::string& reading_or_code(const std::string& syllables, const std::string& code) {
  return syllables.empty() ? code : syllables;
}

// The limit must not be negative: as a size_t it would become huge and nothing would be cut. Both
// callers return early on a limit below 1.
void cut(std::vector<Candidate>* candidates, int limit) {
  if (candidates->size() > static_cast<size_t>(limit)) {
    candidates->resize(static_cast<size_t>(limit));
  }
}

}  // namespace

// Builds the new lexicon aside and swaps it in whole, so a reader sees either the old words or the
// new ones. With both lists empty there is no lexicon at all; switched-off words alone still need
// one. The pinyin build uses syllabary_ as it stands at this call.
void Dict::set_extension(std::vector<ExtensionWord> words, std::vector<std::string> switched_off) {
  std::shared_ptr<const ExtensionLexicon> lexicon;
  if (!words.empty() || !switched_off.empty()) {
    lexicon =
        kind_ == UserDictKind::wubi
            ? ExtensionLexicon::build_wubi(std::move(words), std::move(switched_off))
            : ExtensionLexicon::build_pinyin(std::move(words), syllabary_, std::move(switched_off));
  }
  std::atomic_store(&extension_, std::move(lexicon));
  // Goes up even when nothing was set, and only after the swap: the other way round, a reader
  // could take old words for those of the new version.
  ++extension_generation_;
}

// The returned pointer keeps its lexicon alive while set_extension replaces it. Take it once per
// operation, so that all steps see the same words.
std::shared_ptr<const ExtensionLexicon> Dict::extension() const {
  return std::atomic_load(&extension_);
}

std::vector<Candidate> Dict::lookup_extension_key(std::string_view key, int limit,
                                                  int32_t min_score) const {
  const auto lexicon = extension();
  if (lexicon == nullptr) return {};
  std::vector<Candidate> candidates = lexicon->lookup_key(key, limit, min_score);
  // Hidden words go after the limit was applied, so fewer than limit may come back.
  filter_disabled_system_candidates(&candidates);
  return candidates;
}

// The word list generation fills the bits from 40 up and the version of the user's words those
// below, so a change of either changes the sum as long as the latter stays under 2^40. Generation
// 2 and version 5 give 2 * 2^40 + 5.
uint64_t Dict::user_dict_version() const {
  return words_.version() + (extension_generation_ << 40);
}

int Dict::count(const std::string& code, QueryTrace* trace) const {
  if (!is_open()) return 0;
  // Readings are sorted, so those that start with the code lie together from here on. They are
  // compared with their colons: shi finds shi:jie, shij does not.
  uint32_t end = store_.lower_bound(code);
  const uint32_t begin = end;
  while (end < store_.entry_count && store_.reading(end).starts_with(code)) ++end;
  return static_cast<int>(end - begin) + words_.count_prefix(code, trace);
}

// Returns store_.entry_count for "not found", also when the dictionary is closed or the reading
// empty; callers must compare with it before using the number. Several words can share a reading,
// so the search walks on from the first of them until the text fits.
uint32_t Dict::find_entry(std::string_view text, std::string_view reading) const {
  if (!is_open() || reading.empty()) return store_.entry_count;
  uint32_t entry = store_.lower_bound(reading);
  while (entry < store_.entry_count && store_.reading(entry) == reading) {
    if (store_.text(entry) == text) return entry;
    ++entry;
  }
  return store_.entry_count;
}

bool Dict::contains_system_entry(std::string_view text, std::string_view reading) const {
  return find_entry(text, reading) != store_.entry_count;
}

std::string Dict::reverse_lookup(const std::string& text) const {
  std::string code = words_.reverse_lookup(text);
  // Goes through the entries one by one, since they are sorted by reading and not by text, and
  // stops at the first match. The user's own code wins, and an unknown text gives an empty string.
  for (uint32_t entry = 0; code.empty() && entry < store_.entry_count; ++entry) {
    if (store_.text(entry) == text) code = store_.reading(entry);
  }
  return code;
}

// Tells whether a learned word still exists anywhere. The user's words and the word lists are
// asked first, as they count even while no system dictionary is open.
bool Dict::preference_candidate_available(const Candidate& candidate,
                                          CandidateSource source) const {
  if (words_.contains_candidate(candidate.text, candidate.code, candidate.syllables)) return true;
  const std::string& key = reading_or_code(candidate.syllables, candidate.code);
  const auto lexicon = extension();
  if (lexicon != nullptr && lexicon->contains(candidate.text, key)) return true;
  if (!is_open()) return false;
  if (source == CandidateSource::pinyin && candidate.syllables.empty()) {
    // Without a reading the letters are all there is to go by.
    for (const Candidate& known : short_codes_.lookup(candidate.code, kShortCodesAsked)) {
      if (known.text == candidate.text) return true;
    }
  }
  // Also reached when the short codes had no match: for a single syllable such as shi, code and
  // reading are the same.
  return contains_system_entry(candidate.text, key);
}

// Raises the learned candidates that are already listed, adds those that are not, then sorts and
// cuts. A limit below 1 leaves the list as it was.
void Dict::apply_candidate_preferences(const std::string& input, CandidateSource source,
                                       std::vector<Candidate>* candidates, int limit,
                                       bool keep_unavailable) const {
  if (limit < 1) return;
  const auto lexicon = extension();
  const bool any_disabled = disabled_system_entry_count() != 0;
  for (Candidate& learned : learned_->preferred_candidates(input, source)) {
    // Hiding applies to system words; a word that the user added stays even if its text is hidden.
    if (any_disabled && learned.kind != kUserWord && is_system_entry_disabled(learned.text)) {
      continue;
    }
    // By text alone, so a learned word never stands twice, even if its reading differs. This also
    // catches one added earlier in this loop.
    const auto known = std::find_if(candidates->begin(), candidates->end(),
                                    [&](const Candidate& c) { return c.text == learned.text; });
    if (known != candidates->end()) {
      known->learned = true;
      if (known->kind == kLearnedWord) continue;
      // A learned score can raise a candidate but not lower it. Without one, 100'000'000 becomes
      // 101'500'000 and passes a neighbour at 101'000'000.
      known->score =
          learned.score == kNoScore ? boosted(known->score) : std::max(known->score, learned.score);
      continue;
    }
    // Sentences are not looked up, since a composed one need not be an entry anywhere.
    if (learned.kind != kSentence) {
      if (preference_candidate_available(learned, source)) {
        if (learned.score == kNoScore) {
          learned.score = learned.weight < 1 ? kUnweightedScore : boosted(learned.weight);
        }
      } else if (keep_unavailable && (lexicon == nullptr || !lexicon->switched_off(learned.text))) {
        // The lowest place among positive scores, for a word that is kept although no source has
        // it now.
        learned.score = 1;
      } else {
        continue;
      }
      learned.weight = 0;
    }
    // Moving is harmless here: preferred_candidates returned a list of its own.
    candidates->push_back(std::move(learned));
  }
  // Stable, so at equal scores listed candidates stay ahead of those added above.
  std::stable_sort(candidates->begin(), candidates->end(),
                   [](const Candidate& a, const Candidate& b) { return a.score > b.score; });
  cut(candidates, limit);
}

// Looks among the user's words, then in the system dictionary. It pays no heed to hidden words,
// which is left to the callers. On failure *out may already be overwritten.
bool Dict::resolve_manual_candidate(const ManualCandidateOrderEntry& entry, CandidateSource source,
                                    Candidate* out) const {
  if (out == nullptr) return false;
  if (words_.contains_candidate_identity(entry.text, entry.code, entry.syllables)) {
    out->text = entry.text;
    out->code = entry.code;
    out->syllables = entry.syllables;
    out->score = 1;
    out->source = source;
    out->kind = kUserWord;
    return true;
  }
  const uint32_t found = find_entry(entry.text, reading_or_code(entry.syllables, entry.code));
  if (found == store_.entry_count) return false;
  fill_system_candidate(found, out, 0);
  out->source = source;
  // find_entry compared only text and reading; an entry whose code differs is refused here.
  return same_candidate(*out, entry);
}

bool Dict::can_resolve_manual_candidate(const ManualCandidateOrderEntry& entry,
                                        CandidateSource source) const {
  Candidate candidate;
  return resolve_manual_candidate(entry, source, &candidate) &&
         (candidate.kind == kUserWord || !is_system_entry_disabled(candidate.text));
}

// Puts the entries of the user's order in front, in that order, and leaves the rest as it stands.
// Call it after apply_candidate_preferences: that one sorts by score, and a user word fetched here
// has a score of only 1.
void Dict::apply_manual_candidate_order(const std::string& input, CandidateSource source,
                                        std::vector<Candidate>* candidates, int limit,
                                        std::string_view order_code) const {
  if (limit < 1) return;
  const Order order = manual_candidate_order(input);
  if (order.empty()) return;
  std::vector<Candidate> pinned;
  for (const ManualCandidateOrderEntry& entry : order) {
    const auto is_entry = [&entry](const Candidate& c) { return same_candidate(c, entry); };
    Candidate candidate;
    const auto known = std::find_if(candidates->begin(), candidates->end(), is_entry);
    if (known != candidates->end()) {
      // A listed candidate is taken as it is, with its score; only a missing one is fetched from
      // the stores. An entry found in neither is passed over.
      candidate = std::move(*known);
      candidates->erase(known);
    } else if (!resolve_manual_candidate(entry, source, &candidate)) {
      continue;
    }
    if (!order_code.empty()) candidate.input_code = order_code;
    // The candidate has already left the list, so a hidden word disappears altogether and does not
    // slip back among the rest.
    if (candidate.kind != kUserWord && is_system_entry_disabled(candidate.text)) continue;
    // An entry named twice in the order is pinned once, at its first place.
    if (std::any_of(pinned.begin(), pinned.end(), is_entry)) continue;
    // Removes further copies, which would otherwise show up again behind the pinned one.
    std::erase_if(*candidates, is_entry);
    candidate.pinned = true;
    pinned.push_back(std::move(candidate));
  }
  candidates->insert(candidates->begin(), std::make_move_iterator(pinned.begin()),
                     std::make_move_iterator(pinned.end()));
  cut(candidates, limit);
}

}  // namespace mivora
