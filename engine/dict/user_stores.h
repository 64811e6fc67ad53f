/*
 * Passes each call on to one of six stores and adds hardly any logic of its own. Three stores
 * belong to this object alone; the other three are held by shared pointers, so that a second
 * dictionary can learn into them. Loading gives a store its path, while the saving calls take
 * none. Many changes come in two forms, and the one ending in _and_save calls the store's saving
 * variant.
 */
#pragma once

// The user's side of a dictionary: one store for each sort of thing that the user
// adds, chooses, orders or hides. Every function here is a store's own; its rules
// stand in the store's header. Any thread may call.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/lexicon/candidate_preference.h"
#include "engine/lexicon/disabled_system_lexicon.h"
#include "engine/lexicon/manual_candidate_order.h"
#include "engine/lexicon/user_dict_types.h"
#include "engine/lexicon/user_lexicon.h"

namespace mivora {

// Declared only, which is enough for a shared pointer; code that calls their members has to
// include their headers itself.
class FuzzyPicks;
class TypoSuppressions;

// Derived classes work on the stores directly through the protected members. The destructor is not
// virtual, so do not delete a derived object through a pointer to this class.
class UserStores {
 public:
  using Keys = std::vector<LexiconEntryKey>;
  using Rows = std::vector<UserDictEntryInfo>;
  using Order = ManualCandidateOrder::Entries;

  // The kind is fixed for the object's life and handed to the words, the learned candidates, the
  // order and the hidden entries; the fuzzy picks and typing mistakes do not get it.
  explicit UserStores(UserDictKind kind);
  // A copy would share the three learned stores but split the others. Deleting it rules out moving
  // as well.
  UserStores(const UserStores&) = delete;
  UserStores& operator=(const UserStores&) = delete;

  UserDictKind kind() const { return kind_; }
  // These three return references to the members, which share_candidate_preferences can point
  // elsewhere. Copy the pointer to hold on to one particular store.
  const std::shared_ptr<CandidatePreference>& candidate_preferences() const { return learned_; }
  const std::shared_ptr<FuzzyPicks>& fuzzy_picks() const { return fuzzy_picks_; }
  const std::shared_ptr<TypoSuppressions>& typo_suppressions() const { return typos_; }

  // The user's words. An empty path means the user's own file in the data folder.
  bool load_user_dict(const std::string& path);
  bool save_user_dict() { return words_.save(); }
  // The reading may be empty, as it is for wubi words.
  bool add_user_entry(const std::string& text, const std::string& code,
                      const std::string& syllables) {
    return words_.add_entry(text, code, syllables);
  }
  bool add_user_entry_and_save(const std::string& text, const std::string& code,
                               const std::string& syllables) {
    return words_.add_entry_and_save(text, code, syllables);
  }
  // The filter, the page given by offset and limit, and the pointer for the total go to the store
  // unchanged.
  Rows query_user_entries(const std::string& filter, size_t offset, size_t limit, size_t* total,
                          bool exact_text = false) const {
    return words_.query_entries(filter, offset, limit, total, exact_text);
  }
  bool delete_user_entries(const Keys& keys) { return words_.delete_entries(keys); }
  bool delete_user_entries_and_save(const Keys& keys) {
    return words_.delete_entries_and_save(keys);
  }
  // The old entry is named by text and code only, so the caller cannot say which reading is meant.
  bool replace_user_entry(const std::string& old_text, const std::string& old_code,
                          const std::string& text, const std::string& code,
                          const std::string& syllables) {
    return words_.replace_entry(old_text, old_code, text, code, syllables);
  }
  bool replace_user_entry_and_save(const std::string& old_text, const std::string& old_code,
                                   const std::string& text, const std::string& code,
                                   const std::string& syllables) {
    return words_.replace_entry_and_save(old_text, old_code, text, code, syllables);
  }
  // Takes a path, whereas merge_user_dict_contents takes the text itself and also saves.
  bool import_user_dict(const std::string& path) { return words_.import_file(path); }
  bool merge_user_dict_contents(const std::string& text, UserDataMergeResult* result) {
    return words_.merge_contents_and_save(text, result);
  }
  // Asks by text alone, whatever the code or reading.
  bool has_user_entry(const std::string& text) const { return words_.contains_text(text); }
  size_t user_entry_count() const { return words_.entry_count(); }
  // The three lookups cover the user's words only; system words and word lists are not asked. The
  // budget has no default, so the caller must set the bounds.
  std::vector<Candidate> lookup_user_exact(const std::string& code, int32_t limit,
                                           const QueryBudget& budget, QueryTrace* trace,
                                           UserLookupStats* stats) const {
    return words_.lookup_exact(code, limit, budget, trace, stats);
  }
  std::vector<Candidate> lookup_user_prefix(const std::string& prefix, int32_t limit,
                                            const QueryBudget& budget, QueryTrace* trace,
                                            UserLookupStats* stats) const {
    return words_.lookup_prefix(prefix, limit, budget, trace, stats);
  }
  std::vector<Candidate> lookup_user_indexed(const std::string& input, int32_t limit,
                                             const QueryBudget& budget, QueryTrace* trace,
                                             UserLookupStats* stats) const {
    return words_.lookup_indexed(input, limit, budget, trace, stats);
  }

