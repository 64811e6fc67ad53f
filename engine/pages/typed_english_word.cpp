/*
 * Offers words for the letters typed in English mode and learns from the one that is committed.
 * `offer` puts the typed letters first, then pool words ordered by a plugin or the built-in
 * ranking, and `page` cuts slices from that stored list. `corrections_` remembers which
 * corrections were offered, so `learn` can tell a chosen correction from other text. It outlives
 * `end` and is replaced by the next `offer`.
 */
#include "engine/pages/typed_english_word.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/english/english_learning.h"
#include "engine/english/english_lexicon.h"
#include "engine/english/english_pool.h"
#include "engine/pages/english_entries.h"
#include "platform/ascii.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

using kolva::platform::ascii_lower;

// Gives `words.size()` when the text is missing, which callers test as a place out of range.
size_t place_of(const std::vector<EnglishWord>& words, const std::string& text) {
  return std::find_if(words.begin(), words.end(),
                      [&](const EnglishWord& word) { return word.text == text; }) -
         words.begin();
}

// `to` is a place in the list after the word has been taken out. The callers here only move words
// forward, where that makes no difference.
void move_word(std::vector<EnglishWord>* words, size_t from, size_t to) {
  EnglishWord word = std::move((*words)[from]);
  words->erase(words->begin() + from);
  words->insert(words->begin() + to, std::move(word));
}

// Ranking sees one correction; the others follow it afterwards.
std::vector<EnglishWord> take_further_corrections(std::vector<EnglishWord>* words) {
  // Order is kept in both lists. With B and D as corrections, a, B, c, D leaves a, B, c for the
  // ranking and hands back D.
  std::vector<EnglishWord> taken;
  std::vector<EnglishWord> kept;
  bool any = false;
  for (EnglishWord& word : *words) {
    std::vector<EnglishWord>& list = word.corrected && any ? taken : kept;
    any |= word.corrected;
    list.push_back(std::move(word));
  }
  *words = std::move(kept);
  return taken;
}

// The taken corrections follow the remaining one wherever the ranking put it: c, B, a becomes c,
// B, D, a. Without a correction in the list they go to the end.
void put_behind_correction(std::vector<EnglishWord> corrections, std::vector<EnglishWord>* words) {
  auto place = std::find_if(words->begin(), words->end(),
                            [](const EnglishWord& word) { return word.corrected; });
  if (place != words->end()) ++place;
  words->insert(place, std::make_move_iterator(corrections.begin()),
                std::make_move_iterator(corrections.end()));
}

}  // namespace

