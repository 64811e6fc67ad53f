/*
 * Looks up typed wubi codes in a file held in memory as 32-bit words. load reads the file,
 * converts its byte order and keeps it only if check accepts the whole layout. find relies on what
 * check has established: ascending codes for its binary search, and bucket ranges that stay inside
 * the entry numbers. Its matches point into the stored words, so a further load or an unload ends
 * their use.
 */
#include "engine/dict/wubi_prefix_index.h"

#include <algorithm>

#include "platform/files.h"
#include "platform/little_endian.h"

namespace mivora {

namespace {

constexpr size_t kWord = sizeof(uint32_t);
constexpr uint32_t kHeaderSize = 48;
constexpr uint32_t kHeaderWords = kHeaderSize / kWord;
constexpr uint32_t kBucketWords = 3;
constexpr uint64_t kMaxFileSize = UINT32_MAX;
// The length is given because the text holds a zero byte, at which a plain conversion would stop.
constexpr std::string_view kMagic("MVWIDX\1\0", 8);
constexpr int kLetterBits = 5;
constexpr uint32_t kLetterMask = (1 << kLetterBits) - 1;

// Positions in words_, not bytes; the magic fills words 0 and 1.
enum HeaderField {
  version = 2,
  header_size,
  file_size,
  dict_entries,
  buckets,
  entries,
  bucket_offset,
  entry_offset,
  entry_size,
  reserved
};

bool is_packed_code(uint32_t code) {
  if (code == 0 || code >= 1u << (4 * kLetterBits)) return false;
  // A zero group between letters fails too: 34 is ab (1, 2), but 32 has an empty last group.
  for (; code != 0; code >>= kLetterBits) {
    const uint32_t letter = code & kLetterMask;
    if (letter < 1 || letter > 26) return false;
  }
  return true;
}

}  // namespace

uint32_t WubiPrefixIndex::pack(std::string_view code) {
  if (code.size() > 4) return 0;
  uint32_t packed = 0;
  for (const char c : code) {
    if (c < 'a' || c > 'z') return 0;
    // Shorter codes come out smaller, so buckets are not in alphabetical order: b is 2, z is 26
    // and aa is 33.
    packed = packed << kLetterBits | static_cast<uint32_t>(c - 'a' + 1);
  }
  return packed;
}

bool WubiPrefixIndex::load(const std::string& path, uint32_t dictionary_entry_count) {
  unload();
  std::string bytes;
  if (!kolva::platform::read_file(path, kMaxFileSize, &bytes) || bytes.size() < kHeaderSize ||
      bytes.size() % kWord != 0 || !bytes.starts_with(kMagic)) {
    return false;
  }
  words_.resize(bytes.size() / kWord);
  for (size_t i = 0; i < words_.size(); ++i) {
    words_[i] = kolva::platform::load_little<uint32_t>(bytes.data() + i * kWord);
  }
  if (check(dictionary_entry_count)) return true;
  unload();
  return false;
}

void WubiPrefixIndex::unload() { words_ = {}; }

bool WubiPrefixIndex::check(uint32_t dictionary_entry_count) const {
  // Computed in 64 bits, since three words for each bucket can exceed 32 bits.
  const uint64_t bucket_words = uint64_t{kBucketWords} * words_[buckets];
  const uint64_t entries_begin = kHeaderWords + bucket_words;
  if (words_[version] != 1 || words_[header_size] != kHeaderSize ||
      words_[file_size] != words_.size() * kWord ||
      words_[dict_entries] != dictionary_entry_count || words_[buckets] == 0 ||
      words_[entries] == 0 || words_[entry_size] != kWord || words_[reserved] != 0 ||
      words_[bucket_offset] != kHeaderSize || words_[entry_offset] != entries_begin * kWord ||
      entries_begin + words_[entries] != words_.size()) {
    return false;
  }
  uint32_t last_code = 0;
  uint32_t total = 0;
  for (uint64_t i = kHeaderWords; i < entries_begin; i += kBucketWords) {
    const uint32_t code = words_[i];
    const uint32_t count = words_[i + 2];
    // Comparing with what is left, instead of adding first, cannot overflow, because total never
    // exceeds the entry count.
    if (!is_packed_code(code) || code <= last_code || words_[i + 1] != total || count == 0 ||
        count > words_[entries] - total) {
      return false;
    }
    last_code = code;
    total += count;
  }
  return total == words_[entries] &&
         std::all_of(words_.begin() + static_cast<ptrdiff_t>(entries_begin), words_.end(),
                     [=](uint32_t entry) { return entry < dictionary_entry_count; });
}

bool WubiPrefixIndex::find(std::string_view code, WubiPrefixMatch* match) const {
  // The match is emptied before the lookup, so a failed search leaves a count of 0.
  if (match == nullptr) return false;
  *match = {};
  const uint32_t packed = pack(code);
  if (packed == 0 || !loaded()) return false;
  const uint32_t* first = words_.data() + kHeaderWords;
  uint32_t low = 0;
  uint32_t high = words_[buckets];
  while (low < high) {
    const uint32_t middle = low + (high - low) / 2;
    if (first[size_t{middle} * kBucketWords] < packed) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  const uint32_t* bucket = first + size_t{low} * kBucketWords;
  // The end must be tested first: there, bucket points at the entry numbers and no longer at a
  // code.
  if (low == words_[buckets] || bucket[0] != packed) return false;
  *match = {words_.data() + words_[entry_offset] / kWord + bucket[1], bucket[2]};
  return true;
}

}  // namespace mivora
