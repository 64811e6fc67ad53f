/*
 * Turns the index and the list files into the words that the dictionaries offer or hide, and keeps
 * the three in step. load_index parses the index or rebuilds it from the list files, read_list
 * fetches the words of each record, and apply_locked merges them and passes them to the two
 * dictionaries and the English lexicon. Additions to the user's own lists can take a shorter path:
 * append_my_list extends the file, let_wait notes that words wait, word_lists_wait tells when they
 * have stopped coming, and settle_word_lists then writes the lists whole and applies them. The
 * kept lists, guarded by the store's lock, and the atomic waiting state connect these steps.
 */
#include "service/word_list_store.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <map>
#include <memory>
#include <unordered_set>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/english/english_lexicon.h"
#include "engine/wordlists/extension_words.h"
#include "engine/wordlists/my_words.h"
#include "engine/wordlists/word_list_source.h"
#include "platform/damaged_files.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/fnv1a.h"
#include "platform/json.h"
#include "platform/system_facts.h"

namespace mivora {
namespace word_lists {
namespace {

using nlohmann::json;

// An index over this size fails to read with EFBIG, which load_index treats as damage, not as a
// passing error.
constexpr uint64_t kMaxIndexBytes = 64 * 1024 * 1024;
constexpr std::string_view kListEnding = ".tsv";
constexpr size_t kMaxIdLength = 48;

// Pairs a JSON name with its member. info_json and parse_info both walk this table and kCounts, so
// a field entered here is written and read alike; renaming one makes parse_info pass over the
// value in existing indexes.
constexpr std::pair<const char*, std::string WordListInfo::*> kTexts[] = {
    {"id", &WordListInfo::id},
    {"name", &WordListInfo::name},
    {"file_name", &WordListInfo::file_name},
    {"format", &WordListInfo::format},
    {"language", &WordListInfo::language},
    {"imported_at", &WordListInfo::imported_at},
    {"source_hash", &WordListInfo::source_hash},
};
constexpr std::pair<const char*, uint64_t WordListInfo::*> kCounts[] = {
    {"read", &WordListInfo::read},         {"added", &WordListInfo::added},
    {"existing", &WordListInfo::existing}, {"invalid", &WordListInfo::invalid},
    {"pinyin", &WordListInfo::pinyin},     {"wubi", &WordListInfo::wubi},
    {"guessed", &WordListInfo::guessed},
};

std::string folder() { return user_data_path("wordlists"); }

std::string time_text(int64_t seconds) {
  const std::tm time = kolva::platform::local_time(seconds);
  char text[64];
  // tm_year counts from 1900 and tm_mon from 0, so 124 and 0 print as 2024-01.
  std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d", time.tm_year + 1900, time.tm_mon + 1,
                time.tm_mday, time.tm_hour, time.tm_min);
  return text;
}

int64_t now_seconds() { return static_cast<int64_t>(kolva::platform::unix_time_ns() / 1000000000); }

// The ending must be given in lower case, as only the text's letters are folded: 'Y' (0x59) | 0x20
// is 'y' (0x79). The size check comes first because the subtraction from text.end() would
// otherwise leave the text.
bool ends_with_ignoring_case(std::string_view text, std::string_view lower_ending) {
  return text.size() >= lower_ending.size() &&
         std::equal(lower_ending.begin(), lower_ending.end(), text.end() - lower_ending.size(),
                    [](char a, char b) { return a == (b >= 'A' && b <= 'Z' ? b | 0x20 : b); });
}

// Empty for text that is not UTF-8.
std::string dump(const json& value, int indent) {
  try {
    return value.dump(indent);
  } catch (const json::exception&) {
    // save_index takes the empty text as failure before it touches the file, so the old index
    // stays.
    return {};
  }
}

bool parse_index(const std::string& text, Index* index) {
  // With exceptions off, broken JSON gives a discarded value, which is no object and fails the
  // next check.
  const json root = json::parse(text, nullptr, false);
  if (!root.is_object() || !root.contains("lists")) return false;
  for (const json& item : root["lists"]) {
    WordListInfo info;
    // One bad record rejects the whole index. Records before it are already in the vector by then,
    // so load_index clears it again.
    if (!parse_info(item, &info) || !is_valid_id(info.id)) return false;
    index->push_back(std::move(info));
  }
  return true;
}

// Recovers only what the list files tell: counts, name and a time. The source's file name, format
// and hash, and whether the list was switched on, stood only in the index and fall back to their
// defaults.
Index index_from_files() {
  Index index;
  std::vector<kolva::platform::DirectoryEntry> files;
  kolva::platform::list_directory(folder(), &files);
  for (const auto& file : files) {
    if (!file.name.ends_with(kListEnding)) continue;
    WordListInfo info;
    info.id = file.name.substr(0, file.name.size() - kListEnding.size());
    ResolvedWordList list;
    // A file whose name could not be an id, such as "my list.tsv" with its space, is passed over,
    // as is one that does not load.
    if (!is_valid_id(info.id) || !load_word_list(list_path(info.id), &list)) continue;
    fill_counts(list, &info);
    info.read = info.added;
    info.name = list.name.empty() ? info.id : list.name;
    kolva::platform::FileInfo facts;
    if (kolva::platform::get_file_info(list_path(info.id), &facts)) {
      // The file's last change stands in for the time of import.
      info.imported_at = time_text(facts.mtime_ns / 1000000000);
    }
    index.push_back(std::move(info));
  }
  // Directory order is not fixed. Ids from new_id begin with a time of fixed width, so sorting by
  // id also puts those lists in the order of their making.
  std::sort(index.begin(), index.end(),
            [](const WordListInfo& a, const WordListInfo& b) { return a.id < b.id; });
  return index;
}

// Own words up to and including this number are never left waiting; 1001 is the first count that
// may be.
constexpr size_t kManyWords = 1000;
std::atomic<bool> settled_regularly = false;
// let_wait sets fresh, the next question in word_lists_wait makes it old, and the one after that
// finds it old. apply_locked sets it back to none. It is atomic because that question is asked
// without the store's lock.
enum class Waiting { none, old, fresh };
std::atomic<Waiting> waiting = Waiting::none;

// The words of one of the user's own lists with the facts of its file when they were last in step.
// The state tells how they got there: read came from the file and may not be appended to, written
// was stored whole, and appended still has to be written whole by settle_word_lists. The words are
// const and shared, so a caller's pointer outlives the entry's replacement.
struct KeptList {
  kolva::platform::FileInfo file;
  std::shared_ptr<const ResolvedWordList> words;
  enum class State { read, written, appended } state = State::read;
};

// By id. The store's lock guards it.
std::map<std::string, KeptList>& kept_lists() {
  static std::map<std::string, KeptList> lists;
  return lists;
}

// Call it after the file was read or changed, since it records the file's facts as they are now.
// When they can't be had the entry goes, and the next read_list turns to the file.
void keep(const std::string& id, std::shared_ptr<const ResolvedWordList> words,
          KeptList::State state) {
  KeptList kept{{}, std::move(words), state};
  if (kolva::platform::get_file_info(list_path(id), &kept.file)) {
    kept_lists()[id] = std::move(kept);
  } else {
    kept_lists().erase(id);
  }
}

bool is_kept(const std::string& id) {
  const auto kept = kept_lists().find(id);
  kolva::platform::FileInfo file;
  if (kept == kept_lists().end()) return false;
  const kolva::platform::FileInfo& old = kept->second.file;
  // A file replaced by another has a different inode even when size and time agree; one changed in
  // place shows by its time or size.
  return kolva::platform::get_file_info(list_path(id), &file) && file.inode == old.inode &&
         file.device == old.device && file.mtime_ns == old.mtime_ns && file.size == old.size;
}

}  // namespace

// The mutex is not recursive: code that holds it must call apply_locked, as apply_word_lists would
// lock it a second time.
std::mutex& store_mutex() {
  static std::mutex mutex;
  return mutex;
}

std::string index_path() { return folder() + "/index.json"; }

std::string list_path(const std::string& id) {
  return folder() + "/" + id + std::string(kListEnding);
}

bool ensure_directory() { return kolva::platform::create_directory(folder()); }

// Words may have come since the index was written.
static void count_my_list(WordListInfo* info) {
  if (!is_my_word_list_id(info->id)) return;
  const auto list = read_list(info->id);
  // When the file can't be read, the counts from the index stay.
  if (!list) return;
  fill_counts(*list, info);
  // Both become the length of the two vectors together: 30 words and 5 existing words give 35.
  info->read = info->added = list->words.size() + list->existing_words.size();
}

std::shared_ptr<const ResolvedWordList> read_list(const std::string& id) {
  const bool is_mine = is_my_word_list_id(id);
  // is_kept has just found the entry, so the subscript can't create an empty one.
  if (is_mine && is_kept(id)) return kept_lists()[id].words;
  auto list = std::make_shared<ResolvedWordList>();
  if (!load_word_list(list_path(id), list.get())) return nullptr;
  // Kept as read, so the first addition after loading is refused by append_my_list and has to
  // write the file whole.
  if (is_mine) keep(id, list, KeptList::State::read);
  return list;
}

bool write_my_list(const std::string& id, std::shared_ptr<const ResolvedWordList> list) {
  if (!write_word_list(list_path(id), *list)) return false;
  // Replaces the kept words only after the file was written, and from here on appending is
  // allowed.
  keep(id, std::move(list), KeptList::State::written);
  return true;
}

// `list` must already hold the words of `added`: it becomes the kept list, while only `added` goes
// to the file.
bool append_my_list(const std::string& id, std::shared_ptr<const ResolvedWordList> list,
                    const ResolvedWordList& added) {
  constexpr int kFirstLines = 3;  // that name the list
  if (!is_kept(id) || kept_lists()[id].state == KeptList::State::read) return false;
  std::string text = word_list_contents(added);
  // Drops the leading lines, which the file already has, so that they don't land in its middle.
  // Without a line break find gives npos, npos + 1 is 0, and nothing is erased.
  for (int line = 0; line < kFirstLines; ++line) text.erase(0, text.find('\n') + 1);
  const std::string path = list_path(id);
  if (!kolva::platform::append_file(path, text)) {
    std::error_code ignored;
    // A failed append may have left part of a line, so the file is cut back to its size at the
    // last keep. The form with an error code doesn't throw when that fails too.
    std::filesystem::resize_file(path, static_cast<uintmax_t>(kept_lists()[id].file.size), ignored);
    return false;
  }
  // Records the new size and time; with the old ones is_kept would refuse the next append.
  keep(id, std::move(list), KeptList::State::appended);
  return true;
}

// A readable index gets the counts of the own lists refreshed. A missing, damaged or oversized one
// is rebuilt and saved, while other read errors give up and leave the file alone.
bool load_index(Index* index) {
  index->clear();
  std::string text;
  int error = 0;
  const bool read = kolva::platform::read_file(index_path(), kMaxIndexBytes, &text, &error);
  if (read && parse_index(text, index)) {
    for (WordListInfo& info : *index) count_my_list(&info);
    return true;
  }
  index->clear();
  const bool missing = error == ENOENT || error == ENOTDIR;
  // An index that cannot be read just now is no reason to replace it.
  if (!read && !missing && error != EFBIG) return false;
  // Has to come before save_index, which writes to the same path and would overwrite the damaged
  // index.
  if (!missing) kolva::platform::atomic_replace(index_path(), index_path() + ".damaged");
  Index rebuilt = index_from_files();
  // Neither index nor lists is the state before the first import: it succeeds with no records and
  // writes nothing.
  if (missing && rebuilt.empty()) return true;
  // The caller gets the rebuilt records only once they are on disk.
  if (!save_index(rebuilt)) return false;
  *index = std::move(rebuilt);
  return true;
}

bool save_index(const Index& index) {
  json lists = json::array();
  for (const WordListInfo& info : index) lists.push_back(info_json(info));
  const std::string text = dump({{"format", 1}, {"lists", std::move(lists)}}, 1);
  return !text.empty() && ensure_directory() &&
         kolva::platform::write_file_atomically(index_path(), text);
}

void set_settled_regularly(bool regularly) { settled_regularly = regularly; }

bool may_wait(size_t own_words) {
  constexpr uint64_t kLongestPause = 1'000'000;  // microseconds within an import
  static std::atomic<uint64_t> last = 0;
  const uint64_t now = kolva::platform::monotonic_us();
  // Each call leaves its time for the next, whatever the answer, so an extra call would distort
  // the pauses. With settling on and over 1000 words, calls at 5.0, 5.4 and 7.0 seconds answer no
  // (none before), yes (0.4 seconds) and no (1.6 seconds).
  const uint64_t before = last.exchange(now);
  return settled_regularly && own_words > kManyWords && before != 0 && now - before < kLongestPause;
}

// Words that come while the state is already old make it fresh again, so the wait starts over.
void let_wait() { waiting = Waiting::fresh; }

// Builds everything anew from all lists, as set_extension is handed the complete words and not a
// change. The caller holds the store's lock.
void apply_locked(Dict* pinyin, Dict* wubi) {
  // Words that waited are in the kept lists read below, so nothing is left waiting.
  waiting = Waiting::none;
  Index index;
  load_index(&index);
  ExtensionWords words;
  std::vector<std::shared_ptr<const ResolvedWordList>> switched_on;
  std::vector<std::string> hidden;
  for (const WordListInfo& info : index) {
    const auto list = read_list(info.id);
    if (!list) continue;
    if (info.enabled) {
      collect_extension_words(*list, &words);
      // Keeps the list alive as well: the views in `offered` below point into its words.
      switched_on.push_back(list);
    } else {
      for (const WordListEntry& word : list->words) hidden.push_back(word.text);
    }
  }
  deduplicate_extension_words(&words);
  // A text that stands only in lists that are switched off is hidden everywhere.
  if (!hidden.empty()) {
    std::unordered_set<std::string_view> offered;
    for (const auto& list : switched_on) {
      for (const WordListEntry& word : list->words) offered.insert(word.text);
    }
    // If A stands in a list that is on and one that is off, and B only in the latter, A is dropped
    // here and B stays hidden.
    std::erase_if(hidden, [&](const std::string& text) { return offered.contains(text); });
  }
  // unique removes only neighbours, so a text from two switched-off lists needs the sorting to be
  // joined.
  std::sort(hidden.begin(), hidden.end());
  hidden.erase(std::unique(hidden.begin(), hidden.end()), hidden.end());
  EnglishLexicon::set_extension(std::move(words.english_words),
                                std::move(words.english_existing_words));
  // The pinyin dictionary comes first because `hidden` is moved away on the next line.
  if (pinyin != nullptr) pinyin->set_extension(std::move(words.pinyin_words), hidden);
  if (wubi != nullptr) wubi->set_extension(std::move(words.wubi_words), std::move(hidden));
}

json info_json(const WordListInfo& info) {
  json object = {{"enabled", info.enabled}};
  for (const auto& [name, member] : kTexts) object[name] = info.*member;
  for (const auto& [name, member] : kCounts) object[name] = info.*member;
  return object;
}

bool parse_info(const json& object, WordListInfo* info) {
  *info = {};
  // Set before the members are read, so a record without a language counts as Chinese. Other
  // missing members keep their defaults, and unknown names are ignored.
  info->language = "zh";
  if (!object.is_object() || !object.contains("id")) return false;
  for (const auto& [name, member] : kTexts) {
    const auto value = object.find(name);
    if (value == object.end()) continue;
    if (!value->is_string()) return false;
    info->*member = value->get<std::string>();
  }
  for (const auto& [name, member] : kCounts) {
    const auto value = object.find(name);
    if (value == object.end()) continue;
    // The parser stores whole numbers from zero up as unsigned, so -1 and 1.5 are refused here.
    if (!value->is_number_unsigned()) return false;
    info->*member = value->get<uint64_t>();
  }
  const auto enabled = object.find("enabled");
  if (enabled == object.end()) return true;
  if (!enabled->is_boolean()) return false;
  info->enabled = enabled->get<bool>();
  return true;
}

// list_path makes a file name of the id. Without dots and slashes, something like "../x" can't
// name a file outside the folder.
bool is_valid_id(std::string_view id) {
  return !id.empty() && id.size() <= kMaxIdLength && std::all_of(id.begin(), id.end(), [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
  });
}

// At 09:03:07 on 5 January 2024 this gives "wl20240105090307-0", or "-1" at the end when that is
// taken. Only the index is searched, so a new record must be in it before the next id is asked
// for.
std::string new_id(const Index& index) {
  const std::tm time = kolva::platform::local_time(now_seconds());
  char start[64];
  std::snprintf(start, sizeof start, "wl%04d%02d%02d%02d%02d%02d-", time.tm_year + 1900,
                time.tm_mon + 1, time.tm_mday, time.tm_hour, time.tm_min, time.tm_sec);
  for (unsigned counter = 0;; ++counter) {
    std::string id = start + std::to_string(counter);
    const auto taken = [&](const WordListInfo& info) { return info.id == id; };
    if (std::none_of(index.begin(), index.end(), taken)) return id;
  }
}

size_t count_language(const Index& index, std::string_view language) {
  return static_cast<size_t>(
      std::count_if(index.begin(), index.end(), [&](const WordListInfo& info) {
        return info.language == language && !is_my_word_list_id(info.id);
      }));
}

// Overwrites the language and the counts only; name, id, times and the switch stay as they were.
void fill_counts(const ResolvedWordList& list, WordListInfo* info) {
  info->language = list.language == WordListLanguage::en ? "en" : "zh";
  info->read = list.read;
  info->added = list.added;
  info->existing = list.existing;
  info->invalid = list.invalid;
  info->pinyin = list.pinyin;
  info->wubi = list.wubi;
  info->guessed = list.guessed;
}

std::string file_name_of(std::string_view path) {
  // Without a separator npos + 1 wraps to 0 and the whole path is the name; "a/b.txt" gives
  // "b.txt".
  return std::string(path.substr(path.find_last_of("/\\") + 1));
}

std::string stem_of(std::string_view file_name) {
  // The longer ending stands before ".yaml", so "words.dict.yaml" becomes "words" and not
  // "words.dict". A name that is nothing but an ending stays whole, so the stem is not empty.
  for (const std::string_view ending :
       {".dict.yaml", ".yaml", ".yml", ".scel", ".txt", ".csv", ".tsv"}) {
    if (file_name.size() > ending.size() && ends_with_ignoring_case(file_name, ending)) {
      return std::string(file_name.substr(0, file_name.size() - ending.size()));
    }
  }
  return std::string(file_name);
}

std::string first_characters(std::string_view text, size_t count) {
  size_t end = 0;
  for (; end < text.size(); ++end) {
    // Continuation bytes (binary 10xxxxxx) don't count, so a character is not cut in two. With two
    // characters of three bytes and a count of 1, byte 0 lowers the count to 0, bytes 1 and 2
    // pass, and byte 3 stops at an end of 3.
    if ((static_cast<unsigned char>(text[end]) & 0xC0) != 0x80 && count-- == 0) break;
  }
  return std::string(text.substr(0, end));
}

std::string checksum_of(std::string_view bytes) {
  char text[64];
  // The length follows the hash, so texts of different length differ even if their hashes agree.
  std::snprintf(text, sizeof text, "%016llx-%zu",
                static_cast<unsigned long long>(
                    kolva::platform::fnv1a64(bytes, kolva::platform::kFnv1aBasis)),
                bytes.size());
  return text;
}

std::string readable_list(std::string bytes, WordListLanguage language) {
  std::string text = text_from_editor(std::move(bytes));
  // Parsed only as a test; the text goes out as it is when it passes, and `language` is then not
  // used.
  if (ResolvedWordList unused; parse_word_list_contents(text, &unused)) return text;
  // A list without words yields just the leading lines, which are put before the text.
  return word_list_contents({.language = language}) + text;
}

std::string file_checksum(const std::string& path) {
  std::string bytes;
  return kolva::platform::read_file(path, kMaxWordListFileBytes, &bytes) ? checksum_of(bytes) : "";
}

std::string local_time_text() { return time_text(now_seconds()); }

}  // namespace word_lists

