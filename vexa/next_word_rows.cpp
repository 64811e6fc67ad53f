// What the rows of the next-word decoder mean: their file, and words as rows.

#include <algorithm>
#include <stdexcept>

#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/json.h"
#include "vexa/next_words.h"
#include "vexa/utf8.h"

namespace vexa {
namespace {

using nlohmann::json;

constexpr uint64_t kMaxBytes = 64 << 20;
constexpr std::string_view kWordMark = "▁";

// Text of nothing but blanks comes out empty: npos + 1 wraps to 0, and the erase clears it all.
std::string trimmed(std::string text, const char* blanks = "\t\n\r ") {
  text.erase(text.find_last_not_of(blanks) + 1);
  return text.erase(0, text.find_first_not_of(blanks));
}

// Turns row numbers into one flag per row: 0 and 2 of 4 rows give 1 0 1 0. A number outside the
// rows throws.
std::vector<uint8_t> read_mask(const json& document, const std::string& key, size_t rows) {
  std::vector<uint8_t> mask(rows);
  for (const json& entry : document.at(key)) {
    const auto row = entry.get<int64_t>();
    if (row < 0 || row >= std::ssize(mask)) throw std::runtime_error("next_rows.json: mask row");
    mask[static_cast<size_t>(row)] = 1;
  }
  return mask;
}

std::vector<int> rows_of(const std::vector<uint8_t>& mask) {
  std::vector<int> rows;
  for (size_t row = 0; row < mask.size(); ++row) {
    if (mask[row]) rows.push_back(static_cast<int>(row));
  }
  return rows;
}

template <class T>
std::vector<T> read_each_row(const json& document, const char* key, size_t rows) {
  auto values = document.at(key).get<std::vector<T>>();
  if (values.size() != rows) throw std::runtime_error("next_rows.json: row texts");
  return values;
}

// A missing key means no marks. The end row is refused because search closes a word on it and
// could not hand it out as a mark.
std::vector<int> read_marks(const json& document, const char* key, size_t rows, int end_row) {
  std::vector<int> marks;
  const auto found = document.find(key);
  if (found == document.end()) return marks;
  for (const json& entry : *found) {
    const auto row = entry.get<int64_t>();
    if (row < 0 || row >= static_cast<int64_t>(rows) || row == end_row) {
      throw std::runtime_error("next_rows.json: mark row");
    }
    marks.push_back(static_cast<int>(row));
  }
  return marks;
}

// "<0x41>" writes one byte.
bool byte_piece(const std::string& piece, char* byte) {
  // Position 5 must be the first from 3 on that is no hex digit, which checks both digits at once:
  // "<0x4g>" stops at 4 and fails.
  if (piece.size() != 6 || !piece.starts_with("<0x") || piece[5] != '>' ||
      piece.find_first_not_of("0123456789abcdefABCDEF", 3) != 5) {
    return false;
  }
  *byte = static_cast<char>(std::stoi(piece.substr(3, 2), nullptr, 16));
  return true;
}

std::string half_width(const std::string& mark) {
  static const std::unordered_map<std::string, std::string> forms = {
      {"。", "."}, {"“", "\""}, {"”", "\""}, {"‘", "'"}, {"’", "'"}, {"……", "…"}, {"——", "—"}};
  if (const auto form = forms.find(mark); form != forms.end()) return form->second;
  const std::wstring wide = kolva::platform::utf8_to_wide(mark);
  // Full-width forms lie 0xFEE0 above ASCII: "，" is U+FF0C and becomes 0x2C, ",". Other marks stay
  // as they are.
  if (wide.size() == 1 && wide[0] >= 0xFF01 && wide[0] <= 0xFF5E) {
    return std::string(1, static_cast<char>(wide[0] - 0xFEE0));
  }
  return mark;
}

}  // namespace

// Reads the rows once; afterwards a row number indexes tokens, pieces, piece_texts and the masks
// alike. A required key that is missing or a row out of range throws.
NextWords::NextWords(std::shared_ptr<const Reranker> reranker, const std::string& path)
    : reranker_(std::move(reranker)) {
  if (!reranker_->facts().next_decoder) {
    throw std::runtime_error("the model has no next-word decoder");
  }
  std::string file;
  if (!kolva::platform::read_file(path, kMaxBytes, &file)) {
    throw std::runtime_error("next_rows.json not found or over 64 MB");
  }
  const json document = json::parse(file);
  tokens = document.at("tokens").get<std::vector<int64_t>>();
  for (const json& piece : document.at("pieces")) {
    pieces.push_back(piece.is_string() ? piece.get<std::string>() : "");
  }
  const size_t rows = tokens.size();
  if (rows == 0 || pieces.size() != rows) throw std::runtime_error("next_rows.json: rows");
  for (size_t row = 0; row < rows; ++row) {
    // The strict comparison leaves a piece that is the word mark alone unchanged, so its text does
    // not become empty.
    const bool marked = pieces[row].size() > kWordMark.size() && pieces[row].starts_with(kWordMark);
    piece_texts.push_back(marked ? pieces[row].substr(kWordMark.size()) : pieces[row]);
    // emplace keeps the first row when a token id occurs twice.
    row_of_token.emplace(tokens[row], static_cast<int>(row));
  }
  const auto end = document.at("end").get<int64_t>();
  if (end < 0 || end >= std::ssize(tokens)) throw std::runtime_error("next_rows.json: end");
  end_row = static_cast<int>(end);
  max_word_tokens = document.value("max_word_tokens", max_word_tokens);
  context_tokens = document.value("context_tokens", context_tokens);
  // Without "langs" the file has fixed keys for zh and en and brings row texts, lengths and marks.
  // With it, texts come from the pieces and row_texts stays empty, so mark_texts offers nothing.
  legacy = !document.contains("langs");

  if (legacy) {
    Lang& chinese = langs["zh"];
    chinese.cjk = true;
    chinese.allow = read_mask(document, "zh", rows);
    chinese.allow[static_cast<size_t>(end)] = 1;
    Lang& english = langs["en"];
    english.first = read_mask(document, "en_start", rows);
    // A first row must not be the end, or a word could be empty; from the second row on the end is
    // allowed.
    english.first[static_cast<size_t>(end)] = 0;
    english.cont = read_mask(document, "en_cont", rows);
    english.cont[static_cast<size_t>(end)] = 1;
    english.allow = english.first;
    for (size_t row = 0; row < rows; ++row) english.allow[row] |= english.cont[row];
    for (auto& [tag, lang] : langs) {
      lang.row_chars = read_each_row<int>(document, ("chars_" + tag).c_str(), rows);
      lang.row_texts = read_each_row<std::string>(document, ("text_" + tag).c_str(), rows);
      lang.marks = read_marks(document, ("marks_" + tag).c_str(), rows, end_row);
    }
  } else {
    const auto cjk = document.value("cjk", std::vector<std::string>());
    const auto tags = document.find("lang_tags");
    for (const json& entry : document.at("langs")) {
      const auto tag = entry.get<std::string>();
      Lang& lang = langs[tag];
      lang.cjk = std::find(cjk.begin(), cjk.end(), tag) != cjk.end();
      if (tags != document.end() && tags->is_object() && tags->contains(tag)) {
        lang.tags = tags->at(tag).get<std::vector<int64_t>>();
      }
      lang.allow = read_mask(document, "allow_" + tag, rows);
      lang.first = read_mask(document, "first_" + tag, rows);
      lang.cont = read_mask(document, "cont_" + tag, rows);
    }
  }
  for (auto& [tag, lang] : langs) {
    lang.allow_rows = rows_of(lang.allow);
    lang.first_rows = rows_of(lang.first);
    lang.cont_rows = rows_of(lang.cont);
  }
}

const NextWords::Lang* NextWords::find_lang(const std::string& language) const {
  const auto found = langs.find(language);
  return found == langs.end() ? nullptr : &found->second;
}

// Puts together bos, the language's tags, the last context_tokens ids and eos. With a limit of 3,
// ids 1 2 3 4 5 go in as 3 4 5. An unknown language gets neither tags nor trimming.
std::vector<int64_t> NextWords::block(const std::string& context,
                                      const std::string& language) const {
  const BpeTokenizer& tokenizer = *reranker_->tokenizer();
  const Lang* lang = find_lang(language);
  std::string before = tokenizer.without_special(context);
  // Trailing blanks go because the next word brings its own: word_rows encodes " " + word.
  if (lang && !lang->cjk) before.erase(before.find_last_not_of("\t\n\v\f\r ") + 1);
  const std::vector<int64_t> ids = tokenizer.encode(before);
  std::vector<int64_t> out = {tokenizer.bos};
  if (lang) out.insert(out.end(), lang->tags.begin(), lang->tags.end());
  out.insert(out.end(),
             ids.end() - static_cast<std::ptrdiff_t>(std::min(ids.size(), context_tokens)),
             ids.end());
  out.push_back(tokenizer.eos);
  return out;
}

std::string NextWords::text(const std::vector<int>& rows, const Lang& lang,
                            const std::string& language) const {
  std::string out;
  for (const int entry : rows) {
    const auto row = static_cast<size_t>(entry);
    char byte = 0;
    if (legacy) {
      out += lang.row_texts[row];
    } else if (lang.cjk) {
      out += piece_texts[row];
    } else if (byte_piece(pieces[row], &byte)) {
      // Raw bytes are joined, so a character of several bytes comes together from successive rows.
      out += byte;
    } else {
      out += replace_all(pieces[row], kWordMark, " ");
    }
  }
  if (legacy && lang.cjk) std::erase(out, ' ');
  if (!legacy && lang.cjk) return out;
  out = trimmed(std::move(out));
  // One spelling for both cases lets search add up "The" and "the" as one word. Letters beyond A
  // to Z keep their case.
  if (!legacy && (language == "en" || language == "vi")) {
    for (char& c : out) {
      if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
    }
  }
  return out;
}

// Gives the rows that spell a word, or nothing when it has too many tokens, a token has no row, or
// the masks forbid a row at its place. score_rows takes an empty list as a word it cannot score.
std::vector<int> NextWords::word_rows(const std::string& word, const Lang& lang,
                                      const std::string& language) const {
  const BpeTokenizer& tokenizer = *reranker_->tokenizer();
  const std::vector<int64_t> ids =
      lang.cjk ? tokenizer.encode_no_prepend(word) : tokenizer.encode(" " + word);
  if (ids.size() > max_word_tokens) return {};
  const bool anywhere = lang.cjk || (language == "vi" && !legacy);
  std::vector<int> rows;
  for (const int64_t id : ids) {
    const auto row = row_of_token.find(id);
    const std::vector<uint8_t>& mask = anywhere       ? lang.allow
                                       : rows.empty() ? lang.first
                                                      : lang.cont;
    if (row == row_of_token.end() || !mask[static_cast<size_t>(row->second)] ||
        (!lang.cjk && row->second == end_row)) {
      return {};
    }
    rows.push_back(row->second);
  }
  return rows;
}

// Maps the rows of marks to the text to show. Search offers as marks just the rows found here.
NextWords::MarkTexts NextWords::mark_texts(const Lang& lang, MarkStyle style,
                                           bool after_space) const {
  MarkTexts texts;
  if (style == MarkStyle::none || lang.row_texts.empty()) return texts;
  const auto marked = [&](int row) {
    return pieces[static_cast<size_t>(row)].starts_with(kWordMark);
  };
  const auto text_of = [](const Lang& of, int row) {
    return trimmed(of.row_texts[static_cast<size_t>(row)]);
  };
  std::vector<std::string> english;
  if (const Lang* other = find_lang("en"); other && lang.cjk) {
    for (const int row : other->marks) {
      if (!marked(row)) english.push_back(text_of(*other, row));
    }
  }
  for (const int row : lang.marks) {
    std::string text = text_of(lang, row);
    if (!lang.cjk) {
      // block cuts a trailing blank off the context, so after one the row has to carry it: then
      // pieces with the word mark are kept, otherwise those without.
      if (marked(row) != after_space) continue;
    } else if (style == MarkStyle::shared_with_english) {
      // "，" is offered as "," if English has that mark too. Opening and closing quotes become the
      // same text, and search adds up their probabilities.
      text = half_width(text);
      if (std::find(english.begin(), english.end(), text) == english.end()) continue;
    }
    texts.emplace(row, std::move(text));
  }
  return texts;
}

// Merges both lists into at most count entries: words keep their order, and marks come in where
// they outweigh the next word. Words of -1 and -3 and a mark of -2 on a page of five, with one
// mark allowed, give word, mark, word.
std::vector<NextWord> place_marks(const std::vector<RankedWord>& words,
                                  std::vector<RankedWord> marks, size_t count, size_t page_size,
                                  size_t max_per_page) {
  std::stable_sort(marks.begin(), marks.end(),
                   [](const auto& a, const auto& b) { return a.weight > b.weight; });
  const size_t page = std::max<size_t>(page_size == 0 ? count : std::min(count, page_size), 1);
  // Half a page at most, so a page of one entry has no marks.
  const size_t most = std::min(page / 2, max_per_page);
  std::vector<NextWord> out;
  size_t next_word = 0;
  size_t next_mark = 0;
  size_t page_marks = 0;
  while (out.size() < count) {
    const size_t place = out.size() % page;
    if (place == 0) page_marks = 0;
    const bool word_left = next_word < words.size();
    const bool word_on_page = place > page_marks;
    // A mark may open a page while words are left, but it may not take the last place of the page
    // or list before a word is there.
    const bool last = place + 1 == page || out.size() + 1 == count;
    const bool mark = next_mark < marks.size() && page_marks < most &&
                      (word_on_page || (word_left && !last)) &&
                      (!word_left || marks[next_mark].weight > words[next_word].weight);
    // After the last word, marks may still fill the page already begun, but not start a new one.
    if (!mark && !word_left) break;
    const RankedWord& taken = mark ? marks[next_mark++] : words[next_word++];
    if (mark) ++page_marks;
    out.push_back({taken.text, taken.score, taken.mark});
  }
  return out;
}

}  // namespace vexa
