/*
 * Turns spelling records into one block of bytes. The records go into a radix tree, its children
 * are sorted, and the nodes are then written breadth first, followed by a pool of the texts they
 * refer to. Tree and pool hold views and pointers into the caller's records, which must therefore
 * stay in place until the bytes are written. Reading goes the other way through SpellingsIndex,
 * which checks the file and lists its syllables.
 */
#include "engine/schemes/spellings_trie.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

#include "engine/spelling/spellings_index.h"
#include "platform/little_endian.h"

namespace mivora {
namespace {

using kolva::platform::append_little;

// Eight bytes of magic and five 32-bit numbers: 8 + 5 * 4 = 28.
constexpr uint32_t kHeaderSize = 28;
// Both counts of a node are stored in one byte.
constexpr size_t kMaxPerNode = 255;
constexpr uint64_t kMaxFileSize = UINT32_MAX;

// Children are indexes, not pointers, because the vector of nodes moves its elements as it grows.
struct Node {
  std::string_view label;
  std::vector<const SpellingRecord*> records;
  std::vector<size_t> children;  // into the tree
};

// A radix tree whose labels point into the records' spellings.
class Tree {
 public:
  Tree() : nodes_(1) {}

  // Walks down the matching labels and splits one where the spelling leaves it. With "xian"
  // present, adding "xi" makes a node "xi" whose child keeps the rest, "an", and the record lands
  // on "xi". An empty spelling lands on the root.
  void add(const SpellingRecord& record) {
    std::string_view rest = record.spelling;
    size_t at = 0;
    while (!rest.empty()) {
      const size_t slot = child_slot(at, rest[0]);
      if (slot == nodes_[at].children.size()) {
        nodes_[at].children.push_back(nodes_.size());
        at = nodes_.size();
        nodes_.push_back({rest, {}, {}});
        break;
      }
      size_t child = nodes_[at].children[slot];
      const std::string_view label = nodes_[child].label;
      // At least 1, since child_slot matched the first byte, so the loop makes progress on each
      // round.
      const size_t common =
          std::mismatch(label.begin(), label.end(), rest.begin(), rest.end()).first - label.begin();
      if (common < label.size()) {
        nodes_[child].label.remove_prefix(common);
        // The slot takes the index that the next push_back will fill, so these two lines must keep
        // their order. The old node keeps its index and children and merely loses the front of its
        // label.
        nodes_[at].children[slot] = nodes_.size();
        nodes_.push_back({label.substr(0, common), {}, {child}});
        child = nodes_.size() - 1;
      }
      at = child;
      rest.remove_prefix(common);
    }
    nodes_[at].records.push_back(&record);
  }

  void sort_children() {
    for (Node& node : nodes_) {
      std::sort(node.children.begin(), node.children.end(), [&](size_t a, size_t b) {
        // Comparing as unsigned bytes gives the same order whether or not char is signed on the
        // platform.
        return static_cast<uint8_t>(nodes_[a].label[0]) < static_cast<uint8_t>(nodes_[b].label[0]);
      });
    }
  }

  std::vector<const Node*> breadth_first() const {
    std::vector<const Node*> order{&nodes_[0]};
    // The list grows during the loop, so it is walked by index; iterators would not survive
    // push_back.
    for (size_t i = 0; i < order.size(); ++i) {
      for (const size_t child : order[i]->children) order.push_back(&nodes_[child]);
    }
    return order;
  }

  const Node& operator[](size_t i) const { return nodes_[i]; }

 private:
  size_t child_slot(size_t at, char first) const {
    const auto& children = nodes_[at].children;
    return std::find_if(children.begin(), children.end(),
                        [&](size_t child) { return nodes_[child].label[0] == first; }) -
           children.begin();
  }

  std::vector<Node> nodes_;
};

// Stores equal texts once. The map's keys are views of the callers' strings, not of bytes_, which
// may move as it grows.
class Pool {
 public:
  uint32_t offset_of(std::string_view text) {
    const auto [found, added] = offsets_.try_emplace(text, static_cast<uint32_t>(bytes_.size()));
    if (added) bytes_ += text;
    return found->second;
  }
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
  std::unordered_map<std::string_view, uint32_t> offsets_;
};

std::vector<uint8_t> write_tree(const Tree& tree) {
  const std::vector<const Node*> order = tree.breadth_first();
  if (order.size() > UINT32_MAX) return {};
  Pool pool;
  std::vector<uint8_t> nodes;
  // The root is node 0. Breadth-first order places children in the sequence in which their parents
  // list them, so counting up gives each edge its node's number.
  uint32_t next_child = 1;
  for (const Node* node : order) {
    if (node->records.size() > kMaxPerNode || node->children.size() > kMaxPerNode) return {};
    append_little(nodes, pool.offset_of(node->label));
    append_little(nodes, static_cast<uint32_t>(node->label.size()));
    nodes.push_back(static_cast<uint8_t>(node->records.size()));
    nodes.push_back(static_cast<uint8_t>(node->children.size()));
    append_little(nodes, uint16_t{0});
    for (const SpellingRecord* record : node->records) {
      append_little(nodes, pool.offset_of(record->text));
      append_little(nodes, static_cast<uint32_t>(record->text.size()));
      nodes.push_back(static_cast<uint8_t>(record->kind));
      append_little(nodes, record->flags);
      append_little(nodes, record->weight);
    }
    for (const size_t child : node->children) {
      append_little(nodes, static_cast<uint32_t>(static_cast<uint8_t>(tree[child].label[0])));
      append_little(nodes, next_child++);
    }
    // Checked after each node and summed in 64 bits, so the 32-bit offsets in the header cannot
    // wrap.
    if (kHeaderSize + uint64_t{nodes.size()} + pool.bytes().size() > kMaxFileSize) return {};
  }

  std::vector<uint8_t> file{'M', 'V', 'S', 'P', 'L', 3, 0, 0};
  append_little(file, uint32_t{3});
  append_little(file, static_cast<uint32_t>(order.size()));
  append_little(file, static_cast<uint32_t>(pool.bytes().size()));
  append_little(file, kHeaderSize);
  append_little(file, static_cast<uint32_t>(kHeaderSize + nodes.size()));
  file.insert(file.end(), nodes.begin(), nodes.end());
  file.insert(file.end(), pool.bytes().begin(), pool.bytes().end());
  return file;
}

}  // namespace

std::vector<uint8_t> serialize_spellings_trie(const std::vector<SpellingRecord>& records) {
  Tree tree;
  for (const SpellingRecord& record : records) {
    // The kind is stored in one byte. An empty result means refusal, and it differs from the
    // result for no records, which still has a header and a root.
    if (record.kind < INT8_MIN || record.kind > INT8_MAX) return {};
    tree.add(record);
  }
  tree.sort_children();
  return write_tree(tree);
}

bool read_spellings_syllables(const uint8_t* bytes, size_t size, std::vector<std::string>* texts) {
  texts->clear();
  std::vector<uint8_t> file(bytes, bytes + size);
  // Only the first six bytes of the magic count here.
  if (file.size() >= 8) file[6] = file[7] = 0;
  SpellingsIndex index;
  if (!index.load_from_bytes(std::move(file))) return false;
  *texts = index.syllables();
  return true;
}

}  // namespace mivora
