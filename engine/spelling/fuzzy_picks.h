#pragma once

// How welcome is each fuzzy group to this user? Counts how often a committed
// reading used the group and how often it was passed over, and prices the group
// from that. Kept in a small text file of the user's data.
//
// Any thread may call anything. Neither counting nor pricing waits for the disk.

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "engine/spelling/fuzzy_groups.h"

namespace mivora {

inline constexpr char kFuzzyLearningFile[] = "learning_fuzzy.txt";

class FuzzyPicks {
 public:
  // Replaces all counts; later saves go to this path. A missing file is empty.
  bool load(const std::string& path);
  // Writes only what has changed.
  bool save();

  static bool validate_contents(std::string_view text);
  // Keeps the larger count of each group. One bad line refuses the whole text.
  bool merge_contents_and_save(std::string_view text, size_t* merged);
  bool clear_and_save();

  // Masks of groups.
  void add(uint16_t accepted, uint16_t rejected);

  // 1 for a group without a history, between 0.043 and 2 otherwise.
  FuzzyUnits units() const;
  // Grows with every change.
  uint64_t version() const;

 private:
  struct Counts {
    int32_t accepted = 0;
    int32_t rejected = 0;
  };

  std::mutex save_mutex_;  // taken before mutex_, held while the file is written
  mutable std::mutex mutex_;
  std::string path_;
  std::array<Counts, kFuzzyGroupCount> counts_{};
  uint64_t version_ = 0;
  bool dirty_ = false;
};

}  // namespace mivora
