#pragma once

// Forms of the text that goes to the client: full width, and the letter case of
// Caps Lock.

#include <string>

#include "engine/input/output_options.h"
#include "engine/pages/context.h"
#include "formats/key_event.h"

namespace mivora {

namespace OutputComposer {

// A digit in English mode with full shapes; `text` is set then.
bool intercept_key(const KeyEvent& key, const OutputOptions& options, std::string* text);
std::string to_full_width(char c);  // of printable ASCII
std::string transform(const std::string& text, const OutputOptions& options, CommitSource source);

}  // namespace OutputComposer

}  // namespace mivora
