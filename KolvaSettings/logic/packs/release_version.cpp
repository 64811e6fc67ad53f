/*
 * Reads versions of exactly three numbers, with optional words after a "-", and puts them in
 * order. Both sides are parsed in full before anything is compared, so a malformed text has no
 * order at all rather than a guessed one. The numbers decide first, then whether there are words,
 * then the words one by one.
 */
#include "KolvaSettings/logic/packs/release_version.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <compare>
#include <cstdint>
#include <vector>

namespace kolva::settings::ReleaseVersion {
namespace {

struct Version {
  std::array<uint64_t, 3> numbers{};
  // Views into the parsed text, which must outlive this value.
  std::vector<std::string_view> before;  // the words after "-"
};

// Empty pieces are kept, so that "1..3" and "1.2.3-" fail in the checks that follow.
std::vector<std::string_view> split(std::string_view text) {
  std::vector<std::string_view> pieces;
  for (;;) {
    const size_t dot = text.find('.');
    pieces.push_back(text.substr(0, dot));
    if (dot == text.npos) return pieces;
    text.remove_prefix(dot + 1);
  }
}

// The digits must fill the text; a sign, an empty text or a number beyond 64 bits gives nothing.
std::optional<uint64_t> number(std::string_view text) {
  uint64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return value;
}

bool isWord(std::string_view text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-';
  });
}

std::optional<Version> parse(std::string_view text) {
  Version version;
  // The first "-" divides; later ones belong to the words, as in "1.2.3-a-b".
  const size_t dash = text.find('-');
  const auto numbers = split(text.substr(0, dash));
  if (numbers.size() != version.numbers.size()) return {};
  for (size_t i = 0; i < numbers.size(); ++i) {
    const auto value = number(numbers[i]);
    if (!value) return {};
    version.numbers[i] = *value;
  }
  if (dash != text.npos) {
    version.before = split(text.substr(dash + 1));
    if (!std::all_of(version.before.begin(), version.before.end(), isWord)) return {};
  }
  return version;
}

// Numbers stand before words, and are compared as such.
std::strong_ordering compareWords(std::string_view a, std::string_view b) {
  // As numbers 2 is below 11, though as text "11" would come first.
  const auto first = number(a), second = number(b);
  if (first && second) return *first <=> *second;
  if (first || second) return first ? std::strong_ordering::less : std::strong_ordering::greater;
  return a <=> b;
}

}  // namespace

std::optional<int> compare(std::string_view a, std::string_view b) {
  const auto first = parse(a), second = parse(b);
  if (!first || !second) return {};
  auto order = first->numbers <=> second->numbers;
  // What comes before a release is below it.
  if (order == 0) order = first->before.empty() <=> second->before.empty();
  if (order == 0) {
    // When one list begins the other, the shorter is below: "1.2.3-beta" comes before
    // "1.2.3-beta.1".
    order = std::lexicographical_compare_three_way(first->before.begin(), first->before.end(),
                                                   second->before.begin(), second->before.end(),
                                                   compareWords);
  }
  return order < 0 ? -1 : order > 0 ? 1 : 0;
}

bool isRelease(std::string_view text) { return parse(text).has_value(); }

// `than` may have a "-": "1.2.3" is newer than "1.2.3-beta.1". An absent comparison is not equal
// to 1, so unreadable text gives false.
bool isNewerRelease(std::string_view candidate, std::string_view than) {
  return candidate.find('-') == candidate.npos && compare(candidate, than) == 1;
}

}  // namespace kolva::settings::ReleaseVersion
