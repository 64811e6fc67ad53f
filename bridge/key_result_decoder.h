#pragma once

// Turns what the engine answered into what a text field can use: UTF-16 positions
// in place of bytes, page numbers in place of counts. Nothing that is inconsistent
// gets through; such an answer becomes KVBStatusFailed. Pure functions.

#include <optional>
#include <string>
#include <string_view>

#include "bridge/kvb_values.h"
#include "engine/pages/expanded_panel.h"
#include "service/process_key_result.h"

namespace kvb {

// `key_handled`: the key did something besides its text and composition.
// `was_composing`: the client had marked text before the key.
KVBKeyResult decode_process_key_result(const mivora::ProcessKeyResult& result, bool key_handled,
                                       bool was_composing);

// Nothing when there is no grid to show, or when it is inconsistent.
std::optional<KVBExpandedPanel> decode_expanded_view(const mivora::ExpandedCandidateView& view);

// Text fields want a line feed alone.
std::string normalize_commit_newlines(std::string_view text);

}  // namespace kvb
