/*
 * Answers one encoded request about the stored word lists, from decoding it to encoding the
 * result. Operations that change words run inside change_dictionaries(), while others use the
 * dictionaries as they are. An import reads, parses and resolves its file first and enters
 * change_dictionaries() only to add the list. The index is loaded under the store's mutex, edited
 * in index_ and saved, and only then are the lists applied to the dictionaries. When a save fails,
 * index_ is put back, because it goes out with the answer.
 */
#include "service/word_list_requests.h"

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <unordered_set>

#include "engine/dict/dict.h"
#include "engine/english/english_lexicon.h"
#include "engine/wordlists/word_list_source.h"
#include "platform/files.h"

namespace mivora {

using Operation = WordListOperation;

namespace {

constexpr size_t kMostLists = 64;  // of one language
// The most words that list_guessed() puts into one answer.
constexpr size_t kMostGuessed = 500;

// Decides what handle() runs inside change_dictionaries(). An import is not named here because
// preview_or_import() enters it by itself, and preview_words is not either, though it shares a
// method with add_words.
bool changes_words(Operation operation) {
  return operation == Operation::set_enabled || operation == Operation::remove ||
         operation == Operation::add_words || operation == Operation::set_reading ||
         operation == Operation::remove_words;
}

WordListError error_of(WordListReadStatus status) {
  switch (status) {
    case WordListReadStatus::ok:
      return WordListError::none;
    case WordListReadStatus::unreadable:
      return WordListError::unreadable;
    case WordListReadStatus::too_large:
      return WordListError::too_large;
    case WordListReadStatus::no_words:
      return WordListError::no_words;
    case WordListReadStatus::no_readings:
      return WordListError::no_pinyin;
    case WordListReadStatus::bad_extension:
      return WordListError::extension;
    case WordListReadStatus::bad_format:
      break;
  }
  return WordListError::format;
}

// Matches by text alone but deletes by text and code, so a word goes under every code that the
// query returns for it.
void forget_learned(Dict* dict, const std::vector<std::string>& texts) {
  if (!dict || texts.empty()) return;
  const std::unordered_set<std::string> wanted(texts.begin(), texts.end());
  std::vector<LexiconEntryKey> keys;
  for (const UserDictEntryInfo& row : dict->query_candidate_preferences("", 0, SIZE_MAX, nullptr)) {
    if (wanted.contains(row.text)) keys.push_back({row.text, row.code});
  }
  if (!keys.empty()) dict->delete_candidate_preferences_and_save(keys);
}

// Turns "ni:hao" into "ni hao".
std::string spaced(std::string syllables) {
  std::replace(syllables.begin(), syllables.end(), ':', ' ');
  return syllables;
}

}  // namespace

// The lexicon is fetched once and lives as long as the returned function. Without a lexicon no
// word counts as built in.
std::function<bool(const std::string&)> builtin_english_words() {
  return [lexicon = EnglishLexicon::builtin()](const std::string& text) {
    if (!lexicon) return false;
    const std::string key = english_word_code(text);
    const auto& entries = lexicon->entries();
    // Relies on entries sorted by key. Several texts may share a key, so the loop walks through
    // the equal ones until the text itself matches.
    auto entry = std::lower_bound(
        entries.begin(), entries.end(), key,
        [](const EnglishLexicon::Entry& a, const std::string& b) { return a.key < b; });
    for (; entry != entries.end() && entry->key == key; ++entry) {
      if (entry->text == text) return true;
    }
    return false;
  };
}

// A failed operation still returns true, with its error in the answer. False means that the
// request could not be decoded, that `answer` is null or that no result could be encoded.
bool WordListRequests::handle(const std::string& request, std::string* answer) {
  if (!answer || !decode_word_list_request(request, &request_)) return false;
  result_.operation = request_.operation;
  WordListError error = WordListError::none;
  if (request_.operation == Operation::preview || request_.operation == Operation::import) {
    error = preview_or_import();
  } else if (changes_words(request_.operation)) {
    user_data_.change_dictionaries(
        [&](const Dictionaries& dictionaries) { error = run_locked(dictionaries); });
  } else {
    error = run_locked(user_data_.dictionaries());
  }
  result_.succeeded = error == WordListError::none;
  result_.error_code = static_cast<uint32_t>(error);
  // After a storage error there is no index to show. Otherwise index_ is moved out and must not be
  // used again.
  if (error != WordListError::storage) result_.lists = std::move(index_);
  if (encode_word_list_result(result_, answer)) return true;
  // The second try leaves out the bulky parts, so the caller still learns the operation and its
  // outcome.
  result_.lists.clear();
  result_.list = {};
  result_.sample_words.clear();
  return encode_word_list_result(result_, answer);
}

WordListError WordListRequests::run_locked(const Dictionaries& dictionaries) {
  // Stays as it is if the index cannot be loaded, since run() is then skipped.
  WordListError error = WordListError::storage;
  {
    const std::lock_guard lock(word_lists::store_mutex());
    if (word_lists::load_index(&index_)) error = run(dictionaries);
  }
  // Done after the store's lock is released. Nothing happens unless the operation left texts in
  // forgotten_, as remove() does.
  forget_learned(dictionaries.pinyin.get(), forgotten_);
  forget_learned(dictionaries.wubi.get(), forgotten_);
  return error;
}

WordListError WordListRequests::run(const Dictionaries& dictionaries) {
  switch (request_.operation) {
    case Operation::set_enabled:
      return set_enabled(dictionaries);
    case Operation::remove:
      return remove(dictionaries);
    case Operation::guessed:
      return list_guessed();
    case Operation::preview_words:
    case Operation::add_words:
      return preview_or_add_words(dictionaries);
    case Operation::query_words:
      return query_words();
    case Operation::set_reading:
      return set_reading(dictionaries);
    case Operation::remove_words:
      return remove_words(dictionaries);
    // Such a request needs no work of its own: handle() returns the index that was just loaded.
    default:
      return WordListError::none;
  }
}

// The pointer leads into index_ and is good only until that is reloaded or changes its size.
WordListInfo* WordListRequests::find(const std::string& id) {
  const auto found = std::find_if(index_.begin(), index_.end(),
                                  [&](const WordListInfo& info) { return info.id == id; });
  return found == index_.end() ? nullptr : &*found;
}

// Takes back a change that could not be saved, so that the answer shows what is stored.
void WordListRequests::reload_index() { word_lists::load_index(&index_); }

WordListError WordListRequests::set_enabled(const Dictionaries& dictionaries) {
  WordListInfo* info = find(request_.id);
  if (!info) return WordListError::not_found;
  if (info->enabled == request_.enabled) return WordListError::none;
  info->enabled = request_.enabled;
  if (!word_lists::save_index(index_)) {
    reload_index();
    return WordListError::not_saved;
  }
  word_lists::apply_locked(dictionaries.pinyin.get(), dictionaries.wubi.get());
  return WordListError::none;
}

WordListError WordListRequests::remove(const Dictionaries& dictionaries) {
  const WordListInfo* info = find(request_.id);
  if (!info) return WordListError::not_found;
  const bool chinese = info->language == "zh";
  const std::string path = word_lists::list_path(info->id);
  ResolvedWordList list;
  std::vector<std::string> texts;
  // Read while the file still exists. Only Chinese words matter here, as the learned entries are
  // cleared from the pinyin and wubi dictionaries. If the file cannot be read, the list is removed
  // all the same and nothing is forgotten.
  if (chinese && load_word_list(path, &list)) {
    for (WordListEntry& word : list.words) texts.push_back(std::move(word.text));
  }
  // `info` points into index_ and is invalid from here on, which is why the path was taken before.
  index_.erase(index_.begin() + (info - index_.data()));
  if (!word_lists::save_index(index_)) {
    reload_index();
    return WordListError::not_saved;
  }
  // Comes after the index is saved: a failed save leaves the list whole, with its file.
  kolva::platform::remove_file(path);
  word_lists::apply_locked(dictionaries.pinyin.get(), dictionaries.wubi.get());
  forgotten_ = only_removed(std::move(texts));
  return WordListError::none;
}

// Leaves the texts that no remaining list holds. If the removed list had A and B and another has
// B, only A is forgotten.
std::vector<std::string> WordListRequests::only_removed(std::vector<std::string> texts) const {
  for (const WordListInfo& info : index_) {
    if (texts.empty()) break;
    ResolvedWordList list;
    // Whatever this list holds is unknown, so nothing at all is forgotten.
    if (!load_word_list(word_lists::list_path(info.id), &list)) return {};
    std::unordered_set<std::string> kept;
    for (WordListEntry& word : list.words) kept.insert(std::move(word.text));
    std::erase_if(texts, [&](const std::string& text) { return kept.contains(text); });
  }
  return texts;
}

WordListError WordListRequests::list_guessed() {
  const WordListInfo* info = find(request_.id);
  if (!info) return WordListError::not_found;
  ResolvedWordList list;
  if (!load_word_list(word_lists::list_path(info->id), &list)) return WordListError::unreadable;
  for (const WordListEntry& word : list.words) {
    if (result_.sample_words.size() == kMostGuessed) break;
    if (word.guessed) result_.sample_words.emplace_back(word.text, spaced(word.syllables));
  }
  return WordListError::none;
}

// Imports

// With the store's lock held. Looks whether the list in `result_` may come in.
WordListError WordListRequests::check_new_list() {
  // Loaded afresh at each call, because another request may have changed the store in between.
  if (!word_lists::load_index(&index_)) return WordListError::storage;
  const std::string& hash = result_.list.source_hash;
  for (const WordListInfo& info : index_) {
    // The hash is empty when the file was not read, and such a list matches no other.
    if (hash.empty() || info.source_hash != hash) continue;
    result_.existing_name = info.name;
    return WordListError::duplicate;
  }
  return WordListError::none;
}

WordListError WordListRequests::preview_or_import() {
  const std::string file_name = word_lists::file_name_of(request_.path);
  WordListInfo& info = result_.list;
  std::string bytes;
  WordListSource source;
  // Stands if the extension is not supported; the file is then not even opened.
  WordListReadStatus status = WordListReadStatus::bad_extension;
  if (word_list_extension_supported(file_name)) {
    int error = 0;
    if (kolva::platform::read_file(request_.path, kMaxWordListFileBytes, &bytes, &error)) {
      info.source_hash = word_lists::checksum_of(bytes);
      status = parse_word_list(bytes, file_name, &source);
    } else {
      status = error == EFBIG ? WordListReadStatus::too_large : WordListReadStatus::unreadable;
    }
  }
  // Looks at index_ and the language when it is called, so the second use below counts the
  // reloaded index.
  const auto too_many = [&] {
    return word_lists::count_language(index_, info.language) >= kMostLists;
  };
  {
    const std::lock_guard lock(word_lists::store_mutex());
    // Comes before the read status is judged, so a file whose bytes are known is reported as a
    // duplicate whatever the parser made of it.
    if (const WordListError error = check_new_list(); error != WordListError::none) return error;
  }
  if (status != WordListReadStatus::ok) return error_of(status);
  info.language = source.language == WordListLanguage::en ? "en" : "zh";
  if (too_many()) return WordListError::too_many;

  const Dictionaries now = user_data_.dictionaries();
  ResolvedWordList list =
      resolve_word_list(source, {now.pinyin.get(), now.wubi.get(), builtin_english_words()});
  info.file_name = word_lists::first_characters(file_name, word_lists::kMaxFileNameCharacters);
  info.name = word_lists::first_characters(
      source.name.empty() ? word_lists::stem_of(file_name) : source.name,
      word_lists::kMaxNameCharacters);
  info.format = word_list_format_name(source.format);
  info.imported_at = word_lists::local_time_text();
  word_lists::fill_counts(list, &info);
  // A preview ends here with the counts filled in and nothing written.
  if (request_.operation == Operation::preview) return WordListError::none;

  WordListError error = WordListError::none;
  // The store was unlocked while the words were resolved, so another import may have added the
  // same list or the last one allowed. Both checks are repeated under the lock that also covers
  // the adding. The store's mutex is taken inside change_dictionaries(), the same order as in
  // handle().
  user_data_.change_dictionaries([&](const Dictionaries& dictionaries) {
    const std::lock_guard lock(word_lists::store_mutex());
    error = check_new_list();
    if (error == WordListError::none && too_many()) error = WordListError::too_many;
    if (error == WordListError::none) error = add_list(&list, dictionaries);
  });
  return error;
}

WordListError WordListRequests::add_list(ResolvedWordList* list, const Dictionaries& dictionaries) {
  // A list whose words all exist already is still added; only one with neither kind is turned
  // away.
  if (list->words.empty() && list->existing_words.empty()) return WordListError::nothing_new;
  WordListInfo& info = result_.list;
  info.id = word_lists::new_id(index_);
  list->name = info.name;
  const std::string path = word_lists::list_path(info.id);
  // The file is written before the index names it, so a saved index does not point to a list that
  // was never written.
  if (!word_lists::ensure_directory() || !write_word_list(path, *list)) {
    return WordListError::not_saved;
  }
  index_.push_back(info);
  if (!word_lists::save_index(index_)) {
    // Undoes both steps, the file and the entry, so that the answer does not show a list that is
    // not stored.
    kolva::platform::remove_file(path);
    index_.pop_back();
    return WordListError::not_saved;
  }
  word_lists::apply_locked(dictionaries.pinyin.get(), dictionaries.wubi.get());
  return WordListError::none;
}

}  // namespace mivora
