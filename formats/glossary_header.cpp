/*
 * Reads the fixed fields at the head of a glossary from bytes in memory, and separately compares
 * the ranges they name with the size of a file.
 */
#include "formats/glossary_header.h"

#include "platform/little_endian.h"

namespace mivora {

using kolva::platform::load_little;

namespace {

constexpr std::string_view kMagic("KVGLOSS\0", 8);
constexpr uint64_t kRecordSize = 8;

std::string language(std::string_view field) { return std::string(field.substr(0, field.find('\0'))); }

}  // namespace

// The sums are made in 64 bits and can't wrap. 100 entries at offset 96 need 96 + 800 = 896 bytes.
bool GlossaryHeader::fits(uint64_t file_size) const {
  return index_offset >= kGlossaryHeaderSize &&
         file_size >= index_offset + kRecordSize * uint64_t{entries} &&
         file_size >= uint64_t{blob_offset} + blob_size;
}

std::optional<GlossaryHeader> read_glossary_header(std::string_view bytes) {
  if (bytes.size() < kGlossaryHeaderSize || !bytes.starts_with(kMagic)) return {};
  const char* at = bytes.data();
  GlossaryHeader header;
  // Not compared with kGlossaryFormat here, so whoever goes on to read the entries has to do it.
  header.format = load_little<uint16_t>(at + 8);
  header.version = load_little<uint32_t>(at + 12);
  header.source = language(bytes.substr(16, 8));
  header.target = language(bytes.substr(24, 8));
  header.entries = load_little<uint32_t>(at + 32);
  header.index_offset = load_little<uint32_t>(at + 72);
  header.blob_offset = load_little<uint32_t>(at + 76);
  header.blob_size = load_little<uint32_t>(at + 80);
  return header;
}

}  // namespace mivora