  // What was learned from the user's choices. Saving includes the fuzzy picks and
  // the typing mistakes not to correct, and goes on when one of the files fails.
  bool load_candidate_preferences(const std::string& path) { return learned_->load(path); }
  // Learns into the stores of `other` from now on. Before this one is shared.
  void share_candidate_preferences(const UserStores& other) {
    // Replaces the pointers without a lock, so a thread reading them at the same time would race.
    // What this object had learned before is no longer seen through it. The learned store keeps
    // the kind it was made with, that of the other object. Words, manual order and hidden entries
    // stay separate.
    learned_ = other.learned_;
    fuzzy_picks_ = other.fuzzy_picks_;
    typos_ = other.typos_;
  }
  bool save_candidate_preferences();
  bool save_candidate_preferences_if_due(uint64_t interval_ms);
  // Merges and saves the learned candidates alone, not the fuzzy picks or typing mistakes.
  bool merge_candidate_preference_contents(const std::string& text, UserDataMergeResult* result) {
    return learned_->merge_contents_and_save(text, result);
  }
  // Acts on the store itself, so it also holds for every object that shares it. The same goes for
  // erasing and clearing below.
  void freeze_candidate_preferences() { learned_->freeze(); }
  // The code is the input under which the choice is found again by preferred_candidates. The
  // receipt is what revoke_candidate_preference takes to undo this record; it may be null if that
  // is not needed.
  bool record_candidate_preference(const Candidate& candidate, const std::string& code,
                                   CandidatePreferenceReceipt* receipt) {
    return learned_->record(candidate, code, receipt);
  }
  bool revoke_candidate_preference(const CandidatePreferenceReceipt& receipt) {
    return learned_->revoke(receipt);
  }
  Rows query_candidate_preferences(const std::string& filter, size_t offset, size_t limit,
                                   size_t* total) const {
    return learned_->query(filter, offset, limit, total);
  }
  bool delete_candidate_preferences(const Keys& keys) { return learned_->erase(keys); }
  bool delete_candidate_preferences_and_save(const Keys& keys) {
    return learned_->erase_and_save(keys);
  }
  // Leaves the fuzzy picks and typing mistakes as they are.
  bool clear_candidate_preferences() { return learned_->clear(); }
  bool clear_candidate_preferences_and_save() { return learned_->clear_and_save(); }
  bool clear_candidate_preferences_for_code_and_save(const std::string& code) {
    return learned_->erase_code_and_save(code);
  }
  // Returns a list of its own, which the caller may change or move from.
  std::vector<Candidate> preferred_candidates(const std::string& input,
                                              CandidateSource source) const {
    return learned_->preferred_candidates(input, source);
  }
  size_t candidate_preference_count() const { return learned_->entry_count(); }
  // Does not cover the fuzzy picks and typing mistakes, which are stores of their own.
  uint64_t candidate_preference_version() const { return learned_->version(); }
  bool has_candidate_preference(const std::string& text, const std::string& code) const {
    return learned_->contains(text, code);
  }

