#pragma once

// Objects that tell when they changed. Main thread only.
//
// A controller derives from Observable, has plain getters, and calls `changed()`
// after each change. Listeners run at once, for as long as they keep their
// Subscription, and may subscribe, let go, or change the object again.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <utility>

namespace kolva::settings {

// Ends what it stands for when it goes. It may outlive the object it came from.
class [[nodiscard]] Subscription {
 public:
  Subscription() = default;
  explicit Subscription(std::function<void()> end) : end_(std::move(end)) {}
  ~Subscription() { end(); }
  Subscription(Subscription&& other) noexcept : end_(std::exchange(other.end_, nullptr)) {}
  Subscription& operator=(Subscription&& other) noexcept {
    if (this != &other) {
      end();
      end_ = std::exchange(other.end_, nullptr);
    }
    return *this;
  }

  void end() {
    if (const auto end = std::exchange(end_, nullptr)) end();
  }

 private:
  std::function<void()> end_;
};

// Tells listeners something, in the order in which they came.
template <typename... Args>
class Signal {
 public:
  using Listener = std::function<void(Args...)>;

  Subscription subscribe(Listener listener) const {
    const uint64_t number = listeners_->next++;
    listeners_->all.emplace(number, std::make_shared<const Listener>(std::move(listener)));
    return Subscription([weak = std::weak_ptr(listeners_), number] {
      const auto listeners = weak.lock();
      if (!listeners) return;
      const auto node = listeners->all.extract(number);  // its captures go when the map is whole
    });
  }

  // A listener may let go of the signal's owner: touch nothing after it.
  void operator()(Args... args) const {
    const std::shared_ptr<Listeners> listeners = listeners_;
    const uint64_t end = listeners->next;  // who comes meanwhile has seen the new state
    for (auto at = listeners->all.begin(); at != listeners->all.end() && at->first < end;) {
      const uint64_t number = at->first;
      const std::shared_ptr<const Listener> listener = at->second;
      (*listener)(args...);
      at = listeners->all.upper_bound(number);
    }
  }

 private:
  struct Listeners {
    std::map<uint64_t, std::shared_ptr<const Listener>> all;
    uint64_t next = 0;
  };
  std::shared_ptr<Listeners> listeners_ = std::make_shared<Listeners>();
};

class Observable {
 public:
  Observable() = default;
  virtual ~Observable() = default;
  Observable(const Observable&) = delete;
  Observable& operator=(const Observable&) = delete;

  Subscription subscribe(std::function<void()> listener) const {
    return changed_.subscribe(std::move(listener));
  }

 protected:
  // As with a signal: touch nothing after it, or keep the object yourself.
  void changed() { changed_(); }

 private:
  Signal<> changed_;
};

}  // namespace kolva::settings
