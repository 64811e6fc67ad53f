#pragma once

// The user's words and choices in the dictionaries that all sessions share: listing and
// changing them, saving them, backups, and searching with them. What the settings
// application asks for ends up here. Any thread; one change at a time.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/config/input_mode.h"
#include "engine/lexicon/manual_candidate_order.h"
#include "formats/user_data_results.h"

namespace mivora {

class Dict;
class SharedResources;

class UserData {
 public:
  // `operations` is held during every change; `merged` is called without it after a
  // backup brought words.
  UserData(SharedResources& resources, std::mutex& operations, std::function<void()> merged)
      : resources_(resources), operations_(operations), merged_(std::move(merged)) {}

  // The dictionaries as they are now; either may be missing.
  struct Dictionaries {
    std::shared_ptr<Dict> pinyin;
    std::shared_ptr<Dict> wubi;
  };
  Dictionaries dictionaries() const;
  // Runs `change` while nobody else changes words or reloads a dictionary. It must not
  // call this object.
  void change_dictionaries(const std::function<void(const Dictionaries&)>& change);

  // The user's words and choices. Codes: 0 done, 1 refused or not saved, 100 no
  // dictionary of that kind.
  using Entries = std::vector<LexiconEntryKey>;
  using Order = ManualCandidateOrder::Entries;
  uint32_t add_user_entry(UserDictKind kind, const std::string& code, const std::string& text,
                          const std::string& syllables);
  uint32_t replace_user_entry(UserDictKind kind, const std::string& old_code,
                              const std::string& old_text, const std::string& code,
                              const std::string& text, const std::string& syllables);
  uint32_t delete_user_entries(UserDictKind kind, const Entries& entries);
  uint32_t import_user_dict(UserDictKind kind, const std::string& path);
  uint32_t save_user_dict(UserDictKind kind);
  UserDictQueryResult query_user_entries(const std::string& query, UserDictKind kind,
                                         uint64_t offset, uint64_t limit);
  UserDictQueryResult query_lexicon_entries(LexiconResource resource, const std::string& query,
                                            UserDictKind kind, uint64_t offset, uint64_t limit,
                                            bool exact_text);
  UserDictQueryResult query_disabled_system_entry_status(UserDictKind kind,
                                                         const std::vector<std::string>& texts);
  uint32_t disable_system_entry(UserDictKind kind, const std::string& text);
  uint32_t restore_system_entry(UserDictKind kind, const std::string& text);
  uint32_t delete_candidate_preferences(UserDictKind kind, const Entries& entries);
  uint32_t clear_candidate_preferences(UserDictKind kind);
  uint32_t save_candidate_preferences(UserDictKind kind);
  CandidateOrderQueryResult query_candidate_order(UserDictKind kind, const std::string& code,
                                                  uint64_t limit);
  // `conflict` (may be null): the order is no longer that of `expected_version`.
  uint32_t replace_candidate_order(UserDictKind kind, const std::string& code, const Order& entries,
                                   uint64_t expected_version, bool* conflict);
  uint32_t clear_candidate_order(UserDictKind kind, const std::string& code,
                                 uint64_t expected_version, bool* conflict);

  bool save_candidate_preferences(bool force);   // else only what is due
  bool freeze_and_save_candidate_preferences();  // the last save: nothing is learned after it
  bool close_english_learning();

  // Backups, by file name
  using Files = std::map<std::string, std::string>;
  bool snapshot_user_data(const std::vector<std::string>& names, Files* files);
  bool validate_user_data(const Files& files) const;
  // False when something could not be written; the rest is merged all the same.
  bool merge_user_data(const Files& files, uint64_t* added, uint64_t* skipped);

  // Search with the engine's candidates, and learning from what was found
  CandidatePage search_candidates(const std::string& query, InputMode mode);
  bool record_search_result(const std::string& query, const std::string& text, InputMode mode);

 private:
  bool save_learned(bool force);

  SharedResources& resources_;
  std::mutex& operations_;
  std::function<void()> merged_;
};

}  // namespace mivora
