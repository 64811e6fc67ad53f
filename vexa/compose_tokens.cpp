/*
 * Prepares the tables that let a decoder's tokens fill character slots, and turns its raw output
 * into log probabilities. compose_tokens reads the tokenizer's JSON and spells each usable token
 * as character indices of the vocabulary. slot_masks tells, in the same indices, which characters
 * each slot accepts, so the two can be matched directly. decoder_ln_softmax depends on neither and
 * normalizes one row of logits at a time.
 */
#include "vexa/compose_tokens.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>

#include "platform/files.h"
#include "platform/json.h"
#include "vexa/utf8.h"

namespace vexa {
namespace {

using nlohmann::json;

constexpr uint64_t kMaxBytes = 256 << 20;
// A logit below this counts as masked: 3 with the mask on reads -9997, falls below -5000 and
// becomes 3 again.
constexpr float kMasked = -5000;
constexpr float kMaskCost = 10000;
// Below this difference a term adds nothing to the sum. Most of a row is masked, and
// the exponential of such a number is slow.
constexpr float kNegligible = -104;

}  // namespace

ComposeTokens compose_tokens(const std::string& tokenizer_path, const UnifiedVocab& vocab,
                             int64_t end_id) {
  std::string text;
  if (!kolva::platform::read_file(tokenizer_path, kMaxBytes, &text)) {
    throw std::runtime_error("cannot read " + tokenizer_path);
  }
  const json document = json::parse(text);
  const json& pieces = document.at("model").at("vocab");
  if (!pieces.is_array()) throw std::runtime_error("not a Unigram tokenizer: " + tokenizer_path);

  std::vector<bool> special(pieces.size());
  if (const auto added = document.find("added_tokens"); added != document.end()) {
    for (const json& token : *added) {
      const int64_t id = token.value("id", int64_t{-1});
      if (token.value("special", false) && id >= 0 && id < std::ssize(special)) {
        special[static_cast<size_t>(id)] = true;
      }
    }
  }
  ComposeTokens tokens;
  tokens.end_id = end_id;
  tokens.token_chars.resize(pieces.size());
  tokens.token_texts.resize(pieces.size());
  for (size_t id = 0; id < pieces.size(); ++id) {
    std::string piece = replace_all(pieces[id].at(0).get<std::string>(), "▁", "");
    if (special[id] || static_cast<int64_t>(id) == end_id) continue;
    std::vector<int32_t> chars;
    for (const std::string& character : utf8_chars(piece)) {
      chars.push_back(vocab.char_index(character));
    }
    // One character outside the vocabulary drops the whole token; its entry stays empty, as it
    // does for special tokens and the end token.
    if (std::find(chars.begin(), chars.end(), -1) != chars.end()) continue;
    tokens.token_chars[id] = std::move(chars);
    tokens.token_texts[id] = std::move(piece);
  }
  return tokens;
}

SlotMasks slot_masks(const UnifiedVocab& vocab, const std::vector<Unit>& units,
                     uint32_t erhua_bits) {
  SlotMasks masks;
  for (size_t i = 0; i < units.size(); ++i) {
    std::vector<uint8_t> mask(vocab.chars.size());
    // The bits cover the first 32 slots; shifting a 32-bit value by 32 or more would be undefined.
    if (i < 32 && (erhua_bits >> i & 1) != 0) {
      const int32_t er = vocab.char_index("儿");
      if (er >= 0) mask[static_cast<size_t>(er)] = 1;
    } else if (units[i].alternatives.empty()) {
      mask = vocab.allowed(vocab.unit_id(units[i]));
    } else {
      for (const std::string& syllable : units[i].alternatives) {
        const std::vector<uint8_t>& more = vocab.allowed(vocab.unit_id({'f', syllable, {}}));
        for (size_t c = 0; c < mask.size(); ++c) mask[c] |= more[c];
      }
    }
    masks.push_back(std::move(mask));
  }
  return masks;
}

void decoder_ln_softmax(std::span<const float> logits, bool undo_mask, std::vector<float>* out) {
  out->assign(logits.begin(), logits.end());
  float most = -std::numeric_limits<float>::infinity();
  for (float& value : *out) {
    if (undo_mask && value < kMasked) value += kMaskCost;
    most = std::max(most, value);
  }
  double sum = 0;
  for (const float value : *out) {
    // With finite logits the largest term is exp(0) = 1, so nothing overflows and the logarithm
    // stays finite. For the logits 0 and 0 the sum is 2, and each ends as -0.69.
    if (value - most > kNegligible) sum += std::exp(value - most);
  }
  const auto shift = static_cast<float>(std::log(sum));
  for (float& value : *out) value = value - most - shift;
}

}  // namespace vexa
