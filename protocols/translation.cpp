/*
 * Prepares text for the translation models and turns what they answer into something to show. A
 * text is tested for being worth translating, its context is shortened to fit, and both go into
 * one of two prompts; the answer is then cut down to one clean line and may get word class labels
 * in front. The functions share only constant tables and keep nothing between calls.
 */
#include "protocols/translation.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "formats/glossary.h"
#include "platform/ascii.h"
#include "platform/fnv1a.h"

namespace mivora::mt {
namespace {

struct Language {
  std::string_view code;
  const char* chinese;
  const char* english;
};
constexpr Language kLanguages[] = {
    {"en", "英语", "English"}, {"ja", "日语", "Japanese"}, {"ko", "韩语", "Korean"},
    {"fr", "法语", "French"},  {"de", "德语", "German"},   {"es", "西班牙语", "Spanish"},
    {"ru", "俄语", "Russian"}, {"zh", "中文", "Chinese"},
};

// The member pointer picks the Chinese or the English name. A code that isn't in the table stands
// for itself, so a prompt can still be made.
std::string language_name(std::string_view code, const char* Language::*name) {
  for (const Language& language : kLanguages) {
    if (language.code == code) return language.*name;
  }
  return std::string(code);
}

// Several tags may lead to one word class, whose probabilities labelled_translation then adds up.
constexpr std::pair<std::string_view, GlossPos> kTags[] = {
    {"NOUN", GlossPos::noun},         {"PROPN", GlossPos::noun},
    {"VERB", GlossPos::verb},         {"AUX", GlossPos::verb},
    {"ADJ", GlossPos::adjective},     {"NUM", GlossPos::numeral},
    {"CLF", GlossPos::measure_word},  {"PRON", GlossPos::pronoun},
    {"ADV", GlossPos::adverb},        {"ADP", GlossPos::preposition},
    {"CCONJ", GlossPos::conjunction}, {"SCONJ", GlossPos::conjunction},
    {"PART", GlossPos::particle},     {"INTJ", GlossPos::interjection},
    {"ONOM", GlossPos::onomatopoeia}, {"DET", GlossPos::determiner},
};

// True for the second and later bytes of a UTF-8 character, which have the form 10xxxxxx.
bool continues(char byte) { return (byte & 0xC0) == 0x80; }

// Never fails; damaged bytes count as characters of their own.
char32_t next_code_point(std::string_view& text) {
  // The text must not be empty.
  const auto lead = static_cast<unsigned char>(text.front());
  const size_t size = lead >= 0xF0 && lead < 0xF8   ? 4
                      : lead >= 0xE0 && lead < 0xF0 ? 3
                      : lead >= 0xC0 && lead < 0xE0 ? 2
                                                    : 1;
  // When a character is cut off at the end, only its first byte is taken, and the remaining ones
  // follow as single characters.
  if (size == 1 || size > text.size()) {
    text.remove_prefix(1);
    return lead;
  }
  // The mask keeps the payload bits of the first byte: 0x0F for three bytes. E4 BD A0 gives 4,
  // then 0x13D, then 0x4F60, which is 你.
  char32_t code_point = lead & (0xFF >> (size + 1));
  for (size_t i = 1; i < size; ++i) code_point = code_point << 6 | (text[i] & 0x3F);
  text.remove_prefix(size);
  return code_point;
}

bool is_letter(char32_t c) {
  const auto within = [c](char32_t first, char32_t last) { return c >= first && c <= last; };
  if (within('a', 'z') || within('A', 'Z')) return true;
  constexpr char32_t kFirstLetter = 0xC0, kFirstPictures = 0x1F000;
  const bool sign = within(0x2000, 0x2BFF) || within(0x3000, 0x303F) || within(0xFE30, 0xFE4F) ||
                    within(0xFF00, 0xFF20);
  // Everything from 0xC0 up counts, apart from the ranges of signs and the pictures from 0x1F000;
  // the ideographs from 0x20000 on are let in again. Digits and ASCII marks are no letters.
  return c >= kFirstLetter && !sign && (c < kFirstPictures || within(0x20000, 0x3134F));
}

// The bytes of a line break at the beginning of the text; 0 when there is none.
size_t line_break(std::string_view text) {
  // Takes in vertical tab and form feed, which lie between the two. The text must not be empty.
  if (text.front() >= '\n' && text.front() <= '\r') return 1;
  for (const std::string_view sign : {"\u0085", "\u2028", "\u2029"}) {
    if (text.starts_with(sign)) return sign.size();
  }
  return 0;
}

// White space with a line break in it becomes one blank, or nothing at either end.
std::string join_lines(std::string_view text) {
  std::string joined;
  while (!text.empty()) {
    size_t size = 0;
    bool breaks = false;
    // Measures the run of white space at the front; size stays 0 before any other byte.
    while (size < text.size()) {
      const size_t line_end = line_break(text.substr(size));
      if (line_end == 0 && text[size] != ' ' && text[size] != '\t') break;
      breaks |= line_end > 0;
      size += std::max<size_t>(line_end, 1);
    }
    // A run without a line break is kept as it is, so "a  b" doesn't change while "a \n b" becomes
    // "a b". At least one byte must be taken, or the outer loop would not end.
    if (!breaks) {
      joined += text.substr(0, std::max<size_t>(size, 1));
      size = std::max<size_t>(size, 1);
    } else if (!joined.empty() && size < text.size()) {
      joined += ' ';
    }
    text.remove_prefix(size);
  }
  return joined;
}

std::string_view trim(std::string_view text) {
  constexpr std::string_view kBlank = " \t\r";
  // In a text of blanks alone nothing is found: all of it is removed, and below npos + 1 wraps to
  // 0, which gives an empty view.
  text.remove_prefix(std::min(text.find_first_not_of(kBlank), text.size()));
  return text.substr(0, text.find_last_not_of(kBlank) + 1);
}

}  // namespace

bool translatable(std::string_view text) {
  constexpr int kMostCharacters = 32;
  bool letter = false;
  for (int count = 0; !text.empty(); ++count) {
    // Counts code points, not bytes: 32 are accepted, and a 33rd ends the loop before it is
    // decoded.
    if (count == kMostCharacters) return false;
    letter |= is_letter(next_code_point(text));
  }
  return letter;
}

std::string fit_translation_context(std::string_view context, const std::vector<Item>& items) {
  constexpr size_t kRoom = 368;  // bytes, with the longest item
  size_t longest = 0;
  for (const Item& item : items) longest = std::max(longest, item.text.size());
  // An item of 100 bytes leaves 268 for the context. The inner minimum keeps the subtraction from
  // wrapping when an item is longer than kRoom.
  const size_t room = kRoom - std::min(kRoom, longest);
  std::string fitted = join_lines(context);
  if (fitted.size() <= room) return fitted;
  // Keeps the end of the context. The start then moves forward only, past a split character and
  // past blanks, so the result never exceeds the room.
  size_t start = fitted.size() - room;
  while (start < fitted.size() && continues(fitted[start])) ++start;
  while (start < fitted.size() && fitted[start] == ' ') ++start;
  return fitted.substr(start);
}

std::string student_prompt(const Item& item, std::string_view context) {
  std::string prompt = "<|im_start|>system\nTranslate the input method candidate into ";
  prompt += language_name(item.target, &Language::english);
  prompt +=
      ". Use the context only to pick the meaning. Output only the translation.<|im_end|>\n"
      "<|im_start|>user\n";
  if (!context.empty()) prompt.append("Context: ").append(context).append("\n");
  prompt += language_name(item.source, &Language::english) + ": " + item.text;
  // Ends with the assistant's turn opened, so that the model goes on with the translation itself.
  return prompt + "<|im_end|>\n<|im_start|>assistant\n";
}

std::string translation_prompt(std::string_view target, std::string_view text,
                               std::string_view context) {
  const std::string language = language_name(target, &Language::chinese);
  std::string prompt;
  // Without a context the section headings are left out as well, and the text follows the
  // instruction directly.
  if (context.empty()) {
    prompt = "将以下文本翻译为" + language + "，注意只需要输出翻译后的结果，不要额外解释：\n\n";
  } else {
    prompt.append("【背景信息】\n").append(context);
    prompt += "\n\n请结合背景信息将以下文本翻译为" + language +
              "，注意只需要输出翻译后的结果，不要额外解释。\n\n【待翻译文本】\n";
  }
  return prompt.append(text);
}

std::string clean_translation(std::string_view source, std::string_view answer) {
  constexpr size_t kLongest = 120;  // bytes
  std::string_view line;
  // Takes the first line that isn't blank and drops the rest of the answer.
  while (line.empty() && !answer.empty()) {
    const size_t end = std::min(answer.find('\n'), answer.size());
    line = trim(answer.substr(0, end));
    answer.remove_prefix(std::min(end + 1, answer.size()));
  }
  constexpr std::pair<std::string_view, std::string_view> kMarks[] = {
      {"\"", "\""}, {"'", "'"}, {"“", "”"}, {"「", "」"}};
  for (const auto& [open, close] : kMarks) {
    // The length check keeps a lone quotation mark from serving as both opening and closing one.
    // Each pair is tried once, in table order, so nested marks come off only if the outer pair is
    // listed first.
    if (line.size() >= open.size() + close.size() && line.starts_with(open) &&
        line.ends_with(close)) {
      line = line.substr(open.size(), line.size() - open.size() - close.size());
    }
  }
  std::string text(line);
  for (char& byte : text) {
    // Also removes \x1F, which labelled_translation puts between label and text. Without the cast,
    // bytes of UTF-8 characters could be negative and be blanked too.
    if (static_cast<unsigned char>(byte) < ' ') byte = ' ';
  }
  if (text.size() > kLongest) {
    // text[end] is the first byte to go. If it lies inside a character, the cut moves back to
    // where that character begins: one ASCII letter and 41 characters of three bytes are cut at
    // 118, not 120.
    size_t end = kLongest;
    while (end > 0 && continues(text[end])) --end;
    text.resize(end);
  }
  using kolva::platform::ascii_lower;
  // An answer that merely repeats the source, apart from ASCII case, counts as no translation.
  return ascii_lower(text) == ascii_lower(std::string(source)) ? std::string() : text;
}

std::string labelled_translation(const Translation& translation, const PosLabels& labels) {
  if (translation.text.empty()) return {};
  // A list in order of first appearance; together with the stable sort it keeps the model's order
  // for equal sums.
  std::vector<std::pair<GlossPos, float>> sums;
  for (const auto& [tag, probability] : translation.pos_top) {
    const auto known = std::find_if(std::begin(kTags), std::end(kTags),
                                    [&tag = tag](const auto& entry) { return entry.first == tag; });
    if (known == std::end(kTags)) continue;
    const auto sum = std::find_if(sums.begin(), sums.end(),
                                  [&](const auto& entry) { return entry.first == known->second; });
    if (sum == sums.end()) {
      sums.emplace_back(known->second, probability);
    } else {
      sum->second += probability;
    }
  }
  std::stable_sort(sums.begin(), sums.end(),
                   [](const auto& a, const auto& b) { return a.second > b.second; });
  std::string label;
  int32_t count = 0;
  for (const auto& [pos, probability] : sums) {
    // The sums fall, so the first one below the minimum ends the list. NOUN 0.4, PROPN 0.3 and
    // VERB 0.2 make noun 0.7 and verb 0.2; with a minimum of 0.25 only noun is shown.
    if (count++ >= labels.max_labels || !(probability >= labels.min_probability)) break;
    if (!label.empty()) label += '/';
    label += gloss_pos_label(pos);
  }
  return label.empty() ? translation.text : label + '\x1F' + translation.text;
}

std::string cache_key(std::string_view target, std::string_view context, std::string_view text) {
  char middle[48];
  // The context enters as hash and length, which keeps the key short however long the context is.
  // At most 39 characters and the closing zero are written, so 48 bytes are enough.
  std::snprintf(middle, sizeof middle, "\x1F%016llx:%zu\x1F",
                static_cast<unsigned long long>(kolva::platform::fnv1a64(context)), context.size());
  return std::string(target).append(middle).append(text);
}

}  // namespace mivora::mt
