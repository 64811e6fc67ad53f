#pragma once

// The typed keys for which the user wants no correction offered. Kept in a small
// text file of the user's data; the newest 2048 stay.
//
// Any thread may call anything. A query never waits for the disk.

#include <cstddef>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_set>

namespace mivora {

inline constexpr char kTypoLearningFile[] = "learning_typo.txt";

class TypoSuppressions {
 public:
  // Replaces all keys; later saves go to this path. A missing file is empty.
  bool load(const std::string& path);
  // Writes only what has changed.
  bool save();

  static bool validate_contents(std::string_view text);
  // One bad line refuses the whole text. `merged` counts known keys too.
  bool merge_contents_and_save(std::string_view text, size_t* merged);
  bool clear_and_save();

  // A key is 1 to 64 letters a-z. False when it was there already.
  bool add(const std::string& key);
  void remove(const std::string& key);
  bool contains(const std::string& key) const;

 private:
  bool add_locked(const std::string& key);

  std::mutex save_mutex_;  // taken before mutex_, held while the file is written
  mutable std::mutex mutex_;
  std::string path_;
  std::deque<std::string> order_;  // oldest first
  std::unordered_set<std::string> keys_;
  bool dirty_ = false;
};

}  // namespace mivora
