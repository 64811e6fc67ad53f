/*
 * Builds sentences by splitting each segmentation into dictionary words. The words of every usable
 * stretch of syllables become edges of a lattice, and a search finds the best routes through it: a
 * beam search here, or sequential_compose when the scorer is sequential. Routes of two or more
 * words go into one pool that all segmentations share, along with the cache of looked-up stretches
 * and the counters that limits are checked against. Paths are added in order until one says to
 * stop; finish then ranks the pool and hands it over, so it comes last and once.
 */
#include "engine/translate/composer.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <limits>
#include <unordered_map>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "engine/dict/dict.h"
#include "engine/translate/sentence_pool.h"
#include "engine/translate/sequential_compose.h"
#include "engine/translate/span_scorer.h"
#include "engine/translate/word_score.h"

namespace mivora {

namespace {

// In thousandths of a natural logarithm, so about a factor of ten in likelihood.
constexpr int64_t kAmbiguousBoundary = 2303;  // price of parting what could be one syllable
constexpr uint32_t kAuxWordsPerSpan = 64;     // looked up where a shape code picks among them
// Positions and word counts are held in 16 bits.
constexpr size_t kMaxSyllables = UINT16_MAX;
// Stands for the missing parent and edge of the root node, and marks the cache keys of filtered
// stretches.
constexpr uint32_t kNone = UINT32_MAX;

// Later steps use one index for both the ids and the syllables, so the two lists must be equally
// long.
bool usable(const CompositionPath& path) {
  return path.syllable_ids != nullptr && path.segmented != nullptr && !path.syllable_ids->empty() &&
         path.syllable_ids->size() == path.segmented->syllables.size();
}

// The words of one stretch of syllables.
struct SpanWords {
  bool found = false;  // longer stretches may have words too
  std::vector<Candidate> candidates;
  // In step with candidates: the same index means the same word.
  std::vector<int64_t> scores;
};

// One word in the lattice of a path.
struct SpanEdge {
  uint16_t end;
  int64_t score;
  const Candidate* word;
};

// The words that start at each position, one position after the other.
struct Lattice {
  std::vector<SpanEdge> edges;
  // The edges from position s run from first[s] up to, but not including, first[s + 1]. With 0, 3,
  // 5 the second position owns edges 3 and 4.
  std::vector<uint32_t> first;  // by start; one more for the end

  void clear(size_t positions) {
    edges.clear();
    first.assign(positions + 1, 0);
  }
};

// One way to reach a position. Following the parents back to the root gives its words in reverse.
struct CompositionNode {
  int64_t score;
  uint32_t parent;  // in the list of all nodes
  uint32_t edge;
  uint32_t serial;
  uint16_t words;
};

// The higher score wins, then fewer words, then the node made earlier. Serials differ within a
// search, so the order is the same on each run.
bool ranks_before(const CompositionNode& a, const CompositionNode& b) {
  if (a.score != b.score) return a.score > b.score;
  return a.words != b.words ? a.words < b.words : a.serial < b.serial;
}

// One call of `compose`.
class Composition {
 public:
  Composition(const Dict& dict, const std::string& input, const QueryDeadline& deadline,
              const CompositionLimits& limits, CompositionStats* stats, SpanScorer* scorer,
              const AuxConstraint* aux)
      : dict_(dict),
        input_(input),
        deadline_(deadline),
        limits_(limits),
        stats_(*stats),
        scorer_(scorer),
        aux_(aux != nullptr && aux->table != nullptr && !aux->code.empty() ? aux : nullptr),
        one_syllable_(input.find('\'') == std::string::npos && is_syllable(input)) {
    stats_ = {};
  }

  // False when no further path can be composed.
  bool add(const CompositionPath& path);
  std::vector<Candidate> finish(size_t count);

 private:
  bool is_syllable(std::string_view text) const {
    return dict_.syllable_to_id(text) != Dict::kUnknownSyllable;
  }
  bool lookup_stopped() const { return lookups_.truncated || lookups_.deadline_hit; }
  // Also notes in the stats that the answer may be incomplete.
  bool out_of_time() {
    if (!deadline_.passed()) return false;
    stats_.deadline_hit = stats_.truncated = true;
    return true;
  }

  bool prepare_scorer(const CompositionPath& path);
  void mark_ambiguous_boundaries(const CompositionPath& path);
  const SpanWords& words_of(const CompositionPath& path, size_t begin, size_t end);
  void build_lattice(const CompositionPath& path);
  bool add_words(const CompositionPath& path, size_t begin, size_t end, const SpanWords& words);
  bool decode_lattice(const CompositionPath& path);
  bool decode_sequentially(const CompositionPath& path);
  bool wanted(const CompositionPath& path, uint16_t words, int64_t score) const;
  void offer(const CompositionPath& path, const std::vector<const Candidate*>& words,
             int64_t score);

