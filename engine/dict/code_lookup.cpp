// Lookup by typed code, for wubi: words of this code, of longer codes, and the
// user's own.

#include <algorithm>
#include <string_view>
#include <tuple>

#include "engine/dict/dict.h"
#include "platform/query_trace.h"

namespace mivora {

namespace {

constexpr int32_t kTopScore = 100'000;  // of the first word of a prefix index
constexpr size_t kSpareEntries = 16;    // looked at beyond the limit, in place of hidden ones
// Without an index, on top of a word's weight:
constexpr int32_t kExactBonus = 100'000;
// Each letter counts up to kLongestCode, so a code of 2 letters gets 98 * 100 = 9800 and one of
// 100 or more gets nothing.
constexpr int32_t kLetterCost = 100;  // for each letter short of
constexpr size_t kLongestCode = 100;

// Only characters of the private use area (U+E000 to U+F8FF), which no font shows.
bool is_private_use_only(std::string_view text) {
  // Each such character takes three bytes in UTF-8: EE leads U+E000 to U+EFFF, and EF 80 to EF A3
  // covers U+F000 to U+F8FF. An empty text does not count as one of them.
  if (text.empty() || text.size() % 3 != 0) return false;
  for (size_t i = 0; i < text.size(); i += 3) {
    const auto lead = static_cast<uint8_t>(text[i]);
    const auto second = static_cast<uint8_t>(text[i + 1]);
    if (lead != 0xEE && !(lead == 0xEF && second <= 0xA3)) return false;
  }
  return true;
}

// By code, then the shorter text, then the text's bytes.
auto tie_break(std::string_view code, std::string_view text) {
  return std::tuple(code, text.size(), text);
}

// Words that no prefix index has ranked: shorter codes first, then heavier words.
bool ranks_before(const Candidate& a, const Candidate& b) {
  if (a.code.size() != b.code.size()) return a.code.size() < b.code.size();
  if (a.weight != b.weight) return a.weight > b.weight;
  return tie_break(a.code, a.text) < tie_break(b.code, b.text);
}

// The user's words compare with all others by score.
bool user_word_before(const Candidate& word, const Candidate& other) {
  if (word.score != other.score) return word.score > other.score;
  return tie_break(word.code, word.text) < tie_break(other.code, other.text);
}

auto find_text(std::vector<Candidate>* candidates, std::string_view text) {
  return std::find_if(candidates->begin(), candidates->end(),
                      [=](const Candidate& candidate) { return candidate.text == text; });
}

}  // namespace

// The caller asks once per query whether anything is disabled, which spares building a string for
// each entry when nothing is.
bool Dict::offers(uint32_t entry, bool any_disabled) const {
  const std::string_view text = store_.text(entry);
  return !is_private_use_only(text) &&
         !(any_disabled && is_system_entry_disabled(std::string(text)));
}

std::vector<uint32_t> Dict::ranked_entries(const WubiPrefixMatch& match, size_t limit,
                                           QueryTrace* trace) const {
  const bool any_disabled = disabled_system_entry_count() != 0;
  std::vector<uint32_t> chosen;
  // With a limit of 10, at most 26 entries are looked at. If more than 16 of those are hidden, the
  // result is shorter than the limit even when the match goes on.
  const size_t most = std::min<size_t>(limit + kSpareEntries, match.count);
  uint32_t walked = 0;
  while (walked < most && chosen.size() < limit) {
    const uint32_t entry = match.entries[walked++];
    if (offers(entry, any_disabled)) chosen.push_back(entry);
  }
  trace->prefix_scan += walked;
  return chosen;
}

// The store is ordered by the bytes of the readings and not by rank, so the whole run of matching
// entries is scanned while the best ones are kept. The limit must be at least 1, which lookup
// ensures, because a full list is searched for its last entry.
std::vector<uint32_t> Dict::entries_of_code(std::string_view code, size_t limit,
                                            QueryTrace* trace) const {
  const auto before = [this](uint32_t a, uint32_t b) {
    const auto rank = [this](uint32_t entry) {
      const std::string_view reading = store_.reading(entry);
      // A smaller tuple ranks earlier, hence the negated weight; it is widened first because the
      // lowest int32_t has no positive counterpart. The entry number at the end leaves no ties.
      return std::tuple(reading.size(), -int64_t{store_.weight(entry)},
                        tie_break(reading, store_.text(entry)), entry);
    };
    return rank(a) < rank(b);
  };
  const bool any_disabled = disabled_system_entry_count() != 0;
  std::vector<uint32_t> chosen;
  for (uint32_t entry = store_.lower_bound(code); entry < store_.entry_count; ++entry) {
    const std::string_view reading = store_.reading(entry);
    // Readings with a common beginning stand together, so the first one without it ends the run.
    if (!reading.starts_with(code)) break;
    ++(reading.size() == code.size() ? trace->exact_scan : trace->prefix_scan);
    if (!offers(entry, any_disabled)) continue;
    const auto same = std::find_if(chosen.begin(), chosen.end(), [&](uint32_t known) {
      return store_.text(known) == store_.text(entry);
    });
    // A text appears once, with its best entry: a word under both "ab" and "abd" keeps "ab".
    if (same != chosen.end()) {
      if (before(entry, *same)) *same = entry;
    } else if (chosen.size() < limit) {
      chosen.push_back(entry);
    } else {
      // The list is full, so the new entry takes the place of the one that ranks last, if it ranks
      // before it.
      const auto last = std::max_element(chosen.begin(), chosen.end(), before);
      if (before(entry, *last)) *last = entry;
    }
  }
  std::sort(chosen.begin(), chosen.end(), before);
  return chosen;
}

std::vector<Candidate> Dict::lookup(const std::string& code, int limit, QueryTrace* trace) const {
  if (limit < 1 || !is_open()) return {};
  QueryTrace untraced;
  QueryTrace* notes = trace != nullptr ? trace : &untraced;
  const auto most = static_cast<size_t>(limit);
  // An empty code goes round the index and scans the whole store.
  const bool indexed = has_wubi_prefix_index() && !code.empty();

  std::vector<uint32_t> entries;
  // A code that the index does not know leaves the entries empty, but words from lists and from
  // the user can still follow.
  if (WubiPrefixMatch match; !indexed) {
    entries = entries_of_code(code, most, notes);
  } else if (wubi_prefixes_.find(code, &match)) {
    entries = ranked_entries(match, most, notes);
  }
  std::vector<Candidate> candidates;
  for (const uint32_t entry : entries) {
    const size_t length = store_.reading(entry).size();
    // For the code "ab", the word "ab" of weight 9 scores 100000 + 9800 + 9 = 109809, and "abc" of
    // weight 900 scores 9700 + 900 = 10600. The min keeps the unsigned difference from wrapping
    // for codes beyond 100 letters.
    const int32_t bonus =
        (length == code.size() ? kExactBonus : 0) +
        kLetterCost * static_cast<int32_t>(kLongestCode - std::min(length, kLongestCode));
    fill_system_candidate(entry, &candidates.emplace_back(), indexed ? 0 : bonus);
  }
  add_list_words(code, most, &candidates);
  if (indexed) {
    int32_t score = kTopScore;
    // The index has already ranked the words, so the score only records the place: 100000, 99999
    // and so on. List words must be in place by now to get theirs.
    for (Candidate& candidate : candidates) candidate.score = score--;
  } else {
    std::sort(candidates.begin(), candidates.end(), ranks_before);
  }

  UserLookupStats stats;
  for (Candidate& word : lookup_user_prefix(code, limit, QueryBudget{}, trace, &stats)) {
    // The same text may come from the user and from the words above. Only the one that ranks first
    // stays, and the other copy is erased before the place is sought.
    const auto same = find_text(&candidates, word.text);
    if (same != candidates.end()) {
      if (!user_word_before(word, *same)) continue;
      candidates.erase(same);
    }
    const auto place = std::find_if(candidates.begin(), candidates.end(),
                                    [&](const Candidate& c) { return user_word_before(word, c); });
    candidates.insert(place, std::move(word));
  }
  // Cut last, because words from lists and from the user may have pushed the list past the limit.
  if (candidates.size() > most) candidates.resize(most);
  return candidates;
}

// Behind the system words of the same length of code.
void Dict::add_list_words(std::string_view code, size_t limit,
                          std::vector<Candidate>* candidates) const {
  // Holding this pointer keeps the words alive while another thread replaces the lists.
  const auto lexicon = extension();
  if (lexicon == nullptr) return;
  for (const ExtensionLexicon::Word* word : lexicon->match_code_prefix(code, limit)) {
    if (is_system_entry_disabled(word->text)) continue;
    if (find_text(candidates, word->text) != candidates->end()) continue;
    // The word goes before the first candidate with a longer code: for "ab", a list word "abc"
    // lands behind "ab" and before "abcd". Words of equal length keep the order in which the
    // lexicon gave them.
    const auto place =
        std::find_if(candidates->begin(), candidates->end(), [&](const Candidate& other) {
          return other.code.size() != code.size() && other.code.size() > word->code.size();
        });
    Candidate added;
    added.text = word->text;
    added.code = word->code;
    candidates->insert(place, std::move(added));
  }
}

std::vector<Candidate> Dict::lookup(const std::string& code, int limit, const QueryBudget& budget,
                                    QueryTrace* trace) const {
  // The deadline is looked at only here; a lookup that has begun runs to its end. The two flags
  // tell a late query from one that found nothing.
  if (!budget.deadline.passed()) return lookup(code, limit, trace);
  if (trace != nullptr) trace->deadline = trace->truncated = true;
  return {};
}

}  // namespace mivora
