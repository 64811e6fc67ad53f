#include "vexa/front/vexa_rerank.h"

#include "engine/translate/span_scorer.h"

namespace mivora {

VexaRerank& VexaRerank::instance() {
  static VexaRerank front;
  return front;
}

void VexaRerank::preload(const Config&) {}
void VexaRerank::configure(const Config&) {}

std::unique_ptr<SpanScorer> VexaRerank::span_scorer(const Config&, const std::string&, char) {
  return nullptr;
}

bool VexaRerank::prepare_sentences(const Config&, const std::string&, const std::string&,
                                   const TranslationResult&, SpanScorer&, const FuzzyPinyin*) {
  return false;
}

bool VexaRerank::promote_model_sentence(const Config&, const std::string&, TranslationResult&,
                                        SpanScorer&, const std::function<bool(const Candidate&)>&) {
  return false;
}

void VexaRerank::set_continuation_in_background(bool) {}

std::shared_ptr<ContinuationWork> VexaRerank::take_continuation_work(SpanScorer&) {
  return nullptr;
}

bool VexaRerank::compute_continuation(const Config&, const ContinuationWork&,
                                      const std::function<bool()>&) {
  return false;
}

bool VexaRerank::apply(const Config&, const std::string&, const std::string&, TranslationResult&,
                       const std::string&, const VexaApplyOptions&) {
  return false;
}

bool VexaRerank::apply_english(const Config&, const std::string&, const std::string&,
                               std::vector<EnglishWord>&) {
  return false;
}

bool VexaRerank::has_next_words() { return false; }

std::vector<std::string> VexaRerank::next_words(const Config&, const std::string&,
                                                const std::string&, int, bool) {
  return {};
}

bool finish_model_loads_for_exit(uint32_t) { return true; }

}  // namespace mivora
