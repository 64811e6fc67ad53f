#pragma once

#include "engine/input/context.h"
#include "engine/input/output_options.h"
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

}  // namespace mivora
