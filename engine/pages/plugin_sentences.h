#pragma once

// Checks the sentences that a plugin proposes: only what the typed letters can
// spell may join a page.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/pages/plugin_ranking.h"
#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {

struct ReadSentence {
  std::string text;
  std::string reading;  // "ni:hao"
  double score = 0;
};

// Whether a character can be read as a syllable.
using CharacterCheck = std::function<bool(std::string_view character, std::string_view syllable)>;

std::vector<ReadSentence> read_plugin_sentences(const PinyinResourceSet& resources,
                                                const PinyinQueryPolicy& policy,
                                                const CharacterCheck& check,
                                                const std::string& input,
                                                const std::vector<PluginSentence>& sentences);

}  // namespace mivora
