// Characters for the typed slots: all at once, or slot by slot after each beginning.

#include <algorithm>
#include <cmath>
#include <cstring>

#include "vexa/reranker.h"

namespace vexa {
namespace {

// Stands for ln 0 while staying finite, so that sums over rows stay finite too. It lies well below
// the -1000 limit in sentence_scores.cpp, so a forbidden column fails that test.
constexpr float kForbidden = -10000;

// The raw bytes of the first count ids serve as the key. Each id takes four bytes, so two
// different beginnings of equal length cannot share a key. The prefix must hold at least count
// ids, as nothing here checks it; a count of 0 gives the same empty key for every prefix.
std::string prefix_key(const std::vector<int32_t>& prefix, size_t count) {
  return std::string(reinterpret_cast<const char*>(prefix.data()), count * sizeof(int32_t));
}

void append(std::vector<float>* out, std::span<const float> more) {
  out->insert(out->end(), more.begin(), more.end());
}

}  // namespace

// Normalizes over the allowed columns only. Logits {2, 1, 5} with allowed {1, 1, 0} give most = 2,
// sum = 1 + 0.368, shift = 2.313 and the row {-0.313, -1.313, -10000}. The row is as long as
// logits; columns past the end of allowed stay forbidden.
std::vector<float> masked_ln_softmax(std::span<const float> logits,
                                     const std::vector<uint8_t>& allowed) {
  const size_t count = std::min(logits.size(), allowed.size());
  float most = -1e30F;
  for (size_t i = 0; i < count; ++i) {
    if (allowed[i]) most = std::max(most, logits[i]);
  }
  double sum = 0;
  for (size_t i = 0; i < count; ++i) {
    // Taking off the largest allowed logit first makes the largest term exp(0) = 1, so exp cannot
    // overflow.
    if (allowed[i]) sum += std::exp(static_cast<double>(logits[i] - most));
  }
  // With no allowed column sum is 0, and the lower bound keeps log finite; the row then stays
  // forbidden throughout.
  const float shift = most + static_cast<float>(std::log(std::max(sum, 1e-30)));
  std::vector<float> row(logits.size(), kForbidden);
  for (size_t i = 0; i < count; ++i) {
    if (allowed[i]) row[i] = logits[i] - shift;
  }
  return row;
}

Sequence Reranker::continuation_sequence(const std::string& context,
                                         const std::vector<Unit>& units) const {
  std::vector<int64_t> tokens =
      tokenizer_->encode(vocab_->context_prefix + tokenizer_->without_special(context));
  // Drops the oldest tokens. That cuts off the encoded prefix as well, so its ids are put back in
  // front: with a limit of 10 and 3 prefix ids, the last 7 tokens stay and the total is 10 again.
  if (tokens.size() > vocab_->max_context_tokens) {
    const size_t kept = vocab_->max_context_tokens -
                        std::min(vocab_->max_context_tokens, context_prefix_ids_.size());
    tokens.erase(tokens.begin(), tokens.end() - static_cast<std::ptrdiff_t>(kept));
    tokens.insert(tokens.begin(), context_prefix_ids_.begin(), context_prefix_ids_.end());
  }
  Sequence sequence;
  sequence.ids.push_back(tokenizer_->bos);
  sequence.ids.insert(sequence.ids.end(), tokens.begin(), tokens.end());
  // run_one splits at the first eos, so this one marks where the cacheable context ends and the
  // slots begin.
  sequence.ids.push_back(tokenizer_->eos);
  append_slots(&sequence, units);
  return sequence;
}

std::vector<std::vector<float>> Reranker::continuation(const std::string& context,
                                                       const std::vector<Unit>& units) const {
  // append_slots drops units beyond max_slots, which would leave fewer rows than units, so too
  // many units are refused here.
  if (!vocab_ || !facts_.has_char_logits || units.empty() || units.size() > vocab_->max_slots) {
    return {};
  }
  const Sequence sequence = continuation_sequence(context, units);
  std::vector<float> logits;
  size_t width = 0;
  if (!run(sequence, {.char_logits = &logits, .char_width = &width}) || width == 0) return {};
  std::vector<std::vector<float>> rows;
  for (const int64_t at : sequence.slot_positions) {
    // rows.size() is the index of the slot in hand, and so the offset of its logits. unit_ids runs
    // parallel to ids, so the slot's position also finds its unit.
    rows.push_back(masked_ln_softmax(std::span(logits).subspan(rows.size() * width, width),
                                     vocab_->allowed(sequence.unit_ids[static_cast<size_t>(at)])));
  }
  return rows;
}

std::shared_ptr<const Encoded> Reranker::encode(const std::string& context,
                                                const std::vector<Unit>& units) const {
  if (!decoder_session_ || !vocab_ || units.empty() || units.size() > vocab_->max_slots) {
    return nullptr;
  }
  auto encoded = std::make_shared<Encoded>();
  // run returns false when it has no output to ask for. That makes the result null for a model
  // without the memory output, and also when facts_.context_cache sends the call to run_one, which
  // does not fill Encoded.
  return run(continuation_sequence(context, units), {.encoded = encoded.get()}) ? encoded : nullptr;
}

// Gives one row per prefix, in the order of prefixes, for the character at slot. Without a usable
// cache, all positions from 0 to slot are computed again for each prefix.
std::vector<std::vector<float>> Reranker::decode(const Encoded& encoded,
                                                 const std::vector<std::vector<int32_t>>& prefixes,
                                                 size_t slot, DecoderCache* cache) const {
  if (!decoder_session_ || !vocab_ || prefixes.empty() || slot >= encoded.slots ||
      encoded.width == 0) {
    return {};
  }
  if (cache && facts_.cached_decoding) {
    std::vector<std::vector<float>> rows = decode_cached(encoded, prefixes, slot, cache);
    // An empty result from decode_cached never matches, as prefixes is not empty here, and the
    // full computation below takes over. Step -1 equals no slot, so later calls also take the full
    // path until slot 0 starts the cache afresh.
    if (rows.size() == prefixes.size()) return rows;
    cache->step = -1;
  }

  std::vector<float> memory;
  std::vector<int64_t> memory_mask;
  std::vector<float> slot_vec;
  std::vector<int64_t> previous;
  const std::span<const float> slots =
      std::span(encoded.slot_vec).first((slot + 1) * encoded.width);
  for (const std::vector<int32_t>& prefix : prefixes) {
    append(&memory, encoded.memory);
    memory_mask.insert(memory_mask.end(), encoded.memory_mask.begin(), encoded.memory_mask.end());
    append(&slot_vec, slots);
    previous.push_back(-1);
    // Shifted by one: each position sees the character chosen before it, and the first sees -1.
    // For slot 2 the prefix {5, 9} becomes {-1, 5, 9}; a character missing from a short prefix is
    // -1 as well.
    for (size_t i = 0; i < slot; ++i) previous.push_back(i < prefix.size() ? prefix[i] : -1);
  }
  const auto batch = std::ssize(prefixes);
  const auto tokens = static_cast<int64_t>(encoded.tokens);
  const auto width = static_cast<int64_t>(encoded.width);
  const int64_t positions = static_cast<int64_t>(slot) + 1;
  Inputs inputs;
  inputs.add("memory", memory, {batch, tokens, width});
  inputs.add("memory_mask", memory_mask, {batch, tokens});
  inputs.add("slot_vec", slot_vec, {batch, positions, width});
  inputs.add("prev", previous, {batch, positions});
  const Outputs outputs = decoder_session_->run(inputs, {"char_logits"});
  const Shape shape = outputs.shape(0);
  const std::span<const float> logits = outputs.floats(0);
  if (logits.empty() || shape.size() != 3 || shape[0] != batch || shape[1] != positions) return {};

  const auto characters = static_cast<size_t>(shape[2]);
  const std::vector<uint8_t>& allowed = vocab_->allowed(encoded.slot_unit_ids[slot]);
  std::vector<std::vector<float>> rows;
  for (size_t i = 0; i < prefixes.size(); ++i) {
    // Only the last position of each prefix is wanted. With slot = 2 there are 3 positions per
    // prefix, so prefix 1 reads block 1 * 3 + 2 = 5.
    rows.push_back(masked_ln_softmax(
        logits.subspan((i * (slot + 1) + slot) * characters, characters), allowed));
  }
  return rows;
}

// Computes a single position per prefix from keys and values saved by the call for the slot
// before. Slots must therefore come in the order 0, 1, 2 and so on, with the same encoded for one
// cache. An empty result tells decode to compute everything itself.
std::vector<std::vector<float>> Reranker::decode_cached(
    const Encoded& encoded, const std::vector<std::vector<int32_t>>& prefixes, size_t slot,
    DecoderCache* cache) const {
  const auto too_short = [slot](const auto& prefix) { return prefix.size() < slot; };
  // prefix_key and the lookup of the last character below read slot ids without checking the
  // length.
  if (std::any_of(prefixes.begin(), prefixes.end(), too_short)) return {};
  const auto tokens = static_cast<int64_t>(encoded.tokens);
  const auto width = static_cast<int64_t>(encoded.width);
  if (cache->cross_shape.empty()) {
    Inputs inputs;
    inputs.add("memory", encoded.memory, {1, tokens, width});
    const Outputs outputs = decoder_memory_session_->run(inputs, {"cross_k", "cross_v"});
    const size_t floats = outputs.floats(0).size();
    if (floats == 0 || outputs.shape(0).size() != 4 || outputs.shape(1).size() != 4 ||
        !outputs.copy(0, floats, &cache->cross_k) || !outputs.copy(1, floats, &cache->cross_v)) {
      return {};
    }
    // Set last, after both copies succeed: a filled shape is the sign that cross_k and cross_v can
    // be reused, and after a failure the next call tries again.
    cache->cross_shape = outputs.shape(0);
  }
  if (slot == 0) {
    cache->entries.clear();
    cache->step = 0;
  } else if (cache->step != static_cast<int64_t>(slot)) {
    return {};
  }

  const Shape& cross = cache->cross_shape;
  // Floats that one prefix needs per decoded position. cross[2] is left out because past puts slot
  // in its place: a cross shape of {2, 4, 30, 16} gives 128 floats, so an entry for 3 positions
  // holds 384.
  const auto position = static_cast<size_t>(cross[0] * cross[1] * cross[3]);
  std::vector<float> past_k;
  std::vector<float> past_v;
  std::vector<int64_t> previous(prefixes.size(), -1);
  for (size_t i = 0; slot > 0 && i < prefixes.size(); ++i) {
    // The saved state covers all but the last character, which goes in as prev. For {5, 9, 2} at
    // slot 3, the entry of {5, 9} is found and prev is 2. A prefix whose beginning was not among
    // those decoded last time ends the cached path.
    const auto entry = cache->entries.find(prefix_key(prefixes[i], slot - 1));
    if (entry == cache->entries.end() || entry->second.first.size() != position * slot) return {};
    append(&past_k, entry->second.first);
    append(&past_v, entry->second.second);
    previous[i] = prefixes[i][slot - 1];
  }

  const auto batch = std::ssize(prefixes);
  const Shape past = {batch, cross[0], cross[1], static_cast<int64_t>(slot), cross[3]};
  const std::span<const float> state =
      std::span(encoded.slot_vec).subspan(slot * encoded.width, encoded.width);
  Inputs inputs;
  inputs.add("cross_k", cache->cross_k, cross);
  inputs.add("cross_v", cache->cross_v, cross);
  inputs.add("memory_mask", encoded.memory_mask, {1, tokens});
  inputs.add("slot_vec", state, {1, width});
  inputs.add("prev", previous, {batch});
  inputs.add("past_k", past_k, past);
  inputs.add("past_v", past_v, past);
  const Outputs outputs =
      decoder_step_session_->run(inputs, {"char_logits", "present_k", "present_v"});
  const Shape shape = outputs.shape(0);
  const Shape present = outputs.shape(1);
  const std::span<const float> logits = outputs.floats(0);
  const std::span<const float> present_k = outputs.floats(1);
  const std::span<const float> present_v = outputs.floats(2);
  const size_t entry_floats = position * (slot + 1);
  if (logits.empty() || shape.size() != 2 || shape[0] != batch || present.size() != 5 ||
      present[3] != past[3] + 1 || present_k.size() != entry_floats * prefixes.size() ||
      present_v.size() != present_k.size()) {
    return {};
  }

  const auto characters = static_cast<size_t>(shape[1]);
  const std::vector<uint8_t>& allowed = vocab_->allowed(encoded.slot_unit_ids[slot]);
  // The old entries have been copied into past_k and past_v by now, and the next slot looks up
  // only keys of this slot's length.
  cache->entries.clear();
  std::vector<std::vector<float>> rows;
  for (size_t i = 0; i < prefixes.size(); ++i) {
    const auto part = [&](std::span<const float> all) {
      const std::span<const float> own = all.subspan(i * entry_floats, entry_floats);
      return std::vector<float>(own.begin(), own.end());
    };
    const std::string key = prefix_key(prefixes[i], slot);
    // Prefixes that agree in their first slot ids share one entry, so the copies are made once;
    // each still gets its own row.
    if (!cache->entries.contains(key)) {
      cache->entries.emplace(key, std::pair(part(present_k), part(present_v)));
    }
    rows.push_back(masked_ln_softmax(logits.subspan(i * characters, characters), allowed));
  }
  cache->step = static_cast<int64_t>(slot) + 1;
  return rows;
}

}  // namespace vexa
