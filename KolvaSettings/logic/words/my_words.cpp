/*
 * Prepares typed text for requests and converts words between structs and JSON. boxText() comes
 * first, since wordLineCount() splits at "\n" alone. word() and line() do their reading inside
 * readAnswer(), which hands back a Result.
 */
#include "KolvaSettings/logic/words/my_words.h"

#include <algorithm>

#include "KolvaSettings/logic/state/answer_reader.h"

namespace kolva::settings::MyWordOps {

std::string boxText(std::string_view text) {
  // U+0085, U+2028 and U+2029
  constexpr std::string_view kLineEnds[] = {"\r\n", "\r", "\xC2\x85", "\xE2\x80\xA8",
                                            "\xE2\x80\xA9"};
  std::string box;
  box.reserve(text.size());
  while (!text.empty()) {
    // Stops at bytes that may begin a line end. In UTF-8, 0xC2 and 0xE2 only lead a character, so
    // the search cannot stop inside one.
    const size_t plain = std::min(text.find_first_of("\r\xC2\xE2"), text.size());
    box += text.substr(0, plain);
    text.remove_prefix(plain);
    if (text.empty()) break;
    const auto* const end =
        std::find_if(std::begin(kLineEnds), std::end(kLineEnds),
                     [&](std::string_view one) { return text.starts_with(one); });
    const bool isEnd = end != std::end(kLineEnds);
    // Other characters share these lead bytes. Then just that byte is copied, and the rest follows
    // as plain text in the next round. Each round takes at least one byte, so the loop ends.
    box += isEnd ? '\n' : text.front();
    text.remove_prefix(isEnd ? end->size() : 1);
  }
  return box;
}

int wordLineCount(std::string_view text) {
  constexpr std::string_view kWideSpace = "\u3000";
  int count = 0;
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    // Without a final "\n", end + 1 would pass the end of the text, hence the minimum.
    text.remove_prefix(std::min(end + 1, text.size()));
    // The wide space is three bytes long and must be matched whole, not as a set of bytes. The
    // loop goes on until neither kind of blank is left, so blanks may be mixed.
    for (;;) {
      line.remove_prefix(std::min(line.find_first_not_of(" \t\r"), line.size()));
      if (!line.starts_with(kWideSpace)) break;
      line.remove_prefix(kWideSpace.size());
    }
    if (!line.empty() && line.front() != '#') ++count;
  }
  return count;
}

bool valid(const MyWord& word) {
  // Syllables and wubi may be empty; the text may not.
  return !word.text.empty() && word.text.size() <= maxWordBytes &&
         word.syllables.size() <= maxReadingBytes && word.wubi.size() <= maxWubiBytes &&
         (word.language == "zh" || word.language == "en");
}

JSONValue json(const MyWord& word) {
  JSONValue::Object object = {{"language", word.language}, {"text", word.text}};
  if (!word.syllables.empty()) object.emplace("syllables", word.syllables);
  if (!word.wubi.empty()) object.emplace("wubi", word.wubi);
  if (word.guessed) object.emplace("guessed", true);
  return object;
}

Result<MyWord> word(const JSONValue& value) {
  return readAnswer([&] {
    if (!value.isObject()) malformed("a word is not an object");
    // The values follow the order of MyWord's fields. Swapping two strings would still compile.
    return MyWord{readText(value, "language"), readText(value, "text"),
                  readText(value, "syllables"), readText(value, "wubi"),
                  readBool(value, "guessed", false)};
  });
}

Result<MyWordLine> line(const JSONValue& value) {
  return readAnswer([&] {
    if (!value.isObject()) malformed("a line is not an object");
    MyWordLine line;
    line.line = readCount(value, "line");
    line.text = readText(value, "text");
    line.language = readText(value, "language");
    // The status is taken as it comes, without a check against the known ones.
    line.status = readText(value, "status");
    line.problem = readText(value, "problem");
    line.syllables = readText(value, "syllables");
    line.wubi = readText(value, "wubi");
    line.guessed = readBool(value, "guessed", false);
    line.pinyinKnown = readBool(value, "pinyin_known", false);
    line.wubiKnown = readBool(value, "wubi_known", false);
    line.code = readText(value, "code");
    return line;
  });
}

}  // namespace kolva::settings::MyWordOps
