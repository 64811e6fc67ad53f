// The user's own words: typed in lines, listed, read anew and removed.

#include <algorithm>
#include <iterator>
#include <tuple>

#include "engine/english/english_lexicon.h"
#include "engine/wordlists/my_words.h"
#include "platform/damaged_files.h"
#include "platform/files.h"
#include "service/word_list_requests.h"

namespace mivora {
namespace {

// Lists, adds, corrects and removes the user's own words, kept in one Chinese and one English
// list. A request loads a list through the index, works on the copy in memory and hands it to
// store_my_words, which writes the list file and updates index_. save_mine then saves the index,
// and only after that are the dictionaries told. Long imports go through add_of_many, which puts
// off part of this work. A request that fails to save reloads the index, so that index_ does not
// keep unsaved entries.
constexpr size_t kShownCharacters = 64;

// Syllables are stored with colons between them and shown with spaces: "ni:hao" becomes "ni hao".
std::string spaced(std::string syllables) {
  std::replace(syllables.begin(), syllables.end(), ':', ' ');
  return syllables;
}

// Changes only A to Z, where setting bit 0x20 turns 0x41 into 0x61. Bytes outside ASCII stay as
// they are.
std::string lower(std::string text) {
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c | 0x20);
  }
  return text;
}

const char* language_name(WordListLanguage language) {
  return language == WordListLanguage::en ? "en" : "zh";
}

// The names stand in the order of the enum's values, so a new status must be placed to match. A
// value past the end reads as "invalid".
const char* status_name(MyWordStatus status) {
  constexpr const char* kNames[] = {"added", "existing", "in_list", "repeated"};
  const auto index = static_cast<size_t>(status);
  return index < std::size(kNames) ? kNames[index] : "invalid";
}

const char* problem_name(MyWordProblem problem) {
  constexpr const char* kNames[] = {"",           "not_pinyin", "syllable_count", "no_reading",
                                    "extra_text", "mixed",      "not_text",       "too_long"};
  const auto index = static_cast<size_t>(problem);
  return index < std::size(kNames) ? kNames[index] : "";
}

MyWordLineInfo line_info(const MyWordLine& line) {
  MyWordLineInfo info;
  info.line = static_cast<uint32_t>(line.line);
  info.text = word_lists::first_characters(line.text, kShownCharacters);
  info.language = language_name(line.language);
  info.status = status_name(line.status);
  info.problem = problem_name(line.problem);
  info.syllables = spaced(line.syllables);
  info.wubi = line.wubi;
  info.code = line.code;
  info.guessed = line.guessed;
  info.pinyin_known = line.pinyin_known;
  info.wubi_known = line.wubi_known;
  return info;
}

// English words are the same by text alone. Chinese words with one text can differ in reading, so
// syllables and wubi code must agree too; the stored syllables are spaced first because the
// request carries them that way.
bool same_word(const WordListEntry& stored, const MyWordInfo& word, WordListLanguage language) {
  return stored.text == word.text && word.language == language_name(language) &&
         (language == WordListLanguage::en ||
          (spaced(stored.syllables) == word.syllables && stored.wubi == word.wubi));
}

// An empty `query` matches all; `code` is the query as letters that are typed.
bool matches(const WordListEntry& word, const std::string& query, const std::string& code) {
  if (lower(word.text).find(query) != std::string::npos) return true;
  // A query of just spaces or apostrophes leaves no code, and an empty prefix would match every
  // word.
  if (code.empty()) return false;
  std::string reading = word.syllables;
  // With the colons gone, "ni:hao" is found by "nih", as the letters are typed.
  std::erase(reading, ':');
  return reading.starts_with(code) || word.wubi.starts_with(code) ||
         english_word_code(word.text).starts_with(code);
}

void append(std::vector<WordListEntry>* to, std::vector<WordListEntry>&& more) {
  to->insert(to->end(), std::make_move_iterator(more.begin()), std::make_move_iterator(more.end()));
}

}  // namespace