void TypedEnglishWord::offer(const CompositionState& state) {
  active_ = true;
  plugins_.rank_page_memory.forget_query();
  const Config& settings = setup_.runtime->config;
  const std::string typed = state.input;
  // At least two pages are offered: a page size of 5 with `max_candidates` 8 gives 10. The typed
  // letters count towards this limit.
  const size_t limit = std::max(2 * std::max(settings.page_size, 1), settings.vexa.max_candidates);
  entries_ = {make_english_entry(typed, typed, 0)};
  corrections_.clear();

  if (const std::shared_ptr<const EnglishLexicon> lexicon = EnglishLexicon::shared()) {
    const std::shared_ptr<EnglishLearning> learning =
        settings.candidate_learning ? EnglishLearning::shared() : nullptr;
    EnglishPool pool = build_english_pool(*lexicon, learning.get(), typed, settings.english,
                                          static_cast<int32_t>(limit));
    std::vector<EnglishWord>& words = pool.words;
    // Chosen before for these letters, so it comes first whatever the ranking says.
    const std::string& preferred = pool.preferred_correction;
    if (words.size() > limit) {
      // The preferred correction must survive the cut. With a limit of 10 and the word at place
      // 14, it moves to place 9, the last that is kept. A missing word yields a place equal to the
      // size and moves nothing.
      const size_t place = preferred.empty() ? 0 : place_of(words, preferred);
      if (place >= limit && place < words.size()) move_word(&words, place, limit - 1);
      words.resize(limit);
    }

    // The further corrections are set aside before ranking and put back after it, so the ranking
    // cannot scatter them.
    std::vector<EnglishWord> corrections = take_further_corrections(&words);
    const bool by_plugin = plugin_chosen(settings, ModelScenario::rank);
    const bool ranked = by_plugin ? plugins_.rank_english_with_plugin(state, words)
                                  : VexaRerank::instance().apply_english(
                                        settings, memory_.vexa_context(state), typed, words);
    put_behind_correction(std::move(corrections), &words);

    // This runs after ranking and merging, since either could put another word in front of the
    // preferred one.
    const size_t place = preferred.empty() ? words.size() : place_of(words, preferred);
    const bool preferred_leads = place < words.size();
    if (preferred_leads) move_word(&words, place, 0);
    // The first word is recommended only for a reason: an earlier choice, a ranking that took
    // effect, or being a correction. Otherwise no entry is marked.
    const bool leads = !words.empty() && (preferred_leads || ranked || words.front().corrected);
    const auto recommend = [&](CandidateEntry* entry) {
      entry->candidate.recommended = true;
      entry->candidate.recommended_by_plugin = by_plugin && ranked && !preferred_leads;
    };
    // The loop below skips the typed text because it is already the first entry, so a leading word
    // equal to it passes its mark to that entry here.
    if (leads && words.front().text == typed) recommend(&entries_.front());

    int corrected = 0;
    for (const EnglishWord& word : words) {
      if (entries_.size() >= limit) break;
      if (word.text == typed) continue;
      if (word.corrected) {
        // Corrections beyond the configured count are skipped, but the loop goes on, as
        // completions may still follow. Only corrections that are shown enter `corrections_`.
        if (corrected == settings.english.correction_count) continue;
        ++corrected;
        corrections_.push_back(word.text);
      }
      entries_.push_back(make_english_entry(word.text, typed, word.frequency));
      if (leads && &word == &words.front()) recommend(&entries_.back());
    }
  }
}

TranslationResult TypedEnglishWord::page(int offset, int page) const {
  const int32_t total = count();
  const int32_t start = std::clamp(offset, 0, total);
  TranslationResult result;
  result.page = page;
  result.offset = offset;
  result.page_size = std::max(setup_.runtime->config.page_size, 1);
  // Taking the smaller of page size and remaining entries keeps the end inside the list: 12
  // entries, offset 10 and page size 5 end at 12 and report exhausted.
  const int32_t end = start + std::min(result.page_size, total - start);
  result.entries.assign(entries_.begin() + start, entries_.begin() + end);
  result.extent = {total, end < total ? ExtentState::has_more : ExtentState::exhausted};
  result.highlight = 0;
  return result;
}

void TypedEnglishWord::learn(const std::string& typed, const std::string& text) const {
  if (!setup_.runtime || !setup_.runtime->config.candidate_learning || memory_.private_input()) {
    return;
  }
  const std::shared_ptr<EnglishLearning> learning = EnglishLearning::shared();
  const std::shared_ptr<const EnglishLexicon> lexicon = EnglishLexicon::shared();
  if (!learning || !lexicon) return;
  // Case is ignored here, so committing Hello for hello counts as keeping the word and not as a
  // correction.
  if (ascii_lower(text) == ascii_lower(typed)) {
    learning->record_kept(text,
                          english_common_word(*lexicon, text, setup_.runtime->config.english));
    return;
  }
  // Text that was not offered as a correction teaches nothing, so committing a completion ends
  // here.
  if (std::find(corrections_.begin(), corrections_.end(), text) == corrections_.end()) return;
  for (const EnglishWord& known : lexicon->lookup(text, 4, 0, true)) {
    // The lexicon's own spelling is recorded, and only for the first exact match.
    if (!known.exact || ascii_lower(known.text) != ascii_lower(text)) continue;
    learning->record_correction(typed, known.text);
    return;
  }
}

}  // namespace mivora
