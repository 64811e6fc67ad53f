#pragma once

// The words that the user added, of one kind, with the indexes that find them by
// code, prefix, initials and shortened spelling.
//
// File: one word a line, fields separated by TAB: text, code, frequency and,
// when there are any, syllables. No header, no comments.
//
// Any thread may call. Changes build a complete new state beside the current one
// and swap it in, so lookups never see half a change and never wait for a file.
// `write_mutex` is taken before `snapshot_mutex`.

#include <atomic>
#include <cstdint>
#include <mutex>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/candidates/query_budget.h"
#include "engine/lexicon/user_dict_types.h"

namespace mivora {

struct QueryTrace;

// Shared by all user-word lookups of one query.
struct UserLookupStats {
  uint32_t scanned = 0;         // entries taken so far, up to the budget's limit
  bool truncated = false;       // a lookup stopped early
  bool scan_truncated = false;  // at the budget's limit
  bool deadline_passed = false;
};

class UserLexicon {
 public:
  explicit UserLexicon(UserDictKind kind) : kind_(kind) {}

  // A missing file is an empty lexicon; lines that cannot be used are skipped.
  // Later changes are saved to this path.
  bool load(const std::string& path);
  // Writes changes made in memory, if there are any.
  bool save();
  static bool validate_contents(std::string_view text, UserDictKind kind);

  // In memory; the next save writes them.
  bool add_entry(const std::string& text, const std::string& code, const std::string& syllables);
  bool delete_entries(const std::vector<LexiconEntryKey>& keys);
  bool replace_entry(const std::string& old_text, const std::string& old_code,
                     const std::string& text, const std::string& code,
                     const std::string& syllables);

  // The file first; memory changes only when it was written. Adding a word that
  // is there succeeds without a write.
  bool add_entry_and_save(const std::string& text, const std::string& code,
                          const std::string& syllables);
  bool delete_entries_and_save(const std::vector<LexiconEntryKey>& keys);
  bool replace_entry_and_save(const std::string& old_text, const std::string& old_code,
                              const std::string& text, const std::string& code,
                              const std::string& syllables);
  // Drops all words for those of another lexicon file, which must be valid throughout.
  bool import_file(const std::string& path);
  bool merge_contents_and_save(const std::string& text, UserDataMergeResult* result);

  // Newest first. `total` (may be null) receives the number of matches.
  std::vector<UserDictEntryInfo> query_entries(const std::string& filter, size_t offset,
                                               size_t limit, size_t* total,
                                               bool exact_text = false) const;
  std::string reverse_lookup(const std::string& text) const;  // a code, or ""
  bool contains_text(const std::string& text) const;
  // With this code, or with these syllables when there are any.
  bool contains_candidate(const std::string& text, const std::string& code,
                          const std::string& syllables) const;
  bool contains_candidate_identity(const std::string& text, const std::string& code,
                                   const std::string& syllables) const;
  size_t entry_count() const;
  uint64_t version() const { return version_; }  // rises with every change; no lock

  // Best first. Empty without `stats`; `trace` may be null.
  std::vector<Candidate> lookup_exact(const std::string& code, int32_t limit,
                                      const QueryBudget& budget, QueryTrace* trace,
                                      UserLookupStats* stats) const;
  std::vector<Candidate> lookup_prefix(const std::string& prefix, int32_t limit,
                                       const QueryBudget& budget, QueryTrace* trace,
                                       UserLookupStats* stats) const;
  // By code, prefix, initials and shortened spelling; each text once.
  std::vector<Candidate> lookup_indexed(const std::string& input, int32_t limit,
                                        const QueryBudget& budget, QueryTrace* trace,
                                        UserLookupStats* stats) const;
  int32_t count_prefix(const std::string& prefix, QueryTrace* trace) const;
  // For sentences: adds the newest `limit` words of exactly these syllables ("ni:hao"), with
  // a weight like a dictionary word's. True when any word begins with them.
  bool match_reading(std::string_view reading, size_t limit, std::vector<Candidate>* words) const;

  // Identifies a word: two entries with the same code and text are the same.
  static std::string entry_key(std::string_view text, std::string_view code);

 private:
  struct Entry {
    std::string text;
    std::string code;
    std::string syllables;
    int32_t frequency = 1;
    uint64_t sequence = 0;
    bool deleted = false;
    bool shortened = false;  // a syllable is a mere initial: found by the exact code only
  };
  using Bucket = std::vector<uint32_t>;  // positions in `entries`
  using Index = std::unordered_map<std::string, Bucket>;
  struct Snapshot {
    std::vector<Entry> entries;
    std::unordered_map<std::string, uint32_t> by_key;
    Index by_text;
    Index by_code;
    Index by_code_prefix;
    Index by_initials;
    Index by_abbreviation;
    Bucket order;                // by code
    Bucket by_reading;           // by syllables; without shortened words and those of one syllable
    uint64_t next_sequence = 0;  // the last one given out
    std::string path;
  };
  class Lookup;

  static bool parse_entries(std::string_view text, bool strict, UserDictKind kind, Snapshot* out);
  static std::string serialize_entries(const std::vector<Entry>& entries);
  bool acceptable(const std::string& text, const std::string& code,
                  const std::string& syllables) const;
  Snapshot snapshot() const;
  void prepare_snapshot(Snapshot* snapshot) const;
  void publish_snapshot(Snapshot snapshot, bool dirty);
  bool persist_snapshot(Snapshot snapshot);
  bool add_to_snapshot(Snapshot* snapshot, const std::string& text, const std::string& code,
                       const std::string& syllables) const;
  static bool delete_from_snapshot(Snapshot* snapshot, const std::vector<LexiconEntryKey>& keys);
  bool replace_in_snapshot(Snapshot* snapshot, const LexiconEntryKey& old, const std::string& text,
                           const std::string& code, const std::string& syllables) const;
  void insert_into_indexes(Snapshot* snapshot, uint32_t position) const;
  static void sort_bucket(const Snapshot& snapshot, Bucket* bucket);
  template <typename Test>
  bool any_with_text(const std::string& text, Test test) const;
  static std::span<const uint32_t> bucket_of(const Index& index, const std::string& key);
  // Where the words whose code starts with `prefix` are; they need `snapshot_mutex`.
  std::span<const uint32_t> positions_with_prefix(const std::string& prefix) const;

  const UserDictKind kind_;
  mutable std::shared_mutex snapshot_mutex_;
  std::mutex write_mutex_;
  Snapshot current_;
  std::atomic<uint64_t> version_{0};
  std::atomic<bool> dirty_{false};
};

}  // namespace mivora
