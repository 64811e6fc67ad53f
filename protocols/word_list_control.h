#pragma once

// Word lists and the user's own words through the control channel: JSON documents of
// the types wordListRequest and wordListResult. Members that an operation doesn't need
// may be missing.

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "formats/word_list_info.h"

namespace mivora {

inline constexpr uint64_t kMaxWordsPage = 200;

enum class WordListOperation : int32_t {
  none = 0,
  list = 1,
  preview = 2,
  import = 3,
  set_enabled = 4,
  remove = 5,
  guessed = 6,
  preview_words = 7,
  add_words = 8,
  query_words = 9,
  set_reading = 10,
  remove_words = 11,
};

// One of the user's own words.
struct MyWordInfo {
  std::string language;  // "zh" or "en"
  std::string text;
  std::string syllables;
  std::string wubi;
  bool guessed = false;
};

struct WordListControlRequest {
  WordListOperation operation = WordListOperation::none;
  std::string path;   // preview, import
  std::string id;     // set_enabled, remove, guessed
  std::string text;   // preview_words, add_words
  std::string query;  // query_words, as the next two
  uint64_t offset = 0;
  uint64_t limit = 0;
  MyWordInfo word;     // set_reading, as the next
  std::string pinyin;  // its new reading
  bool enabled = true;
  std::vector<MyWordInfo> words;  // remove_words
};

// What became of one line that the user typed.
struct MyWordLineInfo {
  uint32_t line = 0;
  std::string text;
  std::string language;
  std::string status;
  std::string problem;
  std::string syllables;
  std::string wubi;
  std::string code;
  bool guessed = false;
  bool pinyin_known = false;
  bool wubi_known = false;
};

struct WordListControlResult {
  WordListOperation operation = WordListOperation::none;
  bool succeeded = false;
  uint32_t error_code = 0;  // as `wire_errno` counts, or the service's own
  std::vector<WordListInfo> lists;
  WordListInfo list;                                              // of preview and import
  std::vector<std::pair<std::string, std::string>> sample_words;  // text and reading
  std::string existing_name;
  std::vector<MyWordLineInfo> lines;
  std::vector<MyWordInfo> my_words;  // of query_words, as the next
  uint64_t total = 0;
  std::string problem;
};

bool decode_word_list_request(const std::string& text, WordListControlRequest* request);
bool encode_word_list_request(const WordListControlRequest& request, std::string* text);
bool decode_word_list_result(const std::string& text, WordListControlResult* result);
// A page of own words ends early when no frame holds all of it.
bool encode_word_list_result(const WordListControlResult& result, std::string* text);

}  // namespace mivora
