// Candidates for somebody who searches, and learning from what was found. On an engine of
// its own, without a composition.

#include <algorithm>

#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/translate/query_scratch.h"

namespace mivora {

CandidatePage Engine::translate_for_search(const std::string& reading, int count) {
  ITranslator* translator = pages_.translator();
  if (!translator || count < 1 || reading.empty()) return {};
  QueryScratch scratch;
  const QueryBudget budget;
  TranslationRequest request;
  request.scheme = TypingSetup::scheme_for_mode(setup_.input_mode);
  request.input = reading;
  request.page_size = count;
  request.budget = &budget;
  request.scratch = &scratch;
  return translator->translate(request).candidate_page();
}

bool Engine::record_search_result(const std::string& reading, const std::string& text) {
  if (!pages_.translator() || reading.empty() || text.empty()) return false;
  const CandidatePage page = translate_for_search(reading, 64);
  const auto chosen = std::find_if(page.candidates.begin(), page.candidates.end(),
                                   [&](const Candidate& c) { return c.text == text; });
  if (chosen == page.candidates.end()) return false;
  const std::shared_ptr<Dict>& dict = chosen->source == CandidateSource::wubi
                                          ? setup_.runtime->wubi_dict
                                          : setup_.runtime->pinyin_dict;
  const bool own_code = chosen->source == CandidateSource::pinyin && !chosen->input_code.empty();
  return dict && dict->record_candidate_preference(*chosen, own_code ? chosen->input_code : reading,
                                                   nullptr);
}

}  // namespace mivora