// A file that an editor has damaged keeps every line that can be read.
MyWordList load_my_words(const word_lists::Index& index, std::string_view id) {
  MyWordList list;
  const bool english = id == kMyEnglishWordListId;
  const auto language = english ? WordListLanguage::en : WordListLanguage::zh;
  list.words.language = language;
  const bool listed = std::any_of(index.begin(), index.end(),
                                  [id](const WordListInfo& info) { return info.id == id; });
  // A list that the index does not name counts as empty, even when its file exists.
  if (!listed) return list;
  if (const auto stored = word_lists::read_list(std::string(id))) {
    // Room has to be made before the copy, which can then reuse it; reserving afterwards would
    // move the words once more.
    list.words.words.reserve(stored->words.size() + kMaxMyWordsLines);  // for what comes now
    list.words = *stored;
    return list;
  }
  const std::string path = word_lists::list_path(std::string(id));
  if (!kolva::platform::file_exists(path)) return list;
  std::string text;
  // Set before the read, so a file that exists but cannot be read counts as damaged too.
  list.damaged = true;
  if (kolva::platform::read_file(path, UINT64_MAX, &text)) {
    parse_word_list_contents(word_lists::readable_list(std::move(text), language), &list.words);
  }
  list.words.language = language;
  return list;
}

// Writes the list and changes the index in memory; saving the index is left to the caller. `added`
// holds just the new words and allows an append to the file; when that fails or it is null, the
// whole list is written. By then the words have been moved out of `list`, so it must not be read
// afterwards.
bool store_my_words(std::string_view id, MyWordList* list, word_lists::Index* index,
                    const ResolvedWordList* added) {
  const std::string name(id);
  const std::string path = word_lists::list_path(name);
  ResolvedWordList& words = list->words;
  // The damaged original is copied aside before anything is written; without that copy the call
  // gives up and changes nothing.
  if (list->damaged) {
    std::string old;
    if (!kolva::platform::read_file(path, UINT64_MAX, &old) || !keep_damaged_copy(path, old)) {
      return false;
    }
  }
  const auto found = std::find_if(index->begin(), index->end(),
                                  [&](const WordListInfo& other) { return other.id == name; });
  WordListInfo* info = found == index->end() ? nullptr : &*found;
  // An empty list only loses its index entry here. Its file is removed by save_mine once the index
  // is saved.
  if (words.words.empty() && words.existing_words.empty()) {
    if (info) index->erase(found);
    return true;
  }
  const auto count = [&](auto has) {
    return static_cast<uint64_t>(std::count_if(words.words.begin(), words.words.end(), has));
  };
  words.name.clear();
  words.pinyin = count([](const WordListEntry& word) { return !word.syllables.empty(); });
  words.wubi = count([](const WordListEntry& word) { return !word.wubi.empty(); });
  words.guessed = count([](const WordListEntry& word) { return word.guessed; });
  words.read = words.added = words.words.size() + words.existing_words.size();
  words.existing = words.invalid = 0;
  const auto stored = std::make_shared<const ResolvedWordList>(std::move(words));
  const bool written = (added && word_lists::append_my_list(name, stored, *added)) ||
                       (word_lists::ensure_directory() && word_lists::write_my_list(name, stored));
  if (!written) return false;
  if (!info) {
    auto place = index->begin();
    // The Chinese list goes to the front. The English one goes before the first list that is not
    // the user's own, so after the Chinese one when that is there.
    if (id == kMyEnglishWordListId) {
      place = std::find_if(index->begin(), index->end(),
                           [](const WordListInfo& other) { return !is_my_word_list_id(other.id); });
    }
    info = &*index->insert(place, WordListInfo());
    info->id = name;
    info->format = "manual";
  }
  word_lists::fill_counts(*stored, info);
  info->imported_at = word_lists::local_time_text();
  return true;
}

WordListError WordListRequests::save_mine(
    const std::vector<std::pair<std::string_view, MyWordList*>>& lists) {
  const bool saved = std::all_of(lists.begin(), lists.end(),
                                 [this](const auto& list) {
                                   return store_my_words(list.first, list.second, &index_);
                                 }) &&
                     word_lists::save_index(index_);
  if (!saved) {
    reload_index();
    return WordListError::not_saved;
  }
  for (const auto& [id, list] : lists) {
    // Files go last. Had the index not been saved, it would still name a list whose file was gone.
    if (!find(std::string(id))) {
      kolva::platform::remove_file(word_lists::list_path(std::string(id)));
    }
  }
  return WordListError::none;
}

