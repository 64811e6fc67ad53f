// Lookups by syllable ids: the words of a path, and of each stretch of a sentence.
// They run many times for a key press, so a word stays a number and a view of its
// text until it is known to be wanted.

#include <algorithm>
#include <limits>

#include "engine/candidates/candidate_list.h"
#include "engine/candidates/top_k_collector.h"
#include "engine/dict/dict.h"
#include "engine/dict/reading.h"
#include "platform/query_trace.h"

namespace mivora {

namespace {

// A whole word of weight 5 scores 100,000,005 and so passes a longer one of weight 99,999,999; the
// order holds as long as weights stay below the bonus.
constexpr int32_t kExactBonus = 100'000'000;  // puts exact words before longer ones
constexpr size_t kMaxExtensionWords = 256;    // asked for in one lookup
constexpr size_t kTextIndexCapacity = 128;    // above it, known texts are found by hash

using ListWord = ExtensionLexicon::Word;

// A word found, not yet copied out.
struct Hit {
  // Both the text and the pointers refer to storage owned elsewhere, so the store, the word list
  // and the user's candidates must outlive the hit.
  std::string_view text;
  int32_t score = 0;
  uint32_t entry = 0;              // of the dictionary, unless
  const ListWord* word = nullptr;  // it comes from a word list, or
  const Candidate* own = nullptr;  // the user added it
};

int32_t add_scores(int32_t weight, int32_t bonus) {
  // The sum is made in 64 bits and clamped: 2,100,000,000 plus the bonus becomes 2,147,483,647
  // instead of overflowing.
  return static_cast<int32_t>(std::clamp<int64_t>(int64_t{weight} + bonus, INT32_MIN, INT32_MAX));
}

Candidate word_candidate(const ListWord& word, int32_t score) {
  Candidate candidate;
  candidate.text = word.text;
  candidate.syllables = word.code;
  candidate.code = word.letters;
  candidate.weight = word.weight;
  candidate.score = score;
  return candidate;
}

bool ranks_before(const Hit& a, const Hit& b) {
  // Equal scores fall back to the byte order of the text, which keeps the results in the same
  // order from run to run.
  return a.score != b.score ? a.score > b.score : a.text < b.text;
}

// Keeps the best `cap` hits, one of each text.
void offer_bounded(std::vector<Hit>* hits, const Hit& hit, size_t cap) {
  const auto same = std::find_if(hits->begin(), hits->end(),
                                 [&hit](const Hit& known) { return known.text == hit.text; });
  if (same != hits->end()) {
    // On equal scores the hit offered first stays, so the caller's order of offering decides
    // between sources.
    if (same->score < hit.score) *same = hit;
  } else if (hits->size() < cap) {
    hits->push_back(hit);
  } else if (cap != 0) {
    // With ranks_before as the order, the greatest element is the one that ranks last. With a cap
    // of 0 nothing is kept.
    const auto worst = std::max_element(hits->begin(), hits->end(), ranks_before);
    if (ranks_before(hit, *worst)) *worst = hit;
  }
}

}  // namespace

bool Dict::IdEntry::begins_with(std::span<const uint32_t> prefix) const {
  // An entry shorter than the prefix has to be ruled out before its ids are read. An empty prefix
  // fits every entry.
  if (id_count < prefix.size()) return false;
  for (size_t i = 0; i < prefix.size(); ++i) {
    if (id(i) != prefix[i]) return false;
  }
  return true;
}

// Where the entries that begin with `ids` start, the exact ones first.
size_t Dict::first_id_entry(std::span<const uint32_t> ids, uint32_t* steps) const {
  // Tells whether an entry sorts before all that begin with ids. For ids 3 7 the entry 3 does,
  // being shorter, while 3 7 and 3 7 1 do not, so the search stops at 3 7. The index must be
  // sorted by ids, a shorter sequence before its extensions.
  const auto less = [ids](const IdEntry& entry) {
    const size_t common = std::min<size_t>(entry.id_count, ids.size());
    for (size_t i = 0; i < common; ++i) {
      const uint32_t id = entry.id(i);
      if (id != ids[i]) return id < ids[i];
    }
    return entry.id_count < ids.size();
  };
  size_t low = 0;
  size_t high = id_entries_.size();
  while (low < high) {
    const size_t middle = low + (high - low) / 2;
    if (less(id_entries_[middle])) {
      low = middle + 1;
    } else {
      high = middle;
    }
    if (steps != nullptr) ++*steps;
  }
  return low;
}

uint32_t Dict::syllable_to_id(std::string_view syllable) const {
  const auto found = syllable_ids_.find(syllable);
  return found == syllable_ids_.end() ? kUnknownSyllable : found->second;
}

bool Dict::has_prefix(std::span<const uint32_t> ids, QueryTrace* trace) const {
  if (ids.empty()) return false;
  const auto lexicon = extension();
  if (lexicon != nullptr && lexicon->has_prefix(ids)) return true;
  uint32_t steps = 0;
  const size_t at = first_id_entry(ids, &steps);
  // Entries with this prefix would start exactly here, so looking at one entry settles it. The
  // steps go into the trace only on success.
  if (at == id_entries_.size() || !id_entries_[at].begins_with(ids)) return false;
  if (trace != nullptr) trace->prefix_scan += steps;
  return true;
}

void Dict::fill_system_candidate(uint32_t entry, Candidate* candidate, int32_t bonus) const {
  candidate->text = store_.text(entry);
  candidate->syllables = store_.reading(entry);
  candidate->code = letters_of(store_.reading(entry));
  candidate->weight = store_.weight(entry);
  // Only the score gets the bonus; weight stays as the dictionary has it.
  candidate->score = add_scores(candidate->weight, bonus);
}

// One lookup by ids: three searches in turn fill one list of the best words. What
// cuts it short is noted in the trace.
class Dict::IdSearch {
 public:
  // Places at_ on the first entry that begins with ids. The searches then share this position, so
  // they must run in the order of run(). notes is dereferenced and may not be null.
  IdSearch(const Dict& dict, std::span<const uint32_t> ids, size_t capacity,
           const QueryBudget* budget, QueryTrace* notes, WordVisitor* visitor = nullptr)
      : dict_(dict),
        ids_(ids),
        capacity_(capacity),
        budget_(budget),
        notes_(*notes),
        visitor_(visitor),
        lexicon_(dict.extension()),
        best_(capacity, capacity > kTextIndexCapacity),
        any_disabled_(dict.disabled_system_entry_count() != 0),
        at_(dict.first_id_entry(ids)) {}

