#pragma once

// What plugins do to a page. An answer that is not there yet is asked for in the
// background; until it comes, the last answer for the same composition holds.

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "engine/candidates/translation.h"
#include "engine/config/model_providers.h"
#include "engine/pages/plugin_ranking.h"
#include "engine/pages/text_memory.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

struct EnglishWord;

class PluginStages {
 public:
  PluginStages(const TypingSetup& setup, const TextMemory& memory)
      : setup_(setup), memory_(memory) {}

  // Set by the session layer; null while the session may not use plugins.
  plugin::Ranking* rank_plugin = nullptr;
  plugin::Ranking* compose_plugin = nullptr;
  // The session layer takes the queries out of them.
  PluginPageMemory rank_page_memory;
  PluginPageMemory compose_page_memory;

  bool active(ModelScenario scenario, CompositionScheme scheme) const;
  // Whether the order that a plugin gave the first page still stands.
  bool page_applied(const CompositionState& state) const;
  void forget();

  // The steps of a first page, for active plugins only.
  void compose_with_plugin(const CompositionState& state, TranslationResult& page,
                           const ExactSpelling& exact, const AuxConstraint& aux);
  void rank_with_plugin(const CompositionState& state, TranslationResult& page,
                        const ExactSpelling& exact);
  // False when the words stay as they are.
  bool rank_english_with_plugin(const CompositionState& state, std::vector<EnglishWord>& words);

 private:
  std::shared_ptr<const PluginRankQuery> make_query(const CompositionState& state,
                                                    const TranslationResult& page,
                                                    const std::vector<size_t>& indices,
                                                    ContextRole role) const;

  const TypingSetup& setup_;
  const TextMemory& memory_;
};

}  // namespace mivora