bool word_lists_wait() {
  using word_lists::Waiting;
  Waiting fresh = Waiting::fresh;
  // A successful exchange turns fresh into old and answers false. A failed one loads the actual
  // state into `fresh`, so the answer is true for old and false for none. It stays true until
  // apply_locked resets the state.
  return !word_lists::waiting.compare_exchange_strong(fresh, Waiting::old) && fresh == Waiting::old;
}

void settle_word_lists(Dict* pinyin, Dict* wubi) {
  using word_lists::KeptList;
  const std::lock_guard lock(word_lists::store_mutex());
  word_lists::Index index;
  // Loading also runs read_list on the own lists, so one whose file was changed from outside and
  // reads again is kept as read and passed over below.
  const bool is_known = word_lists::load_index(&index);
  for (WordListInfo& info : index) {
    const auto kept = word_lists::kept_lists().find(info.id);
    // Lists kept as read or written already stand whole in their files.
    if (kept == word_lists::kept_lists().end() || kept->second.state != KeptList::State::appended) {
      continue;
    }
    // What can't be written now stands in its file all the same.
    word_lists::write_my_list(info.id, std::shared_ptr(kept->second.words));
    info.imported_at = word_lists::local_time_text();
  }
  // Without a loaded index the empty one would overwrite a file that merely can't be read now. The
  // saving precedes apply_locked, which loads the index from disk again.
  if (is_known) word_lists::save_index(index);
  word_lists::apply_locked(pinyin, wubi);
}

