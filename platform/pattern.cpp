/*
 * Puts UTF-8 strings in front of ICU, which works on UTF-16. The constructor compiles the
 * expression into a shared object that is not changed afterwards; `match` and `replace` convert
 * the text, make a matcher of their own for the call and convert the results back. The matcher
 * holds the state of a search, so calls on several threads do not meet. A wrong expression leaves
 * a null pattern, which both methods answer with an absent value.
 */
#include "platform/pattern.h"

#include <unicode/regex.h>
#include <unicode/unistr.h>

namespace kolva::platform {
namespace {

icu::UnicodeString from_utf8(std::string_view text) {
  return icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())});
}

std::string to_utf8(const icu::UnicodeString& text) {
  std::string out;
  text.toUTF8String(out);
  return out;
}

}  // namespace

struct Pattern::Compiled {
  std::unique_ptr<icu::RegexPattern> pattern;  // null when the expression is wrong
};

Pattern::Pattern(std::string_view expression, Case letters) {
  UErrorCode error = U_ZERO_ERROR;
  UParseError where{};
  auto compiled = std::make_shared<Compiled>();
  compiled->pattern.reset(icu::RegexPattern::compile(
      from_utf8(expression), letters == ignored ? UREGEX_CASE_INSENSITIVE : 0, where, error));
  if (U_FAILURE(error)) compiled->pattern.reset();
  compiled_ = std::move(compiled);
}

std::string Pattern::escaped(std::string_view text) {
  std::string out;
  for (const char c : text) {
    // A letter or digit must stay bare, since a backslash would give it a meaning, as in \d. Bytes
    // from 0x80 on are parts of longer UTF-8 characters, which a backslash would split. So "a.b$"
    // becomes "a\.b\$".
    const bool is_plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
                          (c >= '0' && c <= '9') || static_cast<unsigned char>(c) >= 0x80;
    if (!is_plain) out += '\\';
    out += c;
  }
  return out;
}

std::optional<std::vector<std::string>> Pattern::match(std::string_view text) const {
  if (!compiled_->pattern) return {};
  const icu::UnicodeString wide = from_utf8(text);
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::RegexMatcher> matcher(compiled_->pattern->matcher(wide, error));
  // Matching can itself fail, for instance at ICU's stack limit, so the error is looked at again
  // afterwards.
  if (U_FAILURE(error) || !matcher->matches(error) || U_FAILURE(error)) return {};
  std::vector<std::string> groups;
  // Group 0 is the whole text and is not part of `groupCount`, hence the <=.
  for (int32_t i = 0; i <= matcher->groupCount(); ++i) {
    groups.push_back(to_utf8(matcher->group(i, error)));
  }
  return groups;
}

std::optional<std::string> Pattern::replace(std::string_view text, std::string_view with) const {
  if (!compiled_->pattern) return {};
  const icu::UnicodeString wide = from_utf8(text);
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::RegexMatcher> matcher(compiled_->pattern->matcher(wide, error));
  if (U_FAILURE(error)) return {};
  // Most texts have nothing to replace.
  if (!matcher->find(error))
    return U_FAILURE(error) ? std::nullopt : std::optional(std::string(text));
  std::string out;
  // The UTF-16 index up to which the text has been dealt with. Replacing b by x in "abc" finds a
  // match from 1 to 2: "a" and "x" are added, `copied` becomes 2, and the tail adds "c".
  int32_t copied = 0;
  do {
    const int32_t start = matcher->start(error);
    out += to_utf8(wide.tempSubStringBetween(copied, start));
    // Added directly rather than through ICU's own replacing, which would read $1 as a group.
    out += with;
    copied = matcher->end(error);
  } while (matcher->find(error));
  // A failing `find` ends the loop just as a last match does; only the error tells them apart.
  if (U_FAILURE(error)) return {};
  out += to_utf8(wide.tempSubString(copied));
  return out;
}

}  // namespace kolva::platform
