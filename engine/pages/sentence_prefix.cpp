/*
 * Builds a shorter candidate from a sentence by leaving out its last word and working out which
 * typed letters the remaining front covers. The text is cut at a character, the syllables at the
 * same index, and the input at a place where the syllable graph can spell the front before it and
 * the rest after it. Each of these steps can fail, and then there is no entry.
 */
#include "engine/pages/sentence_prefix.h"

#include <algorithm>
#include <set>
#include <span>
#include <string_view>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "platform/characters.h"

namespace mivora {
namespace {

using Syllables = std::span<const std::string>;

// `utf8_code_point_at` moves `pos` past one character, and the distance it moved gives the bytes
// to copy.
std::vector<std::string> split_characters(std::string_view text) {
  std::vector<std::string> characters;
  for (size_t pos = 0; pos < text.size();) {
    const size_t start = pos;
    utf8_code_point_at(text, &pos);
    characters.emplace_back(text.substr(start, pos - start));
  }
  return characters;
}

std::string join(std::span<const std::string> parts, std::string_view between) {
  std::string text;
  for (const std::string& part : parts) {
    if (!text.empty()) text += between;
    text += part;
  }
  return text;
}

// Where the letters from `start` on may end when they spell the syllables.
std::set<size_t> ends_of(const SyllableGraph& graph, size_t start, Syllables syllables,
                         size_t input_length) {
  // Follows all spellings at once, one syllable per round. With edges xi from 0 to 2 and an from 2
  // to 4, the syllables xi, an turn {0} into {2} and then {4}. Once no edge fits, the set is empty
  // and stays so.
  std::set<size_t> places = {start};
  for (const std::string& syllable : syllables) {
    std::set<size_t> next;
    for (const size_t place : places) {
      for (const SyllableEdge& edge : graph.from(place)) {
        // A completion stands for a syllable whose letters are not all typed, so it counts only
        // where the input ends and not in the middle.
        const bool unfinished = edge.kind == kCompletion && edge.end != input_length;
        if (edge.syllable == syllable && !unfinished) next.insert(edge.end);
      }
    }
    places = std::move(next);
  }
  return places;
}

// How many characters the last word of the sentence has.
size_t last_word_length(const Dict& dict, std::span<const std::string> characters,
                        Syllables syllables) {
  constexpr size_t kLongestWord = 4;
  constexpr int kMostWords = 64;
  // The caller guarantees at least three characters; with fewer than two the unsigned subtraction
  // would wrap. Two characters always stay in front: five characters are tried with a last word of
  // three, then two, while three characters skip the loop and lose just one.
  for (size_t length = std::min(characters.size() - 2, kLongestWord); length >= 2; --length) {
    const Syllables last = syllables.last(length);
    const std::string text = join(characters.last(length), "");
    const std::vector<Candidate> words =
        dict.lookup_by_syllables({last.begin(), last.end()}, kMostWords);
    // The lookup goes by sound and may return other words with the same syllables, so the text has
    // to be compared as well.
    if (std::any_of(words.begin(), words.end(),
                    [&text](const Candidate& word) { return word.text == text; })) {
      return length;
    }
  }
  return 1;
}

}  // namespace

std::optional<CandidateEntry> sentence_prefix_entry(const TypingSetup& setup,
                                                    const std::string& input,
                                                    const CandidateEntry& sentence) {
  const std::shared_ptr<const PinyinResourceSet> pinyin = setup.pinyin();
  if (!pinyin || sentence.candidate.syllables.empty()) return std::nullopt;
  const std::vector<std::string> characters = split_characters(sentence.candidate.text);
  const std::vector<std::string> syllables = split_syllables(sentence.candidate.syllables);
  // One index cuts both lists below, which works only with exactly one syllable per character.
  if (characters.size() < 3 || syllables.size() != characters.size()) return std::nullopt;

  const size_t kept =
      characters.size() - last_word_length(*setup.runtime->pinyin_dict, characters, syllables);
  const Syllables front = Syllables(syllables).first(kept);
  const Syllables rest = Syllables(syllables).subspan(kept);
  const SyllableGraph graph = pinyin->syllable_graph(input, setup.runtime->query_policy);
  const std::set<size_t> ends = ends_of(graph, 0, front, input.size());
  // The set is ordered, so the earliest fitting cut wins. For womenqu with the syllables wo, men,
  // qu, the front ends at 5 and qu must then reach 7, the end of the input. A cut at either edge
  // of the input is refused.
  const auto end = std::find_if(ends.begin(), ends.end(), [&](size_t place) {
    return place > 0 && place < input.size() &&
           ends_of(graph, place, rest, input.size()).contains(input.size());
  });
  if (end == ends.end()) return std::nullopt;

  Candidate candidate;
  candidate.text = join(std::span(characters).first(kept), "");
  candidate.syllables = join(front, ":");
  // `*end` counts positions in the raw input, so the cut is made before separators are taken out.
  candidate.code = without_separators(std::string_view(input).substr(0, *end));
  candidate.score = sentence.candidate.score;
  candidate.kind = kSentence;
  // Full pinyin is learned under the letters as they were typed.
  const std::string learned_under =
      setup.method_for(CompositionScheme::pinyin).fuzzy_pinyin ? std::string() : join(front, "");
  return make_text_candidate_entry(std::move(candidate), *end, learned_under);
}

}  // namespace mivora