void apply_word_lists(Dict* pinyin, Dict* wubi) {
  const std::lock_guard lock(word_lists::store_mutex());
  word_lists::apply_locked(pinyin, wubi);
}

bool snapshot_word_lists(std::string* text) {
  text->clear();
  const std::lock_guard lock(word_lists::store_mutex());
  word_lists::Index index;
  if (!word_lists::load_index(&index)) return false;
  nlohmann::json lists = nlohmann::json::array();
  for (const WordListInfo& info : index) {
    std::string contents;
    int error = 0;
    if (!kolva::platform::read_file(word_lists::list_path(info.id), UINT64_MAX, &contents,
                                    &error)) {
      // A record whose file is gone is left out. Any other error fails the whole snapshot, so that
      // a backup doesn't silently lack a list.
      if (error == ENOENT) continue;
      return false;
    }
    nlohmann::json list = word_lists::info_json(info);
    // A restore refuses lists without their first line, and all else with them.
    list["contents"] = word_lists::readable_list(
        std::move(contents), info.language == "en" ? WordListLanguage::en : WordListLanguage::zh);
    lists.push_back(std::move(list));
  }
  if (lists.empty()) return true;
  // One broken byte must not cost the backup of all lists.
  *text = nlohmann::json{{"format", 1}, {"lists", std::move(lists)}}.dump(
      -1, ' ', false, nlohmann::json::error_handler_t::replace);
  return true;
}

}  // namespace mivora
