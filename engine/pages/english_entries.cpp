#include "engine/pages/english_entries.h"

#include <algorithm>
#include <utility>

#include "engine/config/config.h"
#include "engine/english/english_learning.h"
#include "engine/english/english_lexicon.h"
#include "engine/input/engine.h"
#include "engine/pages/page_entries.h"

namespace mivora {

CandidateEntry make_english_entry(const std::string& word, const std::string& typed,
                                  int32_t weight) {
  Candidate candidate;
  candidate.text = word;
  candidate.source = CandidateSource::english;
  candidate.code = candidate.input_code = typed;
  candidate.score = candidate.weight = weight;
  return make_text_candidate_entry(std::move(candidate), typed.size());
}

// The letters typed as pinyin may be an English word.
bool Engine::english_candidate(const std::string& input, const TranslationResult& page,
                               CandidateEntry* entry, int32_t* position) {
  const Config& settings = runtime_state_->config;
  const Config::EnglishConfig& english = settings.english;
  const int32_t offered = pinyin_method().english_word;
  if (!english.mixed_in_chinese || static_cast<int64_t>(input.size()) < english.min_input ||
      !std::all_of(input.begin(), input.end(), [](char c) { return c >= 'a' && c <= 'z'; })) {
    return false;
  }
  const bool has_whole = std::any_of(
      page.entries.begin(), page.entries.end(),
      [&](const CandidateEntry& shown) { return selects_whole_input(shown, input.size()); });
  if (has_whole && offered == 2) return false;

  std::string word;
  int32_t weight = 0;
  if (const std::shared_ptr<const EnglishLexicon> lexicon = EnglishLexicon::shared()) {
    const std::vector<EnglishWord> best = lexicon->lookup(input, 1, 0, true);
    if (!best.empty() && best.front().exact) {
      word = best.front().text;
      weight = best.front().frequency;
    }
  }
  if (word.empty() && settings.candidate_learning) {
    const std::shared_ptr<EnglishLearning> learning = EnglishLearning::shared();
    if (learning) word = learning->user_word(input);
  }
  if (word.empty()) return false;
  *entry = make_english_entry(word, input, weight);
  *position = has_whole ? std::max(english.position_in_pinyin, 0) + 1 : 1;
  return true;
}

// Words typed in ASCII mode

TranslationResult Engine::english_page(int offset, int page) const {
  const auto total = static_cast<int32_t>(english_entries_.size());
  const int32_t start = std::clamp(offset, 0, total);
  TranslationResult result;
  result.page = page;
  result.offset = offset;
  result.page_size = std::max(runtime_state_->config.page_size, 1);
  const int32_t end = start + std::min(result.page_size, total - start);
  result.entries.assign(english_entries_.begin() + start, english_entries_.begin() + end);
  result.extent = {total, end < total ? ExtentState::has_more : ExtentState::exhausted};
  result.highlight = 0;
  return result;
}

void Engine::follow_english_navigation() {
  const std::optional<CandidateNavigation> wish = context_.take_candidate_navigation();
  if (!wish) return;
  if (!wish->forward) {
    context_.apply_previous_page(wish->keep_position);
    return;
  }
  const TranslationResult& shown = context_.translation;
  const int count = context_.selectable_candidate_count();
  const int start = shown.offset + count;
  if (count < 1 || start >= static_cast<int>(english_entries_.size())) return;
  context_.apply_next_page(english_page(start, shown.page + 1), count);
}

ProcessResult Engine::commit_english(std::string text) {
  reset_composition_state();
  english_active_ = false;
  context_.commit_text = std::move(text);
  context_.commit_source = CommitSource::direct;
  return ProcessResult::committed;
}

}  // namespace mivora
