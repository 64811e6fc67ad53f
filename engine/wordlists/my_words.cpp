/*
 * Turns a box of typed text into one entry for each word line. A line in pure ASCII is an English
 * word or phrase; any other is cut into tokens, of which one is the word, numbers are dropped and
 * the rest must be pinyin. The pinyin is stripped of tones and fitted to the number of characters,
 * and when that fails a second look decides which problem to report. Entries with a problem are
 * kept, so each can be shown at its line.
 */
#include "engine/wordlists/my_words.h"

#include <algorithm>
#include <utility>

#include "engine/lexicon/text_fields.h"
#include "engine/wordlists/list_text.h"

namespace mivora {
namespace {

constexpr std::string_view kIdeographicSpace = "\u3000";

constexpr std::pair<std::string_view, char> kMarkedLetters[] = {
    {"ā", 'a'}, {"á", 'a'}, {"ǎ", 'a'}, {"à", 'a'}, {"ē", 'e'}, {"é", 'e'}, {"ě", 'e'}, {"è", 'e'},
    {"ī", 'i'}, {"í", 'i'}, {"ǐ", 'i'}, {"ì", 'i'}, {"ō", 'o'}, {"ó", 'o'}, {"ǒ", 'o'}, {"ò", 'o'},
    {"ū", 'u'}, {"ú", 'u'}, {"ǔ", 'u'}, {"ù", 'u'}, {"ǖ", 'v'}, {"ǘ", 'v'}, {"ǚ", 'v'}, {"ǜ", 'v'},
    {"ü", 'v'}, {"ń", 'n'}, {"ň", 'n'}, {"ǹ", 'n'}, {"ḿ", 'm'},
};

std::string_view trim_all_blanks(std::string_view line) {
  // Each kind of blank can hide the other, as in a space before an ideographic space before a TAB,
  // so both are trimmed until the length no longer changes.
  while (true) {
    const std::string_view before = line;
    line = trim_blanks(line);
    if (line.starts_with(kIdeographicSpace)) line.remove_prefix(kIdeographicSpace.size());
    if (line.ends_with(kIdeographicSpace)) line.remove_suffix(kIdeographicSpace.size());
    if (line.size() == before.size()) return line;
  }
}

std::string join(const std::vector<std::string_view>& words) {
  std::string joined;
  for (const std::string_view word : words) {
    if (!joined.empty()) joined += ' ';
    joined += word;
  }
  return joined;
}

// Takes off capitals and tones: "Nǐ'hao3" becomes "ni hao". Empty for a token
// that is no typed pinyin.
std::string plain_pinyin(std::string_view token) {
  std::string plain;
  while (!token.empty()) {
    const char c = token[0];
    size_t size = 1;
    if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z')) {
      plain += static_cast<char>(c | 0x20);
    } else if (c == '\'' || c == '-') {
      plain += ' ';
    } else if (c < '1' || c > '5') {
      const auto marked =
          std::find_if(std::begin(kMarkedLetters), std::end(kMarkedLetters),
                       [&](const auto& letter) { return token.starts_with(letter.first); });
      if (marked == std::end(kMarkedLetters)) return {};
      plain += marked->second;
      size = marked->first.size();
    }
    token.remove_prefix(size);
  }
  // A token of separators alone, such as "-", gives only blanks and so counts as no pinyin.
  return has_ascii_letter(plain) ? plain : std::string();
}

bool all_syllables(std::string_view syllables) {
  if (syllables.empty()) return false;
  while (true) {
    const size_t colon = syllables.find(':');
    if (!is_list_syllable(syllables.substr(0, colon))) return false;
    if (colon == std::string_view::npos) return true;
    syllables.remove_prefix(colon + 1);
  }
}

// What is wrong with a reading that does not fit a word of `count` characters:
// its length, when it is pinyin at all.
MyWordProblem reading_problem(std::string_view reading, size_t count) {
  // With a count of 0 a single run is not split, so this judges the syllables as the person
  // separated them.
  const std::string apart = pinyin_syllables(reading, 0);
  if (all_syllables(apart) && syllable_count(apart) != count) return MyWordProblem::syllable_count;
  // Tries other lengths for letters typed in one run: "nihaoma" for a word of 2 characters splits
  // into 3, so the length is at fault. For 2 characters the search ends at 6.
  for (size_t other = 1; other <= 2 * count + 2; ++other) {
    if (other != count && all_syllables(pinyin_syllables(reading, other))) {
      return MyWordProblem::syllable_count;
    }
  }
  return MyWordProblem::not_pinyin;
}

void parse_chinese_line(std::string_view line, MyWordLine* word) {
  std::string reading;
  for (const std::string_view token : tokens(line)) {
    double number = 0;
    // Drops numbers such as the 520 in "你好 ni hao 520", so they are neither the word nor extra
    // text.
    if (is_ascii(token) && parse_number(token, &number)) continue;
    if (const std::string plain = plain_pinyin(token); !plain.empty()) {
      reading += ' ' + plain;
    } else if (word->text.empty()) {
      // The first token that is neither number nor pinyin is the word, wherever it stands in the
      // line; a second one is extra text.
      word->text = token;
    } else {
      word->problem = MyWordProblem::extra_text;
    }
  }
  // Only numbers and pinyin were found, as in "nǐ hǎo", so the whole line is kept as the text.
  if (word->text.empty()) {
    word->text = line;
    word->problem = MyWordProblem::not_text;
  }
  if (word->problem == MyWordProblem::none && has_ascii_letter(word->text)) {
    word->problem = MyWordProblem::mixed;
  }
  if (word->problem != MyWordProblem::none) return;
  word->reading = join(tokens(reading));
  // A word without pinyin is no problem here; reading and syllables just stay empty.
  if (word->reading.empty()) return;
  const size_t count = character_count(word->text);
  std::string syllables = pinyin_syllables(word->reading, count);
  if (syllable_count(syllables) == count) {
    word->syllables = std::move(syllables);
  } else {
    word->problem = reading_problem(word->reading, count);
  }
}

}  // namespace

bool is_my_word_list_id(std::string_view id) {
  return id == kMyChineseWordListId || id == kMyEnglishWordListId;
}

bool parse_my_words(std::string_view text, std::vector<MyWordLine>* lines) {
  lines->clear();
  if (text.size() > kMaxMyWordsBytes) return false;
  // The number grows for skipped lines too, so it matches the line in the box, while the limit of
  // lines counts only those that are kept.
  for (uint64_t number = 1; !text.empty(); ++number) {
    const std::string_view line = trim_all_blanks(take_line(&text));
    if (line.empty() || line[0] == '#') continue;
    // Reached only with one more word line at hand: 100 words pass even when blank lines or
    // remarks follow, and the 101st empties the result.
    if (lines->size() == kMaxMyWordsLines) {
      lines->clear();
      return false;
    }
    MyWordLine word;
    word.line = number;
    if (is_ascii(line)) {
      word.language = WordListLanguage::en;
      word.text = join(tokens(line));
    } else {
      parse_chinese_line(line, &word);
    }
    lines->push_back(std::move(word));
  }
  return true;
}

}  // namespace mivora
