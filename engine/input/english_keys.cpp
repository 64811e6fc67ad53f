// English words typed in ASCII mode, with completions and corrections.

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/config/config.h"
#include "engine/english/english_learning.h"
#include "engine/english/english_lexicon.h"
#include "engine/english/english_pool.h"
#include "engine/input/auto_pair.h"
#include "engine/input/key_press.h"
#include "engine/pages/english_entries.h"
#include "platform/ascii.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

using kolva::platform::ascii_lower;

size_t place_of(const std::vector<EnglishWord>& words, const std::string& text) {
  return std::find_if(words.begin(), words.end(),
                      [&](const EnglishWord& word) { return word.text == text; }) -
         words.begin();
}

void move_word(std::vector<EnglishWord>* words, size_t from, size_t to) {
  EnglishWord word = std::move((*words)[from]);
  words->erase(words->begin() + from);
  words->insert(words->begin() + to, std::move(word));
}

// Ranking sees one correction; the others follow it afterwards.
std::vector<EnglishWord> take_further_corrections(std::vector<EnglishWord>* words) {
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

void put_behind_correction(std::vector<EnglishWord> corrections, std::vector<EnglishWord>* words) {
  auto place = std::find_if(words->begin(), words->end(),
                            [](const EnglishWord& word) { return word.corrected; });
  if (place != words->end()) ++place;
  words->insert(place, std::make_move_iterator(corrections.begin()),
                std::make_move_iterator(corrections.end()));
}

}  // namespace

Engine::Step Engine::process_english_key(const KeyEvent& key, const OutputOptions& options) {
  if (key.key_up || !runtime_state_) return {};
  if (composing()) {
    if (!english_active_) return {};
    return edit_english_word(key, options);
  }
  english_active_ = false;
  if (!is_letter_key(key.vk) || !english_word_mode || !config()->english.completion_in_ascii ||
      key.modifiers & kCapsLockModifier || !ascii_composer_.ascii_mode ||
      ascii_composer_.temporary || options.full_shape || !EnglishLexicon::shared()) {
    return {};
  }
  start_english(std::string(1, static_cast<char>(normalize_ascii_key(key) & 0x7F)), 1);
  return english_active_ ? Step(ProcessResult::accepted) : Step();
}

ProcessResult Engine::edit_english_word(const KeyEvent& key, const OutputOptions& options) {
  const std::string typed = context_.composition.input;
  const CandidateEntry* highlighted = context_.candidate_entry(context_.translation.highlight);
  if (!highlighted) highlighted = context_.candidate_entry(0);
  const std::string word = highlighted ? highlighted->candidate.text : typed;
  const char c = static_cast<char>(normalize_ascii_key(key) & 0x7F);

  if (is_letter_key(key.vk)) {
    if (c && context_.insert_preedit(c)) refresh_english_candidates();
    return ProcessResult::accepted;
  }
  if (is_cycle_key(key)) {
    context_.cycle_highlight(key.modifiers & kShiftModifier);
    return ProcessResult::accepted;
  }
  switch (key.vk) {
    case kVkBack:
    case kVkDelete:
      if (key.vk == kVkBack) {
        context_.erase_preedit_before_cursor();
      } else {
        context_.erase_preedit_at_cursor();
      }
      if (composing()) {
        refresh_english_candidates();
        return ProcessResult::accepted;
      }
      [[fallthrough]];
    case kVkEscape:
      reset_composition_state();
      english_active_ = false;
      return ProcessResult::accepted;
    case kVkReturn:
      return choose_english_word(typed, english_auto_space());
    case kVkSpace:
      return choose_english_word(word, " ");
    case kVkEnd:
    case kVkHome:
    case kVkLeft:
    case kVkRight:
      context_.edit_preedit(key);
      return ProcessResult::accepted;
    case kVkDown:
      context_.move_to_next_candidate();
      follow_english_navigation();
      return ProcessResult::accepted;
    case kVkUp:
      context_.move_to_previous_candidate();
      follow_english_navigation();
      return ProcessResult::accepted;
    case kVkPageDown:
      context_.request_next_page();
      follow_english_navigation();
      return ProcessResult::accepted;
    case kVkPageUp:
      context_.request_previous_page(false);
      follow_english_navigation();
      return ProcessResult::accepted;
    default:
      break;
  }
  const int digit = digit_index(key.vk);
  if (digit >= 0 && !(key.modifiers & kShiftModifier) &&
      digit < context_.selectable_candidate_count()) {
    return choose_english_word(std::string(context_.candidate(digit)->text), english_auto_space());
  }
  if (!c) return ProcessResult::accepted;

  const std::string& kept = is_ascii_digit(c) ? typed : word;
  const std::string mark(1, c);
  if (options.auto_pair && options.caret.readable) {
    if (const std::optional<AutoPair> pair = auto_pair(mark, {}, true, options.caret.after)) {
      caret_shift = pair->caret_move;
      return choose_english_word(kept, pair->opening + pair->closing);
    }
  }
  return choose_english_word(kept, mark);
}

