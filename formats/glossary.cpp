/*
 * Looks words up in a mapped pack without building any structure of its own. open() checks that
 * the index and the blob lie within the file and keeps pointers into the mapping; lookup() forms a
 * key, finds it by binary search in the index and reads the senses that belong to it. The places
 * that the index holds aren't checked at opening, so the readers compare them with the size of
 * `texts_`. The views that key() returns point into the mapping and end with it.
 */
#include "formats/glossary.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/ascii.h"
#include "platform/little_endian.h"

namespace mivora {
namespace {

using kolva::platform::load_little;

constexpr size_t kMostSenses = 3;
constexpr uint32_t kMostReadings = 256;  // of one word; nobody waits for a made-up million
constexpr size_t kLongestSense = 1024;   // bytes; a longer one could not be shown

// A name that takes all 8 bytes has no zero behind it, so the length is capped at the field.
std::string language(const char* field) {
  constexpr size_t kSize = 8;
  return {field, ::strnlen(field, kSize)};
}

bool parse_header(const MappedFile& file, GlossaryHeader* header) {
  const char* data = file.data();
  // The size is checked first, because the fixed offsets below are read without another check.
  if (file.size() < kGlossaryHeaderSize || !std::string_view(data, 8).starts_with(kGlossaryMagic) ||
      load_little<uint16_t>(data + 8) != kGlossaryFormat) {
    return false;
  }
  *header = {kGlossaryFormat, load_little<uint32_t>(data + 12), language(data + 16),
             language(data + 24), load_little<uint32_t>(data + 32)};
  return true;
}

}  // namespace

const char* gloss_pos_label(GlossPos pos) {
  // Indexed by the value of GlossPos, so the order must follow the enum: 13 gives "det.", 14 and
  // up give "".
  constexpr const char* kLabels[] = {"",     "n.",    "v.",    "adj.",  "num.", "mw.",   "pron.",
                                     "adv.", "prep.", "conj.", "part.", "int.", "onom.", "det."};
  const auto index = static_cast<size_t>(pos);
  return index < std::size(kLabels) ? kLabels[index] : "";
}

bool Glossary::open(const std::string& path) {
  close();
  if (!file_.open(path) || !parse_header(file_, &header_)) {
    close();
    return false;
  }
  const char* data = file_.data();
  const uint64_t index = load_little<uint32_t>(data + 72);
  const uint64_t blob = load_little<uint32_t>(data + 76);
  const uint64_t blob_size = load_little<uint32_t>(data + 80);
  // Reckoned in 64 bits: 0x20000000 entries take 2^32 bytes, which 32 bits would turn into 0 and
  // let through.
  if (index < kGlossaryHeaderSize || index + 8 * uint64_t{header_.entries} > file_.size() ||
      blob + blob_size > file_.size()) {
    close();
    return false;
  }
  index_ = data + index;
  texts_ = {data + blob, blob_size};
  // Without any zero in the blob, rfind() gives npos, npos + 1 is 0, and no text is left to read.
  texts_ = texts_.substr(0, texts_.rfind('\0') + 1);
  return true;
}

void Glossary::read_in() const {
  constexpr size_t kPage = 4096;
  // Volatile keeps the compiler from dropping reads whose values go unused.
  const volatile char* data = file_.data();
  for (size_t at = 0; at < file_.size(); at += kPage) (void)data[at];
}

bool Glossary::read_header(const std::string& path, GlossaryHeader* header) {
  MappedFile file;
  return file.open(path) && parse_header(file, header);
}

// Field 0 is the place of the key, field 1 that of the senses. The index isn't checked here; the
// callers keep it below the number of entries.
uint32_t Glossary::place(uint32_t index, int field) const {
  return load_little<uint32_t>(index_ + 8 * size_t{index} + 4 * field);
}

// Up to its zero, or to `longest`. Everything in `texts_` has a zero behind it.
std::string_view Glossary::text_at(uint64_t place, size_t longest) const {
  if (place >= texts_.size()) return {};
  const std::string_view rest = texts_.substr(place, longest);
  return rest.substr(0, rest.find('\0'));
}

std::string_view Glossary::key(uint32_t index) const {
  return index < header_.entries ? text_at(place(index, 0), std::string_view::npos)
                                 : std::string_view();
}

std::vector<GlossSense> Glossary::senses(uint32_t index, bool* preferred) const {
  *preferred = false;
  std::vector<GlossSense> found;
  if (index >= header_.entries) return found;
  uint64_t at = place(index, 1);
  if (at >= texts_.size()) return found;
  *preferred = texts_[at++] & kPreferredReading;
  while (found.size() < kMostSenses && at + 1 < texts_.size()) {
    const auto pos = static_cast<uint8_t>(texts_[at]);
    if (pos == kSensesEnd) break;
    // One byte beyond the limit tells a text of exactly 1024 bytes from a longer one, which ends
    // the list.
    const std::string_view text = text_at(at + 1, kLongestSense + 1);
    if (text.size() > kLongestSense) break;
    const bool known = pos <= static_cast<uint8_t>(GlossPos::determiner);
    found.push_back({known ? static_cast<GlossPos>(pos) : GlossPos::none, std::string(text)});
    // Past the GlossPos byte, the text and its zero: from "time" at 10 to the next sense at 16.
    at += text.size() + 2;
  }
  return found;
}

// Gives the first entry whose key is not less than `wanted`, or the number of entries when there
// is none. In a pack that isn't sorted the result is still within that range, but may miss the
// key.
uint32_t Glossary::lower_bound(std::string_view wanted) const {
  uint32_t low = 0;
  uint32_t high = header_.entries;
  while (low < high) {
    const uint32_t middle = low + (high - low) / 2;
    // No further than it takes to tell: a key may be as long as the whole pack.
    if (text_at(place(middle, 0), wanted.size() + 1) < wanted) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

std::vector<GlossSense> Glossary::lookup(std::string_view text, std::string_view reading) const {
  if (text.empty() || header_.entries == 0) return {};
  bool preferred = false;
  const auto exact = [&](const std::string& wanted, std::vector<GlossSense>* found) {
    const uint32_t index = lower_bound(wanted);
    // With one byte more than `wanted` has, a longer key that begins with it doesn't pass for
    // equal.
    if (index >= header_.entries || text_at(place(index, 0), wanted.size() + 1) != wanted) {
      return false;
    }
    *found = senses(index, &preferred);
    return true;
  };
  std::vector<GlossSense> found;
  if (header_.source != "zh") {
    exact(kolva::platform::ascii_lower(std::string(text)), &found);
    return found;
  }
  // The tab closes the word, so that "时间" doesn't run on into "时间表".
  const std::string word = std::string(text) + '\t';
  if (!reading.empty() && exact(word + std::string(reading), &found)) return found;
  const uint32_t first = lower_bound(word);
  // `first` is at most the number of entries, so the difference can't wrap and `end` stays within
  // the index.
  const uint32_t end = first + std::min(header_.entries - first, kMostReadings);
  for (uint32_t i = first; i < end && text_at(place(i, 0), word.size()) == word; ++i) {
    std::vector<GlossSense> these = senses(i, &preferred);
    // A flagged reading wins at once; failing that, the first reading that has senses stays.
    if (preferred) return these;
    if (found.empty()) found = std::move(these);
  }
  return found;
}

std::string glossary_pack_id(std::string_view source, std::string_view target) {
  return std::string(source) + "-" + std::string(target);
}

}  // namespace mivora
