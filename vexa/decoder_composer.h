#pragma once

// Whole sentences for typed syllables, spelled by the model's decoder after what was
// written before, and scores for sentences found elsewhere.
//
// Keeps nothing between calls; any thread may ask.

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "vexa/beam_search.h"
#include "vexa/reranker.h"

namespace vexa {

enum class ComposeLang : int32_t { Simplified = 0, Traditional = 1 };

struct ComposeInput {
  std::vector<int64_t> input_ids;
  std::vector<int64_t> input_unit_ids;
  std::vector<int64_t> slot_positions;
  std::vector<Unit> units;
  ComposeLang lang = ComposeLang::Simplified;
  uint32_t erhua_bits = 0;  // for the caller to set: slots that can only be 儿
};

class DecoderComposer {
 public:
  // Throws when the model cannot compose.
  DecoderComposer(std::shared_ptr<const Reranker> reranker, const std::string& model_dir);

  const Reranker* reranker() const { return reranker_.get(); }

  ComposeInput sequence(const std::string& context, const std::vector<Unit>& units,
                        ComposeLang lang) const;

  std::vector<ScoredSentence> compose(const ComposeInput& input,
                                      const ComposeSearchOptions& options) const;

  // With the model's plain language score mixed in by `weight`. No value when `stale`
  // answered true before that score was worked out.
  std::optional<std::vector<ScoredSentence>> compose_scored(const std::string& context,
                                                            const ComposeInput& input,
                                                            const ComposeSearchOptions& options,
                                                            double weight,
                                                            const Stale& stale) const;

  // NaN for a text that does not fit the slots.
  std::vector<double> score_texts(const std::string& context, const ComposeInput& input,
                                  const std::vector<std::string>& texts,
                                  const ComposeSearchOptions& options, double weight) const;

  // The decoder as a language model; nothing when it fails.
  std::vector<double> lm_score(const std::string& context,
                               const std::vector<std::string>& texts) const;

 private:
  SlotMasks masks(const ComposeInput& input) const;
  std::shared_ptr<const ComposeEncoded> encode_checked(const ComposeInput& input) const;
  // For one search, which keeps `encoded`.
  DecodeStep model_step(const ComposeInput& input, const ComposeEncoded& encoded) const;

  std::shared_ptr<const Reranker> reranker_;
  ComposeTokens tokens_;
  std::vector<int64_t> prefix_ids_;
  std::vector<int64_t> hant_ids_;
  // Traditional characters have readings of their own.
  std::unordered_map<std::string, std::vector<int32_t>> reading_chars_;
  std::vector<uint8_t> hant_allowed_;
};

// Past keys or values of new hypotheses: each takes its parent's. `positions` floats a
// layer and hypothesis. False when a parent does not exist.
bool follow_parents(const std::vector<float>& present, size_t layers, size_t positions,
                    size_t old_rows, const std::vector<size_t>& parents, std::vector<float>* past);

}  // namespace vexa
