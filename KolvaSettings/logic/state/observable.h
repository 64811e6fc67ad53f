#pragma once

// Objects that tell when they changed. Main thread only.
//
// A controller derives from Observable, has plain getters, and calls `changed()`
// after each change. Listeners run at once, for as long as they keep their
// Subscription, and may subscribe, let go, or change the object again.

#include <functional>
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

class Observable {
 public:
  Observable();
  virtual ~Observable();
  Observable(const Observable&) = delete;
  Observable& operator=(const Observable&) = delete;

  Subscription subscribe(std::function<void()> listener) const;

 protected:
  // A listener may be the one that lets go of this object: touch nothing after it.
  void changed();

 private:
  struct Listeners;
  std::shared_ptr<Listeners> listeners_;
};

}  // namespace kolva::settings
