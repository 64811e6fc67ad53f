// Compiles the text tables of resources/ into the files of the data folder:
//
//   make_resources pinyin STEM WORDS... RUNS   the pinyin dictionary and its indexes
//   make_resources wubi STEM TABLE...     the wubi dictionary and its index
//   make_resources spellings FOLDER       what to type for each syllable, in every layout
//   make_resources glossary TABLE PACK    what words mean in another language
//   make_resources manifest FOLDER        the list of the dictionary files, last

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <span>
#include <string>
#include <vector>

#include "platform/files.h"
#include "resources/make/dict_writer.h"
#include "resources/make/glossary_table.h"
#include "resources/make/manifest_writer.h"
#include "resources/make/spellings_writer.h"

namespace {

using namespace kolva::resources;

constexpr uint64_t kMaxTableSize = 256 << 20;

bool make_dictionary(bool write(const std::string&, std::vector<DictWord>), const std::string& stem,
                     std::span<const std::string> tables, std::string* error) {
  std::vector<DictWord> words;
  for (const std::string& table : tables) {
    std::string text;
    int problem = 0;
    if (!kolva::platform::read_file(table, kMaxTableSize, &text, &problem)) {
      *error = table + ": " + kolva::platform::error_text(problem);
      return false;
    }
    std::vector<DictWord> more;
    if (!read_word_table(text, &more, error)) {
      *error = table + ": " + *error;
      return false;
    }
    for (DictWord& word : more) word.is_run = tables.size() > 1 && &table == &tables.back();
    std::move(more.begin(), more.end(), std::back_inserter(words));
  }
  if (write(stem, std::move(words))) return true;
  *error = "cannot write " + stem;
  return false;
}

bool make(const std::vector<std::string>& arguments, std::string* error) {
  const std::string what = arguments.empty() ? "" : arguments[0];
  if (what == "pinyin" && arguments.size() > 2) {
    return make_dictionary(write_pinyin_dict, arguments[1], std::span(arguments).subspan(2), error);
  }
  if (what == "wubi" && arguments.size() > 2) {
    return make_dictionary(write_wubi_dict, arguments[1], std::span(arguments).subspan(2), error);
  }
  if (what == "spellings" && arguments.size() == 2) return write_spellings(arguments[1], error);
  if (what == "glossary" && arguments.size() == 3) {
    return write_glossary(arguments[1], arguments[2], error);
  }
  if (what == "manifest" && arguments.size() == 2) {
    return write_dictionary_manifest(arguments[1], error);
  }
  *error =
      "usage: make_resources pinyin STEM TABLE... | wubi STEM TABLE... | spellings FOLDER | "
      "glossary TABLE PACK | manifest FOLDER";
  return false;
}

}  // namespace

int main(int argc, char** argv) {
  std::string error;
  if (make({argv + 1, argv + argc}, &error)) return 0;
  std::fprintf(stderr, "make_resources: %s\n", error.c_str());
  return 1;
}
