#pragma once

// For programs that change a phrase file and leave the rest of it as it was: how it was
// encoded, which lines begin a phrase, and how one is written.

#include <string>
#include <string_view>
#include <vector>

#include "formats/phrase_file.h"

namespace mivora {

struct DecodedPhraseFile {
  enum class Encoding { utf8, utf8_with_mark, utf16_le, gbk };
  std::string text;  // always valid UTF-8
  Encoding encoding = Encoding::utf8;
  bool lossless = true;  // nothing was replaced or dropped
};

DecodedPhraseFile decode_phrases(std::string_view bytes);

std::vector<CustomPhrase> parse_decoded_phrases(std::string_view text, size_t most = kMaxPhrases);

bool is_phrase_head(std::string_view line);

// The first of several lines would read as a remark or as the head of another phrase if
// it stood on a line of its own.
bool first_phrase_line_needs_head(std::string_view text);

// The remarks that open a new file, and the lines of one phrase. Lines end in CR LF.
std::string phrase_file_header();
std::string phrase_entry(const CustomPhrase& phrase);

// Either form, whichever has more phrases in it.
std::vector<CustomPhrase> parse_any_phrases(std::string_view bytes);

// For an input method that reads UTF-16.
std::string serialize_utf16_phrases(const std::vector<CustomPhrase>& phrases);

}  // namespace mivora
