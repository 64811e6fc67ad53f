/*
 * Checks the word lists of a backup and merges them into the user's. Validation and merging share
 * one parser, which accepts the whole JSON text or refuses it. Each list then takes one of two
 * ways: the user's own words are merged word by word, any other list is added as a whole file.
 * Both change an index in memory, under the store's lock; it is saved once at the end, and then
 * the dictionaries are brought up to date.
 */
#include "service/backup/word_list_backup.h"

#include <algorithm>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/wordlists/my_words.h"
#include "formats/json_nesting.h"
#include "formats/visible_text.h"
#include "platform/files.h"
#include "platform/json.h"
#include "service/word_list_requests.h"
#include "service/word_list_store.h"

namespace mivora {
namespace {

using nlohmann::json;

// Checked in merge_list only: with 63 lists of a language one more is added, with 64 the next
// counts as skipped, not as failed. Own words are not held to it.
constexpr size_t kMostLists = 64;  // of one language
constexpr size_t kLongestText = 64;
constexpr int kDeepest = 64;

struct Item {
  WordListInfo info;
  std::string contents;
};

// The texts come from somebody else's file and will be shown.
void limit_texts(WordListInfo* info) {
  info->name = word_lists::first_characters(strip_invisible_characters(info->name),
                                            word_lists::kMaxNameCharacters);
  info->file_name = word_lists::first_characters(strip_invisible_characters(info->file_name),
                                                 word_lists::kMaxFileNameCharacters);
  for (std::string* text : {&info->format, &info->imported_at, &info->source_hash}) {
    *text = word_lists::first_characters(strip_invisible_characters(*text), kLongestText);
  }
}

// On false some items may already have been added, so callers must discard them.
bool parse_backup(const std::string& text, std::vector<Item>* items) {
  if (json_nesting(text) > kDeepest) return false;
  const json document = json::parse(text, nullptr, false);
  // The contains checks come first because reading a missing key of a const json is undefined.
  if (!document.is_object() || !document.contains("format") || document["format"] != 1 ||
      !document.contains("lists") || !document["lists"].is_array()) {
    return false;
  }
  for (const json& list : document["lists"]) {
    Item item;
    ResolvedWordList unused;
    // The id later becomes part of a file path, so it is checked before anything else uses it. The
    // contents are parsed here only to see that they can be.
    if (!word_lists::parse_info(list, &item.info) || !word_lists::is_valid_id(item.info.id) ||
        (item.info.language != "zh" && item.info.language != "en") || !list.contains("contents") ||
        !list["contents"].is_string() ||
        !parse_word_list_contents(list["contents"].get_ref<const std::string&>(), &unused)) {
      return false;
    }
    item.contents = list["contents"];
    limit_texts(&item.info);
    items->push_back(std::move(item));
  }
  return true;
}

// Both other outcomes count as skipped, but only not_written makes the whole merge report failure.
enum class Merged { added, nothing_new, not_written };

Merged merge_my_words(const Item& item, word_lists::Index* index) {
  ResolvedWordList backup;
  if (!parse_word_list_contents(item.contents, &backup)) return Merged::nothing_new;
  const std::string& id = item.info.id;
  // Searches anew at each call, since storing the words may change the index and leave an old
  // iterator invalid.
  const auto find = [&] {
    return std::find_if(index->begin(), index->end(),
                        [&](const WordListInfo& info) { return info.id == id; });
  };
  const bool is_new = find() == index->end();
  MyWordList mine = load_my_words(*index, id);
  // Holds the keys of both kinds of words, so a word found in either is not added to the other.
  std::unordered_set<std::string> known;
  for (const auto* words : {&mine.words.words, &mine.words.existing_words}) {
    for (const WordListEntry& word : *words) known.insert(my_word_key(word, mine.words.language));
  }
  bool added = false;
  // The insert also drops repeats within the backup: with A known, the words A, B, B add B once.
  const auto take = [&](std::vector<WordListEntry>& from, std::vector<WordListEntry>* to) {
    for (WordListEntry& word : from) {
      if (!known.insert(my_word_key(word, mine.words.language)).second) continue;
      to->push_back(std::move(word));
      added = true;
    }
  };
  take(backup.words, &mine.words.words);
  if (mine.words.language == WordListLanguage::en) {
    take(backup.existing_words, &mine.words.existing_words);
  }
  // Leaves the stored file alone when the backup brings nothing.
  if (!added) return Merged::nothing_new;
  if (!store_my_words(id, &mine, index)) return Merged::not_written;
  // The backup decides on enabling only for a list that was not there; an existing one keeps the
  // user's choice.
  if (is_new) find()->enabled = item.info.enabled;
  return Merged::added;
}

Merged merge_list(const Item& item, word_lists::Index* index) {
  const WordListInfo& info = item.info;
  // The same source under another id counts as known too. Empty hashes are not compared, or all
  // lists without one would look alike.
  const bool known = std::any_of(index->begin(), index->end(), [&](const WordListInfo& other) {
    return other.id == info.id ||
           (!info.source_hash.empty() && other.source_hash == info.source_hash);
  });
  if (known || word_lists::count_language(*index, info.language) >= kMostLists) {
    return Merged::nothing_new;
  }
  // The file is written before the index names it, so a failed write leaves no entry without
  // contents.
  if (!word_lists::ensure_directory() ||
      !kolva::platform::write_file_atomically(word_lists::list_path(info.id), item.contents)) {
    return Merged::not_written;
  }
  index->push_back(info);
  return Merged::added;
}

}  // namespace

bool validate_word_lists_backup(const std::string& text) {
  std::vector<Item> items;
  return parse_backup(text, &items);
}

bool merge_word_lists_backup(UserData& user_data, const std::string& text, uint64_t* merged,
                             uint64_t* skipped) {
  std::vector<Item> items;
  if (!parse_backup(text, &items)) return false;
  bool written = true;
  // The whole merge runs inside this callback, which supplies the dictionaries for the last step.
  // The store's lock is taken within it and held until the lists are applied.
  user_data.change_dictionaries([&](const UserData::Dictionaries& dictionaries) {
    const std::lock_guard lock(word_lists::store_mutex());
    word_lists::Index index;
    if (!word_lists::load_index(&index)) {
      *skipped += items.size();
      // An index that cannot be loaded is not replaced by an empty one; all items count as
      // skipped.
      written = false;
      return;
    }
    bool any = false;
    for (const Item& item : items) {
      const Merged outcome = is_my_word_list_id(item.info.id) ? merge_my_words(item, &index)
                                                              : merge_list(item, &index);
      *merged += outcome == Merged::added ? 1 : 0;
      *skipped += outcome == Merged::added ? 0 : 1;
      any = any || outcome == Merged::added;
      written = written && outcome != Merged::not_written;
    }
    // Nothing was added, so neither the index nor the dictionaries need work.
    if (!any) return;
    // The save stands first so that it runs even if some item failed; the lists that were written
    // still need their entries.
    written = word_lists::save_index(index) && written;
    word_lists::apply_locked(dictionaries.pinyin.get(), dictionaries.wubi.get());
  });
  return written;
}

}  // namespace mivora
