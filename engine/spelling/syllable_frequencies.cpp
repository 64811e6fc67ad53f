/*
 * Looks up a syllable's logarithmic frequency in a hash table filled at compile time, where
 * colliding rows move on to the next free slot.
 */
#include "engine/spelling/syllable_frequencies.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace mivora {
namespace {

struct Frequency {
  std::string_view syllable;
  float value;
};

constexpr Frequency kSyllableFrequencies[] = {
#include "engine/spelling/syllable_frequencies.inc"
};
// 433 rows in 1024 slots leave free ones, which is what ends the probing loops.
static_assert(std::size(kSyllableFrequencies) == 433);

constexpr float kUnknown = -25.0f;

// A segmentation asks for hundreds of syllables, so they are hashed.
constexpr size_t kSlots = 1024;

constexpr size_t slot_of(std::string_view syllable) {
  // Starts from the length and appends five bits per letter. The final shift by 54 keeps the top
  // 10 bits, a slot from 0 to 1023, so it has to change with kSlots.
  uint64_t letters = syllable.size();
  for (const char c : syllable) letters = letters << 5 | (c & 31);
  return letters * 0x9E3779B97F4A7C15u >> 54;
}

constexpr auto kTable = [] {
  std::array<Frequency, kSlots> table{};
  for (const Frequency& row : kSyllableFrequencies) {
    size_t slot = slot_of(row.syllable);
    while (!table[slot].syllable.empty()) slot = (slot + 1) % kSlots;
    table[slot] = row;
  }
  return table;
}();

}  // namespace

float syllable_frequency(std::string_view syllable) {
  for (size_t slot = slot_of(syllable);; slot = (slot + 1) % kSlots) {
    if (kTable[slot].syllable.empty()) return kUnknown;
    if (kTable[slot].syllable == syllable) return kTable[slot].value;
  }
}

}  // namespace mivora
