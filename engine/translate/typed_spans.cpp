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

constexpr size_t kLongestSpan = 14;     // letters
constexpr int64_t kScoreMargin = 4605;  // ln 100: worse sentences are left out

constexpr size_t kMostSpans = 2048;  // remembered

struct Node {
  int64_t score = 0;
  uint16_t words = 0;
  const TypedWord* word = nullptr;
  uint32_t parent = 0;
};

bool ranks_before(const Node& a, const Node& b) {
  return a.score != b.score ? a.score > b.score : a.words < b.words;
}

struct Limits {
  int32_t words_asked = 32;  // of one span
  size_t words_kept = 12;
  uint16_t sentence_words = 6;
  size_t nodes = 16;             // of one position
  size_t single_characters = 2;  // that follow one node
};
constexpr Limits kScoredLimits{64, 64, 24, 32, 8};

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
  sentence.model_value = std::min<int64_t>(total, -1);
  sentence.score = sentence_score(total);
  return sentence;
}

struct SpanWord {
  size_t end;
  const TypedWord* word;
};

void keep_best(size_t most, std::vector<TypedWord>* words) {
  std::stable_sort(words->begin(), words->end(),
                   [](const TypedWord& a, const TypedWord& b) { return a.score > b.score; });
  if (words->size() > most) words->resize(most);
}

// Keeps the best nodes of a position, and few that end in single characters after
// the same words, which would crowd out everything else.
void prune(const std::vector<Node>& nodes, const Limits& limits, std::vector<uint32_t>* position) {
  if (position->size() <= limits.nodes) return;
  std::stable_sort(position->begin(), position->end(),
                   [&](uint32_t a, uint32_t b) { return ranks_before(nodes[a], nodes[b]); });
  std::unordered_map<uint32_t, size_t> characters;
  size_t kept = 0;
  for (const uint32_t node : *position) {
    if (kept == limits.nodes) break;
    if (nodes[node].word->candidate.text.size() <= 4 &&
        ++characters[nodes[node].parent] > limits.single_characters) {
      continue;
    }
    (*position)[kept++] = node;
  }
  position->resize(kept);
}

}  // namespace

std::vector<TypedWord> PinyinTranslator::find_typed_words(const std::string& typed,
                                                          int32_t asked) const {
  std::vector<TypedWord> words;
  std::unordered_set<std::string_view> texts;
  IndexedFastResult found = lookup_indexed_fast(typed, asked, nullptr);
  for (const Candidate& candidate : found.candidates) {
    if (candidate.syllables.empty() || texts.contains(candidate.text)) continue;
    const int64_t score = pinyin_internal::typed_span_credibility(typed, candidate.syllables);
    if (score == std::numeric_limits<int64_t>::lowest()) continue;
    texts.insert(candidate.text);
    words.push_back({score + word_score(candidate.weight), candidate});
  }
  return words;
}

// Most stretches of the input were there before the last key.
const std::vector<TypedWord>& PinyinTranslator::typed_words(const std::string& typed) {
  const auto [known, added] = typed_words_.try_emplace(typed);
  if (added) {
    known->second = find_typed_words(typed, Limits{}.words_asked);
    keep_best(Limits{}.words_kept, &known->second);
  }
  return known->second;
}

