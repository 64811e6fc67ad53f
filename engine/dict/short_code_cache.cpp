/*
 * Answers a typed code from a mapped file of precomputed lists: a walk through a trie of the
 * code's bytes gives a list number, the list gives a range of postings, and each posting names a
 * dictionary entry and a score. load() checks header, lists and postings once, so lookup() can
 * index them without tests of its own. The trie units are not checked there, so find() tests each
 * step. Texts and readings come from the dictionary's store, whose view load() keeps.
 */
#include "engine/dict/short_code_cache.h"

#include <algorithm>
#include <cstring>

#include "engine/dict/reading.h"
#include "platform/little_endian.h"
#include "platform/query_trace.h"

namespace mivora {

namespace {

constexpr char kMagic[8] = {'M', 'V', 'T', 'O', 'P', 'N', 4, 0};
constexpr uint32_t kHeaderSize = 64;
constexpr uint32_t kPostingSize = 8;
// Shares a list's word with its first posting, so there must be fewer than 0x80000000 postings.
constexpr uint32_t kAuthoritative = 0x80000000;

// One unit of the double array, in the encoding of darts-clone.
struct Unit {
  uint32_t bits;

  uint32_t label() const { return bits & 0x800000FF; }  // a value unit equals no byte
  bool has_leaf() const { return ((bits >> 8) & 1) != 0; }
  // Bit 9 scales the offset by 256: 0xC00 gives 3, 0xE00 gives 768.
  uint32_t offset() const { return (bits >> 10) << ((bits & (1u << 9)) >> 6); }
  bool is_value() const { return bits >> 31 != 0; }
  uint32_t value() const { return bits & 0x7FFFFFFF; }
};

uint32_t number_at(const char* bytes, size_t index) {
  return kolva::platform::load_little<uint32_t>(bytes + index * sizeof(uint32_t));
}

}  // namespace

bool ShortCodeCache::load(const std::string& path, const CandidateStoreView& store) {
  // Comes before store_ is set, since unload() clears it and check() compares the file with it.
  unload();
  store_ = store;
  if (file_.open(path) && check()) return true;
  unload();
  return false;
}

void ShortCodeCache::unload() {
  units_ = lists_ = postings_ = nullptr;
  unit_count_ = key_count_ = posting_count_ = 0;
  store_ = {};
  file_.close();
}

bool ShortCodeCache::check() {
  const char* data = file_.data();
  const uint64_t size = file_.size();
  if (size < kHeaderSize || size > UINT32_MAX || store_.entries == nullptr ||
      store_.pool == nullptr || store_.entry_count == 0 || store_.fingerprint == 0) {
    return false;
  }
  const auto header = [data](size_t offset) { return number_at(data + offset, 0); };
  if (std::memcmp(data, kMagic, sizeof(kMagic)) != 0 || header(8) != 4 ||
      header(12) != kHeaderSize || header(16) != size || header(60) != 0) {
    return false;
  }
  key_count_ = header(20);
  unit_count_ = header(24);
  posting_count_ = header(32);
  if (key_count_ == 0 || unit_count_ == 0 || header(28) != key_count_ ||
      header(36) != store_.entry_count ||
      kolva::platform::load_little<uint64_t>(data + 52) != store_.fingerprint) {
    return false;
  }
  // Summed in 64 bits, as 0x40000000 units times 4 would be 0 in 32. With 100 units, 10 keys and
  // 25 postings the lists begin at 464, the postings at 504, and the file ends at 704.
  const uint64_t lists = kHeaderSize + uint64_t{4} * unit_count_;
  const uint64_t postings = lists + uint64_t{4} * key_count_;
  if (header(40) != kHeaderSize || header(44) != lists || header(48) != postings ||
      posting_count_ >= kAuthoritative ||
      postings + uint64_t{kPostingSize} * posting_count_ != size) {
    return false;
  }
  lists_ = data + lists;
  postings_ = data + postings;
  uint32_t last = 0;
  for (uint32_t key = 0; key < key_count_; ++key) {
    const uint32_t start = list_start(key);
    // Starts may repeat, which makes an empty list, but never fall, so lookup() can subtract
    // neighbours without wrapping.
    if ((key == 0 && start != 0) || start < last || start > posting_count_) return false;
    last = start;
  }
  for (uint32_t i = 0; i < posting_count_; ++i) {
    if (number_at(postings_, size_t{2} * i) >= store_.entry_count) return false;
  }
  units_ = data + kHeaderSize;
  return true;
}

uint32_t ShortCodeCache::list_start(uint32_t key) const {
  return key == key_count_ ? posting_count_ : number_at(lists_, key) & ~kAuthoritative;
}

bool ShortCodeCache::find(std::string_view code, uint32_t* key) const {
  uint32_t node = 0;
  Unit unit{number_at(units_, 0)};
  for (const char c : code) {
    const auto byte = static_cast<uint8_t>(c);
    // From the root, an offset of 0x100 and the letter n (0x6E) lead to unit 0x16E.
    node ^= unit.offset() ^ byte;
    if (node >= unit_count_) return false;
    unit.bits = number_at(units_, node);
    if (unit.label() != byte) return false;
  }
  if (!unit.has_leaf()) return false;
  // The value lies where a zero byte would lead.
  node ^= unit.offset();
  if (node >= unit_count_) return false;
  unit.bits = number_at(units_, node);
  *key = unit.value();
  return unit.is_value() && *key < key_count_;
}

std::vector<Candidate> ShortCodeCache::lookup(std::string_view code, int limit, QueryTrace* trace,
                                              bool* authoritative) const {
  // Set first so that every early return reports false.
  if (authoritative != nullptr) *authoritative = false;
  uint32_t key = 0;
  if (!loaded() || limit < 1 || code.empty() || !find(code, &key)) return {};
  if (authoritative != nullptr) *authoritative = (number_at(lists_, key) & kAuthoritative) != 0;

  const uint32_t begin = list_start(key);
  // Clamping before the addition keeps a huge limit from overflowing: a list from 5 to 8 with
  // limit 2 ends at 7.
  const uint32_t end = begin + std::min(static_cast<uint32_t>(limit), list_start(key + 1) - begin);
  std::vector<Candidate> candidates;
  candidates.reserve(end - begin);
  for (uint32_t i = begin; i < end; ++i) {
    const uint32_t entry = number_at(postings_, size_t{2} * i);
    Candidate& candidate = candidates.emplace_back();
    candidate.text = store_.text(entry);
    candidate.syllables = store_.reading(entry);
    candidate.code = letters_of(store_.reading(entry));
    candidate.score = static_cast<int32_t>(number_at(postings_, size_t{2} * i + 1));
    candidate.kind = kShortCode;
    candidate.weight = store_.weight(entry);
  }
  if (trace != nullptr && !candidates.empty()) trace->cache = true;
  return candidates;
}

}  // namespace mivora
