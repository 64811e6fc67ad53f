#include "service/glosses.h"

#include <algorithm>
#include <utility>

#include "engine/candidates/candidate.h"
#include "engine/config/config.h"
#include "engine/config/model_providers.h"
#include "service/process_key_result.h"
#include "service/session_entry.h"
#include "service/translation/glossary_store.h"
#include "service/translation/machine_translator.h"

namespace mivora {
namespace {

MachineTranslator::Provider provider(const Config& config) {
  return {config.translator_device, config.translator_idle_seconds,
          translate_plugin_chosen(config) ? config.plugins.translate : std::string()};
}

mt::PosLabels pos_labels(const Config& config) {
  return {static_cast<float>(config.translator_pos_min_probability),
          config.translator_pos_max_labels};
}

}  // namespace

bool glosses_wanted(const Config& config) {
  return !config.chinese_target.empty() || !config.english_target.empty();
}

const std::string& gloss_target(const Config& config, const Candidate& candidate) {
  return candidate.source == CandidateSource::english ? config.english_target
                                                      : config.chinese_target;
}

CandidateGlosses::CandidateGlosses(const SessionEntry& entry) : config_(entry.config()) {
  const bool plugin = translate_plugin_chosen(config_);
  translates_ = glosses_wanted(config_) && (plugin || builtin_translator_runs(config_));
  if (!translates_) return;
  may_ask_ = !plugin || (entry.plugins_allowed && entry.context_known && !entry.private_input);
  int chars = role_chars(config_, ContextRole::translate);
  if (!plugin) chars = std::min(chars, approx_builtin_cap(ContextRole::translate, false));
  context_ = entry.engine.vexa_context(chars);
}

std::string CandidateGlosses::of(const Candidate& candidate) {
  if (candidate.source == CandidateSource::symbol || candidate.source == CandidateSource::other) {
    return {};
  }
  const bool english = candidate.source == CandidateSource::english;
  std::string gloss = candidate_gloss(config_.chinese_target, config_.english_target,
                                      candidate.text, candidate.syllables, english);
  const std::string& target = gloss_target(config_, candidate);
  if (!gloss.empty() || !translates_ || target.empty()) return gloss;
  const std::string plugin = provider(config_).plugin;
  const bool known = MachineTranslator::instance().cached(target, context_, candidate.text,
                                                          pos_labels(config_), plugin, &gloss);
  if (!known && mt::translatable(candidate.text)) {
    unknown_.push_back({target, candidate.text, english ? "en" : "zh"});
  }
  return gloss;
}

std::string CandidateGlosses::first_translation(const Candidate& candidate) {
  const auto parts = decode_candidate_gloss(of(candidate));
  return parts.empty() ? std::string() : parts.front().second;
}

void CandidateGlosses::ask() {
  MachineTranslator::instance().request(std::move(unknown_), context_, provider(config_),
                                        pos_labels(config_));
  unknown_.clear();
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
