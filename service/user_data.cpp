/*
 * Serves requests about user words, learned choices and candidate order by passing them to the
 * shared dictionaries. A change takes the operations mutex, looks up the dictionary of the wanted
 * kind and runs through change_stores, which turns success or failure into a result code. Backups
 * go by file name instead: a table leads from the name to the store that validates, saves or
 * merges the text. The mutex is not recursive, so helpers such as save_learned rely on their
 * caller to hold it.
 */
#include "service/user_data.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/english/english_learning.h"
#include "engine/input/wubi_translator.h"
#include "engine/pages/runtime_state.h"
#include "engine/spelling/fuzzy_picks.h"
#include "engine/spelling/typo_suppressions.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/query_scratch.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "service/shared_resources.h"

namespace mivora {
namespace {

constexpr uint64_t kMaxBackupFileBytes = 64 << 20;
// The least time between unforced saves of learned choices, passed on by save_learned.
constexpr uint64_t kSaveInterval = 1500;  // milliseconds
constexpr uint32_t kDone = 0;
constexpr uint32_t kRefused = 1;
constexpr uint32_t kNoDictionary = 100;

// A dictionary that is loaded but not open counts as missing here, so changes answer 100 and
// queries come back empty. Saving learned choices and the backup methods ask dict_for_kind
// themselves and do without this check.
std::shared_ptr<Dict> open_dictionary(const SharedResources& resources, UserDictKind kind) {
  std::shared_ptr<Dict> dict = resources.dict_for_kind(kind);
  return dict && dict->is_open() ? dict : nullptr;
}

template <typename Change>
uint32_t change_stores(const SharedResources& resources, UserDictKind kind, const Change& change) {
  // This local pointer keeps the dictionary alive until the change has run. Callers already hold
  // operations_, so the change must not lock it again.
  const std::shared_ptr<Dict> dict = open_dictionary(resources, kind);
  if (!dict) return kNoDictionary;
  return change(*dict) ? kDone : kRefused;
}

enum class UserFile { lexicon, fuzzy_picks, typo_suppressions, english };

// The files that a backup may hold.
struct UserDataFile {
  std::string_view name;
  UserFile file;
  // The fuzzy and typo files keep this default, which is how they reach the pinyin dictionary that
  // owns their stores. For the English file the kind does not matter.
  UserDictKind kind = UserDictKind::pinyin;
  LexiconResource resource = LexiconResource::user_words;
};

// A name is both the key in a backup and the file name given to user_data_path. Renaming one would
// make validation reject older backups and merging skip that entry.
constexpr UserDataFile kUserDataFiles[] = {
    {"user_pinyin.tsv", UserFile::lexicon, UserDictKind::pinyin, LexiconResource::user_words},
    {"user_wubi.tsv", UserFile::lexicon, UserDictKind::wubi, LexiconResource::user_words},
    {"learning_pinyin.tsv", UserFile::lexicon, UserDictKind::pinyin,
     LexiconResource::candidate_preferences},
    {"learning_wubi.tsv", UserFile::lexicon, UserDictKind::wubi,
     LexiconResource::candidate_preferences},
    {"disabled_pinyin.tsv", UserFile::lexicon, UserDictKind::pinyin,
     LexiconResource::disabled_entries},
    {"disabled_wubi.tsv", UserFile::lexicon, UserDictKind::wubi, LexiconResource::disabled_entries},
    {"candidate_order_pinyin.tsv", UserFile::lexicon, UserDictKind::pinyin,
     LexiconResource::candidate_order},
    {"candidate_order_wubi.tsv", UserFile::lexicon, UserDictKind::wubi,
     LexiconResource::candidate_order},
    {"learning_fuzzy.txt", UserFile::fuzzy_picks},
    {"learning_typo.txt", UserFile::typo_suppressions},
    {"learning_english.json", UserFile::english},
};

// The match is exact, so a name with a folder in front gives null and goes no further. The pointer
// leads into the constant table and stays valid.
const UserDataFile* find_user_data_file(std::string_view name) {
  const auto* found = std::find_if(std::begin(kUserDataFiles), std::end(kUserDataFiles),
                                   [&](const UserDataFile& file) { return file.name == name; });
  return found == std::end(kUserDataFiles) ? nullptr : found;
}

bool valid_contents(const UserDataFile& file, const std::string& text) {
  switch (file.file) {
    case UserFile::fuzzy_picks:
      return FuzzyPicks::validate_contents(text);
    case UserFile::typo_suppressions:
      return TypoSuppressions::validate_contents(text);
    case UserFile::english:
      return EnglishLearning::validate_contents(text);
    // Lexicon files are told apart by their resource in the second switch; the other three have
    // answered by now.
    case UserFile::lexicon:
      break;
  }
  switch (file.resource) {
    case LexiconResource::user_words:
      return UserLexicon::validate_contents(text, file.kind);
    case LexiconResource::candidate_preferences:
      return CandidatePreference::validate_contents(text);
    case LexiconResource::disabled_entries:
      return DisabledSystemLexicon::validate_contents(text);
    case LexiconResource::candidate_order:
      return ManualCandidateOrder::validate_contents(text, file.kind);
  }
  return false;
}

bool save_file(const UserDataFile& file, Dict* dict) {
  // English learning is shared by the process and not owned by a dictionary, so it comes before
  // the null check. Without a shared instance there is nothing to write, which counts as success.
  if (file.file == UserFile::english) {
    const std::shared_ptr<EnglishLearning> english = EnglishLearning::shared();
    return !english || english->flush();
  }
  if (!dict) return false;
  if (file.file == UserFile::fuzzy_picks) return dict->fuzzy_picks()->save();
  if (file.file == UserFile::typo_suppressions) return dict->typo_suppressions()->save();
  switch (file.resource) {
    case LexiconResource::user_words:
      return dict->save_user_dict();
    case LexiconResource::candidate_preferences:
      return dict->save_candidate_preferences();
    case LexiconResource::disabled_entries:
      return dict->save_disabled_system_entries();
    case LexiconResource::candidate_order:
      return true;  // every change is written at once
  }
  return false;
}

bool merge_lexicon(const UserDataFile& file, Dict& dict, const std::string& text,
                   UserDataMergeResult* result) {
  switch (file.resource) {
    case LexiconResource::user_words:
      return dict.merge_user_dict_contents(text, result);
    case LexiconResource::candidate_preferences:
      return dict.merge_candidate_preference_contents(text, result);
    case LexiconResource::disabled_entries:
      return dict.merge_disabled_system_contents(text, result);
    case LexiconResource::candidate_order:
      return dict.merge_manual_candidate_order_contents(text, result);
  }
  return false;
}

template <typename Count>
bool merge_learning(const auto& store, const std::string& text, uint64_t* added) {
  // The stores count in different integer types and take a pointer to their own, so the count goes
  // through a local of that type before it is widened. The caller's total stays as it was on
  // failure.
  Count merged = 0;
  if (!store || !store->merge_contents_and_save(text, &merged)) return false;
  *added += merged;
  return true;
}

// The first page of a code as a new session would show it.
TranslationResult first_page(const EngineRuntimeState& runtime, UserDictKind kind,
                             const std::string& code, uint64_t limit) {
  // The request holds plain pointers to the scratch and the budget, so both must live until
  // translate returns.
  QueryScratch scratch;
  const QueryBudget budget;
  TranslationRequest request;
  request.input = code;
  // Limited before the cast: 3,000,000,000 would not fit in int32_t and becomes 2,147,483,647.
  request.page_size = static_cast<int32_t>(std::min<uint64_t>(limit, INT32_MAX));
  request.budget = &budget;
  request.scratch = &scratch;
  if (kind == UserDictKind::wubi) {
    WubiTranslator translator;
    // The translator gets a raw pointer; the caller's runtime snapshot keeps the dictionary alive
    // during the search.
    translator.set_dict(runtime.wubi_dict.get());
    translator.set_candidate_learning_enabled(runtime.config.candidate_learning);
    request.scheme = CompositionScheme::wubi;
    return translator.translate(request);
  }
  PinyinTranslator translator;
  translator.set_dict(runtime.pinyin_dict.get());
  translator.bind_pinyin(runtime.full_pinyin, {});
  translator.set_candidate_learning_enabled(runtime.config.candidate_learning);
  return translator.translate(request);
}

ManualCandidateOrderEntry order_entry(const Candidate& candidate) {
  return {candidate.text, candidate.code, candidate.syllables};
}

}  // namespace

// Takes no lock, because change_dictionaries calls it with operations_ held and a second lock
// would hang.
UserData::Dictionaries UserData::dictionaries() const {
  return {resources_.dict_for_kind(UserDictKind::pinyin),
          resources_.dict_for_kind(UserDictKind::wubi)};
}

void UserData::change_dictionaries(const std::function<void(const Dictionaries&)>& change) {
  std::lock_guard operation(operations_);
  change(dictionaries());
}

uint32_t UserData::add_user_entry(UserDictKind kind, const std::string& code,
                                  const std::string& text, const std::string& syllables) {
  if (code.empty() || text.empty()) return kRefused;
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind, [&](Dict& dict) {
    // Dict takes the text before the code, the other way round from this method. Both are strings,
    // so the compiler would not notice a swap.
    return dict.add_user_entry_and_save(text, code, syllables);
  });
}

