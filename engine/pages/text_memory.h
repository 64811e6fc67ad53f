#pragma once

// The text before the caret, as far as models and plugins may know it: what the client
// told, or what this session committed. Nothing is kept of private input.

#include <chrono>
#include <string>

#include "engine/composition/composition.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

class TextMemory {
 public:
  explicit TextMemory(const TypingSetup& setup) : setup_(setup) {}

  bool private_input() const { return private_input_; }
  void set_private_input(bool on);

  void set_text_before_caret(const std::string& text);
  void remember_commit(const std::string& text);
  // What is committed next is no sentence of the person's: a phrase, a date.
  void skip_next_commit(bool skip) { skip_next_ = skip; }
  void clear();

  std::string vexa_context(int characters) const;  // the last of them
  // For the composition: with what of it is chosen already.
  std::string vexa_context(const CompositionState& state) const;
  // Names the composition and all that an answer of a model to it depends on.
  std::string continuation_key(const CompositionState& state) const;

 private:
  std::string live_text() const;

  const TypingSetup& setup_;
  bool private_input_ = false;
  bool skip_next_ = false;
  std::string text_;  // at most 1280 characters
  bool from_client_ = false;
  std::chrono::steady_clock::time_point stamp_{};
};

}  // namespace mivora
