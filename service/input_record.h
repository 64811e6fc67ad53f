#pragma once

// What one composition was, for the user's own record (experience_log.h). Nothing is
// kept while that is off, of private fields, or of the user's phrases.

#include <chrono>
#include <optional>

#include "engine/pages/expanded_panel.h"
#include "formats/key_event.h"
#include "service/experience_log.h"
#include "service/process_key_result.h"

namespace mivora {

struct SessionEntry;

struct OpenInputRecord {
  InputRecord record;
  std::chrono::steady_clock::time_point started;
  bool suppressed = false;
};

// After each key that went down, and each candidate that was clicked (`key` is null).
void track_input(SessionEntry& entry, const KeyEvent* key, bool was_composing,
                 const ProcessKeyResult& result, const std::optional<CandidatePick>& pick);

}  // namespace mivora
