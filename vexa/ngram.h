#pragma once

// Which words follow which: a trigram model in one mapped file.
//
// Little-endian; each table starts at a multiple of 8:
//
//   "KVNGRAM1", u32 words V, u32 pairs B, u32 triples T, u32 0
//   u32[V + 1]  word offsets     the words follow, in byte order
//   i16[V]      log10 P(w)       i16[V]  backoff of w
//   u32[V + 1]  pair index       pairs that begin with w: index[w] to index[w + 1]
//   u32[B]      second words     i16[B]  log10 P     i16[B]  backoff
//   u32[B + 1]  triple index     u32[T]  third words i16[T]  log10 P
//
// A stored probability counts 1/2048. After `open` any thread may ask.

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/mapped_file.h"

namespace vexa {

class Ngram {
 public:
  // False for a file that is missing or damaged; there is no model then.
  bool open(const std::string& path);
  size_t file_size() const { return file_.size(); }

  // ln P of each candidate after the context; −∞ without a model.
  std::vector<double> score(const std::string& context,
                            const std::vector<std::string>& candidates) const;

  // The likeliest next words of two to six characters, with their ln P.
  std::vector<std::pair<std::string, double>> next_words(const std::string& context,
                                                         size_t count) const;

  int64_t word(std::string_view text) const;  // −1 when unknown
  double log10_p(int64_t w1, int64_t w2) const;
  double log10_p(int64_t w1, int64_t w2, int64_t w3) const;

  // Where the cut of a text into words has come to.
  struct State {
    int64_t w1 = -1;
    int64_t w2 = -1;
    double log10_score = 0;
  };

 private:
  struct Range {
    size_t begin;
    size_t end;
  };

  bool attach();
  std::string_view word_text(int64_t id) const;
  Range pairs_of(int64_t word) const;
  Range triples_of(int64_t pair) const;
  int64_t bigram(int64_t w1, int64_t w2) const;
  std::vector<State> run(const std::vector<std::string>& characters, size_t start,
                         std::vector<State> states) const;
  std::vector<State> context_states(const std::vector<std::string>& line, size_t keep) const;
  bool next_word_text(int64_t id) const;
  const std::vector<int64_t>& top_words() const;

  mivora::MappedFile file_;
  bool loaded_ = false;
  size_t vocab_size_ = 0;
  size_t bigram_count_ = 0;
  size_t trigram_count_ = 0;
  int64_t unk_id_ = -1;
  // Into the file.
  const char* word_offsets_ = nullptr;
  std::string_view words_;
  const char* uni_log10_p_ = nullptr;
  const char* uni_backoff_ = nullptr;
  const char* bigram_index_ = nullptr;
  const char* bigram_ids_ = nullptr;
  const char* bigram_log10_p_ = nullptr;
  const char* bigram_backoff_ = nullptr;
  const char* trigram_index_ = nullptr;
  const char* trigram_ids_ = nullptr;
  const char* trigram_log10_p_ = nullptr;

  mutable std::once_flag top_words_once_;
  mutable std::vector<int64_t> top_words_;
};

}  // namespace vexa
