// Opening and closing a dictionary's files, and the index of its words by
// syllables.
//
// The index file (.dict.idx), all numbers little-endian, unsigned, 4 bytes each:
//   0  "MVIDX" 00 00 00
//   8  version, 3
//  12  syllable count
//  16  size of the syllable pool
//  20  word count
//  24  size of the records
// Then, without gaps: where each syllable begins in the pool; the pool, in which
// a NUL ends each syllable; where each word's record begins; the records. A
// record: id count, syllable ids, entry number.

#include <algorithm>
#include <cstring>
#include <future>

#include "engine/dict/dict.h"
#include "engine/dict/reading.h"
#include "platform/files.h"

namespace mivora {

using kolva::platform::append_little;
using kolva::platform::load_little;

namespace {

constexpr char kDictMagic[8] = {'M', 'V', 'D', 'I', 'C', 2, 0, 0};
constexpr uint32_t kDictVersion = 2;
constexpr char kIdIndexMagic[8] = {'M', 'V', 'I', 'D', 'X', 0, 0, 0};
constexpr uint32_t kIdIndexVersion = 3;
constexpr size_t kHeaderSize = 28;  // of both

uint32_t number_at(const MappedFile& file, size_t offset) {
  return load_little<uint32_t>(file.data() + offset);
}

bool has_header(const MappedFile& file, const char (&magic)[8], uint32_t version) {
  return file.size() >= kHeaderSize && std::memcmp(file.data(), magic, sizeof(magic)) == 0 &&
         number_at(file, 8) == version;
}

// Whether [offset, offset + length) lies within `size`. In 64 bits nothing overflows.
bool within(uint64_t offset, uint64_t length, uint64_t size) { return offset + length <= size; }

// An empty view for a file whose sizes contradict each other.
CandidateStoreView read_store(const MappedFile& file) {
  if (!has_header(file, kDictMagic, kDictVersion)) return {};
  CandidateStoreView store;
  store.entry_count = number_at(file, 12);
  store.pool_size = number_at(file, 16);
  const uint32_t entries = number_at(file, 20);
  const uint32_t pool = number_at(file, 24);
  if (!within(entries, uint64_t{store.entry_count} * CandidateStoreView::kEntrySize, file.size()) ||
      !within(pool, store.pool_size, file.size())) {
    return {};
  }
  store.entries = file.data() + entries;
  store.pool = file.data() + pool;
  return store;
}

bool entries_are_sound(const CandidateStoreView& store) {
  for (uint32_t i = 0; i < store.entry_count; ++i) {
    if (!store.entry_is_sound(i)) return false;
  }
  return true;
}

// x.dict.bin gives x.dict.idx. Empty when the path has no such ending.
std::string sibling(const std::string& path, std::string_view ending, std::string_view other) {
  const size_t at = path.rfind(ending);
  return at == std::string::npos ? std::string() : path.substr(0, at).append(other);
}

}  // namespace

bool Dict::open(const std::string& dict_path, const std::string& user_path) {
  return open_dict(dict_path) && load_user_dict(user_path);
}

bool Dict::open_dict(const std::string& dict_path) {
  const bool opened = open_files(dict_path, [&] {
    std::string id_index = sibling(dict_path, ".dict.bin", ".dict.idx");
    if (id_index.empty()) id_index = sibling(dict_path, ".dict.db", ".dict.idx");
    if (id_index.empty() || !load_id_index_file(id_index)) build_id_index();
    return true;
  });
  if (!opened) return false;
  // A missing or stale short-code index only costs speed.
  const std::string top_n = sibling(dict_path, ".dict.bin", ".topn.bin");
  short_codes_.load(top_n.empty() ? dict_path + ".topn.bin" : top_n, store_);
  return true;
}

bool Dict::open_bundle(const std::string& dict_path, const std::string& user_path,
                       const std::string& id_index_path, const std::string& top_n_path) {
  if (kind_ == UserDictKind::wubi) return false;
  const bool opened = open_files(dict_path, [&] {
    if (!id_index_path.empty()) return load_id_index_file(id_index_path);
    build_id_index();
    return true;
  });
  if (!opened) return false;
  if (!top_n_path.empty() && !short_codes_.load(top_n_path, store_)) {
    unload_dict();
    return false;
  }
  return load_user_dict(user_path);
}

bool Dict::open_wubi_dict(const std::string& dict_path, const std::string& prefix_index_path) {
  return kind_ == UserDictKind::wubi && open_files(dict_path, [&] {
           return wubi_prefixes_.load(prefix_index_path, store_.entry_count);
         });
}

bool Dict::open_wubi_bundle(const std::string& dict_path, const std::string& user_path,
                            const std::string& prefix_index_path) {
  return open_wubi_dict(dict_path, prefix_index_path) && load_user_dict(user_path);
}

// The fingerprint takes longer than all the rest, which is done beside it.
bool Dict::open_files(const std::string& dict_path, const std::function<bool()>& open_index) {
  unload_dict();
  if (file_.open(dict_path)) store_ = read_store(file_);
  if (is_open()) {
    std::future<uint64_t> fingerprint = std::async(candidate_store_fingerprint, store_);
    const bool indexed = entries_are_sound(store_) && open_index();
    store_.fingerprint = fingerprint.get();
    if (indexed) return true;
  }
  unload_dict();
  return false;
}

void Dict::unload_dict() {
  unload_id_index();
  short_codes_.unload();
  wubi_prefixes_.unload();
  store_ = {};
  file_.close();
}

void Dict::close() {
  save_user_dict();
  save_candidate_preferences();
  save_disabled_system_entries();
  unload_dict();
}

void Dict::unload_id_index() {
  syllabary_.clear();
  syllable_ids_.clear();
  id_entries_ = {};
  built_offsets_.clear();
  built_records_.clear();
  id_index_file_.close();
}

bool Dict::load_id_index_file(const std::string& path) {
  unload_id_index();
  if (id_index_file_.open(path) && read_id_index()) return true;
  unload_id_index();
  return false;
}

bool Dict::read_id_index() {
  const MappedFile& file = id_index_file_;
  if (!has_header(file, kIdIndexMagic, kIdIndexVersion)) return false;
  const uint32_t syllable_count = number_at(file, 12);
  const uint32_t pool_size = number_at(file, 16);
  const uint32_t word_count = number_at(file, 20);
  const uint32_t records_size = number_at(file, 24);
  const uint64_t pool_begin = kHeaderSize + uint64_t{4} * syllable_count;
  const uint64_t offsets_begin = pool_begin + pool_size;
  const uint64_t records_begin = offsets_begin + uint64_t{4} * word_count;
  if (!within(records_begin, records_size, file.size())) return false;

  const std::string_view pool(file.data() + pool_begin, pool_size);
  syllabary_.reserve(syllable_count);
  syllable_ids_.reserve(syllable_count);
  for (uint32_t i = 0; i < syllable_count; ++i) {
    const uint32_t begin = number_at(file, kHeaderSize + size_t{4} * i);
    const size_t end = begin < pool_size ? pool.find('\0', begin) : std::string_view::npos;
    if (end == std::string_view::npos) return false;
    const std::string_view syllable = pool.substr(begin, end - begin);
    syllabary_.emplace_back(syllable);
    syllable_ids_[syllable] = i;
  }

  const IdEntries entries{file.data() + offsets_begin, file.data() + records_begin, records_size,
                          word_count};
  for (uint32_t i = 0; i < word_count; ++i) {
    const uint32_t offset = number_at(file, offsets_begin + size_t{4} * i);
    if (!within(offset, 8, records_size)) return false;
    const uint64_t ids_size = uint64_t{4} * load_little<uint32_t>(entries.records + offset);
    if (!within(offset, 8 + ids_size, records_size) || entries[i].entry >= store_.entry_count) {
      return false;
    }
  }
  id_entries_ = entries;
  return true;
}

void Dict::build_id_index() {
  unload_id_index();
  std::string all_ids;
  std::vector<size_t> begins;  // in `all_ids`, which moves while it grows
  std::vector<IdEntry> words;
  for (uint32_t entry = 0; entry < store_.entry_count; ++entry) {
    const size_t begin = all_ids.size();
    for_each_syllable(store_.reading(entry), [&](std::string_view syllable) {
      const auto [found, added] =
          syllable_ids_.try_emplace(syllable, static_cast<uint32_t>(syllabary_.size()));
      if (added) syllabary_.emplace_back(syllable);
      append_little(all_ids, found->second);
    });
    const size_t id_count = (all_ids.size() - begin) / sizeof(uint32_t);
    if (id_count == 0) continue;
    begins.push_back(begin);
    words.push_back({nullptr, static_cast<uint32_t>(id_count), entry});
  }
  for (size_t i = 0; i < begins.size(); ++i) words[i].ids = all_ids.data() + begins[i];

  std::sort(words.begin(), words.end(), [this](const IdEntry& a, const IdEntry& b) {
    const uint32_t common = std::min(a.id_count, b.id_count);
    for (uint32_t i = 0; i < common; ++i) {
      if (a.id(i) != b.id(i)) return a.id(i) < b.id(i);
    }
    if (a.id_count != b.id_count) return a.id_count < b.id_count;
    const int32_t weight_a = store_.weight(a.entry);
    const int32_t weight_b = store_.weight(b.entry);
    return weight_a != weight_b ? weight_a > weight_b : a.entry < b.entry;
  });

  for (const IdEntry& word : words) {
    append_little(built_offsets_, static_cast<uint32_t>(built_records_.size()));
    append_little(built_records_, word.id_count);
    built_records_.append(word.ids, size_t{word.id_count} * sizeof(uint32_t));
    append_little(built_records_, word.entry);
  }
  id_entries_ = {built_offsets_.data(), built_records_.data(), built_records_.size(), words.size()};
}

bool Dict::write_id_index(const std::string& path) const {
  std::string syllables;
  std::string pool;
  for (const std::string& syllable : syllabary_) {
    append_little(syllables, static_cast<uint32_t>(pool.size()));
    pool.append(syllable).push_back('\0');
  }
  std::string file(kIdIndexMagic, sizeof(kIdIndexMagic));
  for (const size_t number : {size_t{kIdIndexVersion}, syllabary_.size(), pool.size(),
                              id_entries_.count, id_entries_.records_size}) {
    append_little(file, static_cast<uint32_t>(number));
  }
  file += syllables + pool;
  file.append(id_entries_.offsets, id_entries_.count * sizeof(uint32_t));
  file.append(id_entries_.records, id_entries_.records_size);
  return kolva::platform::write_file_atomically(path, file);
}

}  // namespace mivora
