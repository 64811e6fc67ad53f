/*
 * Works out how the typed letters could spell each sentence that a plugin proposes, and drops
 * those they cannot spell. One syllable graph is built for the input and one reader serves all the
 * sentences, so its cache of character checks carries over while its table of cells starts afresh.
 * Each sentence is split into characters and matched against paths through the graph that use up
 * the whole input. Surviving sentences keep the plugin's order and scores.
 */
#include "engine/pages/plugin_sentences.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <map>
#include <unordered_set>
#include <utility>

#include "platform/characters.h"

namespace mivora {
namespace {

constexpr size_t kMostCharacters = 64;

// Empty for a text that is not valid UTF-8 or too long.
std::vector<std::string_view> split_characters(std::string_view text) {
  std::vector<std::string_view> characters;
  for (size_t pos = 0; pos < text.size();) {
    const size_t start = pos;
    // A broken byte decodes to U+FFFD after a step of one byte. A real U+FFFD in the text takes
    // three bytes, so it passes.
    const bool replaced = utf8_code_point_at(text, &pos) == 0xFFFD && pos == start + 1;
    if (replaced || characters.size() == kMostCharacters) return {};
    characters.push_back(text.substr(start, pos - start));
  }
  return characters;
}

// Finds the best way to spell a sentence: cell (k, j) is the cheapest way to read
// the first k characters from the first j typed bytes.
class SentenceReader {
 public:
  SentenceReader(const SyllableGraph& graph, const CharacterCheck& check, const std::string& input,
                 char erhua_key)
      : graph_(graph), check_(check), input_(input), erhua_key_(erhua_key) {}

  // Empty when the letters cannot spell it.
  std::string read(const std::vector<std::string_view>& characters) {
    const size_t count = characters.size();
    const size_t end = input_.size();
    // One row for each number of characters read, from 0 to count, and one column for each number
    // of bytes, from 0 to end. Clearing it keeps paths of the previous sentence out.
    cells_.assign((count + 1) * (end + 1), {});
    cell(0, 0).cost = 0;
    for (size_t k = 0; k < count; ++k) {
      const bool last = k + 1 == count;
      for (size_t j = 0; j < end; ++j) {
        const uint32_t cost = cell(k, j).cost;
        if (cost == kUnreachable) continue;
        for (const SyllableEdge& edge : graph_.from(j)) {
          // A completion stands for a syllable that is not typed to its end, so it may serve only
          // the last character at the end of the input: "nih" can give "ni:hao".
          if (edge.kind == kCompletion && !(last && edge.end == end)) continue;
          // The kind of an edge is also its cost, so changing the values of the kinds changes
          // which reading wins.
          const uint32_t reached = cost + edge.kind;
          Cell& next = cell(k + 1, edge.end);
          // The cost is compared first, which spares a character check for edges that cannot win.
          // On a tie the path found earlier stays.
          if (reached < next.cost && fits(characters[k], edge.syllable)) {
            next = {reached, j, edge.syllable};
          }
        }
        // The erhua key spells a final 儿 at no extra cost, but not a sentence of 儿 alone. In
        // "huar'" the path for 花 ends at byte 3, and the key there gives "hua:er".
        if (last && count > 1 && characters[k] == "儿" && erhua_at(j) &&
            cost < cell(count, end).cost) {
          cell(count, end) = {cost, j, "er"};
        }
      }
    }
    return reading(count);
  }

 private:
  static constexpr uint32_t kUnreachable = std::numeric_limits<uint32_t>::max();

  struct Cell {
    uint32_t cost = kUnreachable;
    size_t from = 0;
    std::string_view syllable;  // that led here
  };

  Cell& cell(size_t characters, size_t bytes) {
    return cells_[characters * (input_.size() + 1) + bytes];
  }

  // A key of its own, with nothing but apostrophes behind it.
  bool erhua_at(size_t j) const {
    return erhua_key_ != 0 && input_[j] == erhua_key_ &&
           input_.find_first_not_of('\'', j + 1) == std::string::npos;
  }

  bool fits(std::string_view character, std::string_view syllable) {
    const auto [known, added] =
        known_.try_emplace({std::string(character), std::string(syllable)}, false);
    if (added) known->second = check_(character, syllable);
    return known->second;
  }

  std::string reading(size_t count) {
    std::string text;
    size_t bytes = input_.size();
    if (cell(count, bytes).cost == kUnreachable) return text;
    for (size_t k = count; k > 0; --k) {
      const Cell& step = cell(k, bytes);
      // The walk runs from the last character to the first, so each syllable goes in front: "hao",
      // then "ni:hao".
      text.insert(0, std::string(step.syllable) + (k == count ? "" : ":"));
      bytes = step.from;
    }
    return text;
  }

  // The reader borrows the graph, the check and the input, and its cells hold views of the graph's
  // syllables; all of them must outlive it.
  const SyllableGraph& graph_;
  const CharacterCheck& check_;
  const std::string& input_;
  const char erhua_key_;
  std::vector<Cell> cells_;
  std::map<std::pair<std::string, std::string>, bool> known_;
};

}  // namespace

std::vector<ReadSentence> read_plugin_sentences(const PinyinResourceSet& resources,
                                                const PinyinQueryPolicy& policy,
                                                const CharacterCheck& check,
                                                const std::string& input,
                                                const std::vector<PluginSentence>& sentences) {
  std::vector<ReadSentence> read;
  if (input.empty() || sentences.empty() || !check) return read;
  const SyllableGraph graph = resources.syllable_graph(input, policy);
  if (graph.empty()) return read;

  SentenceReader reader(graph, check, input, resources.syllabifier().erhua_key());
  std::unordered_set<std::string_view> seen;
  for (const PluginSentence& sentence : sentences) {
    const std::vector<std::string_view> characters = split_characters(sentence.text);
    // Texts that are empty, unreadable or longer in characters than the input in bytes are dropped
    // before the search. For repeated texts the first one counts, with its score.
    if (characters.empty() || characters.size() > input.size() ||
        !seen.insert(sentence.text).second) {
      continue;
    }
    std::string reading = reader.read(characters);
    if (!reading.empty()) {
      read.push_back({sentence.text, std::move(reading), sentence.score});
    }
  }
  return read;
}

}  // namespace mivora
