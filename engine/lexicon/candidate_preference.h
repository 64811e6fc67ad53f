#pragma once

// Learns which candidates the user commits for which typed letters, so that they
// move up. Time is counted in commits: an entry loses a factor e of its weight
// over 200 later commits, however long they take.
//
// File: one entry a line, fields separated by TAB: text, typed code, the
// candidate's own code, count, clock, syllables, score, candidate score and, for
// a sentence, "s".
//
// Any thread may call. A commit never waits for a file. `write_mutex` is taken
// before `entries_mutex`; functions ending in `_locked` expect the latter.

#include <atomic>
#include <cstdint>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/lexicon/typed_spelling.h"
#include "engine/lexicon/user_dict_types.h"

namespace mivora {

// Takes back one commit.
struct CandidatePreferenceReceipt {
  std::string text;
  std::string code;
  bool created = false;  // the commit made the entry; else it was as follows
  int32_t count = 0;
  double score = 0;
  uint64_t clock = 0;
  bool sentence = false;
  uint64_t clock_after = 0;
};

class CandidatePreference {
 public:
  explicit CandidatePreference(UserDictKind kind) : kind_(kind) {}

  // A missing file is an empty store; lines that cannot be used are skipped.
  bool load(const std::string& path);
  bool save();
  // Saves once `interval_ms` have passed since the first change that is not saved.
  bool save_if_due(uint64_t interval_ms);
  // Ends learning and forgetting, until the next load; saving still works.
  void freeze();
  static bool validate_contents(std::string_view text);
  bool merge_contents_and_save(const std::string& text, UserDataMergeResult* result);

  // Learns that `candidate` was committed for the typed `code`. `receipt` may be null.
  bool record(const Candidate& candidate, const std::string& code,
              CandidatePreferenceReceipt* receipt);
  // False when the entry was committed again since.
  bool revoke(const CandidatePreferenceReceipt& receipt);

  bool erase(const std::vector<LexiconEntryKey>& keys);
  bool clear();
  // The file first; what is committed during the write stays.
  bool erase_and_save(const std::vector<LexiconEntryKey>& keys);
  bool erase_code_and_save(const std::string& code);
  bool clear_and_save();

  // Newest first. `total` (may be null) receives the number of matches.
  std::vector<UserDictEntryInfo> query(const std::string& filter, size_t offset, size_t limit,
                                       size_t* total) const;
  bool contains(const std::string& text, const std::string& code) const;
  size_t entry_count() const;
  uint64_t version() const { return version_; }  // rises with every change; no lock
  bool dirty() const { return dirty_; }

  // What was learned for the typed letters, or for letters that spell the same
  // reading; in no particular order.
  std::vector<Candidate> preferred_candidates(const std::string& input,
                                              CandidateSource source) const;

 private:
  struct Entry {
    std::string text;
    std::string code;
    std::string candidate_code;
    std::string syllables;
    int32_t count = 1;
    uint64_t clock = 0;  // the store's, at the last commit
    double score = 1.0;  // as of `clock`
    int32_t candidate_score = 0;
    bool sentence = false;
    bool deleted = false;
  };
  using Positions = std::vector<uint32_t>;  // in `entries`

  static double decayed_score(const Entry& entry, uint64_t now);
  static bool faded(const Entry& entry, uint64_t now);
  static bool parse_entry(const std::vector<std::string_view>& fields, Entry* entry);
  static std::string serialize_entries(const std::vector<Entry>& entries, uint64_t now);
  static Candidate learned_candidate(const Entry& entry, double decayed,
                                     const TypedSpellingMatch& match, CandidateSource source);
  void install_locked(std::vector<Entry> entries);
  // By text and typed code, else by text and reading.
  uint32_t find_locked(const std::string& text, const std::string& code,
                       const std::string& syllables) const;
  void index_locked(uint32_t position);
  void index_reading_locked(uint32_t position);
  void rebuild_indexes_locked();  // and merges entries for the same candidate
  void mark_changed_locked();
  // Writes the file without these entries, then drops those from memory that were
  // not committed again meanwhile. The caller holds `write_mutex`, so that nobody
  // moves entries to other positions.
  bool drop_and_save(const Positions& positions);

  const UserDictKind kind_;
  mutable std::shared_mutex entries_mutex_;
  std::mutex write_mutex_;
  std::vector<Entry> entries_;
  std::unordered_map<std::string, uint32_t> by_key_;
  std::unordered_map<std::string, uint32_t> by_reading_;  // text and syllables
  std::unordered_map<std::string, Positions> by_code_;
  std::unordered_map<char, Positions> by_syllable_initial_;
  uint64_t clock_ = 0;
  bool writable_ = true;
  std::string path_;
  std::atomic<uint64_t> version_{0};
  std::atomic<uint64_t> last_change_ms_{0};  // monotonic; 0: nothing to save
  std::atomic<bool> dirty_{false};
};

}  // namespace mivora
