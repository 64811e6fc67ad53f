/*
 * Turns calls about the user's words into JSON requests and reads the answers. Arguments outside
 * the limits are refused before anything is sent, as a task that has already finished, so callers
 * wait for both kinds alike. Line and page requests pass through ask(), which reads the answer
 * into structs, while setReading() and removeWords() hand the JSON answer on as it is.
 */
#include "KolvaSettings/logic/words/my_words_requests.h"

#include <algorithm>
#include <utility>

#include "KolvaSettings/logic/state/answer_reader.h"

namespace kolva::settings::MyWordRequests {
namespace {

using Lines = std::vector<MyWordLine>;
template <typename T>
using Answer = Result<T, WordListFailure>;

template <typename T>
std::vector<T> readAll(const JSONValue& answer, const char* key,
                       Result<T> (*read)(const JSONValue&)) {
  std::vector<T> all;
  for (const JSONValue& value : readArray(answer, key)) {
    const Result<T> one = read(value);
    // Must run inside readAnswer(), as ask() does it, which makes a Result of the thrown error.
    // One unreadable element thus rejects the whole answer, not just itself.
    if (!one) throw one.error();
    all.push_back(*one);
  }
  return all;
}

Lines readLines(const JSONValue& answer) { return readAll(answer, "lines", MyWordOps::line); }

MyWordsPage readPage(const JSONValue& answer) {
  return {readAll(answer, "my_words", MyWordOps::word), readCount(answer, "total")};
}

template <typename T>
Asked<T> refuse() {
  return finished_task(Answer<T>(WordListFailure{SettingsError::errnoCode(wire::Invalid)}));
}

template <typename T>
Asked<T> ask(ControlRequester* requester, JSONValue request, T (*read)(const JSONValue&)) {
  auto asking = requester->wordListRequest(std::move(request));
  const auto answer = co_await asking;
  // Failures of the request pass through unchanged, so callers can still look at the refusal code.
  // An answer that cannot be read is wrapped as a WordListFailure below.
  if (!answer) co_return answer.error();
  const Result<T> result = readAnswer([&] { return read(*answer); });
  if (!result) co_return WordListFailure{result.error()};
  co_return *result;
}

Asked<Lines> askLines(ControlRequester* requester, const char* operation, std::string text) {
  // Checks the bytes but not the number of lines; AddWordsController::preview() and
  // MyWordsFile::boxes() keep to maxLines themselves.
  if (text.empty() || text.size() > MyWordOps::maxTextBytes) return refuse<Lines>();
  return ask(requester, JSONValue::Object{{"operation", operation}, {"text", std::move(text)}},
             readLines);
}

}  // namespace

Asked<Lines> previewWords(ControlRequester& requester, std::string text) {
  return askLines(&requester, "preview_words", std::move(text));
}

Asked<Lines> addWords(ControlRequester& requester, std::string text) {
  return askLines(&requester, "add_words", std::move(text));
}

Asked<MyWordsPage> queryWords(ControlRequester& requester, std::string query, int64_t offset,
                              int64_t limit) {
  // An empty query is let through. An offset beyond the total is not refused either;
  // EditWordsController::load() deals with that from the answer's total.
  if (query.size() > MyWordOps::maxWordBytes || offset < 0 || limit < 1 ||
      limit > MyWordOps::maxPage) {
    return refuse<MyWordsPage>();
  }
  return ask(&requester,
             JSONValue::Object{{"operation", "query_words"},
                               {"query", std::move(query)},
                               {"offset", offset},
                               {"limit", limit}},
             readPage);
}

Asked<JSONValue> setReading(ControlRequester& requester, MyWord word, std::string pinyin) {
  // The word must be a valid Chinese one, and an empty reading is refused, so this cannot be used
  // to clear a reading.
  if (!MyWordOps::valid(word) || word.language != "zh" || pinyin.empty() ||
      pinyin.size() > MyWordOps::maxReadingBytes) {
    return refuse<JSONValue>();
  }
  return requester.wordListRequest(JSONValue::Object{{"operation", "set_reading"},
                                                     {"word", MyWordOps::json(word)},
                                                     {"pinyin", std::move(pinyin)}});
}

Asked<JSONValue> removeWords(ControlRequester& requester, std::vector<MyWord> words) {
  // All or nothing: a single invalid word, or 201 words, refuses the request and removes none.
  if (words.empty() || words.size() > MyWordOps::maxPage ||
      !std::all_of(words.begin(), words.end(), MyWordOps::valid)) {
    return refuse<JSONValue>();
  }
  JSONValue::Array removed;
  // Words are sent with their text and readings, not as positions in a list, so the request does
  // not depend on the page that was shown.
  for (const MyWord& word : words) removed.push_back(MyWordOps::json(word));
  return requester.wordListRequest(
      JSONValue::Object{{"operation", "remove_words"}, {"words", std::move(removed)}});
}

}  // namespace kolva::settings::MyWordRequests
