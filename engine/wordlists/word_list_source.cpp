/*
 * Turns the bytes of an imported word file into a WordListSource and reports the outcome as a
 * WordListReadStatus. read_word_list checks the name and loads the file, then parse_word_list
 * picks a reader: cell dictionaries by content, Rime tables by extension or header, plain text
 * otherwise. Everything but a cell dictionary is first decoded to one UTF-8 string, which the
 * readers walk as string views, so it must outlive them. They fill a source that parse_word_list
 * has just reset. The table and text readers look at the whole text before they settle its
 * language.
 */
#include "engine/wordlists/word_list_source.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <utility>

#include "engine/lexicon/text_fields.h"
#include "engine/spelling/pinyin_segmentor.h"
#include "engine/wordlists/cell_dictionary.h"
#include "engine/wordlists/list_text.h"
#include "platform/encodings.h"
#include "platform/files.h"

namespace mivora {
namespace {

constexpr size_t kSampleBytes = 4096;  // enough to tell encodings and formats apart

// Changes only A to Z, so the bytes of other UTF-8 characters in a file name pass through as they
// are.
std::string lower_ascii(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return lower;
}

std::string decode_utf16(std::string_view bytes, bool big_endian) {
  return kolva::platform::utf16_to_utf8(
      kolva::platform::utf16_from_bytes(bytes.data(), bytes.size(), big_endian));
}

// Files without a byte-order mark are told apart by the zero bytes that UTF-16
// gives to ASCII characters.
std::string decode_text(std::string_view bytes) {
  // The mark is cut off, or it would stick to the first line and hide a "---" or "#" there.
  if (bytes.starts_with("\xEF\xBB\xBF")) return std::string(bytes.substr(3));
  if (bytes.starts_with("\xFF\xFE")) return decode_utf16(bytes.substr(2), false);
  if (bytes.starts_with("\xFE\xFF")) return decode_utf16(bytes.substr(2), true);
  if (bytes.size() >= 4) {
    // Counts the zeros in each half of at most 2048 byte pairs. ASCII puts them second in
    // little-endian UTF-16 and first in big-endian. "你好 ni hao 5" with its newline makes 12 pairs,
    // 10 of them with a zero, and 4 * 10 > 12 is more than the quarter asked for.
    const size_t pairs = std::min(bytes.size(), kSampleBytes) / 2;
    size_t first_zero = 0;
    size_t second_zero = 0;
    for (size_t i = 0; i < pairs; ++i) {
      first_zero += bytes[2 * i] == 0;
      second_zero += bytes[2 * i + 1] == 0;
    }
    if (4 * second_zero > pairs && first_zero == 0) return decode_utf16(bytes, false);
    if (4 * first_zero > pairs && second_zero == 0) return decode_utf16(bytes, true);
  }
  // Only the verdict of the strict conversion matters; its output is thrown away. GBK comes last
  // because nothing here checks whether the bytes fit it.
  std::u16string ignored;
  if (kolva::platform::utf8_to_utf16_strict(bytes, &ignored)) return std::string(bytes);
  return kolva::platform::decode_gbk(bytes);
}

bool is_remark(std::string_view trimmed) { return trimmed.empty() || trimmed[0] == '#'; }

// The first line that says something, trimmed, is the one that opens a table's header.
bool opens_with_header(std::string_view text) {
  // Moves its own copy of the view, so the caller's text stays where it was.
  while (!text.empty()) {
    const std::string_view line = trim_blanks(take_line(&text));
    if (!is_remark(line)) return line == "---";
  }
  return false;
}

// Unusable rows do not make a read fail as long as one word was kept.
WordListReadStatus status_of(const WordListSource& source) {
  return source.words.empty() ? WordListReadStatus::no_words : WordListReadStatus::ok;
}

// Rime tables.

struct RimeRow {
  std::string_view text;
  std::string_view code;
  double weight = -1.0;
};

// Reads the header off `text`. Columns stay as they are when it names none.
void take_rime_header(std::string_view* text, std::vector<std::string_view>* columns,
                      std::string* name) {
  // The loop below ends only at "---", so it may start only when that line is known to be there.
  if (!opens_with_header(*text)) return;
  while (trim_blanks(take_line(text)) != "---") {
  }
  std::vector<std::string_view> named;
  // True while lines can be items of "columns:". Blank lines and remarks leave it on; another key
  // turns it off, so a "- code" under "sort:" is not taken for a column.
  bool listing = false;
  // A header that no "..." closes uses up the whole text and leaves no rows to read.
  while (!text->empty()) {
    const std::string_view line = take_line(text);
    const std::string_view trimmed = trim_blanks(line);
    if (trimmed == "...") break;
    if (is_remark(trimmed)) continue;
    if (listing && line[0] == ' ' && trimmed.size() > 2 && trimmed.starts_with("- ")) {
      named.push_back(trim_blanks(trimmed.substr(2)));
      continue;
    }
    listing = trimmed == "columns:";
    if (trimmed.starts_with("name:")) {
      std::string_view value = trim_blanks(trimmed.substr(5));
      if (value.size() >= 2 && (value[0] == '"' || value[0] == '\'')) {
        value = value.substr(1, value.size() - 2);
      }
      *name = value;
    }
  }
  if (!named.empty()) *columns = std::move(named);
}

bool is_wubi_code(std::string_view code) {
  return !code.empty() && code.size() <= 4 &&
         std::all_of(code.begin(), code.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

// A space is taken as a sign of several syllables. Without one, only a single character can have a
// pinyin code here. parse_rime asks this before is_wubi_code, so "你" with "ni" counts as pinyin
// although "ni" would pass as wubi too.
bool is_pinyin_code(const RimeRow& row) {
  return row.code.find(' ') != std::string_view::npos ||
         (character_count(row.text) == 1 && PinyinSegmentor().is_syllable(row.code));
}

// Goes over the rows twice: the first pass counts what the texts and codes look like, the second
// judges each row by the language and the kind of code that won. A Chinese row in a mostly English
// table therefore ends up as invalid.
WordListReadStatus parse_rime(std::string_view text, WordListSource* source) {
  source->format = WordListFormat::rime;
  std::vector<std::string_view> columns = {"text", "code", "weight"};
  take_rime_header(&text, &columns, &source->name);
  // Gives columns.size() for a column that the header does not list. With only text and weight
  // listed, code gets index 2, which a row of two fields does not have, so its code is empty.
  const auto column = [&](std::string_view name) {
    return static_cast<size_t>(std::find(columns.begin(), columns.end(), name) - columns.begin());
  };
  const size_t text_column = column("text");
  const size_t code_column = column("code");
  const size_t weight_column = column("weight");
  if (text_column == columns.size()) return WordListReadStatus::bad_format;

  std::vector<RimeRow> rows;
  size_t english = 0;
  size_t chinese = 0;
  size_t pinyin = 0;
  size_t wubi = 0;
  while (!text.empty()) {
    const std::string_view line = take_line(&text);
    if (trim_blanks(line).empty() || line[0] == '#') continue;
    const std::vector<std::string_view> fields = split_tabs(line);
    const auto field = [&](size_t index) {
      return index < fields.size() ? trim_blanks(fields[index]) : std::string_view();
    };
    RimeRow row{field(text_column), field(code_column)};
    if (row.text.empty()) {
      ++source->invalid;
      continue;
    }
    std::string_view weight = field(weight_column);
    if (weight.ends_with('%')) weight.remove_suffix(1);
    // A weight that is absent or no number goes back to -1, the mark for none.
    if (!parse_number(weight, &row.weight)) row.weight = -1.0;
    if (!is_ascii(row.text)) {
      ++chinese;
      if (is_pinyin_code(row)) {
        ++pinyin;
      } else if (is_wubi_code(row.code)) {
        ++wubi;
      }
    } else if (has_ascii_letter(row.text)) {
      ++english;
    }
    rows.push_back(row);
  }

  // A tie, or a table with neither kind, counts as Chinese.
  source->language = english > chinese ? WordListLanguage::en : WordListLanguage::zh;
  for (const RimeRow& row : rows) {
    WordListWord word;
    word.text = row.text;
    word.weight = row.weight;
    bool good = false;
    if (source->language == WordListLanguage::en) {
      good = is_ascii(row.text) && has_ascii_letter(row.text);
    } else if (wubi > pinyin) {
      good = !is_ascii(row.text) && is_wubi_code(row.code);
      word.wubi = row.code;
    } else {
      word.syllables = pinyin_syllables(row.code, character_count(row.text));
      // A missing code is accepted and leaves the word without a reading, but a code that does not
      // split into syllables, such as "b4d", spoils the row.
      good = !is_ascii(row.text) && (row.code.empty() || !word.syllables.empty());
    }
    if (good) {
      source->words.push_back(std::move(word));
    } else {
      ++source->invalid;
    }
  }
  return status_of(*source);
}

// Plain text.

// The English word of a line, which a translation may follow: "apple,苹果". In
// "pingguo,苹果" the letters are the pinyin, not a word.
std::optional<std::string_view> english_field(std::string_view line) {
  // An ASCII line comes back whole, weight included. parse_english_text tells it by its size and
  // leaves the splitting to english_word.
  if (is_ascii(line)) {
    if (!has_ascii_letter(line)) return std::nullopt;
    return line;
  }
  const size_t separator = line.find_first_of("\t,");
  if (separator == std::string_view::npos) return std::nullopt;
  const std::string_view field = trim_blanks(line.substr(0, separator));
  if (!is_ascii(field) || !has_ascii_letter(field)) return std::nullopt;
  // The first token that is not ASCII decides. "苹果" has 2 characters and "pingguo" splits into
  // ping and guo, so those letters are its pinyin; "apple" has no such split and is a word.
  for (const std::string_view token : tokens(line.substr(separator + 1))) {
    if (is_ascii(token)) continue;
    if (!pinyin_syllables(field, character_count(token)).empty()) return std::nullopt;
    break;
  }
  return field;
}

// "hello", "hello 5", "hello,5" or "hello<TAB>5".
WordListWord english_word(std::string_view line) {
  WordListWord word;
  std::string_view text = line;
  // A comma is looked for only when there is no tab. In "hello,world" the part after the comma is
  // no number, so the text ends at the first comma and gets no weight.
  size_t separator = line.rfind('\t');
  const bool comma = separator == std::string_view::npos;
  if (comma) separator = line.rfind(',');
  if (separator != std::string_view::npos) {
    double weight = 0;
    if (parse_number(trim_blanks(line.substr(separator + 1)), &weight)) {
      word.weight = weight;
      text = trim_blanks(line.substr(0, separator));
    } else if (comma) {
      text = trim_blanks(line.substr(0, line.find(',')));
    }
  }
  const size_t space = text.rfind(' ');
  double weight = 0;
  // Skipped once a weight is known, so "top 10,5" stays "top 10" with weight 5. "good morning"
  // stays whole because "morning" is no number.
  if (word.weight < 0 && space != std::string_view::npos &&
      parse_number(text.substr(space + 1), &weight)) {
    word.weight = weight;
    text = trim_blanks(text.substr(0, space));
  }
  word.text = text;
  return word;
}

WordListReadStatus parse_english_text(std::string_view text, WordListSource* source) {
  source->format = WordListFormat::english_text;
  source->language = WordListLanguage::en;
  while (!text.empty()) {
    const std::string_view line = trim_blanks(take_line(&text));
    if (is_remark(line)) continue;
    WordListWord word;
    if (const auto field = english_field(line); field && field->size() < line.size()) {
      word.text = *field;
    } else if (field) {
      word = english_word(line);
    }
    // The text is still empty when english_field found nothing, so "你好" and "12" end up as
    // invalid.
    if (has_ascii_letter(word.text)) {
      source->words.push_back(std::move(word));
    } else {
      ++source->invalid;
    }
  }
  return status_of(*source);
}

// "nü" is typed pinyin, although not all of it is ASCII.
bool is_text_token(std::string_view token) {
  // Steps from one ü to the next and checks the stretch before it. "nü" gives "n" and an empty
  // rest, so it is no text; "女" fails the ASCII check at once and is.
  while (true) {
    const size_t letter = token.find("ü");
    if (!is_ascii(token.substr(0, letter))) return true;
    if (letter == std::string_view::npos) return false;
    token.remove_prefix(letter + std::string_view("ü").size());
  }
}

WordListReadStatus parse_pinyin_text(std::string_view text, WordListSource* source) {
  source->format = WordListFormat::pinyin_text;
  uint64_t without_reading = 0;
  while (!text.empty()) {
    const std::string_view line = trim_blanks(take_line(&text));
    if (is_remark(line)) continue;
    WordListWord word;
    std::string pinyin;
    double weight = 0;
    for (const std::string_view token : tokens(line)) {
      if (is_text_token(token)) {
        // With a second text, as in "好 hao 坏", it is unclear which one the pinyin belongs to.
        // Clearing the first sends the line to the invalid ones below.
        if (!word.text.empty()) {
          word.text.clear();
          break;
        }
        word.text = token;
      } else if (parse_number(token, &weight)) {
        word.weight = weight;
      } else {
        if (!pinyin.empty()) pinyin += ' ';
        pinyin += token;
      }
    }
    // Counted apart until the end: if no word could be kept, these lines turn the result into
    // no_readings; otherwise they join the invalid ones.
    if (!word.text.empty() && pinyin.empty()) {
      ++without_reading;
      continue;
    }
    word.syllables = pinyin_syllables(pinyin, character_count(word.text));
    if (word.text.empty() || word.syllables.empty()) {
      ++source->invalid;
    } else {
      source->words.push_back(std::move(word));
    }
  }
  if (source->words.empty() && without_reading > 0) return WordListReadStatus::no_readings;
  source->invalid += without_reading;
  return status_of(*source);
}

// Counts the lines of each kind on a copy of the view, then has the reader for the larger group
// start again from the top. A line such as "100" counts for neither side, and a tie goes to
// Chinese.
WordListReadStatus parse_text(std::string_view text, WordListSource* source) {
  size_t english = 0;
  size_t chinese = 0;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = trim_blanks(take_line(&rest));
    if (is_remark(line)) continue;
    if (english_field(line)) {
      ++english;
    } else if (!is_ascii(line)) {
      ++chinese;
    }
  }
  if (english == 0 && chinese == 0) return WordListReadStatus::no_words;
  return chinese < english ? parse_english_text(text, source) : parse_pinyin_text(text, source);
}

}  // namespace

std::string_view word_list_format_name(WordListFormat format) {
  switch (format) {
    case WordListFormat::scel:
      return "scel";
    case WordListFormat::rime:
      return "rime";
    case WordListFormat::pinyin_text:
      return "pinyin_text";
    case WordListFormat::english_text:
      return "english_text";
    case WordListFormat::none:
      break;
  }
  return "";
}

bool word_list_extension_supported(std::string_view file_name) {
  const std::string name = lower_ascii(file_name);
  return name.ends_with(".scel") || name.ends_with(".yaml") || name.ends_with(".yml") ||
         name.ends_with(".txt") || name.ends_with(".csv") || name.ends_with(".tsv");
}

WordListReadStatus read_word_list(const std::wstring& path, WordListSource* source) {
  *source = {};
  const std::string utf8_path = kolva::platform::wide_to_utf8(path);
  // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole path serves as the
  // name.
  const std::string file_name = utf8_path.substr(utf8_path.rfind('/') + 1);
  if (!word_list_extension_supported(file_name)) return WordListReadStatus::bad_extension;
  std::string bytes;
  int error = 0;
  if (!kolva::platform::read_file(utf8_path, kMaxWordListFileBytes, &bytes, &error)) {
    return error == EFBIG ? WordListReadStatus::too_large : WordListReadStatus::unreadable;
  }
  return parse_word_list(bytes, file_name, source);
}

WordListReadStatus parse_word_list(std::string_view bytes, std::string_view file_name,
                                   WordListSource* source) {
  *source = {};
  // Checked here as well, since this function can be called without read_word_list.
  if (!word_list_extension_supported(file_name)) return WordListReadStatus::bad_extension;
  if (bytes.size() > kMaxWordListFileBytes) return WordListReadStatus::too_large;
  const std::string name = lower_ascii(file_name);
  // Content goes before the name, so a cell dictionary called a.txt is still read as one. It gets
  // the raw bytes, because decoding them as text would garble them.
  if (is_cell_dictionary(bytes)) return parse_cell_dictionary(bytes, source);
  if (name.ends_with(".scel")) return WordListReadStatus::bad_format;
  const std::string text = decode_text(bytes);
  // A .yaml or .yml file needs no header and then has the default columns. Any other name needs a
  // "---" that opens the text within its first 4096 bytes.
  if (name.ends_with(".yaml") || name.ends_with(".yml") ||
      opens_with_header(std::string_view(text).substr(0, kSampleBytes))) {
    return parse_rime(text, source);
  }
  return parse_text(text, source);
}

}  // namespace mivora