WordListError WordListRequests::preview_or_add_words(const Dictionaries& dictionaries) {
  std::vector<MyWordLine> lines;
  if (!parse_my_words(request_.text, &lines)) return WordListError::too_many_lines;
  MyWordList chinese = load_my_words(index_, kMyChineseWordListId);
  MyWordList english = load_my_words(index_, kMyEnglishWordListId);
  ResolvedMyWords resolved = resolve_my_words(
      std::move(lines),
      {dictionaries.pinyin.get(), dictionaries.wubi.get(), builtin_english_words()}, &chinese.words,
      &english.words);
  for (const MyWordLine& line : resolved.lines) result_.lines.push_back(line_info(line));
  if (request_.operation == WordListOperation::preview_words) return WordListError::none;

  const size_t known = chinese.words.words.size() + english.words.words.size();
  if (word_lists::may_wait(known)) return add_of_many(std::move(resolved), &chinese, &english);

  std::vector<std::pair<std::string_view, MyWordList*>> changed;
  if (!resolved.zh_words.empty()) changed.emplace_back(kMyChineseWordListId, &chinese);
  if (!resolved.en_words.empty() || !resolved.en_existing_words.empty()) {
    changed.emplace_back(kMyEnglishWordListId, &english);
  }
  if (changed.empty()) return WordListError::nothing_new;
  // The checks above look at the resolved words, and append moves them out, so it comes after.
  append(&chinese.words.words, std::move(resolved.zh_words));
  append(&english.words.words, std::move(resolved.en_words));
  append(&english.words.existing_words, std::move(resolved.en_existing_words));
  const WordListError error = save_mine(changed);
  if (error == WordListError::none) {
    word_lists::apply_locked(dictionaries.pinyin.get(), dictionaries.wubi.get());
  }
  return error;
}

// Some of a long import. The index follows when it is over.
WordListError WordListRequests::add_of_many(ResolvedMyWords resolved, MyWordList* chinese,
                                            MyWordList* english) {
  // Kept apart and constant because they are needed twice: copied into the list in memory, and
  // passed on for the append to the file.
  const ResolvedWordList new_chinese{.words = std::move(resolved.zh_words)};
  const ResolvedWordList new_english{.language = WordListLanguage::en,
                                     .words = std::move(resolved.en_words),
                                     .existing_words = std::move(resolved.en_existing_words)};
  bool any = false;
  for (const auto& [id, list, added] : {std::tuple(kMyChineseWordListId, chinese, &new_chinese),
                                        std::tuple(kMyEnglishWordListId, english, &new_english)}) {
    if (added->words.empty() && added->existing_words.empty()) continue;
    any = true;
    // Asked before store_my_words, which adds the missing entry. A new list needs the saved index
    // at once, because load_my_words ignores a file that is not listed; for an older one the index
    // can wait.
    const bool is_first = !find(std::string(id));
    append(&list->words.words, std::vector(added->words));
    append(&list->words.existing_words, std::vector(added->existing_words));
    if (!store_my_words(id, list, &index_, added) ||
        (is_first && !word_lists::save_index(index_))) {
      reload_index();
      return WordListError::not_saved;
    }
  }
  if (!any) return WordListError::nothing_new;
  word_lists::let_wait();
  return WordListError::none;
}

