/*
 * Moves the focus between input adapters: claim() records the new one before the old one yields,
 * and release() by one without the focus changes nothing.
 */
#include "KolvaIME/adapter/active_adapter_registry.h"

#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {

void ActiveAdapterRegistry::claim(const std::shared_ptr<InputAdapter>& adapter) {
  const auto previous = active();
  active_ = adapter;
  if (previous && previous != adapter) previous->yieldFocus();
}

void ActiveAdapterRegistry::release(const InputAdapter* adapter) {
  if (active().get() == adapter) active_.reset();
}

}  // namespace kolva
