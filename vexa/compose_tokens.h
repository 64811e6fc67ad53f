#pragma once

// How the tokens that a decoder says become characters in slots.

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "vexa/unified_vocab.h"

namespace vexa {

struct ComposeTokens {
  std::vector<std::vector<int32_t>> token_chars;  // by token id; empty: never in a sentence
  std::vector<std::string> token_texts;
  int64_t end_id = 0;
};

// Throws when the description of the tokenizer is missing or of another kind.
ComposeTokens compose_tokens(const std::string& tokenizer_path, const UnifiedVocab& vocab,
                             int64_t end_id);

using SlotMasks = std::vector<std::vector<uint8_t>>;  // for each slot, 1 a character allowed

// `erhua_bits`: slots that can only be 儿.
SlotMasks slot_masks(const UnifiedVocab& vocab, const std::vector<Unit>& units,
                     uint32_t erhua_bits);

// ln P of every token. The graph takes 10000 off what it forbids; `undo_mask` gives
// that back first.
void decoder_ln_softmax(std::span<const float> logits, bool undo_mask, std::vector<float>* out);

}  // namespace vexa
