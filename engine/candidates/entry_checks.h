#pragma once

// What may stand in a file of the user's words. Stored files and the answers to
// the settings application depend on these rules.

#include <string_view>

namespace mivora {

bool is_valid_user_dict_text(std::string_view text);            // 1 to 255 bytes, no controls
bool is_valid_user_dict_code(std::string_view code);            // 1 to 64 letters a-z
bool is_valid_user_dict_syllables(std::string_view syllables);  // "" or "ni:hao", 64 letters
bool is_valid_user_dict_entry(std::string_view text, std::string_view code,
                              std::string_view syllables);

// True for words and for emoji, false for mere punctuation and symbols.
bool is_ordinary_candidate_text(std::string_view text);

}  // namespace mivora
