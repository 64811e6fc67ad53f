#pragma once

// How letters read as syllables, remembered for the many edits that a search for
// typing mistakes tries. Belongs to one translator; one thread at a time.
//
// Everything here takes lowercase letters only.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {

struct TypoSpellings {
  static constexpr size_t kWindow = 6;  // the longest syllable

  // Bit n: a syllable can end n letters after the start of the window.
  using LengthSet = uint8_t;

  // The readings that start a window. Letters that stand for themselves are left out.
  struct Lengths {
    LengthSet ends = 0;          // whole syllables, also under a fuzzy rule
    LengthSet strict_ends = 0;   // of these, the ones spelled letter by letter or fuzzy
    LengthSet initial_ends = 0;  // initials and unfinished syllables
    std::vector<std::pair<size_t, std::string_view>> spellings;  // whole ones, longest first
  };

  TypoSpellings(std::shared_ptr<const PinyinResourceSet> pinyin, PinyinQueryPolicy policy)
      : pinyin_(std::move(pinyin)), policy_(policy) {}

  bool made_for(const std::shared_ptr<const PinyinResourceSet>& pinyin,
                const PinyinQueryPolicy& policy) const {
    return pinyin == pinyin_ && policy.fuzzy == policy_.fuzzy &&
           policy.fuzzy_groups == policy_.fuzzy_groups;
  }

  // Of the letters from `position` on. The reference holds until `trim`.
  const Lengths& at(std::string_view input, size_t position);
  // The letters that may follow these in a syllable: bit 0 for a.
  uint32_t next_letters(std::string_view text);
  bool starts_syllable(std::string_view text) { return next_letters(text) != 0; }
  void trim();

 private:
  std::shared_ptr<const PinyinResourceSet> pinyin_;
  PinyinQueryPolicy policy_;
  // Six letters fit one number.
  std::unordered_map<uint32_t, Lengths> readings_;
  std::unordered_map<uint32_t, uint32_t> next_letters_;
};

template <typename Visit>
void for_each_length(TypoSpellings::LengthSet lengths, Visit&& visit) {
  for (size_t length = 1; length <= TypoSpellings::kWindow; ++length) {
    if ((lengths >> length & 1) != 0) visit(length);
  }
}

}  // namespace mivora
