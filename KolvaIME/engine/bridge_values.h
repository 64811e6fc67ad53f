#pragma once

// Copies the bridge's answers into the application's own values. A code that the
// application does not know becomes a fixed one.

#include "KolvaIME/values/engine_values.h"
#include "bridge/kvb_values.h"

namespace kolva {

KeyOutput keyOutput(const kvb::KVBKeyResult& result);
StatusOutput statusOutput(const kvb::KVBStatusResult& result);
ImeStatus imeStatus(const kvb::KVBImeStatus& status);
kvb::KVBCaretText bridged(const CaretText& caret);

}  // namespace kolva
