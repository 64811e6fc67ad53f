/*
 * Keeps the suppressed keys in a set for lookups and in a queue for their age, both changed
 * together under one mutex. Files are read and written with that mutex free, so contains() doesn't
 * wait for them. Changes raise a dirty flag, and save() writes a snapshot when it is set.
 */
#include "engine/spelling/typo_suppressions.h"

#include <algorithm>

#include "engine/candidates/entry_checks.h"
#include "platform/text_lines.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using kolva::platform::is_blank;
using kolva::platform::next_line;

constexpr size_t kMaxKeys = 2048;
constexpr std::string_view kKeyTag = "s";

// "s nihoa": a tag and its value. Tags of later versions are let through.
bool parse_line(std::string_view line, std::string_view* tag, std::string_view* value) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  // Splits at the first space only, so "s  abc" gives the value " abc", which the key check then
  // refuses.
  const size_t space = line.find(' ');
  if (space == std::string_view::npos) return false;
  *tag = line.substr(0, space);
  *value = line.substr(space + 1);
  return !value->empty() && !tag->empty() &&
         std::all_of(tag->begin(), tag->end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

// Calls `visit` with every suppressed key of the text. False when some line is bad.
template <typename Visit>
bool visit_keys(std::string_view text, Visit visit) {
  // A bad line doesn't end the walk: load() keeps the good keys around it, while
  // validate_contents() needs only the verdict.
  bool good = true;
  std::string_view line, tag, value;
  while (next_line(&text, &line)) {
    if (is_blank(line)) continue;
    if (!parse_line(line, &tag, &value)) {
      good = false;
    } else if (tag == kKeyTag) {
      if (is_valid_user_dict_code(value)) {
        visit(std::string(value));
      } else {
        good = false;
      }
    }
  }
  return good;
}

}  // namespace

// The caller holds mutex_. A known key keeps its old place in the queue.
bool TypoSuppressions::add_locked(const std::string& key) {
  if (!keys_.insert(key).second) return false;
  order_.push_back(key);
  if (order_.size() > kMaxKeys) {
    keys_.erase(order_.front());
    order_.pop_front();
  }
  return true;
}

bool TypoSuppressions::load(const std::string& path) {
  std::string contents;
  const bool read = read_user_data_file(path, &contents);
  const std::lock_guard lock(mutex_);
  path_ = path;
  order_.clear();
  keys_.clear();
  visit_keys(contents, [&](const std::string& key) { add_locked(key); });
  dirty_ = false;
  return read;
}

bool TypoSuppressions::save() {
  // Held through the write, so that an older snapshot can't land on top of a newer one.
  const std::lock_guard saving(save_mutex_);
  std::string text, path;
  {
    const std::lock_guard lock(mutex_);
    if (!dirty_ || path_.empty()) return true;
    for (const std::string& key : order_) text.append(kKeyTag) += " " + key + "\n";
    path = path_;
    // Cleared before the write, so a change made meanwhile raises it again and isn't lost.
    dirty_ = false;
  }
  if (write_user_data_file_atomically(path, text)) return true;
  const std::lock_guard lock(mutex_);
  // Lets the next save try again.
  dirty_ = true;
  return false;
}

bool TypoSuppressions::validate_contents(std::string_view text) {
  return visit_keys(text, [](const std::string&) {});
}

bool TypoSuppressions::merge_contents_and_save(std::string_view text, size_t* merged) {
  // Checked before any key is added, so a refused text changes nothing. A false later on comes
  // from saving; the keys are then in memory all the same.
  if (!validate_contents(text)) return false;
  size_t count = 0;
  {
    const std::lock_guard lock(mutex_);
    visit_keys(text, [&](const std::string& key) {
      ++count;
      if (add_locked(key)) dirty_ = true;
    });
  }
  if (merged) *merged = count;
  return save();
}

bool TypoSuppressions::clear_and_save() {
  {
    const std::lock_guard lock(mutex_);
    order_.clear();
    keys_.clear();
    dirty_ = true;
  }
  return save();
}

bool TypoSuppressions::add(const std::string& key) {
  if (!is_valid_user_dict_code(key)) return false;
  const std::lock_guard lock(mutex_);
  if (!add_locked(key)) return false;
  dirty_ = true;
  return true;
}

void TypoSuppressions::remove(const std::string& key) {
  const std::lock_guard lock(mutex_);
  if (keys_.erase(key) == 0) return;
  // The set held the key, so the queue does too and find() can't return the end.
  order_.erase(std::find(order_.begin(), order_.end(), key));
  dirty_ = true;
}

bool TypoSuppressions::contains(const std::string& key) const {
  const std::lock_guard lock(mutex_);
  return keys_.contains(key);
}

}  // namespace mivora
