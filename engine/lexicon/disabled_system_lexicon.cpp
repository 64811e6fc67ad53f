/*
 * Keeps a set of texts that hides matching candidates, held in memory and in a file with one text
 * a line. load() parses the file into the set; a change either stays in memory until save() or
 * goes to the file first and is then published. Writers hold write_mutex_ for the whole operation,
 * file work included, and take mutex_ just to copy or replace the set, so a reader waits for
 * memory work but not for a file. An empty path_ means that nothing may be written: save() then
 * has no effect and the saving changes fail.
 */
#include "engine/lexicon/disabled_system_lexicon.h"

#include <algorithm>
#include <utility>

#include "engine/candidates/entry_checks.h"
#include "engine/lexicon/lexicon_merge.h"
#include "engine/lexicon/text_fields.h"
#include "platform/damaged_files.h"
#include "platform/user_files.h"

namespace mivora {

// Strict counterpart of parse(): one unusable line fails the whole text, though empty lines pass.
bool DisabledSystemLexicon::validate_contents(std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = take_line(&text);
    if (!line.empty() && !is_valid_user_dict_text(line)) return false;
  }
  return true;
}

DisabledSystemLexicon::Texts DisabledSystemLexicon::parse(std::string_view text) {
  Texts entries;
  while (!text.empty()) {
    const std::string_view line = take_line(&text);
    // Repeated texts collapse in the set, so entry_count_ can be smaller than the number of usable
    // lines.
    if (is_valid_user_dict_text(line)) entries.emplace(line);
  }
  return entries;
}

std::string DisabledSystemLexicon::serialize_entries(const Texts& entries) {
  std::string text;
  for (const std::string& entry : entries) text += entry + '\n';
  return text;
}

void DisabledSystemLexicon::publish(Texts entries, const std::string& path) {
  std::unique_lock lock(mutex_);
  // The swap leaves the old set in the parameter, which outlives the lock, so its memory is freed
  // after readers can go on.
  std::swap(entries_, entries);
  path_ = path;
  entry_count_ = entries_.size();
  unsaved_ = false;
  ++version_;
}

bool DisabledSystemLexicon::load(const std::string& path) {
  std::lock_guard writer(write_mutex_);
  std::string bytes;
  if (!read_user_data_file(path, &bytes)) return false;
  const std::string text = text_from_editor(bytes);
  // A change in size means that text_from_editor altered the bytes, so a file can count as damaged
  // even when each of its lines is usable.
  const bool damaged = text.size() != bytes.size() || !validate_contents(text);
  // Without a path nothing is written.
  publish(parse(text), damaged && !keep_damaged_copy(path, bytes) ? "" : path);
  // Has to follow publish(), which clears the mark. The next save() then writes the cleaned
  // entries, unless the path was left empty.
  unsaved_ = damaged;  // backups take only a clean file
  return true;
}

bool DisabledSystemLexicon::save() {
  // Every change takes this mutex too, so what is written here is still current
  // when the mark is cleared.
  std::lock_guard writer(write_mutex_);
  std::string path;
  std::string text;
  {
    std::shared_lock lock(mutex_);
    // Changes made while there is no path stay in memory with the mark still set, and the call
    // counts as a success.
    if (!unsaved_ || path_.empty()) return true;
    path = path_;
    text = serialize_entries(entries_);
  }
  // A failed write leaves unsaved_ set, so a later save() tries again.
  if (!write_user_data_file_atomically(path, text)) return false;
  unsaved_ = false;
  return true;
}

bool DisabledSystemLexicon::merge_contents_and_save(const std::string& text,
                                                    UserDataMergeResult* result) {
  if (result == nullptr) return false;
  std::lock_guard writer(write_mutex_);
  std::string path;
  std::string current;
  {
    std::shared_lock lock(mutex_);
    path = path_;
    current = serialize_entries(entries_);
  }
  // Nothing is left to refuse here, since the merge has already validated the text that it passes
  // on.
  const auto any = [](const std::string&) { return true; };
  if (!merge_lexicon_file(LexiconResource::disabled_system_lexicon, kind_, path, current, text, any,
                          result)) {
    return false;
  }
  publish(parse(result->contents), path);
  return true;
}

bool DisabledSystemLexicon::change(const std::string& text, bool disabled) {
  if (!is_valid_user_dict_text(text)) return false;
  std::lock_guard writer(write_mutex_);
  std::unique_lock lock(mutex_);
  const bool changed = disabled ? entries_.insert(text).second : entries_.erase(text) > 0;
  // The text was already in the wanted state, so the version stays and no write is scheduled.
  if (!changed) return true;
  entry_count_ = entries_.size();
  unsaved_ = true;
  ++version_;
  return true;
}

bool DisabledSystemLexicon::change_and_save(const std::string& text, bool disabled) {
  if (!is_valid_user_dict_text(text)) return false;
  std::lock_guard writer(write_mutex_);
  Texts changed;
  std::string path;
  {
    std::shared_lock lock(mutex_);
    // Equal values mean nothing to do, for example restoring a text that is not in the set (false
    // == false). This returns before the path is looked at, and earlier unsaved changes stay
    // unsaved.
    if (entries_.contains(text) == disabled) return true;
    changed = entries_;
    path = path_;
  }
  if (disabled) {
    changed.insert(text);
  } else {
    changed.erase(text);
  }
  // The whole set is written, including changes that disable() or restore() had left in memory,
  // which is why publish() may clear the mark afterwards. On failure the copy is dropped and the
  // store stays as it was.
  if (path.empty() || !write_user_data_file_atomically(path, serialize_entries(changed))) {
    return false;
  }
  publish(std::move(changed), path);
  return true;
}

bool DisabledSystemLexicon::disable(const std::string& text) { return change(text, true); }
bool DisabledSystemLexicon::restore(const std::string& text) { return change(text, false); }

bool DisabledSystemLexicon::disable_and_save(const std::string& text) {
  return change_and_save(text, true);
}

bool DisabledSystemLexicon::restore_and_save(const std::string& text) {
  return change_and_save(text, false);
}

bool DisabledSystemLexicon::contains(const std::string& text) const {
  // The atomic count spares the lock while nothing is disabled.
  if (empty()) return false;
  std::shared_lock lock(mutex_);
  return entries_.contains(text);
}

void DisabledSystemLexicon::filter(std::vector<Candidate>* candidates) const {
  if (empty()) return;
  std::shared_lock lock(mutex_);
  std::erase_if(*candidates, [&](const Candidate& candidate) {
    return candidate.kind != kUserWord && candidate.source != CandidateSource::symbol &&
           candidate.source != CandidateSource::other && entries_.contains(candidate.text);
  });
}

std::vector<UserDictEntryInfo> DisabledSystemLexicon::query(const std::string& filter,
                                                            size_t offset, size_t limit,
                                                            size_t* total) const {
  std::vector<UserDictEntryInfo> rows;
  {
    std::shared_lock lock(mutex_);
    for (const std::string& text : entries_) {
      // An empty filter is found at position 0 of any text and so lists the whole set.
      if (text.find(filter) != std::string::npos) rows.push_back({.text = text, .frequency = 1});
    }
  }
  // The rows own their strings, so paging can run after the lock is released.
  return entry_page(std::move(rows), offset, limit, total);
}

}  // namespace mivora
