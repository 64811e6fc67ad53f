#pragma once

// Text as the numbers that a model reads.
//
// The description "tokenizer.json" is compiled once into a flat image, which later
// starts map from a file. Any thread may encode.

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/mapped_file.h"

namespace vexa {

class BpeTokenizer {
 public:
  // With an `image_path` the image is kept there and mapped; what it holds is not
  // compared with the description, so the path must name the version. Throws when
  // there is neither a good image nor a good description.
  BpeTokenizer(const std::string& json_path, const std::string& image_path);

  // A word mark goes before each piece of plain text, unless without prepending.
  std::vector<int64_t> encode(std::string_view text) const { return encode_added(text, true); }
  std::vector<int64_t> encode_no_prepend(std::string_view text) const {
    return encode_added(text, false);
  }

  // A text of the user as plain text: nothing in it may read as a special token.
  std::string without_special(std::string text) const;

  bool mapped() const { return file_.data() != nullptr; }
  int64_t token_id(std::string_view text) const;  // −1 when there is none

  int64_t unknown = -1;
  int64_t bos = 0;
  int64_t eos = 0;
  int64_t mask = 0;
  int64_t pad = 0;
  std::string mask_text = "<mask>";

  static std::string build_image(const std::string& json_path);

 private:
  struct Merge {
    int32_t rank;
    int32_t id;
  };
  struct Added {
    std::string content;
    int64_t id;
    bool strip_left;
    bool strip_right;
  };

  void attach(std::string_view image);
  bool attach_file(const std::string& path);
  std::string_view token_at(size_t index) const;
  bool find_merge(uint64_t key, Merge* merge) const;
  double piece_score(int64_t id) const;  // NaN for a token that is not a piece

  std::vector<int64_t> encode_added(std::string_view text, bool prepend) const;
  void encode_segment(std::string_view text, bool prepend, std::vector<int64_t>* out) const;
  std::vector<int64_t> encode_word(const std::string& word) const;
  std::vector<int64_t> bpe_piece(const std::string& word) const;
  std::vector<int64_t> unigram_piece(const std::string& word) const;
  void append_unknown(std::string_view text, std::vector<int64_t>* out) const;

  std::string image_;  // empty while the file is mapped
  mivora::MappedFile file_;

  // Into the image.
  std::string_view token_offsets_;
  std::string_view token_ids_;
  std::string_view merge_keys_;
  std::string_view merges_;
  std::string_view scores_;
  std::string_view blob_;
  size_t token_count_ = 0;
  size_t merge_count_ = 0;
  size_t score_count_ = 0;
  bool unigram_ = false;
  double unknown_score_ = 0;
  size_t longest_piece_ = 0;

  std::vector<Added> added_;
  std::vector<int64_t> byte_tokens_;

  // Words already encoded. Bounded in bytes: a word may be as long as the text.
  mutable std::mutex cache_mutex_;
  mutable std::unordered_map<std::string, std::vector<int64_t>> piece_cache_;
  mutable size_t cached_bytes_ = 0;
};

}  // namespace vexa