uint32_t UserData::replace_user_entry(UserDictKind kind, const std::string& old_code,
                                      const std::string& old_text, const std::string& code,
                                      const std::string& text, const std::string& syllables) {
  if (old_code.empty() || code.empty() || text.empty()) return kRefused;
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind, [&](Dict& dict) {
    return dict.replace_user_entry_and_save(old_text, old_code, text, code, syllables);
  });
}

uint32_t UserData::delete_user_entries(UserDictKind kind, const Entries& entries) {
  // An empty list is refused, not treated as a change with nothing to do.
  if (entries.empty()) return kRefused;
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind,
                       [&](Dict& dict) { return dict.delete_user_entries_and_save(entries); });
}

uint32_t UserData::import_user_dict(UserDictKind kind, const std::string& path) {
  if (path.empty()) return kRefused;
  // Held for the whole import, so other changes wait until the file has been taken in.
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind, [&](Dict& dict) { return dict.import_user_dict(path); });
}

uint32_t UserData::save_user_dict(UserDictKind kind) {
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind, [](Dict& dict) { return dict.save_user_dict(); });
}

uint32_t UserData::disable_system_entry(UserDictKind kind, const std::string& text) {
  if (text.empty()) return kRefused;
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind,
                       [&](Dict& dict) { return dict.disable_system_entry_and_save(text); });
}

