#pragma once

// For tests: the pages that models rank, and settings that name the model of the tests.

#include <filesystem>
#include <string>
#include <vector>

#include "engine/candidates/translation.h"
#include "engine/config/config.h"

namespace mivora {

// The words of one typed syllable, all of one weight.
inline TranslationResult word_page(const std::string& input,
                                   const std::vector<std::string>& texts) {
  CandidatePage page;
  for (const std::string& text : texts) {
    Candidate& word = page.candidates.emplace_back();
    word.text = text;
    word.code = word.syllables = input;
    word.weight = 1000;
  }
  return make_translation_result(std::move(page), input.size());
}

inline Config model_config(const std::string& folder) {
  Config config;
  config.vexa.enable = true;
  config.vexa.model_dir = std::filesystem::absolute(folder).string();
  config.vexa.ngram.clear();
  config.vexa.cache = false;
  config.vexa.threads = 1;
  config.plugins.enable = false;
  return config;
}

}  // namespace mivora
