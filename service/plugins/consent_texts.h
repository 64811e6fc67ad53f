#pragma once

// The words of the questions about plugins, from the tables of the settings application.

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "service/plugin_question.h"
#include "service/plugins/manifest.h"

namespace mivora::plugin {

struct ConsentFacts {
  std::string program;
  uint64_t files = 0;
  uint64_t bytes = 0;
};

enum class QuestionTexts { ready, too_long, missing };

// Fill in title and message of a question whose language is set.
QuestionTexts write_consent_question(const std::string& data_dir, const Manifest& manifest,
                                     const ConsentFacts& facts, Question* question);
QuestionTexts write_voice_question(const std::string& data_dir, const Manifest& manifest,
                                   Question* question);

// In one pass: what is filled in is not filled in again.
std::string filled(const std::string& text,
                   const std::vector<std::pair<std::string, std::string>>& values);
std::string size_text(uint64_t bytes);

}  // namespace mivora::plugin
