// What a translator is bound to, and what makes it forget its answers.

#include "engine/translate/pinyin_translator.h"

#include <utility>

namespace mivora {

PinyinTranslator::PinyinTranslator() = default;
PinyinTranslator::~PinyinTranslator() = default;

void PinyinTranslator::set_dict(const Dict* dict) {
  dict_ = dict;
  typo_memo_.clear();
  forget_answers();
  query_clock_ = 0;
}

void PinyinTranslator::bind_pinyin(std::shared_ptr<const PinyinResourceSet> pinyin,
                                   PinyinQueryPolicy policy) {
  if (pinyin == pinyin_ && policy.fuzzy == policy_.fuzzy &&
      policy.fuzzy_groups == policy_.fuzzy_groups) {
    return;
  }
  pinyin_ = std::move(pinyin);
  policy_ = policy;
  forget_answers();
}

void PinyinTranslator::set_sentence_composition_enabled(bool enabled) {
  if (bridge_ != nullptr) bridge_->set_sentence_composition_enabled(enabled);
  if (enabled == sentence_composition_enabled_) return;
  sentence_composition_enabled_ = enabled;
  forget_answers();
}

void PinyinTranslator::set_candidate_learning_enabled(bool enabled) {
  if (bridge_ != nullptr) bridge_->set_candidate_learning_enabled(enabled);
  if (enabled == candidate_learning_enabled_) return;
  candidate_learning_enabled_ = enabled;
  forget_answers();
}

void PinyinTranslator::clear_query_cache() {
  typo_memo_ = decltype(typo_memo_)();
  typo_spellings_.reset();
  spare_aux_pool_ = {};
  forget_answers();
  if (bridge_ != nullptr) bridge_->clear_query_cache();
}

void PinyinTranslator::forget_answers() {
  // Assigned anew, they give their memory back as well.
  segmentation_ = {};
  query_cache_ = decltype(query_cache_)();
  typed_words_ = decltype(typed_words_)();
  aux_cache_ = decltype(aux_cache_)();
  aux_pools_ = decltype(aux_pools_)();
}

PinyinSchemeKind PinyinTranslator::pinyin_scheme() const {
  return pinyin_ == nullptr ? PinyinSchemeKind::full_pinyin : pinyin_->kind();
}

SyllabifierOptions PinyinTranslator::fuzzy_options() const {
  return {.fuzzy = policy_.fuzzy, .fuzzy_groups = policy_.fuzzy_groups};
}

}  // namespace mivora
