// The user's own words, as the input method would answer about them. It doesn't know real
// pinyin: a word without readings gets an "x" for each character.

#include <algorithm>
#include <iterator>
#include <set>
#include <sstream>
#include <tuple>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "formats/visible_text.h"
#include "platform/ascii.h"

namespace kolva::settings {
namespace {

constexpr int kNoSuchOperation = 92;
constexpr int kNotFound = 96;

// Any run of white space separates: "  ni   hao " gives "ni" and "hao", and a blank text gives
// nothing.
std::vector<std::string> split(const std::string& text) {
  std::istringstream stream(text);
  return {std::istream_iterator<std::string>(stream), {}};
}

std::string joined(const std::vector<std::string>& texts, const char* separator) {
  std::string out;
  for (const std::string& text : texts) out += (out.empty() ? "" : separator) + text;
  return out;
}

// A Chinese word with two readings counts as two words, while an English one is known by its text
// alone.
bool sameWord(const MyWord& a, const MyWord& b) {
  return a.language == b.language && a.text == b.text &&
         (a.language == "en" || (a.syllables == b.syllables && a.wubi == b.wubi));
}

JSONValue lineJSON(const MyWordLine& line) {
  JSONValue::Object object = {{"line", line.line},
                              {"text", line.text},
                              {"language", line.language},
                              {"status", line.status}};
  const std::pair<const char*, const std::string&> texts[] = {{"problem", line.problem},
                                                              {"syllables", line.syllables},
                                                              {"wubi", line.wubi},
                                                              {"code", line.code}};
  // Empty texts are left out of the answer, and so are the flags below when they are false.
  for (const auto& [key, text] : texts) {
    if (!text.empty()) object.emplace(key, text);
  }
  if (line.guessed) object.emplace("guessed", true);
  if (line.pinyinKnown) object.emplace("pinyin_known", true);
  if (line.wubiKnown) object.emplace("wubi_known", true);
  return object;
}

}  // namespace

// Only compares with the store and changes nothing, so a preview and the real adding judge lines
// alike.
std::vector<MyWordLine> FakeBackend::readLines(std::string_view text) const {
  std::vector<MyWordLine> lines;
  std::set<std::tuple<std::string, std::string, std::string>> seen;
  std::istringstream stream{std::string(text)};
  int64_t number = 0;
  for (std::string piece; std::getline(stream, piece);) {
    ++number;
    std::vector<std::string> tokens = split(piece);
    if (tokens.empty() || tokens.front().front() == '#') continue;
    MyWordLine line;
    line.line = number;
    // A single byte outside ASCII makes the line Chinese: the first token is the word, the rest
    // are its syllables.
    if (std::any_of(piece.begin(), piece.end(), [](char c) { return (c & 0x80) != 0; })) {
      line.language = "zh";
      line.text = tokens.front();
      tokens.erase(tokens.begin());
      const size_t characters = mivora::utf8_length(line.text);
      line.guessed = tokens.empty();
      // One "x" for each character, so a word without a reading passes the count below: "你好" gets
      // "x x".
      if (line.guessed) tokens.assign(characters, "x");
      // "你好 ni" has two characters but one syllable. Such a line is reported and isn't remembered
      // as seen.
      if (tokens.size() != characters) {
        line.status = "invalid";
        line.problem = "syllable_count";
        lines.push_back(line);
        continue;
      }
      line.syllables = joined(tokens, " ");
    } else {
      line.language = "en";
      // "New  York" gives the text "New York" and the code "newyork".
      line.text = joined(tokens, " ");
      line.code = platform::ascii_lower(joined(tokens, ""));
    }
    // A Chinese word with another reading isn't known yet: "ni hao" is new even if "x x" is
    // stored.
    const bool known = std::any_of(myWordStore.begin(), myWordStore.end(), [&](const MyWord& word) {
      return word.language == line.language && word.text == line.text &&
             (line.language == "en" || word.syllables == line.syllables);
    });
    const bool first = seen.emplace(line.language, line.text, line.syllables).second;
    // Being in the store outranks being repeated. Of two equal new lines the first is "added" and
    // the second "repeated".
    line.status = known ? "in_list" : first ? "added" : "repeated";
    lines.push_back(line);
  }
  return lines;
}

JSONValue FakeBackend::myWordsAnswer(const std::string& operation, const JSONValue& request) {
  if (operation == "preview_words" || operation == "add_words") {
    const std::string text = request.text("text");
    // Too many lines refuse the whole text before any of it is read or stored.
    if (MyWordOps::wordLineCount(text) > MyWordOps::maxLines) {
      return failed(operation, MyWordOps::errorTooManyLines);
    }
    JSONValue::Array lines;
    bool added = false;
    // All lines are judged before the loop starts, so the words stored in it can't change the
    // status of later lines.
    for (const MyWordLine& line : readLines(text)) {
      lines.push_back(lineJSON(line));
      if (operation != "add_words" || line.status != "added") continue;
      myWordStore.push_back({line.language, line.text, line.syllables, line.wubi, line.guessed});
      added = true;
    }
    if (operation == "preview_words") return done(operation, {{"lines", lines}});
    // The lines go along with the failure, as their statuses tell why nothing was new. The store
    // is unchanged, so there is nothing to count.
    if (!added) return failed(operation, WordListOps::errorNothingNew, {{"lines", lines}});
    countMyWords();
    return done(operation, {{"lines", lines}});
  }
  // The pointer leads into a temporary, which lives until the end of this statement; done() takes
  // its own copy of the object.
  if (operation == "query_words") return done(operation, *queryWords(request).objectValue());
  if (operation == "set_reading") return setReading(operation, request);
  if (operation == "remove_words") {
    const JSONValue* named = request.member("words");
    std::vector<MyWord> words;
    for (const JSONValue& value :
         named && named->arrayValue() ? *named->arrayValue() : JSONValue::Array()) {
      const auto word = MyWordOps::word(value);
      if (!word) {
        // One malformed word cancels the whole request: with no words left nothing is removed, and
        // the answer is "not found".
        words.clear();
        break;
      }
      words.push_back(*word);
    }
    const size_t removed = std::erase_if(myWordStore, [&](const MyWord& stored) {
      return std::any_of(words.begin(), words.end(),
                         [&](const MyWord& word) { return sameWord(word, stored); });
    });
    // Words that aren't stored are passed over as long as at least one other was removed.
    if (removed == 0) return failed(operation, kNotFound);
    countMyWords();
    return done(operation);
  }
  return failed(operation, kNoSuchOperation);
}

JSONValue FakeBackend::queryWords(const JSONValue& request) const {
  const std::string query = platform::ascii_lower(request.text("query"));
  const auto count = [&](const char* key) {
    const JSONValue* member = request.member(key);
    // A missing, negative or non-integer number becomes 0. Without a limit the answer thus has no
    // words but still the total.
    return std::max<int64_t>(0, member ? member->intValue().value_or(0) : 0);
  };
  const auto matches = [&](const MyWord& word) {
    std::string typed = word.syllables;
    std::erase(typed, ' ');
    // The query may stand anywhere in the text, but only at the start of the reading, whose spaces
    // are ignored: "niha" finds "ni hao". An empty query finds every word.
    return platform::ascii_lower(word.text).find(query) != std::string::npos ||
           (!typed.empty() && typed.starts_with(query));
  };
  const int64_t offset = count("offset");
  const int64_t limit = count("limit");
  int64_t total = 0;
  JSONValue::Array words;
  // Chinese words come before English ones. The store is oldest first, so walking it backwards
  // puts the newest first in each group.
  for (const bool english : {false, true}) {
    for (auto word = myWordStore.rbegin(); word != myWordStore.rend(); ++word) {
      if ((word->language == "en") != english || !matches(*word)) continue;
      // Every match raises the total, but only one page is returned: offset 2 and limit 2 give the
      // third and fourth match. Subtracting avoids an overflow of offset + limit.
      if (total >= offset && total - offset < limit) words.push_back(MyWordOps::json(*word));
      ++total;
    }
  }
  return JSONValue::Object{{"my_words", std::move(words)}, {"total", total}};
}

JSONValue FakeBackend::setReading(const std::string& operation, const JSONValue& request) {
  const JSONValue* named = request.member("word");
  const auto word = MyWordOps::word(named ? *named : JSONValue());
  // A word that can't be read matches nothing and ends as "not found".
  const auto found = std::find_if(myWordStore.begin(), myWordStore.end(),
                                  [&](const MyWord& one) { return word && sameWord(one, *word); });
  if (found == myWordStore.end()) return failed(operation, kNotFound);

  const std::vector<std::string> syllables = split(request.text("pinyin"));
  // Splitting and joining evens out the spaces, so readings can be compared as strings.
  const std::string reading = joined(syllables, " ");
  const auto isPinyin = [](char c) {
    return c == ' ' || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
  };
  const char* problem = nullptr;
  // Letters are checked before the count: "ni3" for "你好" is "not_pinyin", while "ni" is
  // "syllable_count".
  if (reading.empty() || !std::all_of(reading.begin(), reading.end(), isPinyin)) {
    problem = "not_pinyin";
  } else if (syllables.size() != mivora::utf8_length(found->text)) {
    problem = "syllable_count";
  }
  if (problem) return failed(operation, MyWordOps::errorReading, {{"problem", problem}});
  // Two entries with the same text and reading would be one word twice. The word itself is
  // compared too, so the reading it already has is refused as well.
  for (const MyWord& other : myWordStore) {
    if (other.language == "zh" && other.text == found->text && other.syllables == reading) {
      return failed(operation, MyWordOps::errorReadingKnown);
    }
  }
  found->syllables = reading;
  // The reading now comes from the request and is no longer a guess.
  found->guessed = false;
  countMyWords();
  return done(operation);
}

void FakeBackend::setMyWords(std::vector<MyWord> words) {
  myWordStore = std::move(words);
  // The lists show counts taken from the words, so code that changes the store has to count again.
  countMyWords();
}

// Own words are shown as a list for each language, before all others.
void FakeBackend::countMyWords() {
  // Each list is put at the front, so "zh", which comes second, ends up before "en".
  for (const char* language : {"en", "zh"}) {
    WordListInfo list;
    list.id = std::string("my-") + language;
    list.format = "manual";
    list.language = language;
    list.importedAt = "2026-12-08 09:00";
    list.read = list.added =
        std::count_if(myWordStore.begin(), myWordStore.end(),
                      [&](const MyWord& word) { return word.language == language; });
    const auto old = std::find_if(wordListStore.begin(), wordListStore.end(),
                                  [&](const WordListInfo& one) { return one.id == list.id; });
    if (old != wordListStore.end()) {
      // The list is built anew, and only its switch is carried over. It has to be read before the
      // old entry is erased.
      list.enabled = old->enabled;
      wordListStore.erase(old);
    }
    // A language without words has no list. Its switch is lost with it, so a later list starts
    // with the default.
    if (list.read > 0) wordListStore.insert(wordListStore.begin(), list);
  }
}

}  // namespace kolva::settings
