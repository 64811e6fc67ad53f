/*
 * Cuts a UTF-8 text into the characters a reader sees. graphemes takes one code point after
 * another as long as standsAlone accepts them; the first that it doesn't sends the whole text to
 * ICU through split. The pieces are views into the text, which must outlive them.
 */
#include "platform/graphemes.h"

#include <unicode/brkiter.h>
#include <unicode/utext.h>

#include <memory>

#include "platform/characters.h"

namespace kolva::platform {
namespace {

// Characters that nothing joins, as long as all of a text are such: Latin
// letters, Han and the full-width forms. ICU is not asked about them.
bool standsAlone(char32_t c) {
  // The gaps matter: U+0300, U+302A and U+FF9E begin marks that join the letter before them, and
  // control characters are left out because CR and LF together count as one.
  return (c >= 0x20 && c < 0x7F) || (c >= 0xA0 && c < 0x300) || (c >= 0x3400 && c < 0xA000) ||
         (c >= 0x3000 && c < 0x302A) || (c >= 0xFF01 && c < 0xFF9E);
}

std::vector<std::string_view> split(std::string_view text) {
  UErrorCode status = U_ZERO_ERROR;
  thread_local const std::unique_ptr<icu::BreakIterator> iterator(
      icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
  UText source = UTEXT_INITIALIZER;
  // ICU functions do nothing when the status passed in is already a failure.
  status = U_ZERO_ERROR;
  utext_openUTF8(&source, text.data(), static_cast<int64_t>(text.size()), &status);
  if (iterator) iterator->setText(&source, status);
  if (!iterator || U_FAILURE(status)) return {text};

  std::vector<std::string_view> result;
  int32_t start = iterator->first();
  for (int32_t end = iterator->next(); end != icu::BreakIterator::DONE; end = iterator->next()) {
    // The positions are byte offsets, as the source is opened as UTF-8: "e" with U+0301 is one
    // piece of 3 bytes.
    result.push_back(text.substr(start, end - start));
    start = end;
  }
  utext_close(&source);
  return result;
}

}  // namespace

std::vector<std::string_view> graphemes(std::string_view text) {
  std::vector<std::string_view> result;
  for (size_t at = 0; at < text.size();) {
    const size_t start = at;
    // The pieces so far are dropped, as this code point may join the one before it.
    if (!standsAlone(mivora::utf8_code_point_at(text, &at))) return split(text);
    result.push_back(text.substr(start, at - start));
  }
  return result;
}

}  // namespace kolva::platform
