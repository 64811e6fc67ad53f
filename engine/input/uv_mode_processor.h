#pragma once

// The keys of a composition that begins with "u" or "v": digits and signs are
// typed into it or choose candidates. All state is in the context.

#include <optional>

#include "engine/input/output_options.h"
#include "engine/pages/context.h"
#include "formats/key_event.h"

namespace mivora {

class UvModeProcessor {
 public:
  static bool is_active(const Context& context);
  // In the v mode number keys type numbers.
  static bool digits_are_input(const Context& context);

  // `typed` is the character that the key produces, if any.
  ProcessResult process_key(const KeyEvent& key, std::optional<char> typed, Context& context) const;
};

}  // namespace mivora