std::vector<Candidate> PinyinTranslator::compose_typed_spans(
    const std::string& input, size_t max_results, const QueryBudget* budget, SpanScorer* scorer,
    const std::vector<size_t>* boundaries) {
  constexpr size_t kNoBoundary = SIZE_MAX;
  const size_t size = input.size();
  std::vector<Candidate> sentences;
  if (size == 0 || (scorer != nullptr && boundaries == nullptr)) return sentences;
  const Limits limits = scorer != nullptr ? kScoredLimits : Limits{};
  std::vector<size_t> boundary(size + 1, scorer != nullptr ? kNoBoundary : 0);
  if (scorer != nullptr) {
    for (size_t i = 0; i < boundaries->size(); ++i) boundary[(*boundaries)[i]] = i;
  }
  const QueryCacheVersions versions = query_cache_versions();
  if (!(versions == typed_words_versions_) || typed_words_.size() > kMostSpans) {
    typed_words_.clear();
    typed_words_versions_ = versions;
  }

  std::deque<std::vector<TypedWord>> scored;
  const auto scored_words = [&](size_t start, size_t end) -> const std::vector<TypedWord>& {
    std::vector<TypedWord>& words =
        scored.emplace_back(find_typed_words(input.substr(start, end - start), limits.words_asked));
    if (!scorer->sequential()) {
      std::erase_if(words, [&](TypedWord& word) {
        double ln_p = 0;
        if (!scorer->score(word.candidate.text, boundary[start], boundary[end], &ln_p)) return true;
        word.score =
            std::llround(ln_p * 1000 + scorer->word_weight() * static_cast<double>(word.score));
        return false;
      });
    }
    keep_best(limits.words_kept, &words);
    return words;
  };
  const auto words_from = [&](size_t start) {
    std::vector<SpanWord> words;
    for (size_t end = start + 1; end <= std::min(size, start + kLongestSpan); ++end) {
      if (end - start == size || boundary[start] == kNoBoundary || boundary[end] == kNoBoundary) {
        continue;
      }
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
    if (taken.insert(sentence.text).second) sentences.push_back(std::move(sentence));
  };
  std::vector<std::vector<SpanWord>> words(size);

  if (scorer != nullptr && scorer->sequential()) {
    SequentialLattice lattice(boundaries->size() - 1);
    for (size_t i = 0; i < lattice.size(); ++i) {
      const size_t start = (*boundaries)[i];
      words[start] = words_from(start);
      for (const SpanWord& word : words[start]) {
        lattice[i].push_back(
            {static_cast<uint16_t>(boundary[word.end]), word.word->score, &word.word->candidate});
      }
    }
    QueryDeadline deadline = budget != nullptr ? budget->deadline : QueryDeadline{};
    bool deadline_hit = false;
    const std::vector<SequentialPath> paths = sequential_compose(
        lattice.size(), lattice, nullptr, *scorer, 2 * max_results, deadline, &deadline_hit);
    int64_t best = std::numeric_limits<int64_t>::lowest();
    for (const SequentialPath& path : paths) {
      if (path.words.size() < 2) continue;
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
  std::vector<std::vector<uint32_t>> positions(size + 1);
  positions[0].push_back(0);
  for (size_t start = 0; start < size; ++start) {
    if (positions[start].empty()) continue;
    words[start] = words_from(start);
    for (const uint32_t parent : positions[start]) {
      if (nodes[parent].words == limits.sentence_words) continue;
      for (const SpanWord& word : words[start]) {
        positions[word.end].push_back(static_cast<uint32_t>(nodes.size()));
        nodes.push_back({nodes[parent].score + word.word->score,
                         static_cast<uint16_t>(nodes[parent].words + 1), word.word, parent});
      }
    }
    for (size_t later = start + 1; later <= size; ++later) {
      prune(nodes, limits, &positions[later]);
    }
  }

  std::vector<uint32_t>& ends = positions[size];
  std::erase_if(ends, [&nodes](uint32_t node) { return nodes[node].words < 2; });
  std::stable_sort(ends.begin(), ends.end(),
                   [&](uint32_t a, uint32_t b) { return ranks_before(nodes[a], nodes[b]); });
  for (const uint32_t end : ends) {
    if (sentences.size() == max_results || nodes[end].score < nodes[ends[0]].score - kScoreMargin) {
      break;
    }
    std::vector<const TypedWord*> sentence;
    for (uint32_t node = end; node != 0; node = nodes[node].parent) {
      sentence.push_back(nodes[node].word);
    }
    std::reverse(sentence.begin(), sentence.end());
    take(sentence, nodes[end].score);
  }
  return sentences;
}

}  // namespace mivora
