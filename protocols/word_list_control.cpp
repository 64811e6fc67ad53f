/*
 * Turns word list requests and results into JSON texts and back, with a writing and a reading
 * function for words, lists and typed lines. Requests are strict: both directions ask
 * valid_request. Results are lenient: operation, success and error code must be readable, and the
 * rest is taken where it fits. When a result can't be written whole, only a page of the user's
 * words is shortened and tried again. Decoders fill a local value first, so a failed call leaves
 * the caller's untouched.
 */
#include "protocols/word_list_control.h"

#include <algorithm>

#include "protocols/control_json.h"

namespace mivora {
namespace {

using control_json::json;
using control_json::Reader;
using Operation = WordListOperation;

constexpr size_t kLongestPath = 32768;
constexpr size_t kLongestId = 64;
constexpr size_t kLongestText = 32768;
// The limits count bytes, not characters: 256 bytes hold 85 Chinese characters of three bytes
// each.
constexpr size_t kLongestWord = 256;
constexpr size_t kLongestReading = 1024;  // a long word of the store has one of many bytes
constexpr size_t kLongestWubi = 16;

// The first name belongs to the value 1 and the last to 11, so a new operation needs its name at
// the same place here as in the enum, and the count below raised.
constexpr const char* kOperationNames[] = {
    "list",          "preview",   "import",      "set_enabled", "remove",      "guessed",
    "preview_words", "add_words", "query_words", "set_reading", "remove_words"};
constexpr control_json::Names<1, 11> kOperations(kOperationNames);

// The reading and the wubi code may be empty, since a word needn't have both; an empty text or a
// language other than these two is refused.
bool valid_word(const MyWordInfo& word) {
  return !word.text.empty() && word.text.size() <= kLongestWord &&
         word.syllables.size() <= kLongestReading && word.wubi.size() <= kLongestWubi &&
         (word.language == "zh" || word.language == "en");
}

// Asks for the members without which an operation has nothing to work on. Lengths are left to
// valid_request. The value none leaves the switch and is refused, as would be a number outside the
// enum.
bool has_what_it_needs(const WordListControlRequest& request) {
  switch (request.operation) {
    case Operation::list:
      return true;
    case Operation::preview:
    case Operation::import:
      return !request.path.empty();
    case Operation::set_enabled:
    case Operation::remove:
    case Operation::guessed:
      return !request.id.empty();
    case Operation::preview_words:
    case Operation::add_words:
      return !request.text.empty();
    case Operation::query_words:
      // The limit is 0 by default, so a query that leaves it out is refused.
      return request.limit >= 1 && request.limit <= kMaxWordsPage;
    case Operation::set_reading:
      // An English word is refused here even when it is well formed.
      return valid_word(request.word) && request.word.language == "zh" && !request.pinyin.empty();
    case Operation::remove_words:
      return !request.words.empty() &&
             std::all_of(request.words.begin(), request.words.end(), valid_word);
    case Operation::none:
      break;
  }
  return false;
}

// Lengths are checked whether or not the operation uses the member: a request to list fails when
// it carries an id of 65 bytes.
bool valid_request(const WordListControlRequest& request) {
  return request.path.size() <= kLongestPath && request.id.size() <= kLongestId &&
         request.text.size() <= kLongestText && request.query.size() <= kLongestWord &&
         request.pinyin.size() <= kLongestReading && request.words.size() <= kMaxWordsPage &&
         has_what_it_needs(request);
}

// Leaves out empty members and a false flag. In parse_word what is missing keeps its default, so
// the word comes back the same.
json word_json(const MyWordInfo& word) {
  json item = {{"language", word.language}, {"text", word.text}};
  if (!word.syllables.empty()) item["syllables"] = word.syllables;
  if (!word.wubi.empty()) item["wubi"] = word.wubi;
  if (word.guessed) item["guessed"] = true;
  return item;
}

// Nothing is required here: a word without text or language gets through with empty strings, and
// valid_word refuses it later in the requests that depend on it.
void parse_word(Reader& reader, MyWordInfo* word) {
  reader.optional_text("language", &word->language);
  reader.optional_text("text", &word->text);
  reader.optional_text("syllables", &word->syllables);
  reader.optional_text("wubi", &word->wubi);
  reader.optional_flag("guessed", &word->guessed);
}

// The file name isn't among these; result_json adds it for the single list of a preview or import.
// Unlike the flag of a word, guessed is a number here.
json info_json(const WordListInfo& info) {
  return {{"id", info.id},
          {"name", info.name},
          {"format", info.format},
          {"language", info.language},
          {"imported_at", info.imported_at},
          {"enabled", info.enabled},
          {"read", info.read},
          {"added", info.added},
          {"existing", info.existing},
          {"invalid", info.invalid},
          {"pinyin", info.pinyin},
          {"wubi", info.wubi},
          {"guessed", info.guessed}};
}

// Serves both the array of lists and the single list. The file name stays empty for the former, as
// result_json doesn't send it there.
void parse_info(Reader& reader, WordListInfo* info) {
  reader.optional_text("id", &info->id);
  reader.optional_text("name", &info->name);
  reader.optional_text("file_name", &info->file_name);
  reader.optional_text("format", &info->format);
  reader.optional_text("language", &info->language);
  reader.optional_text("imported_at", &info->imported_at);
  reader.optional_flag("enabled", &info->enabled);
  reader.optional_number("read", &info->read);
  reader.optional_number("added", &info->added);
  reader.optional_number("existing", &info->existing);
  reader.optional_number("invalid", &info->invalid);
  reader.optional_number("pinyin", &info->pinyin);
  reader.optional_number("wubi", &info->wubi);
  reader.optional_number("guessed", &info->guessed);
}

// The first four members are sent for each line, the others only when they say something. A name
// changed here must change in parse_line too: members are optional there, so a mismatch would show
// up as a default value and not as an error.
json line_json(const MyWordLineInfo& line) {
  json item = {{"line", line.line},
               {"text", line.text},
               {"language", line.language},
               {"status", line.status}};
  if (!line.problem.empty()) item["problem"] = line.problem;
  if (!line.syllables.empty()) item["syllables"] = line.syllables;
  if (!line.wubi.empty()) item["wubi"] = line.wubi;
  if (!line.code.empty()) item["code"] = line.code;
  if (line.guessed) item["guessed"] = true;
  if (line.pinyin_known) item["pinyin_known"] = true;
  if (line.wubi_known) item["wubi_known"] = true;
  return item;
}

void parse_line(Reader& reader, MyWordLineInfo* line) {
  reader.optional_number("line", &line->line);
  reader.optional_text("text", &line->text);
  reader.optional_text("language", &line->language);
  reader.optional_text("status", &line->status);
  reader.optional_text("problem", &line->problem);
  reader.optional_text("syllables", &line->syllables);
  reader.optional_text("wubi", &line->wubi);
  reader.optional_text("code", &line->code);
  reader.optional_flag("guessed", &line->guessed);
  reader.optional_flag("pinyin_known", &line->pinyin_known);
  reader.optional_flag("wubi_known", &line->wubi_known);
}

// The objects of an array that may be missing.
template <typename Item, typename ParseItem>
void parse_items(const Reader& reader, const char* key, std::vector<Item>* out,
                 ParseItem parse_item) {
  // A missing key, or one that holds no array, adds nothing and is no error.
  const json* items = reader.find(key);
  if (!items || !items->is_array()) return;
  for (const json& item : *items) {
    // A skipped item leaves no gap: of three items with a number in the middle, two are stored.
    if (!item.is_object()) continue;
    Reader member(item);
    // The element is added first and filled in place, so it stays in the vector with its defaults
    // even if a member can't be read.
    parse_item(member, &out->emplace_back());
  }
}

// A sample is an array of exactly two strings, the text and then its reading; anything else is
// passed over without failing the result.
void parse_samples(const Reader& reader,
                   std::vector<std::pair<std::string, std::string>>* samples) {
  const json* items = reader.find("words");
  if (!items || !items->is_array()) return;
  for (const json& item : *items) {
    if (item.is_array() && item.size() == 2 && item[0].is_string() && item[1].is_string()) {
      samples->emplace_back(item[0], item[1]);
    }
  }
}

// The array of lists is there even when empty. Samples, lines, the existing name and the problem
// appear only when there are some, and the single list, the page of words and the total depend on
// the operation.
json result_json(const WordListControlResult& result) {
  json document = {{"operation", kOperations.of(result.operation)},
                   {"succeeded", result.succeeded},
                   {"error_code", result.error_code},
                   {"lists", json::array()}};
  for (const WordListInfo& info : result.lists) document["lists"].push_back(info_json(info));
  if (result.operation == Operation::preview || result.operation == Operation::import) {
    document["list"] = info_json(result.list);
    document["list"]["file_name"] = result.list.file_name;
  }
  if (!result.existing_name.empty()) document["existing_name"] = result.existing_name;
  for (const auto& [text, reading] : result.sample_words) {
    // The first push_back turns the new null member into an array, so without samples there is no
    // member at all.
    document["words"].push_back(json::array({text, reading}));
  }
  for (const MyWordLineInfo& line : result.lines) document["lines"].push_back(line_json(line));
  if (result.operation == Operation::query_words) {
    // Made an array before the loop, so that a page without words is sent as an empty array and
    // not left out.
    json& words = document["my_words"] = json::array();
    for (const MyWordInfo& word : result.my_words) words.push_back(word_json(word));
    document["total"] = result.total;
  }
  if (!result.problem.empty()) document["problem"] = result.problem;
  return document;
}

}  // namespace

bool decode_word_list_request(const std::string& text, WordListControlRequest* request) {
  json document;
  if (!request || !control_json::parse(text, &document)) return false;
  WordListControlRequest read;
  Reader reader(document);
  std::string operation;
  reader.text("operation", &operation);
  reader.require(kOperations.parse(operation, &read.operation));
  reader.optional_text("path", &read.path);
  reader.optional_text("id", &read.id);
  reader.optional_text("text", &read.text);
  reader.optional_text("query", &read.query);
  reader.optional_text("pinyin", &read.pinyin);
  reader.optional_flag("enabled", &read.enabled);
  reader.optional_number("offset", &read.offset);
  reader.optional_number("limit", &read.limit);
  // A value that is no object is ignored here; for set_reading the word then stays empty and
  // valid_request refuses it.
  if (const json* word = reader.find("word"); word && word->is_object()) {
    Reader member(*word);
    parse_word(member, &read.word);
    // The nested reader keeps its own state, so its failure has to be handed to the outer one,
    // which decides below.
    reader.require(member.ok());
  }
  if (const json* words = reader.find("words"); words && words->is_array()) {
    reader.require(words->size() <= kMaxWordsPage);
    for (const json& word : *words) {
      Reader member(word);
      parse_word(member, &read.words.emplace_back());
      reader.require(member.ok());
    }
  }
  // What was missing has its default by now, and valid_request tells whether the operation can do
  // without it.
  if (!reader.ok() || !valid_request(read)) return false;
  *request = std::move(read);
  return true;
}

bool encode_word_list_request(const WordListControlRequest& request, std::string* text) {
  if (!text) return false;
  text->clear();
  if (!valid_request(request)) return false;
  json document = {{"operation", kOperations.of(request.operation)}};
  // Only what the operation uses is sent; other members that the caller has set are dropped
  // without a word.
  switch (request.operation) {
    case Operation::preview:
    case Operation::import:
      document["path"] = request.path;
      break;
    case Operation::set_enabled:
      document["enabled"] = request.enabled;
      // The id is needed as well, and is written by the next case.
      [[fallthrough]];
    case Operation::remove:
    case Operation::guessed:
      document["id"] = request.id;
      break;
    case Operation::preview_words:
    case Operation::add_words:
      document["text"] = request.text;
      break;
    case Operation::query_words:
      document["query"] = request.query;
      document["offset"] = request.offset;
      document["limit"] = request.limit;
      break;
    case Operation::set_reading:
      document["word"] = word_json(request.word);
      document["pinyin"] = request.pinyin;
      break;
    case Operation::remove_words:
      // The check above has made sure of at least one word, so the array comes into being.
      for (const MyWordInfo& word : request.words) document["words"].push_back(word_json(word));
      break;
    case Operation::none:
    case Operation::list:
      break;
  }
  return control_json::write(document, text);
}

bool decode_word_list_result(const std::string& text, WordListControlResult* result) {
  json document;
  if (!result || !control_json::parse(text, &document)) return false;
  WordListControlResult read;
  Reader reader(document);
  std::string operation;
  reader.text("operation", &operation);
  reader.require(kOperations.parse(operation, &read.operation));
  reader.flag("succeeded", &read.succeeded);
  reader.number("error_code", &read.error_code);
  // The reader isn't asked again after this, so an unreadable detail no longer fails the result.
  if (!reader.ok()) return false;

  // What else comes is taken as far as it can be read.
  parse_items(reader, "lists", &read.lists, parse_info);
  parse_items(reader, "lines", &read.lines, parse_line);
  parse_items(reader, "my_words", &read.my_words, parse_word);
  parse_samples(reader, &read.sample_words);
  if (const json* list = reader.find("list"); list && list->is_object()) {
    Reader member(*list);
    parse_info(member, &read.list);
  }
  reader.optional_text("existing_name", &read.existing_name);
  reader.optional_text("problem", &read.problem);
  reader.optional_number("total", &read.total);
  *result = std::move(read);
  return true;
}

bool encode_word_list_result(const WordListControlResult& result, std::string* text) {
  if (!text || !kOperations.of(result.operation)) return false;
  if (control_json::write(result_json(result), text)) return true;
  // A copy, because the caller's result must not change; it is made only once the whole one
  // couldn't be written.
  WordListControlResult shorter = result;
  // Each round keeps the first three quarters, rounded down: 200, 150, 112, 84 and so on. Two
  // words become one, where the loop ends, so it can't run forever. The total keeps its value and
  // may exceed the number of words sent. Other operations skip the loop and fail at once.
  while (result.operation == Operation::query_words && shorter.my_words.size() > 1) {
    shorter.my_words.resize(shorter.my_words.size() * 3 / 4);
    if (control_json::write(result_json(shorter), text)) return true;
  }
  return false;
}

}  // namespace mivora
