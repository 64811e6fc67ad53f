#pragma once

// Texts that the user removed from the built-in candidates. The user's own words
// with the same text stay.
//
// File: one text a line, sorted by bytes.
//
// Any thread may call. The writer mutex is taken before the reader lock; readers
// never wait for a file.

#include <atomic>
#include <cstdint>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/lexicon/user_dict_types.h"

namespace mivora {

class DisabledSystemLexicon {
 public:
  explicit DisabledSystemLexicon(UserDictKind kind) : kind_(kind) {}

  // A missing file is an empty store; lines that cannot be used are skipped.
  bool load(const std::string& path);
  bool save();
  static bool validate_contents(std::string_view text);
  bool merge_contents_and_save(const std::string& text, UserDataMergeResult* result);

  // In memory; the next save writes them. True also when nothing had to change.
  bool disable(const std::string& text);
  bool restore(const std::string& text);
  // The file first; memory changes only when it was written.
  bool disable_and_save(const std::string& text);
  bool restore_and_save(const std::string& text);

  bool contains(const std::string& text) const;
  bool empty() const { return entry_count_ == 0; }  // no lock
  // Takes out disabled candidates, but not user words, symbols, phrases and typed letters.
  void filter(std::vector<Candidate>* candidates) const;

  // Sorted by bytes. `total` (may be null) receives the number of matches.
  std::vector<UserDictEntryInfo> query(const std::string& filter, size_t offset, size_t limit,
                                       size_t* total) const;
  uint64_t entry_count() const { return entry_count_; }
  uint64_t version() const { return version_; }  // rises with every change; no lock

 private:
  using Texts = std::set<std::string, std::less<>>;

  static Texts parse(std::string_view text);
  static std::string serialize_entries(const Texts& entries);
  bool change(const std::string& text, bool disabled);
  bool change_and_save(const std::string& text, bool disabled);
  void publish(Texts entries, const std::string& path);  // what the file holds

  const UserDictKind kind_;
  mutable std::shared_mutex mutex_;
  std::mutex write_mutex_;
  Texts entries_;
  std::string path_;
  std::atomic<uint64_t> entry_count_{0};
  std::atomic<uint64_t> version_{0};
  std::atomic<bool> unsaved_{false};
};

}  // namespace mivora
