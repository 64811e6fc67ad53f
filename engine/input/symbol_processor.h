#pragma once

// Keys of symbol mode: "/" at the start of a composition lists the categories,
// "/" with two letters the symbols of one.

#include "engine/input/processor.h"

namespace mivora::SymbolProcessor {

bool is_active(const Context& context);
bool is_trigger(const KeyEvent& key);  // "/" alone

// `enabled`: "/" may start the mode.
ProcessResult process_key(const KeyEvent& key, Context& context, bool enabled);

}  // namespace mivora::SymbolProcessor
