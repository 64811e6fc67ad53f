#pragma once

// The decoder of a Qwen3-ASR model: reads a prompt in which sound stands for words, and
// writes the answer. It throws std::exception with a readable text.

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "vexa/session.h"

namespace mivora::voice {

inline constexpr size_t kEmbeddingWidth = 1024;

// What the decoder remembers of the positions that begin every prompt of a recording.
struct KvCache {
  int64_t length = 0;  // positions
  int64_t chunks = 0;  // whole pieces of sound in them
  float loudest = 0;   // of the recording when it was filled
  std::vector<std::vector<float>> tensors;

  bool in_use() const { return !tensors.empty(); }
  void clear() { *this = {}; }
};

class QwenDecoder {
 public:
  QwenDecoder(const std::string& path, int threads);
  bool fits() const;
  // A tensor that goes in and does not come out; empty when there is none.
  const std::string& unpaired_input() const { return unpaired_; }

  // Tokens until the model ends the text or `limit` are there. The prompt continues
  // what `cache` holds; the first `store` positions of both go into it.
  std::vector<int64_t> write(const std::vector<int64_t>& prompt, std::span<const float> audio,
                             std::span<const int64_t> ends, size_t limit, KvCache* cache,
                             int64_t store) const;

 private:
  struct Memory;
  void keep(const Memory& memory, int64_t length, int64_t store, KvCache* cache) const;

  std::unique_ptr<vexa::Session> session_;
  std::vector<std::string> past_;
  std::vector<std::string> present_;  // the output that continues each of past_
  std::string unpaired_;
};

}  // namespace mivora::voice
