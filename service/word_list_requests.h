#pragma once

// Imports and changes word lists, and the user's own two, for the settings application
// (protocols/word_list_control.h). Any thread; several requests at once.
//
// Who changes what the dictionaries hold takes their lock first and the store's second.
// Neither is held while a file is read for an import.

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/wordlists/word_list_resolution.h"
#include "protocols/word_list_control.h"
#include "service/user_data.h"
#include "service/word_list_store.h"

namespace mivora {

// In answers, beside what `wire_errno` gives.
enum class WordListError : uint32_t {
  none = 0,
  unreadable = 2,
  not_saved = 5,
  not_found = 96,
  format = 0x20000001,
  no_words = 0x20000002,
  no_pinyin = 0x20000003,
  too_large = 0x20000004,
  nothing_new = 0x20000005,
  too_many = 0x20000006,
  duplicate = 0x20000007,
  storage = 0x20000008,
  extension = 0x20000009,
  too_many_lines = 0x2000000A,
  reading = 0x2000000B,
  reading_known = 0x2000000C,
};

// One of the user's own two lists. The caller holds the store's lock.
struct MyWordList {
  ResolvedWordList words;
  bool damaged = false;  // read as far as it could be; the file is set aside when stored
};
MyWordList load_my_words(const word_lists::Index& index, std::string_view id);
// Takes the words, writes the file and its record in the index, which the caller saves. An
// empty list loses its record. With `added`, only that is new, at the end of the list.
bool store_my_words(std::string_view id, MyWordList* list, word_lists::Index* index,
                    const ResolvedWordList* added = nullptr);

class WordListRequests {
 public:
  explicit WordListRequests(UserData& user_data) : user_data_(user_data) {}

  // False without an answer when the request makes no sense.
  bool handle(const std::string& request, std::string* answer);

 private:
  using Dictionaries = UserData::Dictionaries;

  // With the store's lock held and `index_` loaded.
  WordListError run(const Dictionaries& dictionaries);
  WordListError set_enabled(const Dictionaries& dictionaries);
  WordListError remove(const Dictionaries& dictionaries);
  WordListError list_guessed();

  // They take the locks themselves.
  WordListError run_locked(const Dictionaries& dictionaries);
  WordListError preview_or_import();
  WordListError add_list(ResolvedWordList* list, const Dictionaries& dictionaries);
  WordListError check_new_list();

  // my_words_requests.cpp
  WordListError preview_or_add_words(const Dictionaries& dictionaries);
  WordListError add_of_many(ResolvedMyWords resolved, MyWordList* chinese, MyWordList* english);
  WordListError query_words();
  WordListError set_reading(const Dictionaries& dictionaries);
  WordListError remove_words(const Dictionaries& dictionaries);
  WordListError save_mine(const std::vector<std::pair<std::string_view, MyWordList*>>& lists);

  WordListInfo* find(const std::string& id);
  // Texts that stand in no list any more; none when a list can't be read.
  std::vector<std::string> only_removed(std::vector<std::string> texts) const;
  void reload_index();

  UserData& user_data_;
  WordListControlRequest request_;
  WordListControlResult result_;
  word_lists::Index index_;
  std::vector<std::string> forgotten_;  // texts whose learned choices go
};

// Of the English lexicon without the user's lists.
std::function<bool(const std::string&)> builtin_english_words();

}  // namespace mivora
