// Backups and word lists, as the input method would answer about them.

#include <algorithm>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "platform/ascii.h"
#include "platform/encodings.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

constexpr int kNoFile = 2;
constexpr int kNoSuchOperation = 92;  // or no backup of ours
constexpr int kNotFound = 96;
constexpr uint64_t kMostBytes = 64u << 20;
constexpr const char* kGuessedReading = "a li";

// Success is derived from the code, so the two can't disagree.
JSONValue envelope(const std::string& operation, int64_t code, JSONValue::Object extra) {
  extra.emplace("operation", operation);
  extra.emplace("succeeded", code == 0);
  extra.emplace("error_code", code);
  return extra;
}

// Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole path is returned.
std::string lastComponent(const std::string& path) { return path.substr(path.rfind('/') + 1); }

JSONValue listJSON(const WordListInfo& list, bool withFileName) {
  JSONValue::Object object = {
      {"id", list.id},
      {"name", list.name},
      {"format", list.format},
      {"language", list.language},
      {"imported_at", list.importedAt},
      {"enabled", list.enabled},
      {"read", list.read},
      {"added", list.added},
      {"existing", list.existing},
      {"invalid", list.invalid},
      {"pinyin", list.pinyin},
      {"wubi", list.wubi},
      {"guessed", list.guessed},
  };
  // Only the list that is being previewed or imported shows its file name; the lists that done()
  // adds go without.
  if (withFileName) object.emplace("file_name", list.fileName);
  return object;
}

// Without empty lines. A line ends at any of the characters that end one anywhere.
std::vector<std::string> linesOf(const std::string& bytes) {
  // In UTF-16 each of these line ends is a single unit. A search for single bytes of UTF-8 would
  // also hit parts of other characters.
  std::u16string text = platform::utf8_to_utf16(bytes);
  std::vector<std::string> lines;
  for (size_t at = 0; at < text.size();) {
    // The last line may have no end; npos is then cut down to the size of the text.
    const size_t end = std::min(text.find_first_of(u"\n\v\f\r\u0085\u2028\u2029", at), text.size());
    // This also handles "\r\n": in "a\r\nb" the piece between the two characters is empty and is
    // dropped, which leaves "a" and "b".
    if (end > at) lines.push_back(platform::utf16_to_utf8(text.substr(at, end - at)));
    at = end + 1;
  }
  return lines;
}

struct ReadList {
  WordListInfo info;
  std::vector<GuessedReading> guessed;
};

// "~" marks a word without a reading, which the input method would guess.
std::optional<ReadList> readList(const std::string& path) {
  std::string bytes;
  if (!platform::read_file(path, kMostBytes, &bytes)) return {};
  const std::vector<std::string> lines = linesOf(bytes);
  // all_of is true for no lines at all, hence the check for an empty file. The language depends on
  // the bytes alone, not on the extension.
  const bool english =
      !lines.empty() && std::all_of(lines.begin(), lines.end(), [](const std::string& line) {
        return std::all_of(line.begin(), line.end(), [](char c) { return (c & 0x80) == 0; });
      });

  ReadList list;
  for (const std::string& line : lines) {
    // front() needs a line that isn't empty, which linesOf guarantees. "~你好" is kept as "你好" with
    // the fixed reading, and its line still counts among those read.
    if (line.front() == '~') list.guessed.push_back({line.substr(1), kGuessedReading});
  }
  WordListInfo& info = list.info;
  info.fileName = lastComponent(path);
  // Only the last extension goes: "a.b.txt" becomes "a.b". Without a dot the whole file name
  // stays.
  info.name = info.fileName.substr(0, info.fileName.rfind('.'));
  const std::string lower = platform::ascii_lower(info.fileName);
  if (lower.ends_with(".scel")) {
    info.format = "scel";
  } else if (lower.ends_with(".yaml") || lower.ends_with(".yml")) {
    info.format = "rime";
  } else {
    info.format = english ? "english_text" : "pinyin_text";
  }
  info.language = english ? "en" : "zh";
  // Every line counts as added, since nothing is compared with words that are already there.
  info.read = info.added = static_cast<int64_t>(lines.size());
  info.pinyin = english ? 0 : info.read;
  info.guessed = static_cast<int64_t>(list.guessed.size());
  return list;
}

}  // namespace

JSONValue FakeBackend::answer(ControlRequestKind kind, const JSONValue& request) {
  const std::string operation = request.text("operation");
  switch (kind) {
    case ControlRequestKind::lexicon:
      // Accepted without any effect.
      return envelope(operation, 0, {});
    case ControlRequestKind::userBackup: {
      const JSONValue* components = request.member("components");
      return backupAnswer(operation, request.text("path"),
                          components ? components->intValue().value_or(0) : 0);
    }
    case ControlRequestKind::wordList:
      return wordListAnswer(operation, request);
    case ControlRequestKind::plugin:
      return pluginAnswer(request);
  }
  return failed(operation, kNoSuchOperation);
}

JSONValue FakeBackend::failed(const std::string& operation, int64_t code, JSONValue::Object extra) {
  return envelope(operation, code, std::move(extra));
}

