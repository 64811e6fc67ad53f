#pragma once

// What the key handlers of all input modes share.

#include "engine/input/output_options.h"
#include "engine/pages/context.h"
#include "formats/key_event.h"

namespace mivora {

// Turns the keys of one input mode into edits of the composition.
class IProcessor {
 public:
  virtual ~IProcessor() = default;
  // The key belongs to the code being typed, so it is no text of its own.
  virtual bool accepts_code_key(const KeyEvent&, const Context&) const { return false; }
  virtual ProcessResult process_key(const KeyEvent& key, Context& context) = 0;
};

enum class PageKey : int32_t { none = 0, up = 1, down = 2 };

// Page Up and Page Down, and the two characters that the user chose for them.
PageKey page_key(const KeyEvent& key, const Context& context);
bool is_cycle_key(const KeyEvent& key);  // Tab, with or without Shift

// The entry that a digit key chooses: 0 for '1', 9 for '0', -1 for another key.
int digit_index(uint32_t vk);

// Tab, Up, Down and the page keys on the candidates; what comes back is
// `rejected` when there are none, or for another key.
ProcessResult move_in_candidates(const KeyEvent& key, Context& context);

// The request of a digit, whose index may lie behind the last candidate.
ProcessResult request_candidate(int index, Context& context);

}  // namespace mivora
