#pragma once

// Makes glossary packs, for the build of the shipped ones and for tests.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "formats/glossary.h"

namespace mivora {

struct GlossaryEntry {
  std::string word;
  std::string reading;  // of a Chinese word, as candidates carry it: "shi:jian"
  std::vector<GlossSense> senses;
  bool preferred = false;  // the usual one of the word's readings
};

// The bytes of a pack; the entries may come in any order.
std::string glossary_pack(std::string_view source, std::string_view target, uint32_t version,
                          const std::vector<GlossaryEntry>& entries);

}  // namespace mivora