WordListError WordListRequests::query_words() {
  const std::string query = lower(request_.query);
  std::string code = query;
  // "xi'an" and "xi an" both become "xian", the form that stored readings take in matches.
  std::erase_if(code, [](char c) { return c == ' ' || c == '\''; });
  for (const std::string_view id : {kMyChineseWordListId, kMyEnglishWordListId}) {
    const MyWordList list = load_my_words(index_, id);
    for (const auto* words : {&list.words.words, &list.words.existing_words}) {
      // New words are appended, so reading backwards shows the newest first.
      for (auto word = words->rbegin(); word != words->rend(); ++word) {
        if (!matches(*word, query, code)) continue;
        // Counts all matches, also those outside the page. With offset 20 and limit 10, matches 20
        // to 29 are returned and the total goes on rising.
        const uint64_t number = result_.total++;
        if (number < request_.offset || result_.my_words.size() >= request_.limit) continue;
        result_.my_words.push_back({language_name(list.words.language), word->text,
                                    spaced(word->syllables), word->wubi, word->guessed});
      }
    }
  }
  return WordListError::none;
}

WordListError WordListRequests::set_reading(const Dictionaries& dictionaries) {
  MyWordList list = load_my_words(index_, kMyChineseWordListId);
  std::vector<WordListEntry>& words = list.words.words;
  const auto found = std::find_if(words.begin(), words.end(), [&](const WordListEntry& word) {
    return same_word(word, request_.word, WordListLanguage::zh);
  });
  if (found == words.end()) return WordListError::not_found;
  std::vector<MyWordLine> lines;
  // Word and reading are joined into one typed line, so the same parser checks them. Whatever does
  // not come out as exactly one line with a reading is turned away.
  if (!parse_my_words(request_.word.text + " " + request_.pinyin, &lines) || lines.size() != 1 ||
      lines[0].reading.empty()) {
    result_.problem = problem_name(MyWordProblem::not_pinyin);
    return WordListError::reading;
  }
  // The word itself is left out, or its own entry could make the new reading look known already.
  ResolvedWordList others = list.words;
  others.words.erase(others.words.begin() + (found - words.begin()));
  ResolvedMyWords resolved = resolve_my_words(
      std::move(lines), {dictionaries.pinyin.get(), dictionaries.wubi.get(), {}}, &others, nullptr);
  const MyWordLine& line = resolved.lines.at(0);
  if (line.status == MyWordStatus::invalid) {
    result_.problem = problem_name(line.problem);
    return WordListError::reading;
  }
  if (line.status != MyWordStatus::added || resolved.zh_words.empty()) {
    return WordListError::reading_known;
  }
  // The resolved entry replaces the old one in place, and the weight it had is put back.
  const int32_t weight = found->weight;
  *found = std::move(resolved.zh_words[0]);
  found->weight = weight;
  const WordListError error = save_mine({{kMyChineseWordListId, &list}});
  if (error == WordListError::none) {
    word_lists::apply_locked(dictionaries.pinyin.get(), dictionaries.wubi.get());
  }
  return error;
}

WordListError WordListRequests::remove_words(const Dictionaries& dictionaries) {
  MyWordList chinese = load_my_words(index_, kMyChineseWordListId);
  MyWordList english = load_my_words(index_, kMyEnglishWordListId);
  std::vector<std::string> texts;
  std::vector<std::pair<std::string_view, MyWordList*>> changed;
  for (const auto& [id, list] :
       {std::pair(kMyChineseWordListId, &chinese), std::pair(kMyEnglishWordListId, &english)}) {
    const WordListLanguage language = list->words.language;
    const auto goes = [&](const WordListEntry& stored) {
      const bool found =
          std::any_of(request_.words.begin(), request_.words.end(),
                      [&](const MyWordInfo& word) { return same_word(stored, word, language); });
      if (found && language == WordListLanguage::zh) texts.push_back(stored.text);
      return found;
    };
    // Each entry is tested once, so `goes` can collect the texts while it decides.
    const size_t removed =
        std::erase_if(list->words.words, goes) + std::erase_if(list->words.existing_words, goes);
    if (removed > 0) changed.emplace_back(id, list);
  }
  if (changed.empty()) return WordListError::not_found;
  const WordListError error = save_mine(changed);
  if (error != WordListError::none) return error;
  word_lists::apply_locked(dictionaries.pinyin.get(), dictionaries.wubi.get());
  // Set only after the save has succeeded, so a failed removal forgets nothing.
  forgotten_ = only_removed(std::move(texts));
  return error;
}

}  // namespace mivora
