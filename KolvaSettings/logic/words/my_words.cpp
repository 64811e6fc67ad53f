#include "KolvaSettings/logic/words/my_words.h"

#include <algorithm>

#include "KolvaSettings/logic/state/answer_reader.h"

namespace kolva::settings::MyWordOps {

int wordLineCount(std::string_view text) {
  constexpr std::string_view kWideSpace = "\u3000";
  int count = 0;
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    for (;;) {
      line.remove_prefix(std::min(line.find_first_not_of(" \t\r"), line.size()));
      if (!line.starts_with(kWideSpace)) break;
      line.remove_prefix(kWideSpace.size());
    }
    if (!line.empty() && line.front() != '#') ++count;
  }
  return count;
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
    return MyWord{readText(value, "language"), readText(value, "text"),
                  readText(value, "syllables"), readText(value, "wubi"),
                  readBool(value, "guessed", false)};
  });
}

}  // namespace kolva::settings::MyWordOps
