// Answers shuangpin keys: through the bridge to full pinyin where keys may stand
// alone, else by the readings that the layout gives them.

#include <algorithm>

#include "engine/translate/page_cutting.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/typed_reading_matcher.h"

namespace mivora {

using namespace pinyin_internal;

TranslationResult PinyinTranslator::translate_shuangpin(const TranslationRequest& request) {
  if (request.aux.active && request.aux.table != nullptr) {
    TranslationResult result = translate_scheme(request);
    const auto matched = static_cast<size_t>(std::max(result.aux_match_count, 0));
    result.aux_match_count -=
        static_cast<int32_t>(keep_spellable_readings(request.input, &result.entries, matched));
    if (result.entries.empty()) result.highlight = -1;
    return result;
  }
  TranslationResult result;
  if (bridge_ != nullptr && request.partial && bridge_translate(request, &result)) return result;
  result = shuangpin_scheme_list(request);
  if (request.pool_whole_cap < 1) {
    cut_page(request, result.extent.known_count, false, &result);
  }
  return result;
}

// All candidates that the layout's readings give, not yet cut to a page.
TranslationResult PinyinTranslator::shuangpin_scheme_list(const TranslationRequest& request) {
  TranslationResult result = translate_scheme(all_entries_request(request));
  const size_t found = result.entries.size();
  keep_spellable_readings(request.input, &result.entries, 0);
  const size_t left = result.entries.size();
  if (left != found) {
    const int32_t known = result.extent.known_count - static_cast<int32_t>(found - left);
    const auto shown = static_cast<int32_t>(left);
    set_extent(std::max(known, shown), shown, &result);
  }
  return result;
}

// Removes what the keys cannot spell, and counts what it removes among the first
// `protect` entries.
size_t PinyinTranslator::keep_spellable_readings(const std::string& input,
                                                 std::vector<CandidateEntry>* entries,
                                                 size_t protect) const {
  if (pinyin_ == nullptr || input.empty()) return 0;
  FrontReadingMatchers matchers(*pinyin_, policy_, input);
  size_t position = 0;
  size_t removed = 0;
  std::erase_if(*entries, [&](const CandidateEntry& entry) {
    const size_t at = position++;
    const Candidate& candidate = entry.candidate;
    if (candidate.syllables.empty() || candidate.bridged) return false;
    const TextSelectionAction* action = entry.text_action();
    const size_t typed =
        action != nullptr ? std::min(action->consumed, input.size()) : input.size();
    if (matchers.matches(typed, candidate.syllables)) return false;
    if (at < protect) ++removed;
    return true;
  });
  return removed;
}

}  // namespace mivora
