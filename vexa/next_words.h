#pragma once

// The words that a person is likely to write next, before a key is pressed.
//
// The model's decoder scores rows: the tokens that "next_rows.json" lists, with what
// each writes and where in a word it may stand. A word is some rows and the end row.
// Read-only after construction; any thread may ask, and graph errors are exceptions.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "vexa/ngram.h"
#include "vexa/reranker.h"

namespace vexa {

struct NextWord {
  std::string text;
  double score = 0;  // ln P
  bool mark = false;
};

struct RankedWord {
  std::string text;
  double score = 0;  // ln P
  bool mark = false;
  double weight = 0;  // by which words and marks are mixed
};

enum class MarkStyle : int32_t { none = 0, own = 1, shared_with_english = 2 };

struct MarkOptions {
  MarkStyle style = MarkStyle::none;
  size_t max_per_page = 0;
  size_t page_size = 0;  // 0: everything is one page
};

class NextWords {
 public:
  struct Lang {
    bool cjk = false;  // written without spaces
    std::vector<int> row_chars;
    std::vector<std::string> row_texts;
    std::vector<int64_t> tags;  // tokens that announce the language
    std::vector<uint8_t> allow;
    std::vector<uint8_t> first;
    std::vector<uint8_t> cont;
    std::vector<int> allow_rows;
    std::vector<int> first_rows;
    std::vector<int> cont_rows;
    std::vector<int> marks;
  };
  using MarkTexts = std::unordered_map<int, std::string>;

  // Throws when the model or the file cannot do it.
  NextWords(std::shared_ptr<const Reranker> reranker, const std::string& path);

  const Reranker* model() const { return reranker_.get(); }
  bool knows(const std::string& language) const { return langs.contains(language); }

  // Best first, with marks in between. `ngram` may be null. Words of fewer characters
  // than asked for are left out, and those below both limits of probability.
  std::vector<NextWord> predict_mixed(const std::string& context, const std::string& language,
                                      size_t count, size_t beam, const Ngram* ngram,
                                      double ngram_weight, size_t min_neural, size_t ngram_k,
                                      double min_prob, int min_chars, int max_chars,
                                      double rel_prob, const MarkOptions& marks) const;

  std::vector<NextWord> search(const std::vector<int64_t>& context_ids, const std::string& language,
                               size_t count, size_t beam, bool word_mode, int min_chars,
                               int max_chars, const MarkTexts& mark_texts) const;

  // ln P of each candidate as the next word; NaN when it cannot be written in rows.
  std::vector<double> score_rows(const std::string& context, const std::string& language,
                                 const std::vector<std::string>& candidates, bool word_mode,
                                 bool with_marks) const;

  std::vector<int64_t> block(const std::string& context, const std::string& language) const;
  std::string text(const std::vector<int>& rows, const Lang& lang,
                   const std::string& language) const;
  std::vector<int> word_rows(const std::string& word, const Lang& lang,
                             const std::string& language) const;
  MarkTexts mark_texts(const Lang& lang, MarkStyle style, bool after_space) const;

  std::vector<int64_t> tokens;  // of each row
  std::vector<std::string> pieces;
  std::vector<std::string> piece_texts;  // without the word mark in front
  std::unordered_map<int64_t, int> row_of_token;
  std::unordered_map<std::string, Lang> langs;
  bool legacy = false;  // the form of the file that knows Chinese and English only
  int end_row = 0;
  size_t max_word_tokens = 6;
  size_t context_tokens = 128;

 private:
  struct RowSets;
  const Lang* find_lang(const std::string& language) const;
  bool whole_words(const std::string& language) const;
  RowSets row_sets(const Lang& lang, const std::string& language, const MarkTexts& marks) const;
  int row_characters(int row, const Lang& lang) const;

  std::shared_ptr<const Reranker> reranker_;
};

// Puts marks between words where they are likelier than the next word.
std::vector<NextWord> place_marks(const std::vector<RankedWord>& words,
                                  std::vector<RankedWord> marks, size_t count, size_t page_size,
                                  size_t max_per_page);

}  // namespace vexa
