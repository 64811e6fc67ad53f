#pragma once

// The words of the user's imported word lists, searched beside the entries of a
// system dictionary.
//
// Built whole and never changed: any thread may look up. Results point into the
// lexicon and live as long as the caller holds it. A lookup of the wrong kind
// (pinyin in a wubi lexicon, or the reverse) finds nothing.

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/dict/extension_word.h"
#include "engine/dict/word_keys.h"

namespace mivora {

class ExtensionLexicon {
 public:
  struct Word : SpokenWord {  // for wubi only text and weight
    std::string code;         // the reading "ni:hao", or the wubi code
    uint32_t id_offset = 0;   // its syllable ids in `ids_`
    uint32_t id_count = 0;
  };
  using Words = std::vector<const Word*>;

  // A syllable's id is its place in `syllabary`; words with other syllables are
  // left out. `switched_off` are the texts of word lists that are switched off.
  static std::shared_ptr<const ExtensionLexicon> build_pinyin(
      std::vector<ExtensionWord> words, const std::vector<std::string>& syllabary,
      std::vector<std::string> switched_off);
  static std::shared_ptr<const ExtensionLexicon> build_wubi(std::vector<ExtensionWord> words,
                                                            std::vector<std::string> switched_off);

  // Pinyin, by syllables.
  bool has_prefix(std::span<const uint32_t> ids) const;
  // In the order of their ids, then by falling weight.
  Words match_ids(std::span<const uint32_t> ids, bool exact, size_t limit) const;
  Words match_syllables(std::string_view reading) const;

  // Pinyin, by typed letters, which may shorten syllables. Best first.
  std::vector<Candidate> lookup_key(std::string_view key, int limit, int32_t min_score) const;

  // Wubi: the code itself first, then shorter codes, then heavier words.
  Words match_code_prefix(std::string_view prefix, size_t limit) const;

  bool contains(std::string_view text, std::string_view code) const;
  bool switched_off(const std::string& text) const { return switched_off_.contains(text); }

 private:
  struct Key {
    uint32_t offset;  // in `key_text_`
    uint32_t length;
    uint32_t word;
  };
  struct Scored {
    uint32_t word;
    int32_t score;
  };

  ExtensionLexicon(const std::vector<std::string>& syllabary, std::vector<std::string> switched_off)
      : scorer_(syllabary), switched_off_(switched_off.begin(), switched_off.end()) {}

  std::span<const uint32_t> ids_of(const Word& word) const {
    return {ids_.data() + word.id_offset, word.id_count};
  }
  std::string_view text_of(const Key& key) const {
    return std::string_view(key_text_).substr(key.offset, key.length);
  }
  void index_keys();

  bool pinyin_ = false;
  std::vector<Word> words_;  // pinyin by ids, wubi by code; then by falling weight
  std::vector<uint32_t> ids_;
  std::vector<uint32_t> by_reading_;
  std::vector<uint32_t> by_letters_;
  KeyScorer scorer_;
  std::string key_text_;
  std::vector<Key> keys_;                                           // sorted by their text
  std::unordered_map<std::string, std::vector<Scored>> by_prefix_;  // one to four letters
  std::unordered_set<std::string> switched_off_;
};

}  // namespace mivora
