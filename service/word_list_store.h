#pragma once

// The folder of word lists: those that the user imported and the user's own two,
// one file each, with an index that names them. From here the words of all lists
// that are switched on go to the dictionaries.
//
// Every call reads "index.json" and writes it back whole. A lost or damaged index is
// built anew from the list files. Only the words of the user's own lists are kept in
// memory, for as long as their files stay as they are.
//
// `apply_word_lists` and `snapshot_word_lists` lock the store themselves. For
// everything else that touches its files the caller holds `store_mutex()`; who
// also changes the user's dictionaries takes the user-data mutex first.

#include <cstdint>
#include <memory>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "engine/wordlists/word_list.h"
#include "formats/word_list_info.h"

namespace mivora {

class Dict;

// Either dictionary may be null.
void apply_word_lists(Dict* pinyin, Dict* wubi);

// Whether words wait and none came since the last question: the import is over.
bool word_lists_wait();
void settle_word_lists(Dict* pinyin, Dict* wubi);

// All lists with their files as one JSON text for a backup; empty when there are none.
// False when the index or a list is there but cannot be read.
bool snapshot_word_lists(std::string* text);

namespace word_lists {

using Index = std::vector<WordListInfo>;  // the order is that of the lists on screen

inline constexpr size_t kMaxNameCharacters = 48;
inline constexpr size_t kMaxFileNameCharacters = 64;

std::mutex& store_mutex();

// False, without records, when the index can neither be read nor built anew.
bool load_index(Index* index);
bool save_index(const Index& index);
void apply_locked(Dict* pinyin, Dict* wubi);

// A long import brings a hundred words at a time, and writing all words and telling the
// dictionaries of them takes too long for each. Who calls `settle_word_lists` about once a
// second says so here; then such words are appended to their file, and wait.
void set_settled_regularly(bool regularly);
// Asked once for each addition: the first of several, or a single one, doesn't wait.
bool may_wait(size_t own_words);
void let_wait();

// Null when the file is missing or no list.
std::shared_ptr<const ResolvedWordList> read_list(const std::string& id);
// Writes one of the user's own.
bool write_my_list(const std::string& id, std::shared_ptr<const ResolvedWordList> list);
// The same when only `added` is new at the end of `list`. Not flushed. False when the file is
// not as it was left; then it has to be written whole.
bool append_my_list(const std::string& id, std::shared_ptr<const ResolvedWordList> list,
                    const ResolvedWordList& added);

std::string index_path();
std::string list_path(const std::string& id);
bool ensure_directory();

nlohmann::json info_json(const WordListInfo& info);
// False for a missing id or a member of the wrong type.
bool parse_info(const nlohmann::json& json, WordListInfo* info);
bool is_valid_id(std::string_view id);
std::string new_id(const Index& index);
// The user's own lists do not count.
size_t count_language(const Index& index, std::string_view language);
void fill_counts(const ResolvedWordList& list, WordListInfo* info);

// These touch no file of the store.
std::string file_name_of(std::string_view path);
std::string stem_of(std::string_view file_name);
std::string first_characters(std::string_view text, size_t count);
std::string checksum_of(std::string_view bytes);
// The text of a list's file, also when an editor has changed its encoding or first line.
std::string readable_list(std::string bytes, WordListLanguage language);
std::string file_checksum(const std::string& path);  // empty: unreadable or over 64 MiB
std::string local_time_text();

}  // namespace word_lists
}  // namespace mivora