ProcessResult Engine::choose_english_word(const std::string& word, const std::string& behind) {
  learn_english_commit(context_.composition.input, word);
  return commit_english(word + behind);
}

void Engine::learn_english_commit(const std::string& typed, const std::string& text) {
  if (!runtime_state_ || !runtime_state_->config.candidate_learning || private_input_) return;
  const std::shared_ptr<EnglishLearning> learning = EnglishLearning::shared();
  const std::shared_ptr<const EnglishLexicon> lexicon = EnglishLexicon::shared();
  if (!learning || !lexicon) return;
  if (ascii_lower(text) == ascii_lower(typed)) {
    learning->record_kept(text, english_common_word(*lexicon, text, config()->english));
    return;
  }
  if (std::find(english_words_.begin(), english_words_.end(), text) == english_words_.end()) return;
  for (const EnglishWord& known : lexicon->lookup(text, 4, 0, true)) {
    if (!known.exact || ascii_lower(known.text) != ascii_lower(text)) continue;
    learning->record_correction(typed, known.text);
    return;
  }
}

void Engine::refresh_english_candidates() {
  rank_page_memory.pending_query.reset();
  rank_page_memory.pending_key.clear();
  const Config& settings = *config();
  const std::string typed = context_.composition.input;
  const size_t limit = std::max(2 * std::max(settings.page_size, 1), settings.vexa.max_candidates);
  english_entries_ = {make_english_entry(typed, typed, 0)};
  english_words_.clear();

  if (const std::shared_ptr<const EnglishLexicon> lexicon = EnglishLexicon::shared()) {
    const std::shared_ptr<EnglishLearning> learning =
        settings.candidate_learning ? EnglishLearning::shared() : nullptr;
    EnglishPool pool = build_english_pool(*lexicon, learning.get(), typed, settings.english,
                                          static_cast<int32_t>(limit));
    std::vector<EnglishWord>& words = pool.words;
    // Chosen before for these letters, so it comes first whatever the ranking says.
    const std::string& preferred = pool.preferred_correction;
    if (words.size() > limit) {
      const size_t place = preferred.empty() ? 0 : place_of(words, preferred);
      if (place >= limit && place < words.size()) move_word(&words, place, limit - 1);
      words.resize(limit);
    }

    std::vector<EnglishWord> corrections = take_further_corrections(&words);
    const bool by_plugin = plugin_chosen(settings, ModelScenario::rank);
    const bool ranked = by_plugin ? rank_english_with_plugin(context_.composition, typed, words)
                                  : VexaRerank::instance().apply_english(
                                        settings, vexa_context(context_.composition), typed, words);
    put_behind_correction(std::move(corrections), &words);

    const size_t place = preferred.empty() ? words.size() : place_of(words, preferred);
    const bool preferred_leads = place < words.size();
    if (preferred_leads) move_word(&words, place, 0);
    const bool leads = !words.empty() && (preferred_leads || ranked || words.front().corrected);
    const auto recommend = [&](CandidateEntry* entry) {
      entry->candidate.recommended = true;
      entry->candidate.recommended_by_plugin = by_plugin && ranked && !preferred_leads;
    };
    if (leads && words.front().text == typed) recommend(&english_entries_.front());

    int corrected = 0;
    for (const EnglishWord& word : words) {
      if (english_entries_.size() >= limit) break;
      if (word.text == typed) continue;
      if (word.corrected) {
        if (corrected == settings.english.correction_count) continue;
        ++corrected;
        english_words_.push_back(word.text);
      }
      english_entries_.push_back(make_english_entry(word.text, typed, word.frequency));
      if (leads && &word == &words.front()) recommend(&english_entries_.back());
    }
  }
  context_.reset_pagination();
  context_.update_translation(english_page(0, 0));
}

}  // namespace mivora
