/*
 * Lists the single slips that could explain a typed text and applies them to it. key_changes()
 * walks over the input once and leaves out changes that would repeat a text, while apply() carries
 * one out on the whole input or on a part of it. edit() packs the corrected text together with the
 * places it touched.
 */
#include "engine/translate/key_change.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace mivora {

namespace {

// The keys to the left and to the right; a space where the row ends.
std::pair<char, char> row_neighbours(char letter) {
  // Takes a letter from a to z. The spaces at both ends keep the index before and behind it inside
  // the text; q gives a space and w.
  constexpr std::string_view kRows = " qwertyuiop asdfghjkl zxcvbnm ";
  const size_t i = kRows.find(letter);
  return {kRows[i - 1], kRows[i + 1]};
}

bool are_neighbours(char a, char b) {
  const auto [left, right] = row_neighbours(a);
  return b == left || b == right;
}

}  // namespace

std::string KeyChange::apply(std::string text, size_t start) const {
  // Turns a place in the input into one in the part: position 5 in a part that starts at 3 is
  // index 2.
  const size_t at = position - start;
  switch (kind) {
    case swap:
      std::swap(text[at], text[at + 1]);
      break;
    case replace:
      text[at] = letter;
      break;
    case remove:
      text.erase(at, 1);
      break;
    case insert:
      text.insert(at, 1, letter);
      break;
  }
  return text;
}

TypoEdit KeyChange::edit(const std::string& input) const {
  TypoEdit edit{.input = apply(input),
                .start = position,
                .end = end(),
                .length_change = length_change(),
                .positions = {first_touched()}};
  // A swap touches two letters, so the second one is noted too.
  if (kind == swap) edit.positions.push_back(last_touched());
  return edit;
}

std::vector<KeyChange> key_changes(const std::string& input, size_t first) {
  std::vector<KeyChange> changes;
  const size_t size = input.size();
  bool removed_before = false;
  for (size_t p = 1; p < size; ++p) {
    const char before = input[p - 1];
    const char letter = input[p];
    // A swap also touches the next letter, so it may begin one place before `first`. Two equal
    // letters would give the same text again.
    if (p + 1 < size && p + 1 >= first && letter != input[p + 1]) {
      changes.push_back({KeyChange::swap, 0, p});
    }
    if (p < first) continue;
    const auto [left, right] = row_neighbours(letter);
    if (left != ' ') changes.push_back({KeyChange::replace, left, p});
    if (right != ' ') changes.push_back({KeyChange::replace, right, p});
    const bool extra = letter == before || are_neighbours(before, letter) ||
                       (p + 1 < size && are_neighbours(input[p + 1], letter));
    // Taking any letter out of a run gives the same text. In "hnnni" the second n is offered for
    // removal and the third is skipped.
    const bool known = removed_before && letter == before;
    if (extra && !known) changes.push_back({KeyChange::remove, 0, p});
    removed_before = extra;
    for (char c = 'a'; c <= 'z'; ++c) {
      // Putting a letter behind its equal gives the same text as putting it in front: "hao"
      // becomes "haao" either way. Only the first place has no earlier one that covers this.
      if (c != before || p == std::max<size_t>(first, 1))
        changes.push_back({KeyChange::insert, c, p});
    }
  }
  return changes;
}

}  // namespace mivora
