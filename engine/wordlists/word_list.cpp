/*
 * Turns a resolved word list into the text of its file and back. Writing puts the header and the
 * language before the words; reading goes line by line, and the language found so far decides how
 * the fields of a word are understood. Words are checked again when they are read, so a file
 * changed by hand loses its bad lines and not the whole list. The counts that follow from the
 * stored words are made anew.
 */
#include "engine/wordlists/word_list.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

#include "engine/candidates/entry_checks.h"
#include "engine/lexicon/text_fields.h"
#include "engine/wordlists/list_text.h"
#include "platform/damaged_files.h"
#include "platform/files.h"

namespace mivora {
namespace {

constexpr std::string_view kHeader = "# kolva-wordlist format=1";
constexpr std::string_view kLanguage = "# language=";
constexpr std::string_view kName = "# name=";
constexpr std::string_view kExisting = "# existing=";
constexpr size_t kMaxEnglishLength = 64;

// A tab or line break within a name or text would otherwise be read back as the end of a field or
// line.
std::string on_one_line(std::string text) {
  for (char& c : text) {
    if (c == '\t' || c == '\n' || c == '\r') c = ' ';
  }
  return text;
}

// The number at the start of the field, 0 when there is none.
int32_t leading_number(std::string_view field) {
  // The copy gives strtoll the terminating zero that a view lacks. Numbers out of range end at the
  // limits: "3000000000" becomes 2147483647.
  const long long value = std::strtoll(std::string(field).c_str(), nullptr, 10);
  return static_cast<int32_t>(std::clamp<long long>(value, std::numeric_limits<int32_t>::min(),
                                                    std::numeric_limits<int32_t>::max()));
}

// A bad reading or code is dropped by itself; the word is refused only when neither is left, or
// when its text or one of the first four fields is missing or bad. The fifth field may be absent.
bool parse_chinese_word(const std::vector<std::string_view>& fields, WordListEntry* word) {
  if (fields.size() < 4 || !is_ordinary_candidate_text(fields[0])) return false;
  word->text = fields[0];
  if (is_valid_user_dict_syllables(fields[1])) word->syllables = fields[1];
  if (is_valid_user_dict_code(fields[2])) word->wubi = fields[2];
  word->weight = leading_number(fields[3]);
  word->guessed = fields.size() > 4 && fields[4] == "g";
  return !word->syllables.empty() || !word->wubi.empty();
}

bool parse_english_word(std::string_view text, std::string_view weight,
                        std::vector<WordListEntry>* words) {
  if (!is_english_word_text(text)) return false;
  WordListEntry word;
  word.text = text;
  word.weight = leading_number(weight);
  words->push_back(std::move(word));
  return true;
}

// Other remarks are passed over, and any language but "en" counts as Chinese.
void parse_remark(std::string_view line, ResolvedWordList* list) {
  if (line.starts_with(kLanguage)) {
    const bool english = line.substr(kLanguage.size()) == "en";
    list->language = english ? WordListLanguage::en : WordListLanguage::zh;
  } else if (line.starts_with(kName)) {
    list->name = line.substr(kName.size());
  } else if (line.starts_with(kExisting)) {
    line.remove_prefix(kExisting.size());
    // The last tab separates the weight. A line without one is skipped.
    const size_t tab = line.rfind('\t');
    if (tab == std::string_view::npos) return;
    parse_english_word(line.substr(0, tab), line.substr(tab + 1), &list->existing_words);
  }
}

}  // namespace

bool is_english_word_text(std::string_view text) {
  return text.size() <= kMaxEnglishLength && has_ascii_letter(text) &&
         std::all_of(text.begin(), text.end(), [](char c) { return c >= 0x20 && c <= 0x7E; });
}

std::string word_list_contents(const ResolvedWordList& list) {
  const bool english = list.language == WordListLanguage::en;
  std::string text(kHeader);
  ((text += '\n') += kLanguage) += english ? "en\n" : "zh\n";
  (text += kName) += on_one_line(list.name) + '\n';
  for (const WordListEntry& word : list.words) {
    text += word.text + '\t';
    if (!english) text += word.syllables + '\t' + word.wubi + '\t';
    text += std::to_string(word.weight);
    // The tab is written for a reading that was not guessed too, so that a Chinese line has five
    // fields, the last of them empty.
    if (!english) text += word.guessed ? "\tg" : "\t";
    text += '\n';
  }
  if (!english) return text;
  for (const WordListEntry& word : list.existing_words) {
    (text += kExisting) += on_one_line(word.text) + '\t' + std::to_string(word.weight) + '\n';
  }
  return text;
}

bool write_word_list(const std::string& path, const ResolvedWordList& list) {
  return kolva::platform::write_file_atomically(path, word_list_contents(list));
}

bool parse_word_list_contents(std::string_view text, ResolvedWordList* list) {
  *list = {};
  // The list is emptied before this test, so after a failure nothing of its former contents is
  // left.
  if (take_line(&text) != kHeader) return false;
  while (!text.empty()) {
    const std::string_view line = take_line(&text);
    if (line.empty()) continue;
    if (line[0] == '#') {
      parse_remark(line, list);
      continue;
    }
    const std::vector<std::string_view> fields = split_tabs(line);
    // Applies from the language line on: words that stood before it would be read as Chinese.
    if (list->language == WordListLanguage::en) {
      if (fields.size() >= 2) parse_english_word(fields[0], fields[1], &list->words);
      continue;
    }
    WordListEntry word;
    if (!parse_chinese_word(fields, &word)) continue;
    // Adds 1 or 0. A word with both a reading and a code counts in both numbers, so they can add
    // up to more than the words.
    list->pinyin += !word.syllables.empty();
    list->wubi += !word.wubi.empty();
    list->guessed += word.guessed;
    list->words.push_back(std::move(word));
  }
  // These remarks are gathered whatever the language, and mean something only in an English list.
  if (list->language != WordListLanguage::en) list->existing_words.clear();
  list->added = list->words.size();
  return true;
}

bool load_word_list(const std::string& path, ResolvedWordList* list) {
  *list = {};
  std::string text;
  // The size of the file is not limited here. Its text is converted before parsing, because the
  // header must match byte for byte.
  return kolva::platform::read_file(path, UINT64_MAX, &text) &&
         parse_word_list_contents(text_from_editor(std::move(text)), list);
}

}  // namespace mivora