  // These two return false when the time is up, and nothing more is to be added.
  bool find_whole_words() {
    if (out_of_time(0)) return false;
    // Whole words stand first in the index; when the loop reaches a longer one it ends and leaves
    // at_ there for find_longer_words().
    for (uint32_t count = 0; more() && entry().id_count == ids_.size(); ++count, ++at_) {
      if (at_limit(count, &QueryBudget::exact_scan_limit)) break;
      if (count != 0 && out_of_time(count)) return false;
      ++notes_.exact_scan;
      const uint32_t number = entry().entry;
      offer({dict_.store_.text(number), add_scores(dict_.store_.weight(number), kExactBonus),
             number});
    }
    return true;
  }
  bool find_longer_words() {
    if (out_of_time(0)) return false;
    for (uint32_t count = 0; more(); ++count, ++at_) {
      if (at_limit(count, &QueryBudget::prefix_scan_limit)) break;
      if (count != 0 && out_of_time(count)) break;
      ++notes_.prefix_scan;
      ++notes_.other_scan;
      const uint32_t number = entry().entry;
      const int32_t score = dict_.store_.weight(number);
      // The cheap score test comes first, as the other splits the reading. Words such as t:xu are
      // thus found only by all their syllables.
      if (too_weak(score) || has_letter_unit(dict_.store_.reading(number))) continue;
      offer({dict_.store_.text(number), score, number});
    }
    return true;
  }
  void find_list_words(bool exact_only) {
    const size_t most = std::min(capacity_, kMaxExtensionWords);
    for (const ListWord* word : lexicon_->match_ids(ids_, exact_only, most)) {
      const bool exact = word->id_count == ids_.size();
      if (!exact && has_letter_unit(word->code)) continue;
      offer({word->text, add_scores(word->weight, exact ? kExactBonus : 0), 0, word});
    }
  }