uint32_t UserData::restore_system_entry(UserDictKind kind, const std::string& text) {
  if (text.empty()) return kRefused;
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind,
                       [&](Dict& dict) { return dict.restore_system_entry_and_save(text); });
}

uint32_t UserData::delete_candidate_preferences(UserDictKind kind, const Entries& entries) {
  if (entries.empty()) return kRefused;
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind, [&](Dict& dict) {
    return dict.delete_candidate_preferences_and_save(entries);
  });
}

uint32_t UserData::clear_candidate_preferences(UserDictKind kind) {
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind, [kind](Dict& dict) {
    if (!dict.clear_candidate_preferences_and_save()) return false;
    // Wubi has just its own preferences to clear. Pinyin goes on to the English, fuzzy and typo
    // learning. The first failure ends the chain, so code 1 can mean that some stores are already
    // cleared.
    if (kind == UserDictKind::wubi) return true;
    const std::shared_ptr<EnglishLearning> english = EnglishLearning::shared();
    return (!english || english->clear_and_save()) && dict.fuzzy_picks()->clear_and_save() &&
           dict.typo_suppressions()->clear_and_save();
  });
}

uint32_t UserData::save_candidate_preferences(UserDictKind kind) {
  std::lock_guard operation(operations_);
  return change_stores(resources_, kind,
                       [](Dict& dict) { return dict.save_candidate_preferences(); });
}

UserDictQueryResult UserData::query_user_entries(const std::string& query, UserDictKind kind,
                                                 uint64_t offset, uint64_t limit) {
  // Takes no lock here, since the called method locks the same mutex.
  return query_lexicon_entries(LexiconResource::user_words, query, kind, offset, limit, false);
}

