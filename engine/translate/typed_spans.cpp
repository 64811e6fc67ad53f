// Sentences straight from the typed letters: every stretch of them may be a word,
// also a shortened one. For input that is no sequence of whole syllables.

#include <algorithm>
#include <cmath>
#include <deque>
#include <limits>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/translate/pinyin_translator.h"
#include "engine/translate/ranking.h"
#include "engine/translate/sequential_compose.h"
#include "engine/translate/span_scorer.h"
#include "engine/translate/word_score.h"

namespace mivora {

namespace {

// Each start looks at no more than this many ends, which keeps the work linear in the length of
// the input.
constexpr size_t kLongestSpan = 14;     // letters
// Scores are thousandths of a natural logarithm, and ln 100 is about 4.605.
constexpr int64_t kScoreMargin = 4605;  // ln 100: worse sentences are left out

// Checked only when a search begins, so the memory may grow past it during one.
constexpr size_t kMostSpans = 2048;  // remembered

// A sentence so far, as its last word and the index of the node before it. Node 0 is the empty
// beginning and has no word. Indexes are used because the vector of nodes moves as it grows.
struct Node {
  int64_t score = 0;
  uint16_t words = 0;
  const TypedWord* word = nullptr;
  uint32_t parent = 0;
};

// Best first; of equal nodes the older one.
struct NodeOrder {
  const std::vector<Node>& nodes;

