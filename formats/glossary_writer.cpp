/*
 * Builds a pack in memory: it makes the key of each entry, sorts by it, fills index and blob side
 * by side, and puts the header in front once their sizes are known.
 */
#include "formats/glossary_writer.h"

#include <algorithm>
#include <utility>

#include "platform/ascii.h"
#include "platform/little_endian.h"

namespace mivora {

using kolva::platform::append_little;

std::string glossary_pack(std::string_view source, std::string_view target, uint32_t version,
                          const std::vector<GlossaryEntry>& entries) {
  std::vector<std::pair<std::string, const GlossaryEntry*>> sorted;
  sorted.reserve(entries.size());
  for (const GlossaryEntry& entry : entries) {
    // These must be the same keys that Glossary::lookup() forms, or the words won't be found.
    sorted.emplace_back(source == "zh" ? entry.word + '\t' + entry.reading
                                       : kolva::platform::ascii_lower(entry.word),
                        &entry);
  }
  // Compares bytes as unsigned, like the binary search of the reader. Entries with equal keys are
  // all kept, in the order they were given.
  std::sort(sorted.begin(), sorted.end());

  std::string index, blob;
  for (const auto& [key, entry] : sorted) {
    append_little(index, static_cast<uint32_t>(blob.size()));
    blob += key + '\0';
    append_little(index, static_cast<uint32_t>(blob.size()));
    blob += static_cast<char>(entry->preferred ? kPreferredReading : 0);
    for (const GlossSense& sense : entry->senses) {
      blob += static_cast<char>(sense.pos);
      blob += sense.text + '\0';
    }
    blob += static_cast<char>(kSensesEnd);
  }

  const auto language = [](std::string_view code) {
    std::string field(code.substr(0, 8));
    // Fills a short code up with zeros; a longer one was cut to 8 bytes.
    field.resize(8);
    return field;
  };
  std::string pack(kGlossaryMagic);
  append_little(pack, kGlossaryFormat);
  // Fills bytes 10 and 11, so that the version lands at 12.
  append_little(pack, uint16_t{0});
  append_little(pack, version);
  pack += language(source) + language(target);
  append_little(pack, static_cast<uint32_t>(entries.size()));
  // Leaves zeros from 36 to 71, because the places of index and blob stand at 72.
  pack.resize(72);
  append_little(pack, kGlossaryHeaderSize);
  append_little(pack, static_cast<uint32_t>(kGlossaryHeaderSize + index.size()));
  append_little(pack, static_cast<uint32_t>(blob.size()));
  pack.resize(kGlossaryHeaderSize);
  return pack + index + blob;
}

}  // namespace mivora
