/*
 * Counts, for each fuzzy group, how often it was accepted and rejected, turns the counts into
 * prices and keeps them in a text file with one line for a group. Loading fills the counts and
 * sets the path; adding, merging and clearing change them under mutex_, raise version_ and set
 * dirty_. Saving copies the counts into text under that lock and writes the file after letting it
 * go. One line parser serves both loading, which skips bad lines, and validation, which refuses
 * them.
 */
#include "engine/spelling/fuzzy_picks.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "platform/text_lines.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using kolva::platform::is_blank;
using kolva::platform::next_line;

// As a price this is -log10(e^-0.1), so groups wanted more than about 90 times in 100 all cost the
// same, and no group is ever free.
constexpr double kLightest = 0.04342944819032518;  // 0.1 / ln 10
constexpr double kHeaviest = 2;

constexpr std::string_view kSpace = " \t\r\n\v\f";

// On a line with only blanks left find_first_not_of gives npos, which min turns into the line's
// size. The field is then empty, and callers read that as the end of the line.
std::string_view take_field(std::string_view* line) {
  line->remove_prefix(std::min(line->find_first_not_of(kSpace), line->size()));
  const std::string_view field = line->substr(0, line->find_first_of(kSpace));
  line->remove_prefix(field.size());
  return field;
}

// from_chars takes no plus sign, so one is dropped first. The digit check then refuses "-1" and
// "+-1", and a number above 2147483647 fails as out of range.
bool parse_count(std::string_view field, int32_t* count) {
  if (field.starts_with('+')) field.remove_prefix(1);
  if (field.empty() || field[0] < '0' || field[0] > '9') return false;
  const auto [end, error] = std::from_chars(field.data(), field.data() + field.size(), *count);
  return error == std::errc() && end == field.data() + field.size();
}

// "z_zh 3 1". An unknown group comes out as kFuzzyGroupCount.
bool parse_picks_line(std::string_view line, size_t* group, int32_t* accepted, int32_t* rejected) {
  const std::string_view name = take_field(&line);
  *group = std::find(kGroupNames.begin(), kGroupNames.end(), name) - kGroupNames.begin();
  // Fields are taken from left to right, and the last one must be empty, so "z_zh 3 1 x" fails.
  // The outputs may be half filled on failure; use them only after true.
  return *group < kFuzzyGroupCount && parse_count(take_field(&line), accepted) &&
         parse_count(take_field(&line), rejected) && take_field(&line).empty();
}

// Stops at the largest value, because a signed overflow would be undefined.
void count_one(int32_t* count) {
  if (*count < std::numeric_limits<int32_t>::max()) ++*count;
}

}  // namespace

bool FuzzyPicks::load(const std::string& path) {
  std::string contents;
  // Read before mutex_ is taken, so that counting and pricing need not wait for the disk.
  const bool read = read_user_data_file(path, &contents);
  const std::lock_guard lock(mutex_);
  path_ = path;
  counts_ = {};
  std::string_view text = contents, line;
  size_t group = 0;
  Counts counts;
  while (next_line(&text, &line)) {
    // When a group has several good lines, the last one wins.
    if (parse_picks_line(line, &group, &counts.accepted, &counts.rejected)) counts_[group] = counts;
  }
  // Raised even when reading failed, since the old counts are gone either way.
  ++version_;
  dirty_ = false;
  return read;
}

bool FuzzyPicks::save() {
  // Held until the write is over, so that a slower save cannot put older text over newer.
  const std::lock_guard saving(save_mutex_);
  std::string text, path;
  uint64_t written = 0;
  {
    const std::lock_guard lock(mutex_);
    if (!dirty_ || path_.empty()) return true;
    for (size_t group = 0; group < kFuzzyGroupCount; ++group) {
      const Counts& counts = counts_[group];
      if (counts.accepted == 0 && counts.rejected == 0) continue;
      text.append(kGroupNames[group]) +=
          " " + std::to_string(counts.accepted) + " " + std::to_string(counts.rejected) + "\n";
    }
    path = path_;
    written = version_;
  }
  if (!write_user_data_file_atomically(path, text)) return false;
  const std::lock_guard lock(mutex_);
  // An add during the write has moved version_ past `written`. dirty_ then stays set and the next
  // save writes again, as it also does after a failed write.
  if (version_ == written) dirty_ = false;
  return true;
}

bool FuzzyPicks::validate_contents(std::string_view text) {
  std::string_view line;
  size_t group = 0;
  Counts counts;
  while (next_line(&text, &line)) {
    if (is_blank(line)) continue;
    if (!parse_picks_line(line, &group, &counts.accepted, &counts.rejected)) return false;
  }
  return true;
}

bool FuzzyPicks::merge_contents_and_save(std::string_view text, size_t* merged) {
  // Checked in full before the first change, so a bad last line leaves both the counts and *merged
  // as they were.
  if (!validate_contents(text)) return false;
  size_t count = 0;
  {
    const std::lock_guard lock(mutex_);
    std::string_view line;
    size_t group = 0;
    Counts other;
    while (next_line(&text, &line)) {
      if (!parse_picks_line(line, &group, &other.accepted, &other.rejected)) continue;
      if (other.accepted == 0 && other.rejected == 0) continue;
      // Counts lines with any picks, even those that change nothing here.
      ++count;
      Counts& own = counts_[group];
      if (other.accepted <= own.accepted && other.rejected <= own.rejected) continue;
      // Own 4 and 1 with other 2 and 5 give 4 and 5. Taking the maximum, not the sum, lets the
      // same text be merged twice without effect.
      own = {std::max(own.accepted, other.accepted), std::max(own.rejected, other.rejected)};
      ++version_;
      dirty_ = true;
    }
  }
  if (merged) *merged = count;
  return save();
}

bool FuzzyPicks::clear_and_save() {
  {
    const std::lock_guard lock(mutex_);
    counts_ = {};
    ++version_;
    // Set even if the counts were already zero, so that save replaces whatever the file holds.
    dirty_ = true;
  }
  return save();
}

void FuzzyPicks::add(uint16_t accepted, uint16_t rejected) {
  if (accepted == 0 && rejected == 0) return;
  const std::lock_guard lock(mutex_);
  for (size_t group = 0; group < kFuzzyGroupCount; ++group) {
    if (accepted >> group & 1) count_one(&counts_[group].accepted);
    if (rejected >> group & 1) count_one(&counts_[group].rejected);
  }
  ++version_;
  dirty_ = true;
}

FuzzyUnits FuzzyPicks::units() const {
  const std::lock_guard lock(mutex_);
  FuzzyUnits units{};
  for (size_t group = 0; group < kFuzzyGroupCount; ++group) {
    // Smoothed, so that a group without a history is wanted one time in ten.
    const double accepted = counts_[group].accepted;
    // With 9 accepted and 0 rejected this is 10/19, a price of 0.279; with 0 and 90 it is 1/100, a
    // price of 2. `accepted` is a double, so the sum cannot overflow even with both counts at
    // their maximum.
    const double wanted = (accepted + 1) / (accepted + counts_[group].rejected + 10);
    units[group] = std::clamp(-std::log10(wanted), kLightest, kHeaviest);
  }
  return units;
}

uint64_t FuzzyPicks::version() const {
  const std::lock_guard lock(mutex_);
  return version_;
}

}  // namespace mivora
