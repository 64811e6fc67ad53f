/*
 * Finds at most one English word for letters typed as pinyin and asks for a place for it among the
 * candidates. The shared lexicon is tried first, then the words learned from the user; the result
 * is a request, and the page itself is not changed.
 */
#include "engine/pages/english_entries.h"

#include <algorithm>
#include <utility>

#include "engine/english/english_learning.h"
#include "engine/english/english_lexicon.h"
#include "engine/pages/page_entries.h"

namespace mivora {

CandidateEntry make_english_entry(const std::string& word, const std::string& typed,
                                  int32_t weight) {
  Candidate candidate;
  candidate.text = word;
  candidate.source = CandidateSource::english;
  // The entry consumes all of the typed letters, so choosing it leaves nothing to convert.
  candidate.code = candidate.input_code = typed;
  candidate.score = candidate.weight = weight;
  return make_text_candidate_entry(std::move(candidate), typed.size());
}

std::optional<SlotRequest> english_word_request(const std::string& input,
                                                const TranslationResult& page,
                                                const TypingSetup& setup) {
  const Config& settings = setup.runtime->config;
  const Config::EnglishConfig& english = settings.english;
  const int32_t offered = setup.method_for(CompositionScheme::pinyin).english_word;
  if (!english.mixed_in_chinese || static_cast<int64_t>(input.size()) < english.min_input ||
      !std::all_of(input.begin(), input.end(), [](char c) { return c >= 'a' && c <= 'z'; })) {
    return std::nullopt;
  }
  // A candidate for the whole input decides both whether the word is wanted and where it goes.
  const bool has_whole = std::any_of(
      page.entries.begin(), page.entries.end(),
      [&](const CandidateEntry& shown) { return selects_whole_input(shown, input.size()); });
  if (has_whole && offered == 2) return std::nullopt;

  std::string word;
  int32_t weight = 0;
  if (const std::shared_ptr<const EnglishLexicon> lexicon = EnglishLexicon::shared()) {
    const std::vector<EnglishWord> best = lexicon->lookup(input, 1, 0, true);
    // A word that merely begins with the letters is not taken.
    if (!best.empty() && best.front().exact) {
      word = best.front().text;
      weight = best.front().frequency;
    }
  }
  if (word.empty() && settings.candidate_learning) {
    const std::shared_ptr<EnglishLearning> learning = EnglishLearning::shared();
    // A learned word keeps weight 0.
    if (learning) word = learning->user_word(input);
  }
  if (word.empty()) return std::nullopt;
  return SlotRequest{
      .entry = make_english_entry(word, input, weight),
      .position = has_whole ? std::max(english.position_in_pinyin, 0) + 1 : 1,
      .priority = PlacementPriority::english_word,
  };
}

}  // namespace mivora