  // The order that the user fixed by hand.
  bool load_manual_candidate_order(const std::string& path) { return order_.load(path); }
  bool merge_manual_candidate_order_contents(const std::string& text, UserDataMergeResult* result) {
    return order_.merge_contents_and_save(text, result);
  }
  // An empty result means that no order is fixed for this input, and the candidates then stay as
  // they are.
  Order manual_candidate_order(const std::string& code) const { return order_.entries_for(code); }
  // Sets the complete list for one input, so entries to be kept must be passed again.
  bool replace_manual_candidate_order_and_save(const std::string& code, const Order& entries) {
    return order_.replace_and_save(code, entries);
  }
  // For a change based on entries read earlier. Read the version before the entries: taken
  // afterwards, it would hide a change made in between.
  bool replace_manual_candidate_order_if_version(const std::string& code, const Order& entries,
                                                 uint64_t expected_version, bool* mismatch) {
    return order_.replace_and_save_if_version(code, entries, expected_version, mismatch);
  }
  // The first argument is the input whose order is searched; the other three identify the
  // candidate in it.
  bool has_manual_candidate_order(const std::string& input_code, const std::string& text,
                                  const std::string& code, const std::string& syllables) const {
    return order_.contains(input_code, text, code, syllables);
  }
  uint64_t manual_candidate_order_version() const { return order_.version(); }

  // System entries that the user hid.
  bool load_disabled_system_entries(const std::string& path) { return disabled_.load(path); }
  bool merge_disabled_system_contents(const std::string& text, UserDataMergeResult* result) {
    return disabled_.merge_contents_and_save(text, result);
  }
  bool save_disabled_system_entries() { return disabled_.save(); }
  // Hides by text alone, and so under every reading of that text.
  bool disable_system_entry(const std::string& text) { return disabled_.disable(text); }
  bool restore_system_entry(const std::string& text) { return disabled_.restore(text); }
  bool disable_system_entry_and_save(const std::string& text) {
    return disabled_.disable_and_save(text);
  }
  bool restore_system_entry_and_save(const std::string& text) {
    return disabled_.restore_and_save(text);
  }
  Rows query_disabled_system_entries(const std::string& filter, size_t offset, size_t limit,
                                     size_t* total) const {
    return disabled_.query(filter, offset, limit, total);
  }
  // A count of 0 lets apply_candidate_preferences skip the question for each single word.
  uint64_t disabled_system_entry_count() const { return disabled_.entry_count(); }
  uint64_t disabled_system_entry_version() const { return disabled_.version(); }
  // Knows only the text and not where a candidate comes from. Callers that must spare the user's
  // own words have to check the kind first.
  bool is_system_entry_disabled(const std::string& text) const { return disabled_.contains(text); }
  // Works on the list in place, so it can be shorter afterwards, even empty.
  void filter_disabled_system_candidates(std::vector<Candidate>* candidates) const {
    disabled_.filter(candidates);
  }

 protected:
  // Stays first: members are initialised in the order of declaration, whatever the constructor's
  // list says.
  const UserDictKind kind_;
  UserLexicon words_;
  // Shared, like the last two members, because share_candidate_preferences swaps them for those of
  // another object.
  std::shared_ptr<CandidatePreference> learned_;
  ManualCandidateOrder order_;
  DisabledSystemLexicon disabled_;
  std::shared_ptr<FuzzyPicks> fuzzy_picks_;
  std::shared_ptr<TypoSuppressions> typos_;
};

}  // namespace mivora
