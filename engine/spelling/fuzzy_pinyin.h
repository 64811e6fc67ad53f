#pragma once

// What does it cost to read typed letters as a syllable or a reading that fuzzy
// rules allow? A small value made for one query or one commit, from the user's
// rules and the weights that FuzzyPicks has learned.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/spelling/fuzzy_groups.h"
#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {

class FuzzyPicks;

struct FuzzyReading {
  std::string syllable;
  uint16_t fuzzy_groups = 0;  // used to reach it; 0 when exact
  double units = 0;
};

class FuzzyPinyin {
 public:
  // The resource set must outlive the value.
  FuzzyPinyin(const PinyinResourceSet& resources, uint16_t rules, const FuzzyUnits& units)
      : resources_(&resources), rules_(rules), units_(units) {}

  double spelling_units(uint32_t kind, uint16_t fuzzy_groups) const;
  double syllable_units(std::string_view typed, std::string_view syllable) const;
  // `reading` is "ni:hao".
  double reading_units(std::string_view typed, std::string_view reading) const;

  // The cheapest way to spell all the letters as exactly these syllables; empty
  // when there is none.
  std::vector<FuzzyReading> spell(std::string_view typed,
                                  const std::vector<std::string>& syllables) const;

  // What one typed syllable may stand for, itself first.
  std::vector<FuzzyReading> readings(std::string_view syllable) const;

  // The plain split into two or more syllables, or nothing.
  std::vector<std::string> typed_syllables(std::string_view typed) const;

  // Counts which groups a committed reading used and which it passed over. False
  // when the letters cannot spell it.
  bool count_commit(FuzzyPicks& picks, std::string_view typed, std::string_view reading) const;

 private:
  const PinyinResourceSet* resources_;
  uint16_t rules_;
  FuzzyUnits units_;
};

// "zhong:guo" at its colons; a colon at the end adds no empty piece.
std::vector<std::string> split_syllables(std::string_view reading);

}  // namespace mivora
