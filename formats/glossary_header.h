#pragma once

// The head of a glossary: a file with the meanings of words of one language in another.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mivora {

inline constexpr size_t kGlossaryHeaderSize = 96;
inline constexpr uint16_t kGlossaryFormat = 1;  // that we read

struct GlossaryHeader {
  uint16_t format = 0;
  uint32_t version = 0;
  std::string source;  // "zh"
  std::string target;  // "en"
  uint32_t entries = 0;
  uint32_t index_offset = 0;  // of `entries` records of 8 bytes
  uint32_t blob_offset = 0;
  uint32_t blob_size = 0;

  // Whether a file of this size holds what the header speaks of.
  bool fits(uint64_t file_size) const;
};

// From the first bytes of a file. Nothing for other files; newer formats do read.
std::optional<GlossaryHeader> read_glossary_header(std::string_view bytes);

}  // namespace mivora
