/*
 * Numbers listeners as they come, calls them in that order on a change, and shares the map with
 * Subscriptions by weak pointer, so that either side may go first.
 */
#include "KolvaSettings/logic/state/observable.h"

#include <cstdint>
#include <map>

namespace kolva::settings {

struct Observable::Listeners {
  using Listener = std::shared_ptr<const std::function<void()>>;
  std::map<uint64_t, Listener> all;
  uint64_t next = 0;
};

Observable::Observable() : listeners_(std::make_shared<Listeners>()) {}
Observable::~Observable() = default;

Subscription Observable::subscribe(std::function<void()> listener) const {
  const uint64_t number = listeners_->next++;
  listeners_->all.emplace(number,
                          std::make_shared<const std::function<void()>>(std::move(listener)));
  return Subscription([weak = std::weak_ptr(listeners_), number] {
    const auto listeners = weak.lock();
    if (!listeners) return;
    const auto node = listeners->all.extract(number);  // its captures go after the map is whole
  });
}

void Observable::changed() {
  // Held for the whole walk, since a listener may destroy this object and the map with it.
  const std::shared_ptr<Listeners> listeners = listeners_;
  // Those that subscribe meanwhile have read the new state already.
  const uint64_t end = listeners->next;
  for (auto at = listeners->all.begin(); at != listeners->all.end() && at->first < end;) {
    const uint64_t number = at->first;
    // A copy of the pointer, so a listener that ends its own subscription lives until its call
    // returns.
    const Listeners::Listener listener = at->second;
    (*listener)();
    // Looked up anew, because the call may have erased this entry or the next one.
    at = listeners->all.upper_bound(number);
  }
}

}  // namespace kolva::settings