UserDictQueryResult UserData::query_lexicon_entries(LexiconResource resource,
                                                    const std::string& query, UserDictKind kind,
                                                    uint64_t offset, uint64_t limit,
                                                    bool exact_text) {
  std::lock_guard operation(operations_);
  UserDictQueryResult result;
  result.offset = offset;
  const std::shared_ptr<Dict> dict = open_dictionary(resources_, kind);
  if (!dict) return result;
  size_t total = 0;
  if (resource == LexiconResource::disabled_entries) {
    // resource_total ignores the query, while match_total counts what matches it, beyond this page
    // too. A settings list can thus show both numbers.
    result.resource_total = dict->disabled_system_entry_count();
    result.entries = dict->query_disabled_system_entries(query, offset, limit, &total);
  } else if (resource == LexiconResource::candidate_preferences) {
    result.resource_total = dict->candidate_preference_count();
    result.entries = dict->query_candidate_preferences(query, offset, limit, &total);
  } else {
    result.resource_total = dict->user_entry_count();
    result.entries = dict->query_user_entries(query, offset, limit, &total, exact_text);
  }
  result.match_total = total;
  // The offset is compared first because total - offset is unsigned and would wrap past the end.
  // With 45 matches, offset 20 and 20 entries, 20 < 25 means more; at offset 40 with 5 entries, 5
  // < 5 does not.
  result.has_more = offset < total && result.entries.size() < total - offset;
  return result;
}

UserDictQueryResult UserData::query_disabled_system_entry_status(
    UserDictKind kind, const std::vector<std::string>& texts) {
  std::lock_guard operation(operations_);
  UserDictQueryResult result;
  const std::shared_ptr<Dict> dict = open_dictionary(resources_, kind);
  if (!dict) return result;
  result.resource_total = dict->disabled_system_entry_count();
  // Answers with those of the given texts that are disabled, in the order asked. A text missing
  // from the result is not disabled, and one given twice is listed twice.
  for (const std::string& text : texts) {
    if (!dict->is_system_entry_disabled(text)) continue;
    UserDictEntryInfo entry;
    entry.text = text;
    entry.frequency = 1;
    result.entries.push_back(std::move(entry));
  }
  result.match_total = result.entries.size();
  return result;
}

CandidateOrderQueryResult UserData::query_candidate_order(UserDictKind kind,
                                                          const std::string& code, uint64_t limit) {
  std::lock_guard operation(operations_);
  CandidateOrderQueryResult result;
  result.input_code = code;
  // The snapshot must stay in this variable: first_page reads its settings and dictionaries
  // through it. Snapshot and dictionary are both fetched under the lock, so no reload comes
  // between them.
  const std::shared_ptr<const EngineRuntimeState> runtime = resources_.snapshot().runtime;
  const std::shared_ptr<Dict> dict = open_dictionary(resources_, kind);
  if (!dict || limit == 0) return result;

  const TranslationResult page = first_page(*runtime, kind, code, limit);
  const CandidateSource source =
      kind == UserDictKind::wubi ? CandidateSource::wubi : CandidateSource::pinyin;
  // Version and order are read under one lock and belong together. The caller hands this version
  // back as expected_version when it changes the order.
  result.version = dict->manual_candidate_order_version();
  result.manual_entries = dict->manual_candidate_order(code);
  const size_t end = static_cast<size_t>(page.offset) + page.entries.size();
  // A negative known count is raised to 0, since the cast to size_t would make it huge. Ten
  // entries from offset 0 with 25 known mean more; so does a search that has not been exhausted,
  // whatever the count.
  result.has_more = end < static_cast<size_t>(std::max(page.extent.known_count, 0)) ||
                    page.extent.state != ExtentState::exhausted;

  // Starts as the whole manual order and loses each entry found on the page. What remains is
  // either beyond the page or no longer found, and is added at the end, so the result can hold
  // more than limit entries.
  ManualCandidateOrder::Entries unlisted = result.manual_entries;
  const auto add = [&](const ManualCandidateOrderEntry& entry, CandidateOrderReason reason) {
    // The last value tells whether the entry still leads to a word, because a manual entry can
    // stay after its word is gone.
    result.entries.push_back({entry.text, entry.code, entry.syllables, reason,
                              dict->can_resolve_manual_candidate(entry, source)});
  };
  for (const CandidateEntry& shown : page.entries) {
    const Candidate& candidate = shown.candidate;
    const ManualCandidateOrderEntry entry = order_entry(candidate);
    // The reasons are tried from strongest to weakest: manual, learned, user word, dictionary. A
    // user word with a learned preference is reported as learned, but as a user word when learning
    // is turned off.
    CandidateOrderReason reason = CandidateOrderReason::dictionary;
    if (std::erase(unlisted, entry) > 0) {
      reason = CandidateOrderReason::manual;
    } else if (runtime->config.candidate_learning &&
               dict->has_candidate_preference(candidate.text, code)) {
      reason = CandidateOrderReason::learned;
    } else if (candidate.kind == kUserWord) {
      reason = CandidateOrderReason::user_word;
    }
    add(entry, reason);
  }
  for (const ManualCandidateOrderEntry& entry : unlisted) add(entry, CandidateOrderReason::manual);
  return result;
}

