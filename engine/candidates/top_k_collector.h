#pragma once

// Keeps the items with the highest scores out of many, at most `capacity`.
//
// An item has a `score` and a `text`, which may be a string or a view of one.
// With `index_texts` the texts are found by hash, which pays above some hundred
// items.

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

template <class Item>
class TopK {
 public:
  TopK(size_t capacity, bool index_texts) : capacity_(capacity), index_texts_(index_texts) {
    // Items are large; memory that stays unused costs nothing.
    items_.reserve(std::min<size_t>(capacity, index_texts ? 1 << 15 : 256));
  }

  bool full() const { return items_.size() >= capacity_; }
  bool contains(std::string_view text) const { return find(text) != items_.size(); }
  const std::vector<Item>& items() const { return items_; }

  // Whether an item of this score would be kept.
  bool accepts(int32_t score) const {
    return !full() || (capacity_ != 0 && score > items_[weakest_].score);
  }

  void offer(Item item) {
    if (!accepts(item.score)) return;
    if (!full()) {
      items_.push_back(std::move(item));
      index(items_.size() - 1);
      if (full()) find_weakest();
    } else {
      replace(weakest_, std::move(item));
    }
  }

  // An item with the same text stays unless its score is lower.
  void offer_unique(Item item) {
    const size_t same = find(item.text);
    if (same == items_.size()) {
      offer(std::move(item));
    } else if (items_[same].score < item.score) {
      replace(same, std::move(item));
    }
  }

  // Best first; items of equal score in no particular order. Ends the collection.
  std::vector<Item> finish() {
    std::stable_sort(items_.begin(), items_.end(),
                     [](const Item& a, const Item& b) { return a.score > b.score; });
    by_text_.clear();
    return std::move(items_);
  }

 private:
  using Text = decltype(Item::text);
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
  };

  size_t find(std::string_view text) const {
    if (index_texts_) {
      const auto found = by_text_.find(text);
      return found == by_text_.end() ? items_.size() : found->second;
    }
    size_t i = 0;
    while (i < items_.size() && items_[i].text != text) ++i;
    return i;
  }

  void index(size_t position) {
    if (index_texts_) by_text_.insert_or_assign(items_[position].text, position);
  }

  void replace(size_t position, Item item) {
    if (index_texts_) by_text_.erase(items_[position].text);
    items_[position] = std::move(item);
    index(position);
    if (full()) find_weakest();
  }

  void find_weakest() {
    weakest_ = 0;
    for (size_t i = 1; i < items_.size(); ++i) {
      if (items_[i].score < items_[weakest_].score) weakest_ = i;
    }
  }

  const size_t capacity_;
  const bool index_texts_;
  std::vector<Item> items_;
  size_t weakest_ = 0;  // the first of the lowest score; known once full
  std::unordered_map<Text, size_t, Hash, std::equal_to<>> by_text_;
};

using TopKCollector = TopK<Candidate>;

}  // namespace mivora
