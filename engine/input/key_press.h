#pragma once

// One key on its way through the key road.

#include <optional>

#include "engine/candidates/query_budget.h"
#include "engine/input/engine.h"

namespace mivora {

inline constexpr uint32_t kCommandModifiers = kControlModifier | kAltModifier;
inline constexpr uint32_t kAnyModifier = kCommandModifiers | kShiftModifier;

inline bool is_printable(char c) { return c > ' ' && c < 0x7F; }
inline bool is_ascii_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
inline bool is_ascii_digit(char c) { return c >= '0' && c <= '9'; }

struct Engine::KeyPress {
  // What became of the wish for another page, for the trace.
  enum Moved : uint32_t { kNowhere = 0, kNextPage = 1, kNoMorePages = 2, kNotYet = 3, kBack = 4 };

  KeyPress(const KeyEvent& pressed, const OutputOptions& output) : key(pressed), options(output) {
    typed = static_cast<char>(normalize_ascii_key(pressed) & 0x7F);
  }

  bool down() const { return !key.key_up; }
  bool has(uint32_t modifiers) const { return key.modifiers & modifiers; }
  bool is_mark() const { return is_printable(typed) && !is_ascii_letter(typed); }

  const KeyEvent& key;
  const OutputOptions& options;
  char typed = 0;         // the ASCII character that the key types, or 0
  uint64_t revision = 0;  // the composition's before the key
  QueryDeadline deadline;

  bool switched_mode = false;   // by a tap of a modifier
  bool auto_committed = false;  // a fifth wubi letter committed the word before it
  bool selected = false;        // a candidate was chosen, which made its own page
  bool went_back = false;       // to a former page
  std::optional<CandidateNavigation> navigation;
  Moved moved = kNowhere;
  bool late = false;  // the deadline passed before the translation
};

}  // namespace mivora
