#pragma once

#include <map>
#include <memory>
#include <string>

namespace kolva {

class InputAdapter;

// Which adapter has the focus, and what all adapters remember together. One for
// the whole program.
class ActiveAdapterRegistry {
 public:
  std::shared_ptr<InputAdapter> active() const { return active_.lock(); }

  // The adapter that had the focus yields it.
  void claim(const std::shared_ptr<InputAdapter>& adapter);
  void release(const InputAdapter* adapter);

  // The user has been told that the engine did not start.
  bool startFailureReported = false;
  // By application: whether its fields let us move the caret.
  std::map<std::string, bool> caretMoves;

 private:
  std::weak_ptr<InputAdapter> active_;
};

}  // namespace kolva
