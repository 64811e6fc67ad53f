// Sends a request down the road that answers it.

#include "engine/dict/dict.h"
#include "engine/translate/pinyin_translator.h"
#include "platform/query_trace.h"

namespace mivora {

TranslationResult PinyinTranslator::translate(const TranslationRequest& request) {
  return translate_scheme(request);
}

TranslationResult PinyinTranslator::translate_scheme(const TranslationRequest& request) {
  TranslationResult result;
  if (dict_ == nullptr || !dict_->is_open()) {
    result.status = TranslationStatus::nothing;
    return result;
  }
  if (request.input.empty() || request.page_size < 1) return result;

  // How much a fuzzy reading costs depends on more than the cache knows.
  const bool fuzzy_path = pinyin_ != nullptr && policy_.fuzzy &&
                          pinyin_->has_fuzzy_path(request.input, fuzzy_options());
  CandidatePage page = translate_page(request.input, request.page, request.page_size,
                                      request.trace, request.budget, request.scratch,
                                      request.offset, fuzzy_path, {.span_scorer = request.scorer});
  const bool complete = page.extent_complete;
  result = make_translation_result(std::move(page), request.input.size());
  annotate_fuzzy_matches(request.input, &result.entries, 0, result.entries.size());
  const QueryTrace* trace = request.trace;
  if (trace != nullptr && (trace->deadline || trace->scan_trunc || trace->composition_truncated ||
                           !complete)) {
    result.status =
        result.entries.empty() ? TranslationStatus::nothing : TranslationStatus::partial;
  }
  return result;
}

}  // namespace mivora
