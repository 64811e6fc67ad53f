#include "formats/phrase_file.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <utility>

#include "formats/phrase_lines.h"
#include "platform/ascii.h"
#include "platform/encodings.h"
#include "platform/leading_integer.h"
#include "platform/text_lines.h"

namespace mivora {
namespace {

constexpr int32_t kMaxPosition = 9;

constexpr std::string_view kHeader =
    "; 柯瓦输入法快捷短语，格式同搜狗输入法：编码,位置=短语\r\n"
    "; 位置 1-9；短语写在多行时，等号后换行；# 开头的短语填入日期时间，如 "
    "#$year年$month月$day日\r\n";
constexpr std::string_view kRimeHeader =
    "# Rime table\n"
    "# coding: utf-8\n"
    "#@/db_name\tcustom_phrase.txt\n"
    "#@/db_type\ttabledb\n"
    "#\n"
    "# 柯瓦输入法导出的快捷短语：短语<Tab>编码<Tab>权重\n";

bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool is_digit(char c) { return c >= '0' && c <= '9'; }

bool next_text_line(std::string_view* text, std::string_view* line) {
  if (!kolva::platform::next_line(text, line)) return false;
  if (line->ends_with('\r')) line->remove_suffix(1);
  return true;
}

// "code,position=" and the first line of the text.
struct Head {
  std::string_view code;
  int32_t position;
  std::string_view text;
};
std::optional<Head> parse_head(std::string_view line) {
  const size_t comma = std::find_if_not(line.begin(), line.end(), is_letter) - line.begin();
  if (comma == 0 || !line.substr(comma).starts_with(',')) return std::nullopt;
  size_t at = comma + 1;
  int32_t position = 0;
  for (; at < line.size() && is_digit(line[at]); ++at) {
    position = std::min(position * 10 + (line[at] - '0'), kMaxPosition);
  }
  if (at == comma + 1 || !line.substr(at).starts_with('=')) return std::nullopt;
  return Head{line.substr(0, comma), std::max(position, 1), line.substr(at + 1)};
}

// Keeps the phrase if it is a valid one.
void finish_phrase(CustomPhrase phrase, size_t most, std::vector<CustomPhrase>* phrases) {
  phrase.text.erase(phrase.text.find_last_not_of(" \n") + 1);
  if (phrase.text.empty() || phrase.text.size() > kMaxPhraseBytes) return;
  if (!is_valid_custom_phrase_code(phrase.code) || phrases->size() >= most) return;
  phrases->push_back(std::move(phrase));
}

}  // namespace

bool is_valid_custom_phrase_code(std::string_view code) {
  return !code.empty() && code.size() <= kMaxPhraseCodeBytes &&
         std::all_of(code.begin(), code.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

DecodedPhraseFile decode_phrases(std::string_view bytes) {
  using namespace kolva::platform;
  using enum DecodedPhraseFile::Encoding;
  DecodedPhraseFile file;
  if (bytes.starts_with("\xFF\xFE")) {
    const std::u16string units = utf16_from_bytes(bytes.data() + 2, bytes.size() - 2, false);
    file.encoding = utf16_le;
    file.lossless = utf16_to_utf8_strict(units, &file.text) && bytes.size() % 2 == 0;
    if (!file.lossless) file.text = utf16_to_utf8(units);
    return file;
  }
  if (bytes.starts_with("\xEF\xBB\xBF")) {
    bytes.remove_prefix(3);
    file.encoding = utf8_with_mark;
  }
  std::u16string units;
  if (utf8_to_utf16_strict(bytes, &units)) {
    file.text = bytes;
  } else if (file.encoding == utf8_with_mark) {
    file.text = utf16_to_utf8(utf8_to_utf16(bytes));
    file.lossless = false;
  } else {
    file.encoding = gbk;
    file.lossless = decode_gbk_strict(bytes, &file.text);
    if (!file.lossless) file.text = decode_gbk(bytes);
  }
  return file;
}

std::string decode_phrase_file(std::string_view bytes) { return decode_phrases(bytes).text; }

bool is_phrase_head(std::string_view line) { return parse_head(line).has_value(); }

bool first_phrase_line_needs_head(std::string_view text) {
  std::string_view line;
  return text.find('\n') != std::string_view::npos && next_text_line(&text, &line) &&
         (line.starts_with(';') || is_phrase_head(line));
}

std::vector<CustomPhrase> parse_custom_phrases(std::string_view bytes) {
  return parse_decoded_phrases(decode_phrase_file(bytes));
}

std::vector<CustomPhrase> parse_decoded_phrases(std::string_view text, size_t most) {
  std::vector<CustomPhrase> phrases;
  std::optional<CustomPhrase> open;
  std::string_view line;
  while (next_text_line(&text, &line)) {
    if (line.starts_with(';')) continue;
    if (const std::optional<Head> head = parse_head(line)) {
      if (open) finish_phrase(std::move(*open), most, &phrases);
      open = CustomPhrase{kolva::platform::ascii_lower(std::string(head->code)), head->position,
                          std::string(head->text)};
    } else if (open) {
      if (!open->text.empty()) open->text += '\n';
      open->text += line;
    }
  }
  if (open) finish_phrase(std::move(*open), most, &phrases);
  return phrases;
}

std::string phrase_file_header() { return std::string(kHeader); }

std::string phrase_entry(const CustomPhrase& phrase) {
  std::string out = phrase.code + ',' + std::to_string(phrase.position) + '=';
  const bool several_lines = phrase.text.find('\n') != std::string::npos;
  if (several_lines && !first_phrase_line_needs_head(phrase.text)) out += "\r\n";
  for (const char c : phrase.text) {
    if (c == '\n') out += '\r';
    out += c;
  }
  return out + "\r\n";
}

std::string serialize_custom_phrases(const std::vector<CustomPhrase>& phrases) {
  std::string out(kHeader);
  for (const CustomPhrase& phrase : phrases) out += phrase_entry(phrase);
  return out;
}

std::string serialize_utf16_phrases(const std::vector<CustomPhrase>& phrases) {
  std::string out = "\xFF\xFE";
  for (const char16_t unit : kolva::platform::utf8_to_utf16(serialize_custom_phrases(phrases))) {
    out += static_cast<char>(unit & 0xFF);
    out += static_cast<char>(unit >> 8);
  }
  return out;
}

std::vector<CustomPhrase> parse_any_phrases(std::string_view bytes) {
  std::vector<CustomPhrase> phrases = parse_custom_phrases(bytes);
  std::vector<CustomPhrase> table = parse_rime_custom_phrases(bytes);
  return table.size() > phrases.size() ? table : phrases;
}

std::vector<CustomPhrase> parse_rime_custom_phrases(std::string_view bytes) {
  struct Row {
    int32_t weight;
    std::string_view text;
  };
  const std::string decoded = decode_phrase_file(bytes);
  std::vector<std::pair<std::string, std::vector<Row>>> codes;  // as they first appear
  std::unordered_map<std::string, size_t> places;
  std::string_view rest = decoded;
  std::string_view line;
  while (next_text_line(&rest, &line)) {
    const size_t tab = line.find('\t');
    if (line.starts_with('#') || tab == 0 || tab == std::string_view::npos) continue;
    const std::string_view fields = line.substr(tab + 1);
    const size_t second_tab = fields.find('\t');
    std::string code = kolva::platform::ascii_lower(std::string(fields.substr(0, second_tab)));
    std::erase(code, ' ');
    if (!is_valid_custom_phrase_code(code)) continue;
    const int32_t weight = second_tab == std::string_view::npos
                               ? 0
                               : kolva::platform::leading_integer(fields.substr(second_tab + 1));
    const auto [place, added] = places.try_emplace(code, codes.size());
    if (added) codes.emplace_back(std::move(code), std::vector<Row>());
    codes[place->second].second.push_back({weight, line.substr(0, tab)});
  }

  std::vector<CustomPhrase> phrases;
  for (auto& [code, rows] : codes) {
    std::stable_sort(rows.begin(), rows.end(),
                     [](const Row& a, const Row& b) { return a.weight > b.weight; });
    int32_t position = 0;
    for (const Row& row : rows) {
      position = std::min(position + 1, kMaxPosition);
      finish_phrase({code, position, std::string(row.text)}, kMaxPhrases, &phrases);
    }
  }
  return phrases;
}

std::string serialize_rime_custom_phrases(const std::vector<CustomPhrase>& phrases,
                                          size_t* skipped) {
  std::string out(kRimeHeader);
  size_t left_out = 0;
  for (const CustomPhrase& phrase : phrases) {
    if (phrase.text.starts_with('#') || phrase.text.find_first_of("\t\n") != std::string::npos) {
      ++left_out;
      continue;
    }
    out += phrase.text + '\t' + phrase.code + '\t' +
           std::to_string(kMaxPosition + 1 - phrase.position) + '\n';
  }
  if (skipped != nullptr) *skipped = left_out;
  return out;
}

}  // namespace mivora
