#pragma once

// A memo bounded in bytes: when the current generation is full it becomes the previous
// one, whose entries live on if they are asked for again. Not synchronized.

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace vexa {

// Tells the size of a value; other types bring their own.
inline uint64_t value_bytes(const std::vector<std::vector<float>>& rows) {
  uint64_t bytes = 0;
  for (const std::vector<float>& row : rows) bytes += row.size() * sizeof(float);
  return bytes;
}

template <class T>
class GenerationCache {
 public:
  using Value = std::shared_ptr<const T>;
  explicit GenerationCache(uint64_t budget) : budget_(budget) {}

  Value find(const std::string& key) {
    if (const auto found = current_.find(key); found != current_.end()) return found->second;
    const auto found = previous_.find(key);
    if (found == previous_.end()) return nullptr;
    Value value = std::move(found->second);
    previous_.erase(found);
    insert(key, value);
    return value;
  }

  // A value larger than the budget is kept as well, alone.
  void insert(const std::string& key, Value value) {
    const uint64_t cost = key.size() + value_bytes(*value);
    if (const auto old = current_.find(key); old != current_.end()) {
      bytes_ -= key.size() + value_bytes(*old->second);
      current_.erase(old);
    }
    if (!current_.empty() && bytes_ + cost > budget_) {
      previous_ = std::exchange(current_, {});
      bytes_ = 0;
    }
    bytes_ += cost;
    current_.emplace(key, std::move(value));
  }

  void clear() {
    current_.clear();
    previous_.clear();
    bytes_ = 0;
  }

 private:
  uint64_t budget_;
  uint64_t bytes_ = 0;  // of the current generation
  std::unordered_map<std::string, Value> current_;
  std::unordered_map<std::string, Value> previous_;
};

}  // namespace vexa
