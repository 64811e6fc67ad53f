// Applies a chosen candidate, wherever it was shown.

#include <algorithm>
#include <utility>

#include "engine/input/composition_presentation.h"
#include "engine/input/engine.h"

namespace mivora {

bool Engine::dispatch_entry_selection(const CandidateEntry& entry, const CandidatePick& pick,
                                      const QueryDeadline& deadline) {
  pending_pick = pick;
  const TextSelectionAction* action = entry.text_action();
  if (!action) {
    return replace_active_input(std::get<ReplaceActiveInputAction>(entry.action), deadline);
  }
  if (action->consumed == context_.composition.input.size()) return finalize_selection(entry);
  CompositionState rest = context_.composition;
  return rest.confirm_prefix(*action) && adopt_composition(std::move(rest), deadline);
}

bool Engine::replace_active_input(const ReplaceActiveInputAction& action,
                                  const QueryDeadline& deadline) {
  CompositionState replaced = context_.composition;
  return replaced.replace_active_input(action) && adopt_composition(std::move(replaced), deadline);
}

// Changes nothing when there is no page for the composition or no client could show it.
bool Engine::adopt_composition(CompositionState&& state, const QueryDeadline& deadline) {
  TranslationResult page = translate_composition(state, 0, 0, deadline, 0, 0, false);
  if (page.status == TranslationStatus::nothing ||
      !derive_composition_presentation(state).fits_transport()) {
    return false;
  }
  context_.replace_composition(std::move(state), std::move(page));
  return true;
}

}  // namespace mivora