uint32_t UserData::replace_candidate_order(UserDictKind kind, const std::string& code,
                                           const Order& entries, uint64_t expected_version,
                                           bool* conflict) {
  std::lock_guard operation(operations_);
  bool unused = false;
  // Bound to the caller's flag or to a local, so the code below needs no null check. It is reset
  // at once, so an early refusal or a missing dictionary does not leave an old value behind.
  bool& outdated = conflict ? *conflict : unused;
  outdated = false;
  return change_stores(resources_, kind, [&](Dict& dict) {
    const CandidateSource source =
        kind == UserDictKind::wubi ? CandidateSource::wubi : CandidateSource::pinyin;
    // Read so that stale entries can be kept. If A has lost its word but is in the current order,
    // a new order of B, A passes; one with an unknown C is refused.
    const Order current = dict.manual_candidate_order(code);
    // An entry may outlive its word, but none is made for a word that is not there.
    const bool known = std::all_of(entries.begin(), entries.end(), [&](const auto& entry) {
      return dict.can_resolve_manual_candidate(entry, source) ||
             std::find(current.begin(), current.end(), entry) != current.end();
    });
    // An unknown entry is refused before the version is compared, so the result is 1 without a
    // conflict.
    return known && dict.replace_manual_candidate_order_if_version(code, entries, expected_version,
                                                                   &outdated);
  });
}

uint32_t UserData::clear_candidate_order(UserDictKind kind, const std::string& code,
                                         uint64_t expected_version, bool* conflict) {
  std::lock_guard operation(operations_);
  bool unused = false;
  bool& outdated = conflict ? *conflict : unused;
  outdated = false;
  return change_stores(resources_, kind, [&](Dict& dict) {
    // Kept so that the order can be put back if the second step fails.
    const Order former = dict.manual_candidate_order(code);
    // The version is checked before anything changes, so an outdated request leaves the learned
    // preferences alone too.
    if (!dict.replace_manual_candidate_order_if_version(code, {}, expected_version, &outdated)) {
      return false;
    }
    if (dict.clear_candidate_preferences_for_code_and_save(code)) return true;
    // Clearing the order also means forgetting what was learned for the code. When that part
    // cannot be saved, the former order is written back and the whole request counts as refused.
    dict.replace_manual_candidate_order_and_save(code, former);
    return false;
  });
}

bool UserData::save_candidate_preferences(bool force) {
  std::lock_guard operation(operations_);
  return save_learned(force);
}

// The caller must hold operations_. A missing dictionary has nothing to save and does not count as
// a failure.
bool UserData::save_learned(bool force) {
  bool saved = true;
  for (const UserDictKind kind : {UserDictKind::pinyin, UserDictKind::wubi}) {
    const std::shared_ptr<Dict> dict = resources_.dict_for_kind(kind);
    if (!dict) continue;
    // With &= the right side runs each time, so a failed pinyin save does not keep wubi from being
    // saved; && would skip it.
    saved &= force ? dict->save_candidate_preferences()
                   : dict->save_candidate_preferences_if_due(kSaveInterval);
  }
  return saved;
}

