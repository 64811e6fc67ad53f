/*
 * Adds words that answer only a front part of the typed letters, leaving the rest in the input.
 * Segmented paths are first reduced to distinct boundaries, each a sequence of syllables and the
 * letters it takes. PartialSearch looks these up among system and user words, groups the words by
 * typed part, and ranks and interleaves the groups; VisibleEntries then merges them into the page
 * by text. Boundaries only point into the paths and id lists, so both must live until the search
 * ends. A search cut short still adds what it found, but a complete status becomes partial.
 */
#include "engine/translate/partial_candidates.h"

#include <algorithm>
#include <limits>
#include <span>
#include <string>
#include <unordered_map>
#include <utility>

#include "engine/candidates/text_limit.h"
#include "engine/dict/dict.h"
#include "engine/translate/path_filters.h"
#include "engine/translate/ranking.h"
#include "platform/query_trace.h"

namespace mivora::pinyin_internal {

namespace {

constexpr int32_t kMostPartials = 32;      // on a page, and of one front part
constexpr int32_t kMostOneSyllable = 64;   // where they have a list of their own
constexpr size_t kMaxShortenedPaths = 16;  // when nothing reads as whole syllables
constexpr uint32_t kMostLookups = 128;

// A front part of the input, by one of its readings.
struct PartialBoundary {
  size_t consumed = 0;
  // A view into PartialBoundaries::ids, not a copy.
  std::span<const uint32_t> ids;        // of the first syllables of the path
  const SegmentedPath* path = nullptr;  // the best that has them
  // The highest spelling kind among these syllables, so one shortened syllable marks the whole
  // front.
  int32_t max_kind = 0;
};

struct PartialBoundaries {
  std::vector<PartialBoundary> list;
  // The spans in list point into the inner vectors. Those keep their buffers when the outer one
  // grows or the struct is moved, but a copy's spans would still point into the original.
  std::vector<std::vector<uint32_t>> ids;  // of each path
};

// The words of one typed front part.
struct PartialGroup {
  size_t consumed = 0;
  std::string key;  // the letters under which they are learned
  std::vector<CandidateEntry> entries;
  // Positions in entries, which hold because entries only grow and a better word replaces another
  // in place.
  std::unordered_map<std::string, size_t> by_text;
};

struct FoundPartials {
  std::vector<PartialGroup> groups;
  SpanLookupStats lookups;
  // Narrower than lookups.truncated: only a used-up scan allowance sets it, so that the trace can
  // tell it from other limits.
  bool budget_exhausted = false;
};

bool same_variant(const CandidateCanonicalVariant& a, const CandidateCanonicalVariant& b) {
  return a.source == b.source && a.kind == b.kind && a.input_code == b.input_code &&
         a.code == b.code && a.syllables == b.syllables;
}

// Appends the variants that action lacks. Its own stay in front, and merging the same entry twice
// changes nothing.
void merge_candidate_variants(TextSelectionAction* action, const TextSelectionAction& other) {
  for (const CandidateCanonicalVariant& variant : other.variants) {
    const bool known =
        std::any_of(action->variants.begin(), action->variants.end(),
                    [&variant](const auto& mine) { return same_variant(mine, variant); });
    if (!known) action->variants.push_back(variant);
  }
}

// "nihao"
std::string reading_of(const PartialBoundary& boundary) {
  std::string reading;
  for (size_t i = 0; i < boundary.ids.size(); ++i) reading += boundary.path->syllables[i];
  return reading;
}

bool better_boundary(const PartialBoundary& a, const PartialBoundary& b) {
  // The kind decides before the score: a front of kind 0 beats one of kind 1 however much better
  // the latter's path scores.
  return a.max_kind != b.max_kind ? a.max_kind < b.max_kind : a.path->score > b.path->score;
}

// Of a path that stops where the letters spell nothing. An initial behind whole
// syllables belongs to these letters: "wode" and "github", not "wodeg" and "ithub".
size_t readable_syllables(const SegmentedPath& path) {
  const size_t count = path.syllables.size();
  // With the syllables wo, de, g the last is dropped and 2 remain. Initials alone stay: in "nh" a
  // partial spelling comes before the last one too, so both count, and a single initial is kept by
  // count > 1.
  const bool ends_in_initial = count > 1 && path.kinds[count - 1] == kPartialSpelling &&
                               path.kinds[count - 2] != kPartialSpelling;
  return count - (ends_in_initial ? 1 : 0);
}

// The paths must outlive the answer.
PartialBoundaries collect_partial_boundaries(const Dict& dict, const std::string& input,
                                             const std::vector<SegmentedPath>& paths) {
  const bool strict = reads_as_syllables(input, paths);
  // Once some path covers the whole input, only such paths give fronts; those that stop midway are
  // used when nothing better exists.
  const bool any_whole = std::any_of(paths.begin(), paths.end(), [&](const SegmentedPath& path) {
    return path_consumes_entire_input(input, path);
  });
  PartialBoundaries boundaries;
  std::vector<PartialBoundary>& list = boundaries.list;
  // Paths share most of their fronts. Each sequence of syllables has a number, made of
  // that of the sequence before its last one; each boundary one of these and a length.
  std::unordered_map<uint64_t, uint32_t> sequences;
  std::unordered_map<uint64_t, size_t> known;
  // Puts a in the high half and b in the low half, so keys are distinct as long as both stay below
  // 2^32: (1, 5) becomes 4294967301.
  const auto pair = [](size_t a, size_t b) { return uint64_t{a} << 32 | b; };
  size_t taken = 0;
  for (const SegmentedPath& path : paths) {
    if (any_whole && !path_consumes_entire_input(input, path)) continue;
    // A path for the whole input leaves out its last syllable, since all of its syllables together
    // are no front part. A path of one syllable therefore gives nothing.
    size_t most = any_whole ? path.syllables.size() - 1 : readable_syllables(path);
    if (most == 0) continue;
    const PathMatchTier tier = classify_path(path);
    if (strict && tier != PathMatchTier::Exact && tier != PathMatchTier::Fuzzy) continue;
    // Only paths that passed the checks above are counted, and the seventeenth ends the loop.
    // Which ones are tried thus depends on the order of paths.
    if (!strict && taken++ == kMaxShortenedPaths) break;
    std::vector<uint32_t> ids;
    ids.reserve(path.syllables.size());
    for (const std::string& syllable : path.syllables) ids.push_back(dict.syllable_to_id(syllable));
    // No word goes on behind a syllable that the dictionary lacks.
    const auto unknown = std::find(ids.begin(), ids.end(), Dict::kUnknownSyllable);
    most = std::min(most, static_cast<size_t>(unknown - ids.begin()));
    // Stored before any span is taken, because the spans below must point at the lasting copy.
    boundaries.ids.push_back(std::move(ids));

    PartialBoundary front{.path = &path};
    // Zero is the empty front, so real numbers start at 1. The path ni hao makes (0, ni) number 1
    // and (1, hao) number 2; a later ni hai finds 1 again and makes (1, hai) number 3.
    size_t sequence = 0;
    for (size_t i = 0; i < most; ++i) {
      front.consumed += path.spans[i];
      front.ids = std::span(boundaries.ids.back()).first(i + 1);
      front.max_kind = std::max<int32_t>(front.max_kind, path.kinds[i]);
      sequence =
          sequences.try_emplace(pair(sequence, front.ids[i]), sequences.size() + 1).first->second;
      // The length belongs to the key because the same syllables can take different letters: in
      // "nihao", ni hao may end after 3 letters, with "h" for hao, or after 5.
      const auto [place, added] = known.try_emplace(pair(sequence, front.consumed), list.size());
      if (added) {
        list.push_back(front);
      } else if (better_boundary(front, list[place->second])) {
        // Replaced in place, so the positions held in known stay right.
        list[place->second] = front;
      }
    }
  }
  // find works from the front of this list, so the order decides what a limit or the deadline cuts
  // off. Length and ids settle ties, which std::sort would otherwise leave in no fixed order.
  std::sort(list.begin(), list.end(), [](const PartialBoundary& a, const PartialBoundary& b) {
    if (a.max_kind != b.max_kind || a.path->score != b.path->score) return better_boundary(a, b);
    if (a.consumed != b.consumed) return a.consumed > b.consumed;
    return std::lexicographical_compare(a.ids.begin(), a.ids.end(), b.ids.begin(), b.ids.end());
  });
  return boundaries;
}

// The page's entries, found by their text while others join and leave.
class VisibleEntries {
 public:
  explicit VisibleEntries(std::vector<CandidateEntry>* entries)
      : entries_(*entries), removed_(entries->size()) {
    for (size_t i = 0; i < entries_.size(); ++i) by_text_.emplace(entries_[i].candidate.text, i);
  }