  void run(bool exact_only) {
    // Whole words must come first, because they move at_. When they run out of time the rest is
    // skipped, while exact_only skips just the longer dictionary words.
    if (find_whole_words() && (exact_only || find_longer_words()) && lexicon_ != nullptr) {
      find_list_words(exact_only);
    }
  }

  std::vector<Candidate> finish() {
    std::vector<Candidate> candidates;
    for (const Hit& hit : best_.finish()) {
      if (hit.word != nullptr) {
        candidates.push_back(word_candidate(*hit.word, hit.score));
      } else {
        dict_.fill_system_candidate(hit.entry, &candidates.emplace_back(), 0);
        // hit.score already holds any bonus, so it replaces the score filled in from the weight
        // alone.
        candidates.back().score = hit.score;
      }
    }
    return candidates;
  }

 private:
  IdEntry entry() const { return dict_.id_entries_[at_]; }
  bool more() const { return at_ < dict_.id_entries_.size() && entry().begins_with(ids_); }

  bool out_of_time(uint32_t step) {
    if (budget_ == nullptr || !budget_->deadline.passed_at(step)) return false;
    notes_.truncated = notes_.deadline = true;
    return true;
  }
  // The last parameter names the budget's field to compare with, so one function serves both scan
  // limits. A limit of 0 stops before the first entry.
  bool at_limit(uint32_t count, uint32_t QueryBudget::*most) {
    if (budget_ == nullptr || count < budget_->*most) return false;
    notes_.truncated = notes_.scan_trunc = true;
    return true;
  }

  // Once the list is known to be cut, a word too weak for it needs no closer look.
  bool too_weak(int32_t score) const {
    // With room for 2, a weak third hit must still reach the end of offer(), which notes the cut.
    // From then on such hits stop here, before their text is looked up.
    return (notes_.topk_trunc || capacity_ == 0) && !best_.accepts(score);
  }
  void offer(const Hit& hit) {
    if (visitor_ != nullptr) return hand_over(hit);
    // A text already in the list is dropped whatever its score, so the earlier search wins. The
    // check for disabled words comes after, as it copies the text.
    if (too_weak(hit.score) || best_.contains(hit.text)) return;
    if (any_disabled_ && dict_.is_system_entry_disabled(std::string(hit.text))) return;
    // Noted before the offer, since with a full list either this hit or one in it is lost.
    if (best_.full()) notes_.truncated = notes_.topk_trunc = true;
    best_.offer(hit);
  }

  // A visitor gets words in the order found, unranked and possibly with repeated texts; a
  // dictionary word goes over as its number, uncopied.
  void hand_over(const Hit& hit) {
    if (any_disabled_ && dict_.is_system_entry_disabled(std::string(hit.text))) return;
    if (hit.word != nullptr) {
      visitor_->list_word(word_candidate(*hit.word, hit.score));
    } else {
      visitor_->system_word(hit.entry);
    }
  }

