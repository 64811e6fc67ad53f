/*
 * Sends word-list operations to the input method as JSON and turns its answers into typed values
 * or a WordListFailure. The methods at the end build a request and name a reader; askPath and
 * askID check the argument before anything is sent, and ask passes the request to wordListRequest
 * and runs the reader on the answer. A failure can thus come from the argument, the channel, a
 * refusal in the answer or an answer of the wrong shape.
 */
#include "KolvaSettings/logic/channel/word_list_requests.h"

#include <algorithm>

#include "KolvaSettings/logic/channel/answer_head.h"
#include "KolvaSettings/logic/settings/settings_backend.h"
#include "KolvaSettings/logic/state/answer_reader.h"
#include "platform/ascii.h"

namespace kolva::settings {
namespace {

using Lists = std::vector<WordListInfo>;
using Readings = std::vector<GuessedReading>;
template <typename T>
using Answer = Result<T, WordListFailure>;

WordListInfo readInfo(const JSONValue& value) {
  if (!value.isObject()) malformed("a list is not an object");
  WordListInfo info;
  info.id = readText(value, "id");
  info.name = readText(value, "name");
  info.fileName = readText(value, "file_name");
  info.format = readText(value, "format");
  info.language = readText(value, "language");
  info.importedAt = readText(value, "imported_at");
  info.enabled = readBool(value, "enabled", true);
  info.read = readCount(value, "read");
  info.added = readCount(value, "added");
  info.existing = readCount(value, "existing");
  info.invalid = readCount(value, "invalid");
  info.pinyin = readCount(value, "pinyin");
  info.wubi = readCount(value, "wubi");
  info.guessed = readCount(value, "guessed");
  return info;
}

Lists readLists(const JSONValue& answer) {
  Lists lists;
  for (const JSONValue& list : readArray(answer, "lists")) lists.push_back(readInfo(list));
  return lists;
}

// Without "list" an empty object is read, so the field readers decide what a missing value means,
// not the object check in readInfo.
WordListInfo readPreview(const JSONValue& answer) {
  const JSONValue* list = answer.member("list");
  return readInfo(list ? *list : JSONValue::Object{});
}

Readings readReadings(const JSONValue& answer) {
  Readings readings;
  for (const JSONValue& word : readArray(answer, "words")) {
    const JSONValue::Array* pair = word.arrayValue();
    // Both items have to be strings: they are dereferenced below without another check, which
    // relies on malformed not returning.
    if (!pair || pair->size() != 2 || !(*pair)[0].stringValue() || !(*pair)[1].stringValue()) {
      malformed("a word is not [text, pinyin]");
    }
    readings.push_back({*(*pair)[0].stringValue(), *(*pair)[1].stringValue()});
  }
  return readings;
}

// Failures of wordListRequest pass through unchanged; a reader's complaint becomes a SettingsError
// by way of readAnswer. The requester is kept as a bare pointer across the wait, so it has to
// outlive the task.
template <typename T>
Task<Answer<T>> ask(ControlRequester* requester, JSONValue::Object request,
                    T (*read)(const JSONValue&)) {
  auto asking = requester->wordListRequest(std::move(request));
  const auto answer = co_await asking;
  if (!answer) co_return answer.error();
  const Result<T> result = readAnswer([&] { return read(*answer); });
  if (!result) co_return WordListFailure{result.error()};
  co_return *result;
}

template <typename T>
Task<Answer<T>> askPath(ControlRequester* requester, const char* operation, std::string path,
                        T (*read)(const JSONValue&)) {
  // This is no coroutine, so the path is checked during the call, and a refused one yields a
  // finished task without a request.
  if (auto error = refusedPath(path)) return finished_task(Answer<T>(WordListFailure{*error}));
  return ask(requester, {{"operation", operation}, {"path", path}}, read);
}

template <typename T>
Task<Answer<T>> askID(ControlRequester* requester, JSONValue::Object request, std::string id,
                      T (*read)(const JSONValue&)) {
  // The length counts bytes: 1 to 64 pass, while an empty id or one of 65 bytes is answered here
  // with wire::Invalid.
  if (id.empty() || id.size() > WordListOps::maxIDBytes) {
    return finished_task(Answer<T>(WordListFailure{SettingsError::errnoCode(wire::Invalid)}));
  }
  request.emplace("id", std::move(id));
  return ask(requester, std::move(request), read);
}

}  // namespace

bool WordListOps::extensionSupported(std::string_view fileName) {
  const std::string name = platform::ascii_lower(std::string(fileName));
  return std::any_of(extensions.begin(), extensions.end(), [&](std::string_view extension) {
    // The dot is part of the match: "Words.TXT" is lowered and ends with ".txt", but a file called
    // just "txt" isn't supported.
    return name.ends_with("." + std::string(extension));
  });
}

// The request is taken by value because its "operation" is needed again after the wait.
Task<Answer<JSONValue>> ControlRequester::wordListRequest(JSONValue request) {
  auto asking = requestJSON(ControlRequestKind::wordList, request);
  const auto answer = co_await asking;
  if (!answer) co_return WordListFailure{answer.error()};
  // Three outcomes: the code can't be read, which is an error; there is none, and the answer
  // itself is returned; or there is one, and it becomes a refusal.
  const auto code = readAnswer([&] { return refusalCode(*answer, request.text("operation")); });
  if (!code) co_return WordListFailure{code.error()};
  if (!*code) co_return *answer;
  const JSONValue* list = answer->member("list");
  co_return WordListFailure{WordListRefusal{**code, answer->text("existing_name"),
                                            list ? list->text("language") : "",
                                            answer->text("problem")}};
}

Task<Answer<Lists>> ControlRequester::wordLists() {
  return ask(this, {{"operation", "list"}}, readLists);
}
Task<Answer<WordListInfo>> ControlRequester::previewWordList(std::string path) {
  return askPath(this, "preview", std::move(path), readPreview);
}
// The answer is read as the lists, as for wordLists, so the caller needs no second request.
// Switching and removing a list work the same way.
Task<Answer<Lists>> ControlRequester::importWordList(std::string path) {
  return askPath(this, "import", std::move(path), readLists);
}
Task<Answer<Lists>> ControlRequester::setWordList(std::string id, bool enabled) {
  return askID(this, {{"operation", "set_enabled"}, {"enabled", enabled}}, std::move(id),
               readLists);
}
Task<Answer<Lists>> ControlRequester::removeWordList(std::string id) {
  return askID(this, {{"operation", "remove"}}, std::move(id), readLists);
}
Task<Answer<Readings>> ControlRequester::guessedReadings(std::string id) {
  return askID(this, {{"operation", "guessed"}}, std::move(id), readReadings);
}

}  // namespace kolva::settings