  bool contains(const std::string& text) const { return by_text_.contains(text); }

  // One entry of each text stays: that for the whole input, else the longer part.
  void merge(CandidateEntry entry, size_t input_length) {
    const auto [place, added] = by_text_.try_emplace(entry.candidate.text, entries_.size());
    if (added) return append(std::move(entry));
    CandidateEntry& known = entries_[place->second];
    TextSelectionAction* action = known.text_action();
    const TextSelectionAction* other = entry.text_action();
    // Without a text action on both sides there are no lengths to compare, so the entry already on
    // the page stays.
    if (action == nullptr || other == nullptr) return;
    // For equal lengths the known entry keeps its place and score and only gains variants.
    if (action->consumed == other->consumed) {
      merge_candidate_variants(action, *other);
    } else if (action->consumed == input_length && other->consumed < input_length) {
      if (known.candidate.syllables == entry.candidate.syllables) return;
      removed_[place->second] = true;
      place->second = entries_.size();
      append(std::move(entry));
    } else if (action->consumed < input_length && other->consumed < input_length &&
               other->consumed > action->consumed) {
      // A longer part takes over the position of the shorter: one for 5 letters replaces one for 2
      // where it stood.
      known = std::move(entry);
    }
  }

  // Must come last, since erasing shifts the positions in by_text_. The counter is captured by
  // reference, so copies of the predicate made by the algorithm share it and it walks removed_ in
  // step with the entries.
  void finish() {
    size_t i = 0;
    std::erase_if(entries_, [this, &i](const CandidateEntry&) { return removed_[i++]; });
  }

