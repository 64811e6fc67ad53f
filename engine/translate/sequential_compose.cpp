/*
 * Runs a beam search that adds one character for each syllable position, so all hypotheses in the
 * beam have the same number of characters when a step begins. The scorer is first stepped with the
 * texts of the whole beam and then asked about each way to go on: a hypothesis inside a word must
 * continue it, another one begins a word of the lattice. What comes out is sorted, freed of equal
 * states and cut to the beam width. An index into the beam therefore holds for one position only,
 * and `step` must come before the `char_ln_p` calls of that position.
 */
#include "engine/translate/sequential_compose.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>
#include <unordered_set>

#include "engine/translate/span_scorer.h"

namespace mivora {

namespace {

using Characters = std::vector<std::string_view>;

// Cuts UTF-8 text by the lead byte of each character. The views point into `text`, so its owner
// must outlive them.
Characters split_characters(std::string_view text) {
  Characters characters;
  while (!text.empty()) {
    const auto lead = static_cast<uint8_t>(text[0]);
    const size_t size = lead < 0xC0 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    characters.push_back(text.substr(0, size));
    // Takes the real size of the piece: `substr` shortens the last one when the text ends inside a
    // character.
    text.remove_prefix(characters.back().size());
  }
  return characters;
}

// A word that a hypothesis has begun and not finished.
struct PendingWord {
  uint16_t start = 0;
  int32_t edge = -1;  // -1: none
  size_t next = 0;    // of its characters
};

struct Hypothesis {
  std::string text;
  SequentialPath path;
  PendingWord pending;
  int32_t serial = 0;
};

// Higher total first, then fewer words, then the one created earlier. Serials differ within a
// step, so the order never depends on the sort.
bool ranks_before(const Hypothesis& a, const Hypothesis& b) {
  if (a.path.total != b.path.total) return a.path.total > b.path.total;
  if (a.path.words.size() != b.path.words.size()) {
    return a.path.words.size() < b.path.words.size();
  }
  return a.serial < b.serial;
}

// Hypotheses that can only go on alike.
std::string state_key(const Hypothesis& hypothesis) {
  // The scorer sees only the text, so finished hypotheses of equal text are one state, however
  // they were cut into words. A pending word adds its place, because it fixes the characters that
  // must follow.
  std::string key = hypothesis.text + '\x1F';
  const PendingWord& word = hypothesis.pending;
  if (word.edge >= 0) {
    key += std::to_string(word.start) + ':' + std::to_string(word.edge) + ':' +
           std::to_string(word.next);
  }
  return key;
}

}  // namespace

std::vector<SequentialPath> sequential_compose(size_t positions, const SequentialLattice& lattice,
                                               const std::vector<uint8_t>* blocked,
                                               SpanScorer& scorer, size_t max_paths,
                                               QueryDeadline& deadline, bool* deadline_hit) {
  *deadline_hit = false;
  if (positions == 0 || max_paths == 0) return {};
  std::vector<std::vector<Characters>> characters(lattice.size());
  // Splits each word once here, since many hypotheses may try it.
  for (size_t start = 0; start < lattice.size(); ++start) {
    for (const SequentialEdge& edge : lattice[start]) {
      characters[start].push_back(split_characters(edge.candidate->text));
    }
  }
  const double word_weight = scorer.word_weight();
  const size_t width = std::max<size_t>(scorer.beam_width(), 1);

  std::vector<Hypothesis> beam(1);
  std::vector<Hypothesis> extended;
  int32_t serial = 0;
  for (size_t position = 0; position < positions; ++position) {
    if (deadline.passed()) {
      *deadline_hit = true;
      return {};
    }
    std::vector<std::string_view> texts;
    for (const Hypothesis& hypothesis : beam) texts.push_back(hypothesis.text);
    const auto before = QueryDeadline::Clock::now();
    const bool stepped = scorer.step(texts, position);
    // Gives back the time that the model took: 5 ms in `step` move the deadline 5 ms later.
    if (deadline.enabled) deadline.expires_at += QueryDeadline::Clock::now() - before;
    if (!stepped) return {};

    extended.clear();
    const auto extend = [&](size_t index, PendingWord word) {
      const Characters& letters = characters[word.start][word.edge];
      double ln_p = 0;
      if (!scorer.char_ln_p(index, letters[word.next], &ln_p)) return;
      // Copies the hypothesis, because several words may continue the same one.
      Hypothesis& next = extended.emplace_back(beam[index]);
      next.text += letters[word.next];
      next.path.char_score += ln_p;
      // The whole word counts with its first character, so its score already takes part in the
      // pruning while the word is unfinished.
      if (word.next == 0) {
        next.path.words.emplace_back(word.start, static_cast<uint32_t>(word.edge));
        next.path.word_score += lattice[word.start][word.edge].score;
      }
      if (++word.next == letters.size()) word.edge = -1;
      next.pending = word;
      // Computed anew from both sums, so rounding does not add up. With a char_score of -2.0, a
      // word_score of -3000 and a weight of 0.5 it is -2000 - 1500 = -3500.
      next.path.total = std::llround(next.path.char_score * 1000 +
                                     word_weight * static_cast<double>(next.path.word_score));
      next.serial = ++serial;
    };
    const bool may_start =
        position < lattice.size() &&
        (blocked == nullptr || position >= blocked->size() || (*blocked)[position] == 0);
    for (size_t index = 0; index < beam.size(); ++index) {
      // A begun word goes on even at a blocked position; `blocked` only forbids starts.
      if (beam[index].pending.edge >= 0) {
        extend(index, beam[index].pending);
        continue;
      }
      if (!may_start) continue;
      for (size_t edge = 0; edge < lattice[position].size(); ++edge) {
        const size_t end = lattice[position][edge].end;
        if (end <= position || end > positions) continue;
        // One character must stand for one syllable, or the text would fall out of step with the
        // positions: a word from 0 to 2 needs exactly two.
        if (characters[position][edge].size() != end - position) continue;
        extend(index, {static_cast<uint16_t>(position), static_cast<int32_t>(edge), 0});
      }
    }
    if (extended.empty()) return {};

    std::sort(extended.begin(), extended.end(), ranks_before);
    beam.clear();
    std::unordered_set<std::string> seen;
    // Walks best first, so of equal states the best one stays.
    for (Hypothesis& hypothesis : extended) {
      if (beam.size() == width) break;
      if (seen.insert(state_key(hypothesis)).second) beam.push_back(std::move(hypothesis));
    }
  }

  std::vector<SequentialPath> paths;
  for (Hypothesis& hypothesis : beam) {
    if (paths.size() == max_paths) break;
    if (hypothesis.pending.edge < 0) paths.push_back(std::move(hypothesis.path));
  }
  return paths;
}

}  // namespace mivora
