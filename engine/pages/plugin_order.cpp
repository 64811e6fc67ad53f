/*
 * Turns a plugin's scores or texts into an order for the entries of one page and applies it in
 * place. Some functions collect the positions of entries that may be offered, others sort the
 * answer into an order, and the put functions move the entries and mark the choice. An order holds
 * indices into the scores or positions, whereas put_plugin_pick_first takes an index into the page
 * itself. Positions therefore hold only as long as the page's entries stay where they were when
 * the positions were collected. Nothing is kept between calls.
 */
#include "engine/pages/plugin_order.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_set>
#include <utility>

#include "engine/pages/page_entries.h"
#include "platform/characters.h"

namespace mivora {
namespace {

// NaN counts as no score: it compares false with every number, which would break the ordering that
// the sort relies on.
bool has_score(const std::optional<double>& score) { return score && !std::isnan(*score); }

// The user's own order is not for plugins to change.
bool orderable(const CandidateEntry& entry, const std::string& input) {
  return selects_whole_input(entry, input.size()) && !entry.candidate.text.empty() &&
         !entry.candidate.pinned;
}

// Writes both flags on every entry, so an earlier recommendation elsewhere on the page is cleared.
void mark_plugin_choice(TranslationResult& page, size_t choice) {
  for (size_t i = 0; i < page.entries.size(); ++i) {
    Candidate& candidate = page.entries[i].candidate;
    candidate.recommended = candidate.recommended_by_plugin = i == choice;
  }
}

// With as many indices as places, none out of range and none repeated, each occurs exactly once:
// {1, 0, 2} passes, {0, 0, 2} and {0, 3, 1} do not. put_plugin_order moves entries out by these
// indices, and a repeated one would take an entry that is already gone.
bool is_permutation(const std::vector<size_t>& order) {
  std::vector<bool> seen(order.size());
  for (const size_t i : order) {
    if (i >= order.size() || seen[i]) return false;
    seen[i] = true;
  }
  return true;
}

}  // namespace

std::vector<size_t> order_plugin_scores(const PluginScores& scores,
                                        const std::vector<bool>& allowed) {
  std::vector<bool> first = allowed;
  // Scores beyond the end of `allowed` count as not allowed, unless nothing is allowed at all.
  first.resize(scores.size());
  if (std::find(first.begin(), first.end(), true) == first.end()) {
    first.assign(scores.size(), true);
  }
  std::vector<size_t> order(scores.size());
  std::iota(order.begin(), order.end(), size_t{0});
  // Compares by permission, then by having a score, then by the higher score. Scores 0.2, none,
  // 0.9 give 2, 0, 1 when all are allowed, but 0, 1, 2 when only the first two are. Ties and
  // entries without a score keep their order.
  std::stable_sort(order.begin(), order.end(), [&](size_t a, size_t b) {
    if (first[a] != first[b]) return static_cast<bool>(first[a]);
    if (has_score(scores[a]) != has_score(scores[b])) return has_score(scores[a]);
    return has_score(scores[a]) && *scores[a] > *scores[b];
  });
  return order;
}

std::optional<size_t> pick_plugin_candidate(const PluginRankAnswer& answer,
                                            const std::vector<bool>& allowed) {
  const std::vector<size_t> order = order_plugin_scores(answer.scores, allowed);
  // Scored entries lead among the allowed ones, so a front without a score means that no allowed
  // one has any.
  if (order.empty() || !has_score(answer.scores[order.front()])) return std::nullopt;
  return order.front();
}

std::vector<size_t> order_plugin_english(const PluginRankAnswer& answer, size_t words) {
  if (answer.scores.size() != words) return {};
  return order_plugin_scores(answer.scores, {});
}

std::vector<size_t> order_plugin_sentences(PluginScores scores, size_t existing,
                                           const std::vector<double>& added,
                                           const std::vector<bool>& allowed) {
  // Scores that do not match the sentences are all dropped, but their places are kept, so that the
  // added ones still begin at index `existing`. With 3 sentences, 2 scores and one added 0.5,
  // index 3 comes first.
  if (scores.size() != existing) scores.assign(existing, std::nullopt);
  scores.insert(scores.end(), added.begin(), added.end());
  return order_plugin_scores(scores, allowed);
}

std::vector<size_t> plugin_rank_entries(const TranslationResult& page, const std::string& input,
                                        size_t limit) {
  std::vector<size_t> positions;
  // The limit counts the entries looked at, not the positions found.
  for (size_t i = 0; i < std::min(limit, page.entries.size()); ++i) {
    const CandidateEntry& entry = page.entries[i];
    if (orderable(entry, input) && entry.candidate.kind != kSentence) positions.push_back(i);
  }
  return positions;
}

std::vector<size_t> plugin_compose_entries(const TranslationResult& page,
                                           const std::string& input) {
  constexpr size_t kMostSentences = 16;
  constexpr size_t kLongestText = 256;  // UTF-16 units
  std::vector<size_t> positions;
  std::unordered_set<std::string> texts;
  for (size_t i = 0; i < page.entries.size() && positions.size() < kMostSentences; ++i) {
    const CandidateEntry& entry = page.entries[i];
    const std::string& text = entry.candidate.text;
    // The insert is tested last, so that only a text that passed the other tests is noted and can
    // rule out a later one.
    if (orderable(entry, input) && entry.candidate.kind == kSentence &&
        utf16_length(text) <= kLongestText && texts.insert(text).second) {
      positions.push_back(i);
    }
  }
  return positions;
}

size_t plugin_lead_entry(const TranslationResult& page, const std::string& input) {
  return std::find_if(page.entries.begin(), page.entries.end(),
                      [&](const CandidateEntry& entry) { return orderable(entry, input); }) -
         page.entries.begin();
}

void put_plugin_pick_first(TranslationResult& page, const std::vector<size_t>& positions,
                           size_t pick) {
  // A pick before the first position would give std::rotate an invalid range.
  if (positions.empty() || pick >= page.entries.size() || pick < positions.front()) return;
  const auto first = page.entries.begin() + static_cast<ptrdiff_t>(positions.front());
  const auto picked = page.entries.begin() + static_cast<ptrdiff_t>(pick);
  // The entries between move back by one and keep their order: in A B C D, position 1 and pick 3
  // give A D B C.
  std::rotate(first, picked, picked + 1);
  mark_plugin_choice(page, positions.front());
}

void put_plugin_order(TranslationResult& page, const std::vector<size_t>& positions,
                      const std::vector<size_t>& order) {
  const auto outside = [&page](size_t position) { return position >= page.entries.size(); };
  // Everything is checked before the first move, so an unfit order leaves the page as it was.
  if (positions.empty() || order.size() != positions.size() || !is_permutation(order) ||
      std::any_of(positions.begin(), positions.end(), outside)) {
    return;
  }
  std::vector<CandidateEntry> ordered;
  ordered.reserve(order.size());
  // All entries are taken out before any is put back, because the slots read and written are the
  // same. Positions {1, 3} with order {1, 0} swap entries 1 and 3, and entry 2 stays.
  for (const size_t i : order) ordered.push_back(std::move(page.entries[positions[i]]));
  for (size_t i = 0; i < positions.size(); ++i) page.entries[positions[i]] = std::move(ordered[i]);
  mark_plugin_choice(page, positions.front());
}

// Each index is taken once and leftovers are added at the end, so the result always is a full
// order of the positions. If they hold A, B, A, the texts A, A give 0, 2, 1.
std::vector<size_t> plugin_order_by_texts(const TranslationResult& page,
                                          const std::vector<size_t>& positions,
                                          const std::vector<std::string>& texts) {
  std::vector<size_t> order;
  std::vector<bool> taken(positions.size());
  const auto take = [&](size_t i) {
    taken[i] = true;
    order.push_back(i);
  };
  for (const std::string& text : texts) {
    for (size_t i = 0; i < positions.size(); ++i) {
      // A text given twice moves on to the next entry that has it, and one that no entry has is
      // passed over.
      if (taken[i] || positions[i] >= page.entries.size() ||
          page.entries[positions[i]].candidate.text != text) {
        continue;
      }
      take(i);
      break;
    }
  }
  for (size_t i = 0; i < positions.size(); ++i) {
    if (!taken[i]) take(i);
  }
  return order;
}

}  // namespace mivora