 private:
  void append(CandidateEntry entry) {
    entries_.push_back(std::move(entry));
    removed_.push_back(false);
  }

  std::vector<CandidateEntry>& entries_;
  // Runs parallel to entries_. Entries are marked here and erased only at the end, so that
  // positions hold during the merging.
  std::vector<bool> removed_;
  std::unordered_map<std::string, size_t> by_text_;
};

class PartialSearch {
 public:
  PartialSearch(const Dict& dict, const TranslationRequest& request, bool shuangpin, bool learning)
      : dict_(dict),
        input_(request.input),
        budget_(request.budget != nullptr ? *request.budget : QueryBudget{}),
        shuangpin_(shuangpin),
        learning_(learning),
        paging_(request.pool_whole_cap > 0) {}

  const UserLookupStats& user_lookups() const { return user_lookups_; }

  // False when it stopped before its end.
  bool find(const std::vector<PartialBoundary>& boundaries, int32_t most, FoundPartials* found);
  std::vector<CandidateEntry> rank(std::vector<PartialGroup> groups, int32_t limit) const;

 private:
  // Only shuangpin hands on the key, which there is the reading and not the letters as typed.
  CandidateEntry entry_of(Candidate candidate, const PartialGroup& group) const {
    return make_text_candidate_entry(std::move(candidate), group.consumed,
                                     shuangpin_ ? group.key : std::string());
  }
  void add(Candidate candidate, PartialGroup* group) const;