bool UserData::freeze_and_save_candidate_preferences() {
  std::lock_guard operation(operations_);
  // Both dictionaries are frozen before either is saved. In the other order, a choice learned
  // between its save and the freeze would be missing from the file.
  for (const UserDictKind kind : {UserDictKind::pinyin, UserDictKind::wubi}) {
    if (const std::shared_ptr<Dict> dict = resources_.dict_for_kind(kind)) {
      dict->freeze_candidate_preferences();
    }
  }
  return save_learned(true);
}

bool UserData::close_english_learning() {
  // Waits for a merge or a clearing that is using the shared instance under this mutex.
  std::lock_guard operation(operations_);
  return EnglishLearning::close_shared();
}

bool UserData::snapshot_user_data(const std::vector<std::string>& names, Files* files) {
  if (!files || names.empty()) return false;
  // Collected here first, so *files is left as it was when any name fails.
  Files found;
  for (const std::string& name : names) {
    const UserDataFile* file = find_user_data_file(name);
    // Saved before reading, because the snapshot is taken from disk and would lack changes still
    // in memory. An unknown name fails the whole snapshot.
    if (!file || !save_file(*file, resources_.dict_for_kind(file->kind).get())) return false;
    std::string text;
    int error = 0;
    // A file that does not exist is no error: nothing was stored yet, and its text goes on empty
    // to the validation. Other read errors end the snapshot.
    if (!kolva::platform::read_file(user_data_path(name), kMaxBackupFileBytes, &text, &error) &&
        error != ENOENT && error != ENOTDIR) {
      return false;
    }
    if (!valid_contents(*file, text)) return false;
    found[name] = std::move(text);
  }
  *files = std::move(found);
  return true;
}

// Looks at the texts alone and needs neither a dictionary nor the lock. Unlike a merge, which
// skips an unknown name, this rejects the whole set for one; an empty set passes.
bool UserData::validate_user_data(const Files& files) const {
  return std::all_of(files.begin(), files.end(), [](const auto& entry) {
    const UserDataFile* file = find_user_data_file(entry.first);
    return file && valid_contents(*file, entry.second);
  });
}

bool UserData::merge_user_data(const Files& files, uint64_t* added, uint64_t* skipped) {
  uint64_t total_added = 0;
  uint64_t total_skipped = 0;
  bool refresh = false;
  bool written = true;
  for (const auto& [name, text] : files) {
    // Locked anew for each file, so other changes can go between two files and the lock is free
    // again when merged_ runs. The dictionary is looked up inside the loop for the same reason: it
    // may have been reloaded.
    std::lock_guard operation(operations_);
    const UserDataFile* file = find_user_data_file(name);
    const std::shared_ptr<Dict> dict = file ? resources_.dict_for_kind(file->kind) : nullptr;
    // A name without a store, or a store whose dictionary is missing, counts as one skipped item
    // and leaves the result true. English needs no dictionary.
    if (!file || (!dict && file->file != UserFile::english)) {
      ++total_skipped;
    } else if (file->file == UserFile::english) {
      written &= merge_learning<uint32_t>(EnglishLearning::shared(), text, &total_added);
    } else if (file->file == UserFile::typo_suppressions) {
      written &= merge_learning<size_t>(dict->typo_suppressions(), text, &total_added);
    } else if (file->file == UserFile::fuzzy_picks) {
      written &= merge_learning<size_t>(dict->fuzzy_picks(), text, &total_added);
      // Set even if no pick was new, while lexicon files ask for a refresh when they added
      // something. Typo and English merges do not ask for one.
      refresh = true;
    } else {
      UserDataMergeResult result;
      if (merge_lexicon(*file, *dict, text, &result)) {
        total_added += result.added;
        total_skipped += result.skipped;
        refresh |= result.added > 0;
      } else {
        // After a failure, entries counted as added go to the skipped total, with one more for the
        // file: 4 added and 2 skipped become 7 skipped.
        total_skipped += result.added + result.skipped + 1;
        written = false;
      }
    }
  }
  // Called once after all files, not once per file. The callback may be empty, and calling an
  // empty std::function would throw.
  if (refresh && merged_) merged_();
  if (added) *added = total_added;
  if (skipped) *skipped = total_skipped;
  return written;
}

}  // namespace mivora
