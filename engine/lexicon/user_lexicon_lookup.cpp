// Finds the user's words for typed letters, within the budget of the query.

#include <algorithm>
#include <mutex>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "engine/candidates/candidate_list.h"
#include "engine/lexicon/user_lexicon.h"
#include "platform/query_trace.h"

namespace mivora {
namespace {

// User words stand above every dictionary word when their whole code, or its
// initials, were typed, and among the better ones when some letters are missing.
constexpr int32_t kExactBonus = 200000000;
constexpr int32_t kAbbreviationBonus = 120000000;
constexpr int32_t kOneLetterMissingBonus = 800000;
constexpr int32_t kHalfTypedBonus = 160000;
constexpr int32_t kDistantBonus = 4000;

// In a sentence a word counts like one in everyday use: a name before its namesakes, but
// not before 什么.
constexpr int32_t kSentenceWeight = 30000;

// The cap keeps the bonus steps above apart. Frequency and recency add at most 50000 + 1000, so a
// distant match ends at 55000, still below the 160000 of a half-typed one. Raising the cap too far
// lets frequent words jump a step.
constexpr int32_t kMaxFrequencyBonus = 50000;
constexpr uint64_t kRecentAge = 1000;  // in added or changed words

constexpr size_t kIndexedPrefixLength = 6;

// Reduces each run of equal neighbours to one letter: "nnihao" becomes "nihao". Genuine doubles go
// too, "pinggu" becomes "pingu", so lookup_indexed tries this only after the input as typed found
// nothing.
std::string without_repeated_letters(const std::string& input) {
  std::string collapsed = input;
  collapsed.erase(std::unique(collapsed.begin(), collapsed.end()), collapsed.end());
  return collapsed;
}

void add_to_trace(const UserLookupStats& stats, QueryTrace* trace) {
  if (trace == nullptr) return;
  trace->user_scan += stats.scanned;
  trace->truncated |= stats.truncated;
  trace->scan_trunc |= stats.scan_truncated;
  trace->deadline |= stats.deadline_passed;
}

}  // namespace

// Takes entries for one input, one after the other, while the budget lasts.
class UserLexicon::Lookup {
 public:
  enum class By { code, abbreviation };

  // Keeps references only: input, budget and stats must outlive the walk, `stats` must not be
  // null, and the caller must hold `snapshot_mutex_`.
  Lookup(const UserLexicon& lexicon, const std::string& input, const QueryBudget& budget,
         UserLookupStats* stats)
      : lexicon_(lexicon), input_(input), budget_(budget), stats_(*stats) {}

  // Calls `use(entry)` until it answers false.
  template <typename Use>
  void walk(std::span<const uint32_t> positions, Use use) {
    // The budget is asked before each entry, so a list that ends exactly at the limit is not
    // reported as truncated, while one with a further entry is. A stop by `use` sets no flag.
    for (const uint32_t position : positions) {
      if (!within_budget()) return;
      const Entry& entry = lexicon_.current_.entries[position];
      if (entry.shortened && entry.code != input_) continue;
      ++stats_.scanned;
      if (!use(entry)) return;
    }
  }

  // The newest word, with frequency 1 and one letter missing, gets 800000 + 1 + 1000 = 801001. The
  // largest sum, 200051000, fits in an int32_t.
  int32_t score(const Entry& entry, By by) const {
    const uint64_t newest = lexicon_.current_.next_sequence;
    const uint64_t age = newest > entry.sequence ? newest - entry.sequence : 0;
    const int32_t recency = age <= kRecentAge ? static_cast<int32_t>(kRecentAge - age) : 0;
    return match_bonus(entry, by) + std::clamp(entry.frequency, 1, kMaxFrequencyBonus) + recency;
  }

  Candidate candidate(const Entry& entry, int32_t score) const {
    Candidate candidate;
    candidate.text = entry.text;
    candidate.code = entry.code;
    candidate.syllables = entry.syllables;
    candidate.score = score;
    candidate.kind = kUserWord;
    return candidate;
  }

 private:
  // `scanned` runs on through all lookups that share the stats, so one lookup can leave nothing
  // for the next. When both limits are reached, only the scan limit is reported, as it is tested
  // first.
  bool within_budget() {
    if (stats_.scanned >= budget_.user_scan_limit) {
      stats_.truncated = stats_.scan_truncated = true;
      return false;
    }
    if (budget_.deadline.passed()) {
      stats_.truncated = stats_.deadline_passed = true;
      return false;
    }
    return true;
  }