  const Dict& dict_;
  const std::span<const uint32_t> ids_;
  const size_t capacity_;
  const QueryBudget* const budget_;
  QueryTrace& notes_;
  WordVisitor* const visitor_;                             // gets the words instead of the list
  const std::shared_ptr<const ExtensionLexicon> lexicon_;  // holds the words found in it
  TopK<Hit> best_;
  const bool any_disabled_;
  size_t at_;  // the next entry
};

std::vector<Candidate> Dict::lookup_by_ids(std::span<const uint32_t> ids, int limit,
                                           QueryTrace* trace, const QueryBudget* budget,
                                           bool exact_only) const {
  if (ids.empty() || id_entries_.empty()) return {};
  // A negative limit counts as 0, and a result_limit of 0 sets no bound: limit 10 with
  // result_limit 4 gives 4.
  auto capacity = static_cast<size_t>(std::max(limit, 0));
  if (budget != nullptr && budget->result_limit != 0) {
    capacity = std::min<size_t>(capacity, budget->result_limit);
  }
  QueryTrace untraced;
  IdSearch search(*this, ids, capacity, budget, trace != nullptr ? trace : &untraced);
  search.run(exact_only);
  return search.finish();
}

void Dict::visit_by_ids(std::span<const uint32_t> ids, QueryTrace* trace, const QueryBudget* budget,
                        WordVisitor* visitor) const {
  if (ids.empty() || id_entries_.empty()) return;
  QueryTrace untraced;
  IdSearch(*this, ids, 1, budget, trace != nullptr ? trace : &untraced, visitor).run(false);
}

std::vector<Candidate> Dict::lookup_by_syllables(const std::vector<std::string>& syllables,
                                                 int limit, QueryTrace* trace) const {
  if (!is_open() || syllables.empty() || limit < 1) return {};
  const auto most = static_cast<size_t>(limit);
  std::string reading;
  for (const std::string& syllable : syllables) {
    if (!reading.empty()) reading += ':';
    reading += syllable;
  }
  const std::string code = letters_of(reading);
  const bool any_disabled = disabled_system_entry_count() != 0;
  std::vector<Candidate> candidates;
  const auto add = [&](std::string_view text, int32_t score) {
    Candidate candidate;
    candidate.text = text;
    candidate.code = code;
    candidate.syllables = reading;
    candidate.score = score;
    // Dictionary and list words pass through here; the user's own are merged below without this
    // check.
    if (any_disabled && is_system_entry_disabled(candidate.text)) return;
    merge_candidate_by_score(&candidates, std::move(candidate));
  };

  // Entries of one reading lie together, so the first other reading ends the run.
  for (uint32_t entry = store_.lower_bound(reading); entry < store_.entry_count; ++entry) {
    if (store_.reading(entry) != reading || candidates.size() >= most) break;
    add(store_.text(entry), store_.weight(entry));
  }
  if (const auto lexicon = extension()) {
    for (const ListWord* word : lexicon->match_syllables(reading)) {
      add(word->text, word->weight);
    }
  }
  UserLookupStats stats;
  for (Candidate& word : lookup_user_exact(code, limit, QueryBudget{}, trace, &stats)) {
    merge_candidate_by_score(&candidates, std::move(word));
  }
  // User words were merged in last, so sorting has to precede the cut or a strong one could be
  // lost.
  sort_candidates(&candidates);
  if (candidates.size() > most) candidates.resize(most);
  return candidates;
}

std::vector<Candidate> Dict::lookup_by_syllables(const std::vector<std::string>& syllables,
                                                 int limit, const QueryBudget& budget,
                                                 QueryTrace* trace) const {
  // The time is checked only once, before the work; the lookup itself runs to its end.
  if (!budget.deadline.passed()) return lookup_by_syllables(syllables, limit, trace);
  if (trace != nullptr) trace->deadline = trace->truncated = true;
  return {};
}

// True means that a longer stretch may still find something, even if out is empty: a dictionary
// with ni:hao but no word for ni still has the prefix. False ends the growth of the stretch. stats
// carries the counts from one call to the next.
bool Dict::lookup_exact_span(std::span<const uint32_t> ids, size_t begin, size_t end,
                             const SpanLookupLimits& limits, const QueryDeadline& deadline,
                             std::vector<Candidate>* out, SpanLookupStats* stats) const {
  out->clear();
  const auto lexicon = extension();
  if (begin >= end || end > ids.size() || (id_entries_.empty() && lexicon == nullptr)) return false;
  if (stats->queries >= limits.max_queries || stats->scans >= limits.max_scans ||
      stats->results >= limits.max_results) {
    stats->truncated = true;
    return false;
  }
  if (deadline.passed()) {
    stats->truncated = stats->deadline_hit = true;
    return false;
  }
  ++stats->queries;
  const auto span = ids.subspan(begin, end - begin);
  size_t at = first_id_entry(span);
  const bool in_dictionary = at < id_entries_.size() && id_entries_[at].begins_with(span);
  const bool in_lexicon = lexicon != nullptr && lexicon->has_prefix(span);
  std::string reading;
  for (const uint32_t id : span) {
    if (id >= syllabary_.size()) break;
    if (!reading.empty()) reading += ':';
    reading += syllabary_[id];
  }
  std::vector<Candidate> own;
  const bool in_own = words_.match_reading(reading, limits.per_span, &own);
  if (!in_dictionary && !in_lexicon && !in_own) return false;

  std::vector<Hit> hits;
  hits.reserve(std::min<size_t>(limits.per_span, 64));
  // The user's words go first and so win ties. The hits point into own, which must not change
  // until out is filled.
  for (const Candidate& word : own) {
    ++stats->scans;
    offer_bounded(&hits, {.text = word.text, .score = word.score, .own = &word}, limits.per_span);
  }
  if (in_lexicon) {
    for (const ListWord* word : lexicon->match_ids(span, true, limits.per_span)) {
      ++stats->scans;
      offer_bounded(&hits, {word->text, word->weight, 0, word}, limits.per_span);
    }
  }
  // Words of the same syllables stand in falling weight, so a full list that the
  // current one could not enter is final. An index in another order is read whole.
  bool falling = true;
  int32_t last_score = std::numeric_limits<int32_t>::max();
  for (; at < id_entries_.size(); ++at) {
    const IdEntry found = id_entries_[at];
    if (found.id_count != span.size() || !found.begins_with(span)) break;
    if (stats->scans >= limits.max_scans) {
      stats->truncated = true;
      break;
    }
    if (stats->scans != 0 && deadline.passed_at(stats->scans)) {
      stats->truncated = stats->deadline_hit = true;
      break;
    }
    ++stats->scans;
    const int32_t score = store_.weight(found.entry);
    offer_bounded(&hits, {store_.text(found.entry), score, found.entry}, limits.per_span);
    falling = falling && score <= last_score;
    last_score = score;
    // With weights 90, 80 and 70 and a per_span of 2, the list is full after 80 and holds nothing
    // below it, so 70 is never read.
    if (falling && hits.size() >= limits.per_span &&
        std::none_of(hits.begin(), hits.end(), [=](const Hit& h) { return h.score < score; })) {
      break;
    }
  }

  std::sort(hits.begin(), hits.end(), ranks_before);
  // Cannot wrap, because results was below max_results on entry: with 48 of 50 used, five hits are
  // cut to two.
  const size_t room = limits.max_results - stats->results;
  if (hits.size() > room) {
    hits.resize(room);
    stats->truncated = true;
  }
  stats->results += static_cast<uint32_t>(hits.size());
  out->reserve(hits.size());
  for (const Hit& hit : hits) {
    if (hit.own != nullptr) {
      out->push_back(*hit.own);
    } else if (hit.word != nullptr) {
      out->push_back(word_candidate(*hit.word, hit.score));
    } else {
      // No bonus is needed, since all hits here span the same syllables.
      fill_system_candidate(hit.entry, &out->emplace_back(), 0);
    }
  }
  return true;
}

void Dict::lookup_exact_spans(std::span<const uint32_t> ids, size_t begin,
                              const SpanLookupLimits& limits, const QueryDeadline& deadline,
                              std::vector<SpanCandidate>* out, SpanLookupStats* stats) const {
  out->clear();
  std::vector<Candidate> found;
  for (size_t end = begin + 1; end <= ids.size(); ++end) {
    // Cleared for the call so that a cut in this stretch can be told from an earlier one, then
    // merged back below.
    const bool truncated_before = stats->truncated;
    stats->truncated = false;
    const bool more = lookup_exact_span(ids, begin, end, limits, deadline, &found, stats);
    for (Candidate& candidate : found) {
      out->push_back({static_cast<uint16_t>(end), std::move(candidate)});
    }
    const bool cut = stats->truncated;
    stats->truncated = cut || truncated_before;
    // Ends at the first stretch that nothing begins with, as longer ones would fail too.
    if (!more || cut) break;
  }
}

}  // namespace mivora
