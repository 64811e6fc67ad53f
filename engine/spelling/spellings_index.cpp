/*
 * Loads a spellings trie, checks all of it once and then answers searches from the raw bytes. The
 * bytes come from a mapped file or from an owned vector; after that both take the same path
 * through attach() and check(). The check records where each node starts, and the searches rely on
 * it, as they test no offsets themselves. A failure at any point leaves the index empty.
 */
#include "engine/spelling/spellings_index.h"

#include <functional>
#include <set>

namespace mivora {

using kolva::platform::load_little;

bool SpellingsIndex::load(const std::string& path) {
  unload();
  if (!mapping_.open(path)) return false;
  data_ = reinterpret_cast<const uint8_t*>(mapping_.data());
  size_ = mapping_.size();
  return attach();
}

bool SpellingsIndex::load_from_bytes(std::vector<uint8_t> bytes) {
  unload();
  // The pointer is taken after the move, from the vector that now owns the bytes; the nodes and
  // strings found later point into it.
  owned_ = std::move(bytes);
  data_ = owned_.data();
  size_ = owned_.size();
  return attach();
}

void SpellingsIndex::unload() {
  mapping_.close();
  owned_ = {};
  data_ = nullptr;
  size_ = 0;
  nodes_ = nullptr;
  pool_ = nullptr;
  has_spellings_ = false;
  node_offsets_ = {};
}

// check() may give up after it has set pointers and some node offsets, so a failure must clear
// everything again.
bool SpellingsIndex::attach() {
  if (check()) return true;
  unload();
  return false;
}

bool SpellingsIndex::check() {
  // The length is given explicitly because the text contains zero bytes; without it the view would
  // end at the first one.
  static constexpr std::string_view kMagic("MVSPL\3\0\0", 8);
  if (size_ < kHeaderSize) return false;
  if (std::string_view(reinterpret_cast<const char*>(data_), 8) != kMagic) return false;
  if (load_little<uint32_t>(data_ + 8) != 3) return false;
  const uint32_t node_count = load_little<uint32_t>(data_ + 12);
  const uint32_t pool_size = load_little<uint32_t>(data_ + 16);
  const uint32_t first_node = load_little<uint32_t>(data_ + 20);
  const uint32_t pool = load_little<uint32_t>(data_ + 24);
  // These comparisons come before the subtractions below, which are unsigned and would wrap if the
  // parts were out of order.
  if (first_node < kHeaderSize || pool < first_node || pool > size_) return false;
  if (pool_size > size_ - pool) return false;
  // A forged count must not reserve more memory than the file can fill.
  if (node_count == 0 || node_count > (pool - first_node) / kNodeSize) return false;

  auto in_pool = [&](const uint8_t* string) {
    const uint32_t offset = load_little<uint32_t>(string);
    // Compares the length with what is left behind the offset; adding the two could overflow 32
    // bits and let a bad reference pass.
    return offset <= pool_size && load_little<uint32_t>(string + 4) <= pool_size - offset;
  };
  nodes_ = data_ + first_node;
  pool_ = reinterpret_cast<const char*>(data_ + pool);
  node_offsets_.reserve(node_count);
  // Children are numbered in file order. Insisting on it leaves a tree, in which
  // no search can run in circles.
  uint32_t next_child = 1;
  size_t offset = 0;
  const size_t area = pool - first_node;
  for (uint32_t i = 0; i < node_count; ++i) {
    // `offset` never exceeds `area`, so the subtraction is sound. The node's fixed part must fit
    // before its counts are read, and the counts must fit before its records and children are.
    if (area - offset < kNodeSize) return false;
    const uint8_t* head = nodes_ + offset;
    if (!in_pool(head)) return false;
    const size_t records = head[8] * kRecordSize;
    const size_t children = head[9] * kChildSize;
    if (records + children > area - offset - kNodeSize) return false;
    for (size_t r = 0; r < records; r += kRecordSize) {
      if (!in_pool(head + kNodeSize + r)) return false;
    }
    for (size_t c = 0; c < children; c += kChildSize) {
      const uint32_t child = load_little<uint32_t>(head + kNodeSize + records + c + 4);
      // For example, a root with two children must name nodes 1 and 2, and the next child listed
      // anywhere must be 3.
      if (child != next_child || child >= node_count) return false;
      ++next_child;
    }
    has_spellings_ |= records != 0;
    // Nodes differ in size, so their places cannot be computed from their numbers: one with two
    // records and one child takes 12 + 30 + 8 = 50 bytes.
    node_offsets_.push_back(static_cast<uint32_t>(offset));
    offset += kNodeSize + records + children;
  }
  return true;
}

// Copies the syllable out of the pool, so these matches may outlive the index, unlike the views.
static void append(std::vector<SpellingMatch>& matches, const SpellingsIndex::View& view) {
  matches.push_back(
      {std::string(view.syllable), view.kind, view.weight, view.end, view.fuzzy_groups});
}

std::vector<SpellingMatch> SpellingsIndex::prefix_search(std::string_view key, bool fuzzy,
                                                         uint16_t groups) const {
  std::vector<SpellingMatch> matches;
  visit_prefixes(key, fuzzy, groups, [&](const View& view) { append(matches, view); });
  return matches;
}

std::vector<SpellingMatch> SpellingsIndex::completion_search(std::string_view key, bool fuzzy,
                                                             uint16_t groups) const {
  std::vector<SpellingMatch> matches;
  visit_completions(key, fuzzy, groups, [&](const View& view) { append(matches, view); });
  return matches;
}

// Walks the nodes by number and not through the trie. The set removes duplicates, as several keys
// may spell one syllable, and puts the result in order.
std::vector<std::string> SpellingsIndex::syllables() const {
  std::set<std::string, std::less<>> found;
  for (uint32_t i = 0; i < node_offsets_.size(); ++i) {
    auto add = [&](const View& view) {
      if (!found.contains(view.syllable)) found.emplace(view.syllable);
    };
    // With fuzzy on and all group bits set no record is filtered out. The end is passed as 0
    // because `add` ignores it.
    visit_records(node(i), 0, true, 0xFFFF, add);
  }
  return {found.begin(), found.end()};
}

}  // namespace mivora