  // The full match is tested first so that it wins whichever index led to the entry. After that,
  // an entry found by code is longer than the input. For "nihao", "niha" lacks one letter, "nih"
  // is at least half (5 <= 2 * 3), and "ni" has fewer than three letters and counts as distant.
  int32_t match_bonus(const Entry& entry, By by) const {
    if (entry.code == input_) return kExactBonus;
    if (by == By::abbreviation) return kAbbreviationBonus;
    if (lexicon_.kind_ == UserDictKind::wubi || input_.size() < 3) return kDistantBonus;
    if (entry.code.size() == input_.size() + 1) return kOneLetterMissingBonus;
    return entry.code.size() <= 2 * input_.size() ? kHalfTypedBonus : kDistantBonus;
  }

  const UserLexicon& lexicon_;
  const std::string& input_;
  const QueryBudget& budget_;
  UserLookupStats& stats_;
};

std::span<const uint32_t> UserLexicon::bucket_of(const Index& index, const std::string& key) {
  const auto found = index.find(key);
  if (found == index.end()) return {};
  return found->second;
}

std::span<const uint32_t> UserLexicon::positions_with_prefix(const std::string& prefix) const {
  if (prefix.size() <= kIndexedPrefixLength) return bucket_of(current_.by_code_prefix, prefix);
  const auto code = [&](uint32_t position) -> const std::string& {
    return current_.entries[position].code;
  };
  // `order` is sorted by code, so codes with one prefix lie side by side. "zhonghuar" lands on the
  // first code not below it, such as "zhonghuarenmin", and the run ends at the first code that
  // starts differently. Without a match the span is empty.
  const auto first = std::lower_bound(
      current_.order.begin(), current_.order.end(), prefix,
      [&](uint32_t position, const std::string& key) { return code(position) < key; });
  const auto last = std::find_if_not(first, current_.order.end(), [&](uint32_t position) {
    return code(position).starts_with(prefix);
  });
  return {first, last};
}

std::vector<Candidate> UserLexicon::lookup_exact(const std::string& code, int32_t limit,
                                                 const QueryBudget& budget, QueryTrace* trace,
                                                 UserLookupStats* stats) const {
  if (limit <= 0 || stats == nullptr) return {};
  std::shared_lock lock(snapshot_mutex_);
  const std::span<const uint32_t> positions = bucket_of(current_.by_code, code);
  if (positions.empty()) return {};
  std::vector<Candidate> candidates;
  Lookup lookup(*this, code, budget, stats);
  // Stops at the limit in bucket order and sorts afterwards, so the order of `by_code` decides
  // which words are kept.
  lookup.walk(positions, [&](const Entry& entry) {
    candidates.push_back(lookup.candidate(entry, lookup.score(entry, Lookup::By::code)));
    return candidates.size() < static_cast<size_t>(limit);
  });
  add_to_trace(*stats, trace);
  sort_candidates(&candidates);
  return candidates;
}

std::vector<Candidate> UserLexicon::lookup_prefix(const std::string& prefix, int32_t limit,
                                                  const QueryBudget& budget, QueryTrace* trace,
                                                  UserLookupStats* stats) const {
  if (limit <= 0 || stats == nullptr) return {};
  std::shared_lock lock(snapshot_mutex_);
  const std::span<const uint32_t> positions = positions_with_prefix(prefix);
  if (positions.empty() && prefix.size() <= kIndexedPrefixLength) return {};
  // Every entry taken is scored before the cut, since positions for a longer prefix come in code
  // order, not by score. The pointers stay valid because the lock is held to the end.
  std::vector<std::pair<int32_t, const Entry*>> scored;
  Lookup lookup(*this, prefix, budget, stats);
  lookup.walk(positions, [&](const Entry& entry) {
    scored.emplace_back(lookup.score(entry, Lookup::By::code), &entry);
    return true;
  });
  add_to_trace(*stats, trace);
  std::stable_sort(scored.begin(), scored.end(),
                   [](const auto& a, const auto& b) { return a.first > b.first; });
  if (scored.size() > static_cast<size_t>(limit)) scored.resize(limit);
  std::vector<Candidate> candidates;
  for (const auto& [score, entry] : scored) candidates.push_back(lookup.candidate(*entry, score));
  sort_candidates(&candidates);
  return candidates;
}

std::vector<Candidate> UserLexicon::lookup_indexed(const std::string& input, int32_t limit,
                                                   const QueryBudget& budget, QueryTrace* trace,
                                                   UserLookupStats* stats) const {
  if (limit <= 0 || stats == nullptr) return {};
  std::shared_lock lock(snapshot_mutex_);
  std::vector<Candidate> candidates;
  // Maps a text to its place in `candidates`. The keys view strings of the snapshot, which the
  // lock keeps in place; views into `candidates` could dangle when it grows.
  std::unordered_map<std::string_view, size_t> by_text;
  const auto collect = [&](const std::string& typed, std::span<const uint32_t> positions,
                           Lookup::By by) {
    uint32_t taken = 0;
    // A full list skips the remaining sources, so the order of the calls in collect_all is also
    // their precedence.
    if (candidates.size() >= static_cast<size_t>(limit)) return taken;
    Lookup lookup(*this, typed, budget, stats);
    lookup.walk(positions, [&](const Entry& entry) {
      ++taken;
      const int32_t score = lookup.score(entry, by);
      const auto [held, added] = by_text.emplace(entry.text, candidates.size());
      if (added) {
        candidates.push_back(lookup.candidate(entry, score));
      } else if (score > candidates[held->second].score) {
        candidates[held->second] = lookup.candidate(entry, score);
      }
      return candidates.size() < static_cast<size_t>(limit);
    });
    return taken;
  };
  const auto collect_all = [&](const std::string& typed, QueryTrace* mixed) {
    collect(typed, bucket_of(current_.by_code, typed), Lookup::By::code);
    collect(typed, positions_with_prefix(typed), Lookup::By::code);
    collect(typed, bucket_of(current_.by_initials, typed), Lookup::By::abbreviation);
    const std::span<const uint32_t> abbreviated = bucket_of(current_.by_abbreviation, typed);
    // Must be read before the next call, which may itself fill the list and hide that the bucket
    // was searched.
    const bool searched = candidates.size() < static_cast<size_t>(limit);
    const uint32_t taken = collect(typed, abbreviated, Lookup::By::abbreviation);
    if (mixed == nullptr || !searched || abbreviated.empty()) return;
    mixed->mixed_bucket = static_cast<uint32_t>(abbreviated.size());
    mixed->mixed_hit = true;
    mixed->mixed_scan += taken;
  };

  collect_all(input, trace);
  if (candidates.empty() && input.size() > 2) {
    // A letter typed twice by mistake: "nnihao".
    const std::string collapsed = without_repeated_letters(input);
    // If nothing was removed, the search would only repeat itself; a single letter left, as from
    // "aaa", is not searched. The null trace limits the mixed counters to the input as typed.
    if (collapsed.size() < input.size() && collapsed.size() > 1) collect_all(collapsed, nullptr);
  }
  add_to_trace(*stats, trace);
  sort_candidates(&candidates);
  return candidates;
}

bool UserLexicon::match_reading(std::string_view reading, size_t limit,
                                std::vector<Candidate>* words) const {
  std::shared_lock lock(snapshot_mutex_);
  const Bucket& order = current_.by_reading;
  const auto entry = [this](uint32_t position) -> const Entry& {
    return current_.entries[position];
  };
  // ':' sorts before all letters, so that longer words with these syllables come next.
  auto at = std::partition_point(order.begin(), order.end(), [&](uint32_t position) {
    return entry(position).syllables < reading;
  });
  if (at == order.end() || !entry(*at).syllables.starts_with(reading)) return false;
  // For "ni:ha" the first hit may be "ni:hao": its next character is 'o', so the answer is false,
  // and a word going on with "ni:ha:" would have come earlier. The index is in range because the
  // syllables are longer than the reading.
  if (entry(*at).syllables != reading) return entry(*at).syllables[reading.size()] == ':';
  // Takes the words as they stand, so `by_reading` must hold those with equal syllables newest
  // first. A limit of zero still returns true.
  for (; at != order.end() && entry(*at).syllables == reading && limit != 0; ++at, --limit) {
    Candidate& word = words->emplace_back();
    word.text = entry(*at).text;
    word.code = entry(*at).code;
    word.syllables = reading;
    word.weight = word.score = kSentenceWeight;
    word.kind = kUserWord;
  }
  return true;
}

// Counts positions without looking at `shortened`, budget or deadline, so it can exceed what
// lookup_prefix offers.
int32_t UserLexicon::count_prefix(const std::string& prefix, QueryTrace* trace) const {
  std::shared_lock lock(snapshot_mutex_);
  const auto count = static_cast<int32_t>(positions_with_prefix(prefix).size());
  if (trace != nullptr) trace->user_scan += static_cast<uint32_t>(count);
  return count;
}

}  // namespace mivora
