#pragma once

// The user's phrases as text: a short code, the place among the candidates, and
// what it stands for.
//
//   addr,1=Main Street 1
//   sig,2=
//   several lines
//   of text
//
// ";" begins a remark. Files may be UTF-8, UTF-16LE with its mark, or GBK; lines
// that break a rule are passed over. Tables of Rime ("text TAB code TAB weight")
// are read and written too.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

struct CustomPhrase {
  std::string code;      // 1 to 32 letters a-z
  int32_t position = 1;  // 1 to 9
  std::string text;      // as the file has it; "#" in front marks a template of date and time

  bool operator==(const CustomPhrase&) const = default;
};

inline constexpr size_t kMaxPhrases = 100000;
inline constexpr size_t kMaxPhraseBytes = 90000;
inline constexpr size_t kMaxPhraseCodeBytes = 32;

bool is_valid_custom_phrase_code(std::string_view code);

// The bytes of a phrase file as UTF-8.
std::string decode_phrase_file(std::string_view bytes);

std::vector<CustomPhrase> parse_custom_phrases(std::string_view bytes);
std::string serialize_custom_phrases(const std::vector<CustomPhrase>& phrases);

std::vector<CustomPhrase> parse_rime_custom_phrases(std::string_view bytes);
// `skipped`, which may be null, counts phrases that a table cannot hold.
std::string serialize_rime_custom_phrases(const std::vector<CustomPhrase>& phrases,
                                          size_t* skipped);

}  // namespace mivora