  const Dict& dict_;
  const std::string& input_;
  // A copy, because the fallback for a request without a budget is a temporary. dict_ and input_
  // are references and must outlive the search.
  const QueryBudget budget_;
  const bool shuangpin_;
  const bool learning_;
  // When a pool for later pages is gathered, the scan limit no longer bounds the system lookups;
  // the deadline still does.
  const bool paging_;
  UserLookupStats user_lookups_;
  // Shared by both calls of find, so each pair of length and key is asked once. With "xian" read
  // as one syllable and as xi an, the user's words go to the group of whichever call asks first.
  std::vector<std::pair<size_t, std::string>> asked_;  // of the user's words
};

void PartialSearch::add(Candidate candidate, PartialGroup* group) const {
  // A part must take at least one letter and leave at least one; whole-input words are refused
  // here.
  if (group->consumed == 0 || group->consumed >= input_.size() ||
      candidate.text.size() > kMaxCandidateText) {
    return;
  }
  candidate.source = CandidateSource::pinyin;
  CandidateEntry entry = entry_of(std::move(candidate), *group);
  const auto [place, added] =
      group->by_text.try_emplace(entry.candidate.text, group->entries.size());
  if (added) {
    group->entries.push_back(std::move(entry));
    return;
  }
  CandidateEntry& known = group->entries[place->second];
  // The better score wins the place and a tie keeps the earlier word. After the swap, entry holds
  // the loser, whose variants are then merged, so neither way of typing the word is lost.
  if (known.candidate.score < entry.candidate.score) std::swap(known, entry);
  merge_candidate_variants(known.text_action(), *entry.text_action());
}

bool PartialSearch::find(const std::vector<PartialBoundary>& boundaries, int32_t most,
                         FoundPartials* found) {
  const bool any_disabled = dict_.disabled_system_entry_count() != 0;
  std::vector<Candidate> words;
  for (const PartialBoundary& boundary : boundaries) {
    // Typed letters lose their separators, so "xi'an" and "xian" share a key. In shuangpin the key
    // is spelled out from the syllables instead.
    const std::string key =
        shuangpin_ ? reading_of(boundary) : without_separators(input_.substr(0, boundary.consumed));
    // Several readings of the same letters share one group. It is looked up anew each time because
    // the insertion may move the groups.
    auto group = std::find_if(found->groups.begin(), found->groups.end(), [&](const auto& known) {
      return known.consumed == boundary.consumed && known.key == key;
    });
    if (group == found->groups.end()) {
      group = found->groups.insert(group, {boundary.consumed, key, {}, {}});
    }

    uint32_t scans = std::numeric_limits<uint32_t>::max();
    if (!paging_) {
      if (found->lookups.scans >= budget_.exact_scan_limit) {
        found->lookups.truncated = found->budget_exhausted = true;
        return false;
      }
      // What earlier boundaries of this call left over: with a limit of 1000 and 400 scans done,
      // 600 remain. Each call of find counts from zero in its own found.
      scans = budget_.exact_scan_limit - found->lookups.scans;
    }
    SpanLookupStats stats;
    const auto cap = static_cast<uint32_t>(most);
    dict_.lookup_exact_span(boundary.ids, 0, boundary.ids.size(), {kMostLookups, scans, cap, cap},
                            budget_.deadline, &words, &stats);
    found->lookups.queries += stats.queries;
    found->lookups.scans += stats.scans;
    found->lookups.results += stats.results;
    found->lookups.truncated = found->lookups.truncated || stats.truncated;
    found->lookups.deadline_hit = found->lookups.deadline_hit || stats.deadline_hit;
    // A lookup cut by the deadline or by its cap on results doesn't count as a used-up budget; it
    // must have spent all the scans it was given.
    if (stats.truncated && !stats.deadline_hit && stats.scans >= scans) {
      found->budget_exhausted = true;
    }
    for (Candidate& word : words) {
      if (any_disabled && dict_.is_system_entry_disabled(word.text)) continue;
      add(std::move(word), &*group);
    }

    const std::pair asked(boundary.consumed, key);
    if (std::find(asked_.begin(), asked_.end(), asked) == asked_.end()) {
      asked_.push_back(asked);
      for (Candidate& word : dict_.lookup_user_exact(key, most, budget_, nullptr, &user_lookups_)) {
        add(std::move(word), &*group);
      }
    }
    // Checked after the adding, so words already found are kept. A system lookup that was merely
    // truncated doesn't stop the loop; the caller reads that from lookups.truncated.
    if (found->lookups.deadline_hit || user_lookups_.deadline_passed || user_lookups_.truncated) {
      return false;
    }
  }
  return true;
}

// Each front part in the user's order; then the first of every part, the second, ...
std::vector<CandidateEntry> PartialSearch::rank(std::vector<PartialGroup> groups,
                                                int32_t limit) const {
  std::sort(groups.begin(), groups.end(), [](const PartialGroup& a, const PartialGroup& b) {
    return a.consumed != b.consumed ? a.consumed > b.consumed : a.key < b.key;
  });
  std::vector<std::vector<CandidateEntry>> ranked;
  for (const PartialGroup& group : groups) {
    std::vector<Candidate> candidates;
    // The dictionary's filters and orders work on bare candidates, so the entries are rebuilt from
    // them below.
    for (const CandidateEntry& entry : group.entries) candidates.push_back(entry.candidate);
    dict_.filter_disabled_system_candidates(&candidates);
    if (learning_) {
      dict_.apply_candidate_preferences(group.key, CandidateSource::pinyin, &candidates, limit,
                                        false);
    }
    // Applied after the learned preferences, so that these can't reorder what was arranged by
    // hand.
    dict_.apply_manual_candidate_order(group.key, CandidateSource::pinyin, &candidates, limit);
    if (!shuangpin_) keep_separator_matches(input_.substr(0, group.consumed), &candidates);

    std::vector<CandidateEntry>& entries = ranked.emplace_back();
    for (Candidate& candidate : candidates) {
      CandidateEntry entry = entry_of(std::move(candidate), group);
      const auto origin = group.by_text.find(entry.candidate.text);
      // A rebuilt entry lacks the variants that add gathered. They are given back only if code and
      // syllables still match the word found under this text.
      if (origin != group.by_text.end()) {
        const CandidateEntry& found = group.entries[origin->second];
        if (found.candidate.code == entry.candidate.code &&
            found.candidate.syllables == entry.candidate.syllables) {
          merge_candidate_variants(entry.text_action(), *found.text_action());
        }
      }
      entries.push_back(std::move(entry));
    }
  }

  std::vector<CandidateEntry> interleaved;
  bool more = true;
  // With groups a of three words and b of one the result is a0, b0, a1, a2. The round after that
  // finds nothing and ends the loop.
  for (size_t round = 0; more; ++round) {
    more = false;
    for (std::vector<CandidateEntry>& entries : ranked) {
      if (round >= entries.size()) continue;
      interleaved.push_back(std::move(entries[round]));
      more = true;
    }
  }
  return interleaved;
}

}  // namespace

void append_pinyin_partial_candidates(const Dict& dict, const SegmentResult& segmented,
                                      const TranslationRequest& request, bool shuangpin,
                                      bool learning, std::vector<CandidateEntry>* entries,
                                      TranslationStatus* status) {
  const std::string& input = request.input;
  if (!request.partial || input.size() < 2) return;
  bool complete = !segmented.truncated;
  const auto finish_status = [&] {
    if (!complete && *status == TranslationStatus::complete) *status = TranslationStatus::partial;
  };
  if (segmented.timed_out) return finish_status();

  PartialBoundaries collected = collect_partial_boundaries(dict, input, segmented.paths);
  std::vector<PartialBoundary>& boundaries = collected.list;
  std::vector<PartialBoundary> one_syllable;
  if (request.partial_extra) {
    // The single syllables get a list and a cap of their own, so they don't crowd out longer
    // parts. The stable partition keeps the best readings first in both.
    const auto first = std::stable_partition(boundaries.begin(), boundaries.end(),
                                             [](const auto& b) { return b.ids.size() > 1; });
    std::move(first, boundaries.end(), std::back_inserter(one_syllable));
    boundaries.erase(first, boundaries.end());
  }

  PartialSearch search(dict, request, shuangpin, learning);
  FoundPartials singles;
  FoundPartials found;
  if (!one_syllable.empty()) {
    // find stands left of && on purpose: the other way round, a truncated segmentation or a cut
    // first search would skip the lookup altogether.
    complete = search.find(one_syllable, kMostOneSyllable, &singles) && complete;
  }
  complete = search.find(boundaries, kMostPartials, &found) && complete;
  const UserLookupStats& user = search.user_lookups();
  complete = complete && !singles.lookups.truncated && !found.lookups.truncated && !user.truncated;
  finish_status();

  VisibleEntries visible(entries);
  std::vector<CandidateEntry> ranked = search.rank(std::move(found.groups), kMostPartials);
  for (size_t i = 0; i < ranked.size(); ++i) {
    // Past the first 32, an ordinary page stops. A pool goes on, but only with texts not yet on
    // the page, so the tail can't alter entries already there.
    if (i >= kMostPartials) {
      if (request.pool_whole_cap < 1) break;
      if (visible.contains(ranked[i].candidate.text)) continue;
    }
    visible.merge(std::move(ranked[i]), input.size());
  }
  ranked = search.rank(std::move(singles.groups), kMostOneSyllable);
  // rank applies its limit to each group and not to the sum: two groups of 40 would give 80.
  if (ranked.size() > kMostOneSyllable) ranked.resize(kMostOneSyllable);
  for (CandidateEntry& entry : ranked) visible.merge(std::move(entry), input.size());
  visible.finish();

  QueryTrace* trace = request.trace;
  if (trace == nullptr) return;
  // Counts are added and flags only ever set, so what other steps noted in the same trace is kept.
  trace->span_queries += found.lookups.queries + singles.lookups.queries;
  trace->span_scans += found.lookups.scans + singles.lookups.scans;
  trace->user_scan += user.scanned;
  if (found.lookups.truncated || user.truncated || segmented.truncated) trace->truncated = true;
  if (found.budget_exhausted || user.scan_truncated) trace->scan_trunc = true;
  if (found.lookups.deadline_hit || user.deadline_passed) trace->deadline = true;
}

}  // namespace mivora::pinyin_internal
