#pragma once

// What one session types with: the settings and dictionaries that all sessions share,
// its input mode and its way of writing pinyin. The engine changes it, everybody else
// reads it.

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "engine/candidates/slot_request.h"
#include "engine/config/input_mode.h"
#include "engine/pages/runtime_state.h"

namespace mivora {

class FuzzyPinyin;

// Whether a candidate is spelled exactly as typed. Empty when that does not matter.
using ExactSpelling = std::function<bool(const Candidate&)>;

struct TypingSetup {
  std::shared_ptr<const EngineRuntimeState> runtime;  // null until the engine is initialized
  InputMode input_mode = InputMode::pinyin;
  PinyinStyle pinyin_style = PinyinStyle::full;
  bool partial_capability = false;  // the client takes candidates for a mere prefix

  static CompositionScheme scheme_for_mode(InputMode mode);

  const Config* config() const { return runtime ? &runtime->config : nullptr; }
  std::shared_ptr<const PinyinResourceSet> pinyin() const;  // of the active style
  bool types_shuangpin() const;
  const MethodTraits& method_for(CompositionScheme scheme) const;

  // How the letters of one query may be read.
  std::optional<FuzzyPinyin> fuzzy_pinyin(CompositionScheme scheme) const;
  ExactSpelling exact_spelling(const std::string& input) const;
};

}  // namespace mivora
