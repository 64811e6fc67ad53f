#pragma once

// Reads letters typed as pinyin as a row of Chinese and English words, so that
// "woxihuanapple" can be 我喜欢apple. Nothing is kept between two calls.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace mivora {

class Dict;
class EnglishLexicon;
class PinyinResourceSet;

struct EnglishLaneOptions {
  double sentence_weight = 0.01;  // of English words against Chinese ones
  size_t max_paths = 4;
  uint32_t deadline_ms = 8;  // 0: none
  bool shuangpin = false;
  bool spaced = false;  // English words keep their spaces and get some around them
};

// One reading of the whole input, with at least one English word.
struct EnglishLaneSentence {
  std::string text;
  double score = 0;                                      // the sum of its words' scores
  std::vector<std::pair<size_t, size_t>> english_spans;  // in the input
  size_t final_english_length = 0;  // typed letters of an English word at the end
  bool has_chinese = false;
  bool completes_syllable = false;  // the last syllable was typed in part
  std::vector<size_t> boundaries;   // where syllables and words meet in the input
};

struct EnglishLaneResult {
  std::vector<EnglishLaneSentence> sentences;  // best first
  // The best reading without English words, to compare with.
  bool has_chinese = false;
  double chinese_score = 0;
  bool chinese_unfinished = false;  // its last syllable was typed in part
};

// Whether the input has only letters and apostrophes (for shuangpin, semicolons).
bool english_lane_input(std::string_view input, bool semicolon);

EnglishLaneResult run_english_lane(const std::string& input, const PinyinResourceSet& resources,
                                   const Dict& dict, const EnglishLexicon& lexicon,
                                   const EnglishLaneOptions& options);

}  // namespace mivora
