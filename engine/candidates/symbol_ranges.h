#pragma once

// Which characters are symbols, by Unicode 17. The ICU of our systems is older
// and takes newer emoji for letters.

namespace mivora {

// Punctuation and symbols, emoji included.
bool is_symbol(char32_t code_point);

// Emoji but for the plain digits; some show as text unless U+FE0F follows.
bool is_emoji(char32_t code_point);
bool is_shown_as_emoji(char32_t code_point);

}  // namespace mivora
