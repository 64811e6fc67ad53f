/*
 * Writes an answer token by token, always taking the one with the highest score. The first run
 * reads the whole prompt together with the sound, and each later run reads only the token just
 * chosen. What a run remembers goes into buffers that the next run reads, so two sets of them
 * change places. A cache can stand in for the memory before the first run, and takes the beginning
 * of the memory after it.
 */
#include "workers/asr/qwen_decoder.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace mivora::voice {
namespace {

constexpr int64_t kHeads = 8;
constexpr int64_t kHeadWidth = 128;
// write() feeds "input_ids" and "audio" beside the remembered tensors, which leaves 56 of those;
// "logits" beside 56 makes the 57 outputs.
constexpr size_t kInputs = 58;
constexpr size_t kOutputs = 57;
constexpr std::string_view kPast = "past_";

vexa::Shape memory_shape(int64_t positions) { return {1, kHeads, positions, kHeadWidth}; }
size_t memory_size(int64_t positions) {
  return static_cast<size_t>(kHeads * positions * kHeadWidth);
}

}  // namespace

// Room for what the decoder remembers. A run reads one of these and writes another:
// hundreds of megabytes for a long recording, so they are used again and again.
struct QwenDecoder::Memory {
  std::vector<std::unique_ptr<float[]>> tensors;
  int64_t room = 0;  // positions

  // Growing loses the contents, which is fine only for a buffer that is about to be written whole.
  // For 300 positions there is room for 512.
  void reserve(size_t count, int64_t positions) {
    constexpr int64_t kStep = 256;
    if (positions <= room) return;
    room = (positions / kStep + 1) * kStep;
    // The old buffers go before the new ones are made, so both never take memory at once.
    tensors.clear();
    for (size_t i = 0; i < count; ++i) {
      tensors.push_back(std::make_unique_for_overwrite<float[]>(memory_size(room)));
    }
  }
  // Packed for `positions`, not for the room: where a head begins depends on the length in use.
  std::span<float> tensor(size_t index, int64_t positions) const {
    return {tensors[index].get(), memory_size(positions)};
  }
};

// An input "past_x" is paired with an output "present_x". The first one without a partner is only
// noted here; the caller has to ask for it.
QwenDecoder::QwenDecoder(const std::string& path, int threads)
    : session_(vexa::cpu_session(path, {.threads = threads, .arena = false})) {
  for (const std::string& name : session_->input_names()) {
    if (!name.starts_with(kPast)) continue;
    past_.push_back(name);
    present_.push_back("present_" + name.substr(kPast.size()));
    if (unpaired_.empty() && !session_->has_output(present_.back())) unpaired_ = name;
  }
}

bool QwenDecoder::fits() const {
  const auto& outputs = session_->output_names();
  return session_->input_names().size() == kInputs && outputs.size() == kOutputs &&
         outputs.front() == "logits";
}

std::vector<int64_t> QwenDecoder::write(const std::vector<int64_t>& prompt,
                                        std::span<const float> audio, std::span<const int64_t> ends,
                                        size_t limit, KvCache* cache, int64_t store) const {
  // One row of zeros, since the graph is given an "audio" input in every run, with or without
  // sound.
  const std::vector<float> silence(kEmbeddingWidth);
  if (audio.empty()) audio = silence;

  Memory before;
  Memory after;
  int64_t length = 0;  // positions that the next run remembers
  // One position and not 0, because reserve() would make no buffers for 0, and tensor() needs them
  // even for an empty memory.
  before.reserve(past_.size(), 1);
  if (cache && cache->in_use()) length = cache->length;

  std::vector<int64_t> tokens;
  std::vector<int64_t> ids = prompt;
  for (bool first = true;; first = false) {
    const auto count = static_cast<int64_t>(ids.size());
    const bool from_cache = first && length > 0;
    after.reserve(past_.size(), length + count);
    vexa::Inputs inputs;
    std::vector<vexa::Target> targets;
    inputs.add("input_ids", ids, {1, count});
    inputs.add("audio", audio,
               {static_cast<int64_t>(audio.size() / kEmbeddingWidth), int64_t{kEmbeddingWidth}});
    for (size_t i = 0; i < past_.size(); ++i) {
      const std::span<const float> past =
          from_cache ? std::span<const float>(cache->tensors[i]) : before.tensor(i, length);
      inputs.add(past_[i].c_str(), past, memory_shape(length));
      targets.push_back(
          {present_[i].c_str(), after.tensor(i, length + count), memory_shape(length + count)});
    }
    const vexa::Outputs outputs = session_->run(inputs, {"logits"}, targets);
    length += count;
    // Only the first run can fill the cache, and only with more than it holds. A `store` of 0
    // never passes.
    if (first && cache && cache->length < store && store <= length) {
      keep(after, length, store, cache);
    }
    const std::span<const float> scores = outputs.floats(0);
    if (scores.empty()) throw std::runtime_error("the decoder gave no scores");
    const int64_t best = std::max_element(scores.begin(), scores.end()) - scores.begin();
    // The token that ends the text is not part of the answer.
    if (std::find(ends.begin(), ends.end(), best) != ends.end()) return tokens;
    tokens.push_back(best);
    if (tokens.size() >= limit) return tokens;
    ids = {best};
    // The sound is already in the memory, so later runs get silence.
    audio = silence;
    std::swap(before, after);
  }
}

// Positions lie inside each head, so the beginning must be cut out head by head. With `length` 300
// and `store` 204, head 1 starts at float 300 * 128 = 38400, and 204 * 128 = 26112 floats are
// copied.
void QwenDecoder::keep(const Memory& memory, int64_t length, int64_t store, KvCache* cache) const {
  cache->tensors.resize(past_.size());
  for (size_t i = 0; i < past_.size(); ++i) {
    const std::span<float> all = memory.tensor(i, length);
    std::vector<float>& kept = cache->tensors[i];
    kept.clear();
    kept.reserve(memory_size(store));
    for (int64_t head = 0; head < kHeads; ++head) {
      const auto from = all.begin() + head * length * kHeadWidth;
      kept.insert(kept.end(), from, from + store * kHeadWidth);
    }
  }
  cache->length = store;
}

}  // namespace mivora::voice
