#pragma once

// What the tokens that the larger speech model writes mean.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mivora::voice {

struct QwenTokens {
  std::vector<std::string> bytes;  // by token
  std::vector<bool> special;       // never part of the text
};

// Lines of "hexadecimal bytes, tab, flag", a token each. False when a line is broken.
bool parse_qwen_tokens(std::string_view text, QwenTokens* tokens);

// All bytes that the tokens write. It may end inside a character.
std::string bytes_of(const QwenTokens& tokens, std::span<const int64_t> ids);

// The model names the language first, unless it was told which one to write.
std::string text_of(const std::string& bytes, bool language_forced);

// How many of the last pass's tokens the next pass begins with: all but the last few,
// and only whole characters.
size_t tokens_to_keep(const QwenTokens& tokens, std::span<const int64_t> last);

}  // namespace mivora::voice
