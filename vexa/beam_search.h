#pragma once

// Sentences that a decoder spells token by token, each character in its slot.
//
// Keeps nothing between calls. The decoder is a function, so that the search can be
// tried on any numbers.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "vexa/compose_tokens.h"
#include "vexa/sentence_scores.h"

namespace vexa {

struct ComposeSearchOptions {
  size_t beam_width = 8;
  size_t max_sentences = 8;
  size_t max_steps = 21;  // the end of the sentence takes one
};

// What the decoder is asked for at once, one entry a hypothesis.
struct ComposeStep {
  std::vector<int64_t> last_tokens;  // 0 at the start
  size_t step = 0;
  std::vector<size_t> slots;    // the next one to fill, or their number when all are
  std::vector<size_t> parents;  // in the step before
};

// One row of logits a hypothesis; false when the decoder failed.
using DecodeStep = std::function<bool(const ComposeStep&, std::vector<float>*)>;

// The best distinct sentences. A text that can be spelled in several ways counts all of
// them that were found.
std::vector<ScoredSentence> constrained_beam(const ComposeTokens& tokens, const SlotMasks& masks,
                                             const DecodeStep& decode,
                                             const ComposeSearchOptions& options);

// ln P of given texts, each as one character index a slot; NaN where there is none.
std::vector<double> forced_beam(const ComposeTokens& tokens, const SlotMasks& masks,
                                const std::vector<std::vector<int32_t>>& targets,
                                const DecodeStep& decode, const ComposeSearchOptions& options);

}  // namespace vexa
