#include "engine/config/punctuation.h"

#include <algorithm>

#include "platform/encodings.h"

namespace mivora {

bool is_custom_punctuation_key(char key) {
  constexpr std::string_view kKeys = "`~!@#$%^&*()-_=+[]{}\\|;:'\",.<>?";
  return key != 0 && kKeys.find(key) != std::string_view::npos;
}

bool valid_punctuation_text(std::string_view text) {
  std::wstring characters;
  return kolva::platform::utf8_to_wide_strict(text, &characters) && !characters.empty() &&
         characters.size() <= 8 &&
         std::none_of(characters.begin(), characters.end(),
                      [](wchar_t c) { return c < 0x20 || (c >= 0x7F && c < 0xA0); });
}

bool valid_punctuation_entry(const PunctEntry& entry) {
  switch (entry.kind) {
    case PunctEntry::kCommit:
      return valid_punctuation_text(entry.text);
    case PunctEntry::kPair:
      return entry.pair.size() == 2 && valid_punctuation_text(entry.pair[0]) &&
             valid_punctuation_text(entry.pair[1]);
    default:
      return false;
  }
}

}  // namespace mivora
