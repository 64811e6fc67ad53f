// What a pool of later candidates, and an open grid, belong to.

#include <string>
#include <vector>

#include "engine/input/engine.h"
#include "engine/pages/aux_input.h"
#include "engine/pages/paging_admission.h"
#include "platform/fnv1a.h"

namespace mivora {

uint64_t paging_lead_key(const Context& context, int shown) {
  const TranslationResult& first = context.first_page_translation();
  uint64_t key = kolva::platform::kFnv1aBasis;
  const auto add = [&key](std::string part) {
    key = kolva::platform::fnv1a64(part += '\xff', key);
  };
  for (const CandidateEntry& entry : first.entries) add(paging_identity(entry));
  add("|");
  for (const CandidateEntry& entry : first.later_entries) add(paging_identity(entry));
  add(std::to_string(context.first_page_shown(shown)));
  return key;
}

// The first page answers the whole input with a sentence, and the pages behind it
// offer the sentence's words.
bool Engine::paging_later_segments() const {
  return config() && config()->advanced.later_page_segments &&
         context_.first_page_translation().sentence &&
         method_traits_for(context_.composition.scheme).pinyin_family;
}

bool Engine::paging_aux_state() const {
  size_t split = 0;
  return config() && effective_aux_constraint(*config(), context_.composition, &split).active;
}

PagingKey Engine::paging_key(int shown) const {
  return {context_.composition.revision, context_.composition.input,
          paging_lead_key(context_, shown), paging_later_segments(), paging_aux_state()};
}

bool Engine::paging_state_current(int shown, int offset) const {
  const PagingState& state = context_.paging;
  return state.valid && offset >= state.start && offset <= state.end() &&
         (!state.key.later_segments || state.caret == context_.composition.cursor) &&
         state.key == paging_key(shown);
}

}  // namespace mivora
