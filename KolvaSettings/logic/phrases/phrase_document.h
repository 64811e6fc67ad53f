#pragma once

// A phrase file that is changed phrase by phrase: remarks, blank lines and everything that
// is no phrase stay where they are. Read it, change it once, write it. Plain values.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "formats/phrase_lines.h"

namespace kolva::settings {

using mivora::CustomPhrase;

class PhraseDocument {
 public:
  // Without a file it begins with the usual remarks.
  explicit PhraseDocument(const std::optional<std::string>& file);

  // In the order of the file, at most mivora::kMaxPhrases; those after it are kept, and
  // can't be changed.
  std::vector<CustomPhrase> phrases() const;
  std::vector<CustomPhrase> beyondLimit() const;
  size_t count() const;  // of all phrases, with those beyond the limit
  // Whether a program that reads the file gets these.
  bool reads(const std::vector<CustomPhrase>& phrases) const;
  mivora::DecodedPhraseFile::Encoding encoding() const { return encoding_; }
  bool lossless() const { return lossless_; }

  void append(const CustomPhrase& phrase);
  // By the index in `phrases`. Remarks and the blank lines after a phrase outlive it.
  void replace(size_t index, const CustomPhrase& phrase);
  void remove(size_t index);
  void removeAll();

  std::string bytes() const;  // UTF-8 with its mark

 private:
  struct Block {
    std::string lines;  // from the head of one phrase to the next
    std::optional<CustomPhrase> phrase;
    bool isBeyond = false;
    bool isListed() const { return phrase && !isBeyond; }
  };

  std::optional<size_t> blockOf(size_t index) const;
  static std::string kept(std::string_view lines);

  mivora::DecodedPhraseFile::Encoding encoding_ = mivora::DecodedPhraseFile::Encoding::utf8;
  bool lossless_ = true;
  std::string preamble_;
  std::vector<Block> blocks_;
};

}  // namespace kolva::settings