  bool operator()(uint32_t a, uint32_t b) const {
    const Node& x = nodes[a];
    const Node& y = nodes[b];
    if (x.score != y.score) return x.score > y.score;
    return x.words != y.words ? x.words < y.words : a < b;
  }
};

// How widely the search looks when there is no scorer.
struct Limits {
  int32_t words_asked = 32;  // of one span
  size_t words_kept = 12;
  uint16_t sentence_words = 6;
  size_t nodes = 16;             // of one position
  size_t single_characters = 2;  // that follow one node
};
// With a scorer all 64 words asked for may be kept, against 12 of 32 without one. In the order of
// the fields: 64 asked, 64 kept, 24 words in a sentence, 32 nodes and 8 single characters.
constexpr Limits kScoredLimits{64, 64, 24, 32, 8};

// Joins the words into one candidate. It is as weak as its weakest word: weights of 500 and 20
// give 20.
Candidate make_sentence(const std::string& input, const std::vector<const TypedWord*>& words,
                        int64_t total) {
  Candidate sentence;
  sentence.weight = std::numeric_limits<int32_t>::max();
  for (const TypedWord* word : words) {
    if (!sentence.syllables.empty()) sentence.syllables += ':';
    sentence.syllables += word->candidate.syllables;
    sentence.text += word->candidate.text;
    sentence.weight = std::min(sentence.weight, word->candidate.weight);
  }
  sentence.code = sentence.input_code = input;
  sentence.kind = kSentence;
  // Held at -1 or below, so a total of 0 does not end up as a model value of 0. The score below
  // takes the total as it is.
  sentence.model_value = std::min<int64_t>(total, -1);
  sentence.score = sentence_score(total);
  return sentence;
}

struct SpanWord {
  size_t end;
  const TypedWord* word;
};

void keep_best(size_t most, std::vector<TypedWord>* words) {
  // Stable, so words of equal score keep the order of the lookup and the cut does not vary.
  std::stable_sort(words->begin(), words->end(),
                   [](const TypedWord& a, const TypedWord& b) { return a.score > b.score; });
  if (words->size() > most) words->resize(most);
}

// Where a node ends. Once there are enough nodes, a new one must beat the worst.
struct Position {
  // May hold more than the limit until `prune` runs, and is in no particular order before that.
  std::vector<uint32_t> nodes;
  int64_t worst_score = std::numeric_limits<int64_t>::lowest();
};

// Keeps the best nodes of a position, and few that end in single characters after
// the same words, which would crowd out everything else.
void prune(const std::vector<Node>& nodes, const Limits& limits, Position* position) {
  std::vector<uint32_t>& open = position->nodes;
  // Nothing to cut. The worst score stays as it was, so every new node is still let in.
  if (open.size() <= limits.nodes) return;
  // Turned around, so that the heap has the best node at its front. Each `pop_heap` then moves the
  // best remaining node to the end of the shrinking range, without sorting nodes that are never
  // reached.
  const auto worse = [order = NodeOrder{nodes}](uint32_t a, uint32_t b) { return order(b, a); };
  std::make_heap(open.begin(), open.end(), worse);
  std::vector<uint32_t> kept;
  std::vector<uint32_t> parents;  // of the single characters kept
  for (auto end = open.end(); end != open.begin() && kept.size() < limits.nodes; --end) {
    std::pop_heap(open.begin(), end, worse);
    const uint32_t node = *(end - 1);
    // Sizes are in bytes. One UTF-8 character takes at most 4, while two Chinese characters take
    // at least 6.
    if (nodes[node].word->candidate.text.size() <= 4) {
      const uint32_t parent = nodes[node].parent;
      const auto siblings = std::count(parents.begin(), parents.end(), parent);
      // The node is dropped for good, and the next best gets the place.
      if (static_cast<size_t>(siblings) >= limits.single_characters) continue;
      parents.push_back(parent);
    }
    kept.push_back(node);
  }
  // The last node kept is the worst, as they were taken best first. When fewer than the limit are
  // left, the position stays open to any score.
  if (kept.size() == limits.nodes) position->worst_score = nodes[kept.back()].score;
  open = std::move(kept);
}

}  // namespace

// Looks the letters up and scores each word by its weight and by how credible its reading is for
// these letters. Of equal texts the first with a usable reading stays.
std::vector<TypedWord> PinyinTranslator::find_typed_words(const std::string& typed,
                                                          int32_t asked) const {
  std::vector<TypedWord> words;
  std::unordered_set<std::string_view> texts;
  IndexedFastResult found = lookup_indexed_fast(typed, asked, nullptr);
  for (const Candidate& candidate : found.candidates) {
    if (candidate.syllables.empty() || texts.contains(candidate.text)) continue;
    const int64_t score = pinyin_internal::typed_span_credibility(typed, candidate.syllables);
    // The lowest value marks a reading that does not fit. It must not go into the sum below, which
    // could overflow.
    if (score == std::numeric_limits<int64_t>::lowest()) continue;
    // Noted only now, so a text whose first reading was refused may still come in by another one.
    texts.insert(candidate.text);
    words.push_back({score + word_score(candidate.weight), candidate});
  }
  return words;
}

// Most stretches of the input were there before the last key.
const std::vector<TypedWord>& PinyinTranslator::typed_words(const std::string& typed) {
  // The entry is made first and filled only if it is new, so a stretch without words is remembered
  // as an empty list and not looked up again.
  const auto [known, added] = typed_words_.try_emplace(typed);
  if (added) {
    known->second = find_typed_words(typed, Limits{}.words_asked);
    keep_best(Limits{}.words_kept, &known->second);
  }
  return known->second;
}

// Composes sentences of two or more words, best first and with no text twice. With a scorer,
// `boundaries` is required and gives the letter positions between the syllables; words may then
// start and end only there. A sequential scorer hands the search to `sequential_compose`;
// otherwise a search over the letter positions follows.
std::vector<Candidate> PinyinTranslator::compose_typed_spans(
    const std::string& input, size_t max_results, const QueryBudget* budget, SpanScorer* scorer,
    const std::vector<size_t>* boundaries) {
  constexpr size_t kNoBoundary = SIZE_MAX;
  const size_t size = input.size();
  std::vector<Candidate> sentences;
  if (size == 0 || (scorer != nullptr && boundaries == nullptr)) return sentences;
  const Limits limits = scorer != nullptr ? kScoredLimits : Limits{};
  // Maps a letter position to its syllable. For "nihao" with the boundaries 0, 2 and 5, positions
  // 0, 2 and 5 give 0, 1 and 2, and the rest are no boundary. Without a scorer all are 0, so every
  // position is allowed.
  std::vector<size_t> boundary(size + 1, scorer != nullptr ? kNoBoundary : 0);
  if (scorer != nullptr) {
    // Each boundary serves as an index here, so none may exceed the length of the input.
    for (size_t i = 0; i < boundaries->size(); ++i) boundary[(*boundaries)[i]] = i;
  }
  const QueryCacheVersions versions = query_cache_versions();
  // The only place that clears the memory. Later in the call, nodes hold pointers into the
  // remembered lists.
  if (!(versions == typed_words_versions_) || typed_words_.size() > kMostSpans) {
    typed_words_.clear();
    typed_words_versions_ = versions;
  }

  // A deque, because adding at its end leaves earlier elements in place, and nodes and lattice
  // edges point to the words in them.
  std::deque<std::vector<TypedWord>> scored;
  const auto scored_words = [&](size_t start, size_t end) -> const std::vector<TypedWord>& {
    std::vector<TypedWord>& words =
        scored.emplace_back(find_typed_words(input.substr(start, end - start), limits.words_asked));
    // A sequential scorer judges character by character later on, so its words keep the
    // dictionary's score.
    if (!scorer->sequential()) {
      std::erase_if(words, [&](TypedWord& word) {
        double ln_p = 0;
        // A word that the model has nothing to say about is left out. For others an ln_p of -1.5,
        // a weight of 0.5 and a score of -4000 give -1500 - 2000 = -3500.
        if (!scorer->score(word.candidate.text, boundary[start], boundary[end], &ln_p)) return true;
        word.score =
            std::llround(ln_p * 1000 + scorer->word_weight() * static_cast<double>(word.score));
        return false;
      });
    }
    // Cuts after the scoring, so the model has a say in which words remain.
    keep_best(limits.words_kept, &words);
    return words;
  };
  const auto words_from = [&](size_t start) {
    std::vector<SpanWord> words;
    for (size_t end = start + 1; end <= std::min(size, start + kLongestSpan); ++end) {
      // A word over the whole input is no sentence, so that stretch is not looked up at all.
      if (end - start == size || boundary[start] == kNoBoundary || boundary[end] == kNoBoundary) {
        continue;
      }
      // Keeps the words found so far. The search goes on with them, but finds no words for later
      // stretches.
      if (budget != nullptr && budget->deadline.passed()) break;
      const std::vector<TypedWord>& found = scorer != nullptr
                                                ? scored_words(start, end)
                                                : typed_words(input.substr(start, end - start));
      for (const TypedWord& word : found) words.push_back({end, &word});
    }
    return words;
  };

  std::unordered_set<std::string> taken;
  const auto take = [&](const std::vector<const TypedWord*>& words, int64_t total) {
    Candidate sentence = make_sentence(input, words, total);
    // Both searches offer their sentences best first, so the first of equal texts is the one to
    // keep.
    if (taken.insert(sentence.text).second) sentences.push_back(std::move(sentence));
  };

  if (scorer != nullptr && scorer->sequential()) {
    std::vector<std::vector<SpanWord>> words(size);
    // One place for each syllable: three boundaries give two. The list must not be empty.
    SequentialLattice lattice(boundaries->size() - 1);
    for (size_t i = 0; i < lattice.size(); ++i) {
      const size_t start = (*boundaries)[i];
      words[start] = words_from(start);
      for (const SpanWord& word : words[start]) {
        // Filled in the same order as `words[start]`, so the place of an edge in a path also finds
        // its word there.
        lattice[i].push_back(
            {static_cast<uint16_t>(boundary[word.end]), word.word->score, &word.word->candidate});
      }
    }
    // A copy, so the time given back for the model does not move the deadline of the budget.
    QueryDeadline deadline = budget != nullptr ? budget->deadline : QueryDeadline{};
    bool deadline_hit = false;
    const std::vector<SequentialPath> paths = sequential_compose(
        lattice.size(), lattice, nullptr, *scorer, 2 * max_results, deadline, &deadline_hit);
    int64_t best = std::numeric_limits<int64_t>::lowest();
    for (const SequentialPath& path : paths) {
      if (path.words.size() < 2) continue;
      // The first sentence accepted sets the measure. With a best total of -1000, anything below
      // -5605 ends the loop, as the paths come best first.
      if (sentences.empty()) best = path.total;
      if (sentences.size() == max_results || path.total < best - kScoreMargin) break;
      std::vector<const TypedWord*> sentence;
      for (const auto& [start, edge] : path.words) {
        sentence.push_back(words[(*boundaries)[start]][edge].word);
      }
      take(sentence, path.total);
    }
    return sentences;
  }

  std::vector<Node> nodes(1);
  std::vector<Position> positions(size + 1);
  positions[0].nodes.push_back(0);
  // Words only lead forward, so all nodes of a position exist and have been pruned before it is
  // extended.
  for (size_t start = 0; start < size; ++start) {
    if (positions[start].nodes.empty()) continue;
    const std::vector<SpanWord> edges = words_from(start);
    // New nodes go to later positions, so the list being walked does not change.
    for (const uint32_t parent : positions[start].nodes) {
      if (nodes[parent].words == limits.sentence_words) continue;
      for (const SpanWord& edge : edges) {
        Position& to = positions[edge.end];
        const int64_t score = nodes[parent].score + edge.word->score;
        // An equal score is let in, since it may still win by having fewer words.
        if (score < to.worst_score) continue;
        to.nodes.push_back(static_cast<uint32_t>(nodes.size()));
        nodes.push_back({score, static_cast<uint16_t>(nodes[parent].words + 1), edge.word, parent});
      }
    }
    // Prunes after every start, so that the worst scores already turn away weak nodes from the
    // next one.
    for (size_t end = start + 1; end <= std::min(size, start + kLongestSpan); ++end) {
      prune(nodes, limits, &positions[end]);
    }
  }

  std::vector<uint32_t>& ends = positions[size].nodes;
  std::erase_if(ends, [&nodes](uint32_t node) { return nodes[node].words < 2; });
  std::sort(ends.begin(), ends.end(), NodeOrder{nodes});
  for (const uint32_t end : ends) {
    // The first end is the best after the sort, so everything behind this one is also outside the
    // margin.
    if (sentences.size() == max_results || nodes[end].score < nodes[ends[0]].score - kScoreMargin) {
      break;
    }
    std::vector<const TypedWord*> sentence;
    // Follows the parents back to node 0, which gives the words from last to first.
    for (uint32_t node = end; node != 0; node = nodes[node].parent) {
      sentence.push_back(nodes[node].word);
    }
    std::reverse(sentence.begin(), sentence.end());
    take(sentence, nodes[end].score);
  }
  return sentences;
}

}  // namespace mivora
