#include "service/glosses.h"

#include <algorithm>
#include <utility>

#include "engine/candidates/candidate.h"
#include "engine/config/config.h"
#include "service/process_key_result.h"

namespace mivora {

bool glosses_wanted(const Config& config) {
  return !config.chinese_target.empty() || !config.english_target.empty();
}

const std::string& gloss_target(const Config& config, const Candidate& candidate) {
  return candidate.source == CandidateSource::english ? config.english_target
                                                      : config.chinese_target;
}

std::string shown_gloss(const Config&, const Candidate&) { return {}; }

std::string first_translation(const Config& config, const Candidate& candidate) {
  const auto parts = decode_candidate_gloss(shown_gloss(config, candidate));
  return parts.empty() ? std::string() : parts.front().second;
}

std::vector<std::pair<std::string, std::string>> decode_candidate_gloss(const std::string& gloss) {
  constexpr char kPartEnd = '\x1E';
  constexpr char kLabelEnd = '\x1F';
  std::vector<std::pair<std::string, std::string>> parts;
  for (size_t begin = 0; begin < gloss.size();) {
    const size_t end = std::min(gloss.find(kPartEnd, begin), gloss.size());
    const std::string part = gloss.substr(begin, end - begin);
    const size_t label = part.find(kLabelEnd);
    const bool labelled = label != std::string::npos;
    std::string text = labelled ? part.substr(label + 1) : part;
    if (!text.empty()) parts.emplace_back(labelled ? part.substr(0, label) : "", std::move(text));
    begin = end + 1;
  }
  return parts;
}

}  // namespace mivora
