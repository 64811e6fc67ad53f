#include "resources/make/double_array.h"

#include <algorithm>
#include <string_view>

namespace kolva::resources {

namespace {

constexpr uint32_t kBlock = 256;            // a node's children lie in one block
constexpr uint32_t kOpenBlocks = 16;        // searched for room
constexpr uint32_t kNearOffset = 1u << 21;  // farther ones must be a multiple of kBlock
constexpr uint32_t kNothing = 0x80000000;   // a value unit, which no letter can reach

class Builder {
 public:
  explicit Builder(const std::vector<std::string>& keys) : keys_(keys) {
    add_block();
    take(0);
    if (!keys_.empty()) arrange(0, 0, keys_.size(), 0);
  }
  std::vector<uint32_t> finish() { return std::move(units_); }

 private:
  struct Child {
    uint8_t label;  // 0: a key ends here
    size_t begin;   // its keys
    size_t end;
  };

  // Places the children of `node`, which stands for the first `depth` letters of
  // the keys [begin, end).
  void arrange(uint32_t node, size_t begin, size_t end, size_t depth) {
    std::vector<Child> children;
    for (size_t i = begin; i < end; ++i) {
      const uint8_t label = depth < keys_[i].size() ? static_cast<uint8_t>(keys_[i][depth]) : 0;
      if (children.empty() || children.back().label != label) children.push_back({label, i, i});
      children.back().end = i + 1;
    }
    const uint32_t base = find_base(node, children);
    base_used_[base] = true;
    const uint32_t offset = node ^ base;
    const uint32_t label = units_[node] & 0xFF;
    units_[node] = label | (offset < kNearOffset ? offset << 10 : offset << 2 | 1u << 9) |
                   (children[0].label == 0 ? 1u << 8 : 0);
    for (const Child& child : children) {
      take(base ^ child.label);
      units_[base ^ child.label] =
          child.label == 0 ? kNothing | static_cast<uint32_t>(child.begin) : child.label;
    }
    for (const Child& child : children) {
      if (child.label != 0) arrange(base ^ child.label, child.begin, child.end, depth + 1);
    }
  }

  // Where every child finds a free unit. No two nodes may share a base, or one
  // would find the children of the other.
  uint32_t find_base(uint32_t node, const std::vector<Child>& children) {
    for (uint32_t unit = next_free_[kHead]; unit != kHead; unit = next_free_[unit]) {
      const uint32_t base = (unit - 1) ^ children[0].label;
      const uint32_t offset = node ^ base;
      if (base_used_[base] || (offset >= kNearOffset && offset % kBlock != 0)) continue;
      if (std::all_of(children.begin() + 1, children.end(),
                      [&](const Child& child) { return free_[base ^ child.label]; })) {
        return base;
      }
    }
    const auto block = static_cast<uint32_t>(units_.size());
    add_block();
    return block | node % kBlock;
  }

  // Free units form a ring through kHead; unit n is number n + 1 in it.
  static constexpr uint32_t kHead = 0;

  void add_block() {
    const auto begin = static_cast<uint32_t>(units_.size());
    const uint32_t end = begin + kBlock;
    units_.resize(end, kNothing);
    free_.resize(end, true);
    base_used_.resize(end, false);
    next_free_.resize(end + 1, kHead);
    last_free_.resize(end + 1, kHead);
    for (uint32_t number = begin + 1; number <= end; ++number) {
      const uint32_t last = last_free_[kHead];
      next_free_[last] = number;
      last_free_[number] = last;
      next_free_[number] = kHead;
      last_free_[kHead] = number;
    }
    if (begin < kOpenBlocks * kBlock) return;
    const uint32_t closed = begin - kOpenBlocks * kBlock;
    for (uint32_t unit = closed; unit < closed + kBlock; ++unit) {
      if (free_[unit]) take(unit);
    }
  }

  void take(uint32_t unit) {
    free_[unit] = false;
    const uint32_t number = unit + 1;
    next_free_[last_free_[number]] = next_free_[number];
    last_free_[next_free_[number]] = last_free_[number];
  }

  const std::vector<std::string>& keys_;
  std::vector<uint32_t> units_;
  std::vector<bool> free_;
  std::vector<bool> base_used_;
  std::vector<uint32_t> next_free_;
  std::vector<uint32_t> last_free_;
};

}  // namespace

std::vector<uint32_t> build_double_array(const std::vector<std::string>& keys) {
  return Builder(keys).finish();
}

}  // namespace kolva::resources
