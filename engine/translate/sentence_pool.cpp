/*
 * Keeps the best composed sentences and picks the ones to show. `offer_result` fills a bounded
 * pool with one entry per text, and `select_results` sorts it, marks a run of close scores plus
 * other segmentations, and puts the leaders of each segmentation in front. `result_better` is the
 * one order behind both steps, and segmentations are told apart by `ordinal`. Last, the scores are
 * lowered where needed to agree with the chosen order.
 */
#include "engine/translate/sentence_pool.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "engine/translate/ranking.h"

namespace mivora {

namespace {

// How far a score is from a reference, relative to it.
bool within(int64_t score, int64_t reference, double tolerance) {
  // Avoids a division by zero; any score then passes unless the tolerance is negative. Otherwise
  // 950 against 1000 is 0.05 away.
  if (reference == 0) return tolerance >= 0;
  return std::abs(static_cast<double>(score - reference) / static_cast<double>(reference)) <=
         tolerance;
}

struct Ordinals {
  std::vector<uint16_t> seen;

  bool contains(uint16_t ordinal) const {
    return std::find(seen.begin(), seen.end(), ordinal) != seen.end();
  }
  void add(uint16_t ordinal) {
    if (!contains(ordinal)) seen.push_back(ordinal);
  }
};

}  // namespace

bool result_better(const ComposedResult& a, const ComposedResult& b) {
  // Smaller is better throughout, which is why the score is negated. Results without repetition
  // come before all others, whatever their score.
  return std::tuple(a.repeated, -a.score, a.words, a.ordinal, a.serial) <
         std::tuple(b.repeated, -b.score, b.words, b.ordinal, b.serial);
}

void offer_result(std::vector<ComposedResult>* pool, ComposedResult result, size_t capacity) {
  auto place = std::find_if(pool->begin(), pool->end(), [&result](const ComposedResult& known) {
    return known.candidate.text == result.candidate.text;
  });
  if (place == pool->end()) {
    if (pool->size() < capacity) {
      pool->push_back(std::move(result));
      return;
    }
    // `result_better` acts as "less", so the maximum is the worst entry. With a capacity of 0 the
    // pool is empty, `place` stays at the end and the result is dropped.
    place = std::max_element(pool->begin(), pool->end(), result_better);
  }
  if (place != pool->end() && result_better(result, *place)) *place = std::move(result);
}

std::vector<Candidate> select_results(std::vector<ComposedResult> pool, size_t count,
                                      const CompositionLimits& limits) {
  if (pool.empty() || count == 0) return {};
  std::sort(pool.begin(), pool.end(), result_better);
  const ComposedResult& best = pool[0];
  const auto near_best = [&](const ComposedResult& result) {
    return within(result.score, best.score, limits.best_tolerance);
  };
  // Sorting has put equal `repeated` flags together, so this is the length of the first run.
  // Nothing behind it can be selected.
  const size_t alike = std::find_if(pool.begin(), pool.end(),
                                    [&](const auto& r) { return r.repeated != best.repeated; }) -
                       pool.begin();

  std::vector<bool> selected(pool.size());
  Ordinals ordinals;
  size_t selected_count = 0;
  const auto select = [&](size_t i) {
    selected[i] = true;
    ordinals.add(pool[i].ordinal);
    ++selected_count;
  };
  select(0);
  bool following = true;
  int64_t previous = best.score;
  double tolerance = limits.follow_tolerance;
  for (size_t i = 1; i < alike && selected_count < count; ++i) {
    // Measured against the last follower, not the best, and once broken the run does not resume.
    // With `max_sentences` 4, a tolerance of 0.1 shrinks to 0.075, then 0.05625. Later results can
    // still enter with a new ordinal.
    following = following && within(pool[i].score, previous, tolerance);
    if (following) {
      previous = pool[i].score;
      tolerance *= 1 - 1.0 / limits.max_sentences;
      select(i);
    } else if (!ordinals.contains(pool[i].ordinal) && near_best(pool[i])) {
      select(i);
    }
  }

  const auto& syllables = best.candidate.syllables;
  // Short readings may get further segmentations on top of `count`, up to `extra_segmentations`.
  if (std::count(syllables.begin(), syllables.end(), ':') < limits.extra_below_separators) {
    uint32_t extra = 0;
    for (size_t i = 1; i < alike && extra < limits.extra_segmentations; ++i) {
      if (selected[i] || ordinals.contains(pool[i].ordinal) || !near_best(pool[i]) ||
          best.score - pool[i].score > limits.best_margin) {
        continue;
      }
      select(i);
      ++extra;
    }
  }

  // The best of each segmentation lead.
  std::vector<size_t> order;
  std::vector<size_t> others;
  Ordinals leading;
  for (size_t i = 0; i < pool.size(); ++i) {
    if (!selected[i]) continue;
    const bool leads = i == 0 || (best.score - pool[i].score <= limits.best_margin &&
                                  near_best(pool[i]) && !leading.contains(pool[i].ordinal));
    if (leads) leading.add(pool[i].ordinal);
    (leads ? order : others).push_back(i);
  }
  order.insert(order.end(), others.begin(), others.end());

  std::vector<Candidate> candidates;
  for (const size_t i : order) {
    // Each index occurs once in `order`, so no candidate is moved twice.
    Candidate& candidate = candidates.emplace_back(std::move(pool[i].candidate));
    if (candidates.size() == 1) continue;
    const int32_t before = candidates[candidates.size() - 2].score;
    if (candidate.score >= before) {
      // One below its predecessor, but not under the sentence floor: after 50,000,000 comes
      // 49,999,999, while after 45,000,000 the score stays equal.
      candidate.score = std::max(before, pinyin_internal::kLowestSentence + 1) - 1;
    }
  }
  return candidates;
}

}  // namespace mivora