JSONValue FakeBackend::done(const std::string& operation, JSONValue::Object extra) const {
  JSONValue::Array lists;
  // The lists are read from the store at this point, so an operation has to make its changes
  // before it calls done().
  for (const WordListInfo& list : wordListStore) lists.push_back(listJSON(list, false));
  extra.emplace("lists", std::move(lists));
  return envelope(operation, 0, std::move(extra));
}

JSONValue FakeBackend::backupAnswer(const std::string& operation, const std::string& path,
                                    int64_t components) {
  if (operation == "export") {
    // The same summary goes into the file and into the answer, so a later "inspect" gives back
    // what "export" said. The size is that of the config, not of the file around it.
    const JSONValue summary = JSONValue::Object{
        {"format_version", 1},
        {"components", components},
        {"app_version", "0.0.0-fake"},
        {"created_at_utc", "2026-12-07T06:30:00Z"},
        {"entry_count", 1},
        {"total_size", config.serialized().size()},
    };
    const JSONValue file =
        JSONValue::Object{{"fake_backup", 1}, {"summary", summary}, {"config", config}};
    if (!platform::write_file_atomically(path, file.serialized()))
      return failed(operation, kNoFile);
    return envelope(operation, 0, {{"summary", summary}});
  }
  if (operation != "inspect" && operation != "import") return failed(operation, kNoSuchOperation);

  std::string bytes;
  if (!platform::read_file(path, kMostBytes, &bytes)) return failed(operation, kNoFile);
  // Bytes that aren't JSON end at the same check as JSON that isn't a backup.
  const JSONValue file = JSONValue::parsed(bytes).value_or(JSONValue());
  const JSONValue* marker = file.member("fake_backup");
  const JSONValue* summary = file.member("summary");
  const JSONValue* saved = file.member("config");
  if (!marker || *marker != JSONValue(1) || !summary || !saved) {
    return failed(operation, kNoSuchOperation);
  }
  if (operation == "inspect") return envelope(operation, 0, {{"summary", *summary}});
  // The backup is merged like a patch: settings that it doesn't name keep their present values.
  // Listeners hear of it as of any change from outside.
  pushExternalChange(MergePatch::apply(*saved, config));
  return envelope(operation, 0,
                  {{"summary", *summary}, {"imported_count", 1}, {"skipped_count", 0}});
}

JSONValue FakeBackend::wordListAnswer(const std::string& operation, const JSONValue& request) {
  if (operation == "list") return done(operation);
  if (operation == "preview" || operation == "import") {
    return importAnswer(operation, request.text("path"));
  }
  if (operation == "set_enabled" || operation == "remove" || operation == "guessed") {
    const std::string id = request.text("id");
    const auto list = std::find_if(wordListStore.begin(), wordListStore.end(),
                                   [&](const WordListInfo& one) { return one.id == id; });
    // The operations below may use the iterator freely, as an unknown id ends here.
    if (list == wordListStore.end()) return failed(operation, kNotFound);
    if (operation == "set_enabled") {
      const JSONValue* enabled = request.member("enabled");
      // A missing flag, or one that isn't a boolean, switches the list on.
      list->enabled = enabled ? enabled->boolValue().value_or(true) : true;
    } else if (operation == "remove") {
      wordListStore.erase(list);
      // Removing the list "my-zh" also removes all own words in "zh"; ids of imported lists match
      // no word. The id is a copy from the request, so it outlives the erased list.
      std::erase_if(myWordStore, [&](const MyWord& word) { return "my-" + word.language == id; });
    } else {
      JSONValue::Array words;
      for (const GuessedReading& word : guessed_[id]) {
        words.push_back(JSONValue::strings({word.text, word.pinyin}));
      }
      return done(operation, {{"words", std::move(words)}});
    }
    return done(operation);
  }
  // What isn't known here may still be an operation on own words, and those refuse the rest.
  return myWordsAnswer(operation, request);
}

JSONValue FakeBackend::importAnswer(const std::string& operation, const std::string& path) {
  // Checked before the file is read, so a wrong extension is reported even if the file doesn't
  // exist.
  if (!WordListOps::extensionSupported(lastComponent(path))) {
    return failed(operation, WordListOps::errorExtension);
  }
  auto list = readList(path);
  if (!list) return failed(operation, kNoFile);
  WordListInfo& info = list->info;
  if (info.read == 0) {
    return failed(operation, WordListOps::errorNoWords, {{"list", listJSON(info, true)}});
  }
  for (const WordListInfo& known : wordListStore) {
    // Only the file name counts, neither folder nor contents: "a/w.txt" and "b/w.txt" clash. A
    // preview is refused in the same way, before anything is imported.
    if (known.fileName == info.fileName) {
      return failed(operation, WordListOps::errorDuplicate, {{"existing_name", known.name}});
    }
  }
  if (operation == "import") {
    // A preview keeps no id and leaves the store alone. The number only goes up, so after "list-1"
    // is removed the next import is "list-2" and can't inherit its guessed readings.
    info.id = "list-" + std::to_string(++nextListNumber_);
    info.importedAt = "2026-12-07 14:30";
    wordListStore.push_back(info);
    guessed_[info.id] = list->guessed;
  }
  return done(operation, {{"list", listJSON(info, true)}});
}

}  // namespace kolva::settings
