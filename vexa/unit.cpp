/*
 * Finds how typed letters spell a list of syllables, one unit for each. The search goes syllable
 * by syllable: the whole one first, then a single letter for "er", then shorter starts from the
 * longest down, and it takes a choice back when the rest does not fit. The units gathered so far
 * are its path, and later steps look at them. Splitting a reading and turning plain letters into
 * units need no search.
 */
#include "vexa/unit.h"

#include <algorithm>

namespace vexa {
namespace {

// The first way to cut the letters that fits, depth first.
class UnitCut {
 public:
  UnitCut(const std::vector<std::string>& syllables, const std::string& typed, char erhua_letter)
      : syllables_(syllables), typed_(typed), erhua_letter_(erhua_letter) {}

  bool from(size_t index, size_t pos) {
    if (index == syllables_.size()) return pos == typed_.size();
    const std::string& syllable = syllables_[index];
    // A lone consonant is taken as a Latin letter and has no other form to try; "a", "e" and "o"
    // go on as syllables.
    if (is_consonant(syllable)) {
      return pos < typed_.size() && typed_[pos] == syllable[0] &&
             take('l', syllable, 1, index, pos);
    }
    if (spells(syllable, pos) && take('f', syllable, syllable.size(), index, pos)) return true;
    if (final_er(syllable, pos) && take('f', syllable, 1, index, pos)) {
      // Set only after all the rest has fitted, so a path that was given up leaves no bit behind.
      // Units from 32 on have no bit.
      if (index < 32) erhua_bits |= uint32_t{1} << index;
      return true;
    }
    // The syllable must not be empty, or size() - 1 would wrap around. With one letter the loop
    // does not run.
    for (size_t length = syllable.size() - 1; length >= 1; --length) {
      const std::string start = syllable.substr(0, length);
      if (may_shorten(syllable, length, index) && spells(start, pos) &&
          take('p', start, length, index, pos)) {
        return true;
      }
    }
    return false;
  }

  std::vector<Unit> units;
  uint32_t erhua_bits = 0;

 private:
  static bool is_consonant(const std::string& syllable) {
    const char letter = syllable[0];
    return syllable.size() == 1 && letter >= 'a' && letter <= 'z' && letter != 'a' &&
           letter != 'e' && letter != 'o';
  }

  // compare() throws when `pos` lies behind the end. It cannot, as the search moves only over
  // letters that it has matched.
  bool spells(const std::string& text, size_t pos) const {
    return typed_.compare(pos, text.size(), text) == 0;
  }

  // Behind a shortened syllable the letter counts as "er" only when it is the last one typed.
  bool final_er(const std::string& syllable, size_t pos) const {
    return erhua_letter_ != 0 && syllable == "er" && !units.empty() && pos < typed_.size() &&
           typed_[pos] == erhua_letter_ && (units.back().kind == 'f' || pos + 1 == typed_.size());
  }

  bool may_shorten(const std::string& syllable, size_t length, size_t index) const {
    return length == 1 || index + 1 == syllables_.size() ||
           (length == 2 && syllable[1] == 'h' &&
            std::string_view("zcs").find(syllable[0]) != std::string_view::npos);
  }

  // The unit goes in before the search moves on, because final_er() looks at the unit before its
  // own.
  bool take(char kind, const std::string& text, size_t letters, size_t index, size_t pos) {
    units.push_back({kind, text, {}});
    if (from(index + 1, pos + letters)) return true;
    units.pop_back();
    return false;
  }

  const std::vector<std::string>& syllables_;
  const std::string& typed_;
  const char erhua_letter_;
};

}  // namespace

std::vector<std::string> split_syllables(std::string_view reading) {
  std::vector<std::string> syllables;
  while (!reading.empty()) {
    // Without a mark the rest is the last piece. Marks side by side add nothing: "xi''an" gives xi
    // and an.
    const size_t end = std::min(reading.find_first_of("':"), reading.size());
    if (end > 0) syllables.emplace_back(reading.substr(0, end));
    reading.remove_prefix(std::min(end + 1, reading.size()));
  }
  return syllables;
}

std::vector<Unit> slot_units(const std::vector<std::string>& syllables, const std::string& typed,
                             uint32_t* erhua_bits, char erhua_letter) {
  // Cleared before any return, so a cut that fails reports no bits.
  if (erhua_bits) *erhua_bits = 0;
  const auto empty = [](const std::string& syllable) { return syllable.empty(); };
  if (syllables.empty() || std::any_of(syllables.begin(), syllables.end(), empty)) return {};
  UnitCut cut(syllables, typed, erhua_letter);
  if (!cut.from(0, 0)) return {};
  if (erhua_bits) *erhua_bits = cut.erhua_bits;
  return std::move(cut.units);
}

std::vector<Unit> letter_units(std::string_view text, size_t most) {
  std::vector<Unit> units;
  for (char letter : text.substr(0, most)) {
    if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter - 'A' + 'a');
    units.push_back({'l', std::string(1, letter), {}});
  }
  return units;
}

}  // namespace vexa
