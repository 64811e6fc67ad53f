/*
 * Turns rows of log probabilities, one row per slot and one column per character, into whole
 * sentences and compares these by their sums. best_sentences extends its candidates slot by slot
 * with the help of best_choices, while sentence_ln_p adds up slot_ln_p for columns already chosen.
 * The other functions look up, compare and reorder such scores. Nothing is kept between calls, and
 * a value at or below kNotAllowed counts as forbidden wherever rows are read.
 */
#include "vexa/sentence_scores.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vexa {
namespace {

constexpr float kNotAllowed = -1000;
// Charged for a forbidden or absent character, so that one such slot lowers a sentence's sum
// without making it infinite.
constexpr double kUnlikely = -20;

struct Choice {
  float value;
  size_t column;
};

// count must be at least 1, since back() is read once the list is full. Sorting then keeps the
// weakest choice at the back, where a larger value replaces it. If fewer columns pass, they stay
// in column order.
std::vector<Choice> best_choices(const std::vector<float>& row, size_t columns, size_t count) {
  std::vector<Choice> best;
  const auto better = [](const Choice& a, const Choice& b) {
    return a.value != b.value ? a.value > b.value : a.column > b.column;
  };
  for (size_t column = 0; column < std::min(row.size(), columns); ++column) {
    const float value = row[column];
    // Written as a negation so that NaN is skipped too.
    if (!(value > kNotAllowed)) continue;
    if (best.size() == count) {
      if (value <= best.back().value) continue;
      best.back() = {value, column};
    } else {
      best.push_back({value, column});
      if (best.size() < count) continue;
    }
    std::sort(best.begin(), best.end(), better);
  }
  return best;
}

}  // namespace

// Beam search: with per_slot = 3 and keep = 4, the first slot gives 3 beams and the second 9, cut
// to 4. A slot without any allowed character makes the whole result empty.
std::vector<ScoredSentence> best_sentences(const Rows& rows, const std::vector<std::string>& chars,
                                           size_t per_slot, size_t keep) {
  if (keep == 0 || per_slot == 0 || rows.empty()) return {};
  std::vector<ScoredSentence> beams(1);
  for (const std::vector<float>& row : rows) {
    const std::vector<Choice> choices = best_choices(row, chars.size(), per_slot);
    std::vector<ScoredSentence> next;
    for (const ScoredSentence& beam : beams) {
      for (const Choice& choice : choices) {
        next.push_back({beam.text + chars[choice.column], beam.score + choice.value});
      }
    }
    std::stable_sort(next.begin(), next.end(),
                     [](const auto& a, const auto& b) { return a.score > b.score; });
    next.resize(std::min(next.size(), keep));
    beams = std::move(next);
    if (beams.empty()) return {};
  }
  return beams;
}

double latin_letter_ln_p(const std::vector<float>& row) {
  float most = kNotAllowed;
  for (const float value : row) most = std::max(most, value);
  // With nothing allowed the slot adds 0, and so leaves the sum as it is.
  return most > kNotAllowed ? most : 0;
}

double slot_ln_p(const std::vector<float>& row, int32_t column) {
  if (column == kLatinLetter) return latin_letter_ln_p(row);
  const auto index = static_cast<size_t>(column);
  return column >= 0 && index < row.size() && row[index] > kNotAllowed ? row[index] : kUnlikely;
}

// On false, total is left untouched.
bool sentence_ln_p(const Rows& rows, const std::vector<int32_t>& columns, double* total) {
  if (rows.size() != columns.size()) return false;
  *total = 0;
  for (size_t i = 0; i < rows.size(); ++i) *total += slot_ln_p(rows[i], columns[i]);
  return true;
}

double path_ln_p(const std::vector<ScoredSentence>& sentences,
                 const std::unordered_map<std::string, double>& others, const std::string& text) {
  for (const ScoredSentence& sentence : sentences) {
    if (sentence.text == text) return sentence.score;
  }
  const auto found = others.find(text);
  // NaN means the text has no known score; replaces_lead turns it down through isfinite.
  return found == others.end() ? std::numeric_limits<double>::quiet_NaN() : found->second;
}

bool replaces_lead(double candidate, double lead, double margin) {
  return std::isfinite(candidate) && std::isfinite(lead) && candidate > lead + margin;
}

// Asks stale before each step, so a step already begun runs to its end. True means that all steps
// succeeded, or that count was 0.
bool run_until_stale(size_t count, const Stale& stale, const std::function<bool(size_t)>& step) {
  for (size_t i = 0; i < count; ++i) {
    if ((stale && stale()) || !step(i)) return false;
  }
  return true;
}

std::vector<ScoredSentence> rerank_by_lm(std::vector<ScoredSentence> sentences,
                                         const std::vector<double>& lm_scores, double weight) {
  // Scores that don't match the sentences one to one are ignored, and the order stays as it was.
  if (weight == 0 || sentences.size() < 2 || lm_scores.size() != sentences.size()) return sentences;
  for (size_t i = 0; i < sentences.size(); ++i) sentences[i].score += weight * lm_scores[i];
  std::stable_sort(sentences.begin(), sentences.end(),
                   [](const auto& a, const auto& b) { return a.score > b.score; });
  return sentences;
}

}  // namespace vexa
