/*
 * Ties one layout's spellings index to the syllabifier that searches it. Both factories build the
 * set mutable, fill its index and only then return it as a pointer to const, so callers get it
 * with loading already over. Splitting a query goes to the syllabifier, which works on the index
 * inside the same object.
 */
#include "engine/spelling/pinyin_resource_set.h"

#include <utility>

#include "engine/spelling/shuangpin_pack_info.h"

namespace mivora {

// The order of the members matters: pack_info_ must be set before the erhua key is read from it,
// because the parameter has been moved from by then. Without a pack the key is 'r'; a pack whose
// key is 0 passes on that 0.
PinyinResourceSet::PinyinResourceSet(std::string name, PinyinSchemeKind kind,
                                     std::shared_ptr<const ShuangpinPackInfo> pack_info)
    : name_(std::move(name)),
      kind_(kind),
      pack_info_(std::move(pack_info)),
      syllabifier_(index_, pack_info_ ? pack_info_->erhua_key : 'r') {}

std::shared_ptr<const PinyinResourceSet> PinyinResourceSet::create(
    std::string name, PinyinSchemeKind kind, const std::string& path,
    PinyinSpellingRequirement requirement) {
  const bool optional = requirement == PinyinSpellingRequirement::optional;
  if (optional && kind == PinyinSchemeKind::shuangpin) return nullptr;
  auto set = std::make_shared<PinyinResourceSet>(std::move(name), kind);
  // A failed load leaves the index empty, so an optional set still comes back and its searches
  // match nothing.
  const bool good = !path.empty() && set->index_.load(path) && set->index_.has_spellings();
  if (!good && !optional) return nullptr;
  return set;
}

std::shared_ptr<const PinyinResourceSet> PinyinResourceSet::create_from_bytes(
    std::string name, PinyinSchemeKind kind, std::vector<uint8_t> spellings,
    std::shared_ptr<const ShuangpinPackInfo> pack_info) {
  auto set = std::make_shared<PinyinResourceSet>(std::move(name), kind, std::move(pack_info));
  if (!set->index_.load_from_bytes(std::move(spellings)) || !set->index_.has_spellings()) {
    return nullptr;
  }
  return set;
}

SyllableGraph PinyinResourceSet::syllable_graph(std::string_view input,
                                                const PinyinQueryPolicy& policy) const {
  return syllabifier_.build_graph(input,
                                  {.fuzzy = policy.fuzzy,
                                   .fuzzy_groups = policy.fuzzy ? policy.fuzzy_groups : uint16_t{0},
                                   .complete_tail = true});
}

}  // namespace mivora
