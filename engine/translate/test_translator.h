/*
 * Gives tests a translator over a real dictionary file in a temporary folder and a spelling set
 * built in memory. A test calls `open` with its words, then `translate`, or `request` when it
 * wants to change the query first. `texts` reduces the answer to what a test usually compares.
 */
#pragma once

// For tests: a translator over a handful of words, which knows every syllable of
// full pinyin by its exact letters.

#include <gmock/gmock.h>

#include <string>
#include <tuple>
#include <vector>

#include "engine/dict/dict.h"
#include "engine/dict/reading.h"
#include "engine/schemes/spellings_trie.h"
#include "engine/spelling/pinyin_segmentor.h"
#include "engine/translate/pinyin_translator.h"
#include "platform/query_trace.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {

// Serializes the records and loads them from memory, so a test can choose its spellings without a
// resource file.
inline std::shared_ptr<const PinyinResourceSet> pinyin_of(std::vector<SpellingRecord> spellings) {
  return PinyinResourceSet::create_from_bytes("full_pinyin", PinyinSchemeKind::full_pinyin,
                                              serialize_spellings_trie(spellings), nullptr);
}

// Every syllable is spelled by itself; the kind of spelling keeps its default. Tests append their
// own shortened forms.
inline std::vector<SpellingRecord> exact_spellings() {
  std::vector<SpellingRecord> spellings;
  for (const std::string_view syllable : full_pinyin_syllables()) {
    spellings.push_back({std::string(syllable), std::string(syllable)});
  }
  return spellings;
}

inline std::vector<std::string> texts(const std::vector<CandidateEntry>& entries) {
  std::vector<std::string> all;
  for (const CandidateEntry& entry : entries) all.push_back(entry.candidate.text);
  return all;
}

class TranslatorTest : public testing::Test {
 protected:
  using Words = std::vector<std::tuple<std::string, std::string, int32_t>>;  // reading, text

  // The dictionary must be written before it is opened, and both it and the spellings are ready
  // before the translator gets them. It returns void because the fatal checks require that.
  void open(const Words& words, std::vector<SpellingRecord> spellings = exact_spellings()) {
    ASSERT_TRUE(kolva::resources::write_dict_file(folder_ / "x.dict.bin", words));
    ASSERT_TRUE(dict_.open_dict(folder_ / "x.dict.bin"));
    pinyin_ = pinyin_of(std::move(spellings));
    ASSERT_NE(pinyin_, nullptr);
    translator_.set_dict(&dict_);
    translator_.bind_pinyin(pinyin_, {});
  }

  // The request points to the trace and the budget of the fixture, so it must not outlive the
  // test.
  TranslationRequest request(const std::string& input, int32_t page_size = 5) {
    TranslationRequest request;
    request.input = input;
    request.page_size = page_size;
    request.trace = &trace_;
    request.budget = &budget_;
    return request;
  }
  TranslationResult translate(const std::string& input, int32_t page_size = 5) {
    return translator_.translate(request(input, page_size));
  }

  // Members are destroyed from the last to the first: the translator before the dictionary that it
  // points to, and the dictionary before the folder with its file.
  kolva::platform::TestFolder folder_;
  Dict dict_{UserDictKind::pinyin};
  std::shared_ptr<const PinyinResourceSet> pinyin_;
  PinyinTranslator translator_;
  QueryTrace trace_;
  QueryBudget budget_;
};

}  // namespace mivora