  const Dict& dict_;
  const std::string& input_;
  QueryDeadline deadline_;  // moves by the time that the model takes
  const CompositionLimits& limits_;
  CompositionStats& stats_;
  SpanScorer* const scorer_;
  const AuxConstraint* const aux_;
  // Where the dictionary knows "xian" as a syllable, that input sets this, but "xi'an" does not,
  // because of the apostrophe.
  const bool one_syllable_;

  SpanLookupStats lookups_;
  // A deque, since the cache and the lattice edges keep pointers to its elements, and appending
  // must not move them.
  std::deque<SpanWords> spans_;
  std::unordered_map<std::u32string, const SpanWords*> known_spans_;
  std::vector<uint32_t> ambiguous_;  // boundaries up to this one
  Lattice lattice_;
  std::vector<CompositionNode> nodes_;
  std::vector<ComposedResult> pool_;
  uint32_t offered_ = 0;
};

bool Composition::prepare_scorer(const CompositionPath& path) {
  if (scorer_ == nullptr) return true;
  const auto before = QueryDeadline::Clock::now();
  const bool prepared = scorer_->prepare(path, input_);
  // Time spent preparing the model is given back: if it takes 5 ms, the deadline moves 5 ms later,
  // so lookups and search keep their share.
  if (deadline_.enabled) deadline_.expires_at += QueryDeadline::Clock::now() - before;
  return prepared;
}

void Composition::mark_ambiguous_boundaries(const CompositionPath& path) {
  const auto& syllables = path.segmented->syllables;
  const bool has_spans = path.spans != nullptr && path.spans->size() == syllables.size();
  // A running count. Boundary i lies before syllable i, so for xi, an, ni, with "xian" a syllable
  // and "anni" none, entries 1 and 2 both hold 1.
  ambiguous_.assign(syllables.size() + 1, 0);
  size_t position = 0;
  for (size_t i = 1; i < syllables.size(); ++i) {
    bool parted = false;  // by an apostrophe
    if (has_spans) {
      // For "xi'an" with spans of 3 and 2 bytes the position becomes 3, and the byte before it is
      // the apostrophe. The user parted these syllables, so it costs nothing.
      position += (*path.spans)[i - 1];
      parted = position > 0 && position < input_.size() && input_[position - 1] == '\'';
    }
    const bool ambiguous =
        !path.repeated && !parted && is_syllable(syllables[i - 1] + syllables[i]);
    ambiguous_[i] = ambiguous_[i - 1] + (ambiguous ? 1 : 0);
  }
}

const SpanWords& Composition::words_of(const CompositionPath& path, size_t begin, size_t end) {
  const std::vector<uint32_t>& ids = *path.syllable_ids;
  // The shape code is matched only against words that end at the last syllable.
  const bool filtered = aux_ != nullptr && end == ids.size();
  std::u32string key(ids.begin() + begin, ids.begin() + end);
  // The same syllables can also occur inside another path, unfiltered. The extra element keeps the
  // two lists apart in the cache.
  if (filtered) key.push_back(kNone);
  const auto [known, added] = known_spans_.try_emplace(std::move(key), nullptr);
  if (!added) return *known->second;

  SpanWords& words = spans_.emplace_back();
  known->second = &words;
  SpanLookupLimits limits{limits_.max_queries, limits_.max_scans, limits_.max_edges,
                          limits_.per_span};
  // Looks deeper than usual, since the word that the shape code picks may be far down. add_words
  // cuts the survivors back to per_span.
  if (filtered) limits.per_span = std::max(limits.per_span, kAuxWordsPerSpan);
  words.found =
      dict_.lookup_exact_span(ids, begin, end, limits, deadline_, &words.candidates, &lookups_);
  if (filtered) {
    std::erase_if(words.candidates, [this](const Candidate& word) {
      return !aux_->table->match(word.text, aux_->code, aux_->scheme, AuxMatchMode::last).matched;
    });
  }
  // Scored after the filter, so that the scores line up with the words that are left.
  for (const Candidate& word : words.candidates) words.scores.push_back(word_score(word.weight));
  return words;
}

// False when the path's words are used up.
bool Composition::add_words(const CompositionPath& path, size_t begin, size_t end,
                            const SpanWords& words) {
  const bool filtered = aux_ != nullptr && end == path.syllable_ids->size();
  // Counts the boundary where the word begins and those inside it, not the one where it ends. Each
  // boundary is thus charged once in a sentence, however the sentence is split.
  const int64_t boundaries = ambiguous_[end - 1] - (begin == 0 ? 0 : ambiguous_[begin - 1]);
  for (size_t i = 0; i < words.candidates.size(); ++i) {
    const Candidate& word = words.candidates[i];
    // With a ratio of 10 and a first word of weight 1000, a word of 100 stays and one of 99 is
    // dropped. The product is taken in 64 bits so that it cannot overflow.
    const bool much_rarer =
        limits_.weight_ratio != 0 &&
        int64_t{word.weight} * limits_.weight_ratio < words.candidates[0].weight;
    // The first word is exempt. Stopping here also drops all words behind this one.
    if (i > 0 && (path.repeated || much_rarer)) break;
    if (filtered && i >= limits_.per_span) break;
    // stats_.edges holds the edges of earlier paths only; this path's are added once its lattice
    // is built.
    if (stats_.edges + lattice_.edges.size() >= limits_.max_edges) {
      stats_.truncated = true;
      return false;
    }
    int64_t score = words.scores[i] - boundaries * kAmbiguousBoundary;
    if (scorer_ != nullptr && !scorer_->sequential()) {
      double ln_p = 0;
      // A word that the scorer gives no score gets no edge.
      if (!scorer_->score(word.text, begin, end, &ln_p)) continue;
      // Brings the model's logarithm to thousandths and adds the weighted dictionary score. With
      // ln_p -2.5, a weight of 0.1 and a score of -15000, that is -2500 - 1500 = -4000.
      score = std::llround(ln_p * 1000 + scorer_->word_weight() * static_cast<double>(score));
    }
    lattice_.edges.push_back({static_cast<uint16_t>(end), score, &word});
  }
  return true;
}

void Composition::build_lattice(const CompositionPath& path) {
  const size_t count = path.syllable_ids->size();
  lattice_.clear(count);
  bool more = true;
  for (size_t begin = 0; begin < count; ++begin) {
    // Set for later positions too when the words are used up, which leaves them with empty but
    // valid ranges.
    lattice_.first[begin] = static_cast<uint32_t>(lattice_.edges.size());
    const size_t last = path.repeated ? begin + 1 : count;
    for (size_t end = begin + 1; more && end <= last; ++end) {
      const SpanWords& words = words_of(path, begin, end);
      if (words.found) more = add_words(path, begin, end, words);
      // Words from the lookup that hit a limit are still used; only further lookups stop.
      more = more && !lookup_stopped();
      if (!words.found) break;
    }
  }
  lattice_.first[count] = static_cast<uint32_t>(lattice_.edges.size());
  stats_.edges += static_cast<uint32_t>(lattice_.edges.size());
}

// Whether the pool would take such a sentence, whatever its text.
bool Composition::wanted(const CompositionPath& path, uint16_t words, int64_t score) const {
  if (pool_.size() < limits_.sentence_pool) return true;
  // Carries the serial that offer would give it, so ties are judged as they would be in the pool.
  const ComposedResult result{{}, path.repeated, path.ordinal, words, score, offered_ + 1};
  return std::any_of(pool_.begin(), pool_.end(), [&result](const ComposedResult& known) {
    return result_better(result, known);
  });
}

void Composition::offer(const CompositionPath& path, const std::vector<const Candidate*>& words,
                        int64_t score) {
  ComposedResult result;
  Candidate& sentence = result.candidate;
  sentence.weight = std::numeric_limits<int32_t>::max();
  for (const Candidate* word : words) {
    sentence.text += word->text;
    // A sentence weighs as much as its rarest word.
    sentence.weight = std::min(sentence.weight, word->weight);
  }
  sentence.code = path.code != nullptr ? *path.code : input_;
  if (path.code != nullptr) sentence.input_code = *path.code;
  sentence.syllables = join_syllables(path.segmented->syllables);
  sentence.score = sentence_score(score);
  sentence.kind = kSentence;
  // A sequential scorer's value is kept below zero: a score of 0 is stored as -1.
  sentence.model_value =
      scorer_ != nullptr && scorer_->sequential() ? std::min<int64_t>(score, -1) : score;
  result.repeated = path.repeated;
  result.ordinal = path.ordinal;
  result.words = static_cast<uint16_t>(words.size());
  result.score = score;
  result.serial = ++offered_;
  offer_result(&pool_, std::move(result), limits_.sentence_pool);
}

// False when it ended early.
bool Composition::decode_lattice(const CompositionPath& path) {
  const size_t count = path.syllable_ids->size();
  if (stats_.states >= limits_.max_states) {
    stats_.truncated = true;
    return false;
  }
  // Paths share the limit on states; this one gets what earlier ones left.
  const size_t most_nodes = limits_.max_states - stats_.states;

  // The nodes of a position; once there are enough of them, also as a heap with the
  // worst on top.
  struct Position {
    std::vector<uint32_t> nodes;
    std::vector<uint32_t> heap;
    int64_t least = std::numeric_limits<int64_t>::lowest();  // score of the worst, once full
  };
  std::vector<Position> positions(count + 1);
  nodes_.assign(1, {0, kNone, kNone, 0, 0});
  positions[0].nodes.push_back(0);
  const auto better = [this](uint32_t a, uint32_t b) { return ranks_before(nodes_[a], nodes_[b]); };

  bool complete = true;
  uint32_t expansions = 0;
  // Edges only lead forward, so all ways to a position are known by the time it is expanded.
  for (size_t start = 0; start < count && complete; ++start) {
    const auto& from = positions[start].nodes;
    for (size_t i = 0; i < from.size() && complete; ++i) {
      // A copy, because adding nodes below may move the whole list.
      const CompositionNode parent = nodes_[from[i]];
      for (uint32_t edge = lattice_.first[start]; edge < lattice_.first[start + 1]; ++edge) {
        // The clock is read only at every 64th expansion.
        if (expansions != 0 && expansions % 64 == 0 && out_of_time()) {
          complete = false;
          break;
        }
        const SpanEdge& word = lattice_.edges[edge];
        Position& to = positions[word.end];
        const CompositionNode next{parent.score + word.score, from[i], edge, ++expansions,
                                   static_cast<uint16_t>(parent.words + 1)};
        // An equal score goes on, since fewer words may still decide for it.
        if (next.score < to.least) continue;
        if (to.nodes.size() < limits_.states_per_position) {
          if (nodes_.size() >= most_nodes) {
            stats_.truncated = true;
            complete = false;
            break;
          }
          to.nodes.push_back(static_cast<uint32_t>(nodes_.size()));
          nodes_.push_back(next);
          // The heap is made only once the position is full; until then nothing has to be pushed
          // out.
          if (to.nodes.size() == limits_.states_per_position) {
            to.heap = to.nodes;
            std::make_heap(to.heap.begin(), to.heap.end(), better);
            to.least = nodes_[to.heap.front()].score;
          }
        } else if (!to.heap.empty() && ranks_before(next, nodes_[to.heap.front()])) {
          std::pop_heap(to.heap.begin(), to.heap.end(), better);
          // Overwrites the worst node in place. No node has it as parent yet, because its position
          // is expanded later, so no route breaks.
          nodes_[to.heap.back()] = next;
          std::push_heap(to.heap.begin(), to.heap.end(), better);
          to.least = nodes_[to.heap.front()].score;
        }
      }
    }
  }
  stats_.states += static_cast<uint32_t>(nodes_.size());

  // After an early stop this still holds the routes that reached the end, and they are offered
  // too.
  std::vector<uint32_t>& ends = positions[count].nodes;
  std::sort(ends.begin(), ends.end(), better);
  std::vector<const Candidate*> words;
  for (const uint32_t end : ends) {
    // A single word over all syllables comes straight from the dictionary and is not a composed
    // sentence.
    if (nodes_[end].words < 2) continue;
    // The next ones are worse still.
    if (!wanted(path, nodes_[end].words, nodes_[end].score - path.penalty)) break;
    words.clear();
    for (uint32_t node = end; nodes_[node].parent != kNone; node = nodes_[node].parent) {
      words.push_back(lattice_.edges[nodes_[node].edge].word);
    }
    std::reverse(words.begin(), words.end());
    offer(path, words, nodes_[end].score - path.penalty);
  }
  return complete;
}

bool Composition::decode_sequentially(const CompositionPath& path) {
  const size_t count = path.syllable_ids->size();
  SequentialLattice lattice(count);
  for (size_t start = 0; start < count; ++start) {
    for (uint32_t edge = lattice_.first[start]; edge < lattice_.first[start + 1]; ++edge) {
      // Keeps the order of the edges, so the indices in the returned paths find their words in
      // this lattice.
      lattice[start].push_back(
          {lattice_.edges[edge].end, lattice_.edges[edge].score, lattice_.edges[edge].word});
    }
  }
  bool deadline_hit = false;
  const auto sentences = sequential_compose(count, lattice, nullptr, *scorer_,
                                            limits_.sentence_pool, deadline_, &deadline_hit);
  if (deadline_hit) stats_.truncated = stats_.deadline_hit = true;
  for (const SequentialPath& sentence : sentences) {
    if (sentence.words.size() < 2) continue;
    std::vector<const Candidate*> words;
    for (const auto& [start, edge] : sentence.words) {
      words.push_back(lattice[start][edge].candidate);
    }
    offer(path, words, sentence.total - path.penalty);
  }
  return !deadline_hit;
}

// True also for a path that is skipped, as the next one may still work. False ends the whole
// composition.
bool Composition::add(const CompositionPath& path) {
  if (!usable(path)) return true;
  if (out_of_time()) return false;
  uint32_t& admitted = path.repeated ? stats_.repeat_paths : stats_.paths;
  if (admitted >= (path.repeated ? limits_.max_repeat_paths : limits_.max_paths)) return true;
  // Counted before the checks below, so a path that the scorer refuses still uses up its place.
  ++admitted;
  if (path.syllable_ids->size() > kMaxSyllables) {
    stats_.truncated = true;
    return true;
  }
  if (!prepare_scorer(path)) return true;
  if (stats_.edges >= limits_.max_edges) {
    stats_.truncated = true;
    return false;
  }
  // What is one syllable is not composed of several.
  if (one_syllable_ && !path.repeated) return true;
  mark_ambiguous_boundaries(path);
  build_lattice(path);
  const bool complete = scorer_ != nullptr && scorer_->sequential() ? decode_sequentially(path)
                                                                    : decode_lattice(path);
  // What this path gave is already in the pool, even when a stopped lookup makes it the last.
  return complete && !lookup_stopped();
}

std::vector<Candidate> Composition::finish(size_t count) {
  stats_.queries = lookups_.queries;
  stats_.scans = lookups_.scans;
  stats_.truncated = stats_.truncated || lookup_stopped();
  stats_.deadline_hit = stats_.deadline_hit || lookups_.deadline_hit;
  // Moves the pool out, so nothing can be added or ranked afterwards.
  std::vector<Candidate> sentences = select_results(std::move(pool_), count, limits_);
  stats_.candidates = static_cast<uint32_t>(sentences.size());
  return sentences;
}

}  // namespace

int64_t word_score(int32_t weight) {
  // The logarithms of 10^8 and 10^6: what a word counts against, and what it costs.
  constexpr double kAllWords = 18.420680743952367;
  constexpr double kWordPrice = 13.815510557964274;
  // Weights below 0 count as 0, and the added 1 keeps the logarithm defined. Weight 0 gives -32236
  // and weight 99 gives -27631. The price falls on each word, so splitting into more words costs
  // more.
  return std::llround((std::log(std::max(weight, 0) + 1.0) - kAllWords - kWordPrice) * 1000);
}

int32_t sentence_score(int64_t score) {
  constexpr int64_t kHighest = 49'999'999;
  constexpr int64_t kRange = 4'999'999;
  // A score of -30000 costs 600000 and gives 49399999. Scores above 0 cost nothing, and from
  // -250000 down all end at 45000000.
  const int64_t price = -std::clamp<int64_t>(score, -kRange, 0) * 20;
  return static_cast<int32_t>(kHighest - std::min(price, kRange));
}

std::string join_syllables(const std::vector<std::string>& syllables) {
  std::string reading;
  for (const std::string& syllable : syllables) {
    if (!reading.empty()) reading += ':';
    reading += syllable;
  }
  return reading;
}

std::vector<Candidate> PinyinComposer::compose(const std::string& input,
                                               const std::vector<CompositionPath>& paths,
                                               size_t count, QueryDeadline deadline,
                                               const CompositionLimits& limits,
                                               CompositionStats* stats, SpanScorer* scorer,
                                               const AuxConstraint* aux) const {
  Composition composition(*dict_, input, deadline, limits, stats, scorer, aux);
  const size_t wanted = std::min<size_t>(count, limits.max_sentences);
  // The stats are already cleared by the constructor, so the caller sees zeros and not the numbers
  // of an earlier call.
  if (wanted == 0 || limits.sentence_pool == 0) return {};
  for (const CompositionPath& path : paths) {
    // Stopping early loses nothing found so far: finish ranks whatever the pool holds.
    if (!composition.add(path)) break;
  }
  return composition.finish(wanted);
}

}  // namespace mivora
