#pragma once

// A word that is typed in English mode, with completions and corrections to choose from.

#include <optional>
#include <string>
#include <vector>

#include "engine/candidates/translation.h"
#include "engine/pages/plugin_stages.h"
#include "engine/pages/text_memory.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

class TypedEnglishWord {
 public:
  TypedEnglishWord(const TypingSetup& setup, const TextMemory& memory, PluginStages& plugins)
      : setup_(setup), memory_(memory), plugins_(plugins) {}

  bool active() const { return active_; }
  void end() { active_ = false; }  // what was offered is still known to `learn`

  // Finds the words for what the composition holds; `page` shows them.
  void offer(const CompositionState& state);
  TranslationResult page(int offset, int page) const;
  int count() const { return static_cast<int>(entries_.size()); }

  // `text` was committed for the typed letters, in whatever mode.
  void learn(const std::string& typed, const std::string& text) const;

 private:
  const TypingSetup& setup_;
  const TextMemory& memory_;
  PluginStages& plugins_;
  bool active_ = false;
  std::vector<CandidateEntry> entries_;
  std::vector<std::string> corrections_;  // offered ones
};

}  // namespace mivora
