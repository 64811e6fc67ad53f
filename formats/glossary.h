#pragma once

// Glossary packs: what the words of one language mean in another. A pack is a file that
// is searched in place; `formats/glossary_writer.h` makes them.
//
// A header of 96 bytes, then anywhere an index and a blob of texts. All numbers are
// little-endian:
//
//    0  "KVGLOSS" and a zero     32  u32 entries
//    8  u16 format, 1            72  u32 where the index begins
//   12  u32 version              76  u32 where the blob begins, 80  u32 its size
//   16  source language, 8 bytes filled up with zeros; 24  target language
//
// The index has two u32 for each entry, places in the blob of its key and its senses, and
// is sorted by the bytes of the keys. Texts end with a zero. A key is a word in lower case,
// for Chinese the word, a tab and its reading ("shi:jian", ü as v, no tones). Senses are a
// byte of flags, then for each sense a GlossPos and a text, then 0xFF.
//
// Packs come from outside: any bytes give fewer senses, never a fault. Who replaces one
// writes a new file and renames it, because others map the old one.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/mapped_file.h"

namespace mivora {

inline constexpr uint16_t kGlossaryFormat = 1;
inline constexpr uint32_t kGlossaryHeaderSize = 96;
inline constexpr std::string_view kGlossaryMagic{"KVGLOSS\0", 8};
inline constexpr uint8_t kSensesEnd = 0xFF;
inline constexpr uint8_t kPreferredReading = 1;  // the flag of a word's usual reading

enum class GlossPos : uint8_t {
  none = 0,
  noun = 1,
  verb = 2,
  adjective = 3,
  numeral = 4,
  measure_word = 5,
  pronoun = 6,
  adverb = 7,
  preposition = 8,
  conjunction = 9,
  particle = 10,
  interjection = 11,
  onomatopoeia = 12,
  determiner = 13,
};

// "n."; "" for none.
const char* gloss_pos_label(GlossPos pos);

struct GlossSense {
  GlossPos pos = GlossPos::none;
  std::string text;

  bool operator==(const GlossSense&) const = default;
};

struct GlossaryHeader {
  uint16_t format = 0;
  uint32_t version = 0;
  std::string source;
  std::string target;
  uint32_t entries = 0;
};

// Reads from any thread once it is open.
class Glossary {
 public:
  // False when the file is no pack; then nothing is open.
  bool open(const std::string& path);
  void close() { *this = {}; }
  void read_in() const;  // so that no look-up waits for the disk

  static bool read_header(const std::string& path, GlossaryHeader* header);

  const GlossaryHeader& header() const { return header_; }

  // At most three. Without a reading, or with one that the pack doesn't know, the usual
  // reading of a Chinese word counts.
  std::vector<GlossSense> lookup(std::string_view text, std::string_view reading) const;

  // Entries by number, in the order of their keys.
  std::string_view key(uint32_t index) const;
  std::vector<GlossSense> senses(uint32_t index, bool* preferred) const;
  uint32_t lower_bound(std::string_view key) const;

 private:
  uint32_t place(uint32_t index, int field) const;
  std::string_view text_at(uint64_t place, size_t longest) const;

  MappedFile file_;
  GlossaryHeader header_;
  const char* index_ = nullptr;
  std::string_view texts_;  // the blob, up to the end of its last complete text
};

std::string glossary_pack_id(std::string_view source, std::string_view target);  // "zh-en"

}  // namespace mivora
