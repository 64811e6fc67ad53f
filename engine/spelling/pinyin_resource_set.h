#pragma once

// Everything that turns the typed keys of one pinyin layout into syllables. Made
// once for each layout, then shared read-only by all engines and threads.

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/spelling/spellings_index.h"
#include "engine/spelling/syllabifier.h"

namespace mivora {

struct ShuangpinPackInfo;

enum class PinyinSchemeKind : int32_t { full_pinyin = 0, shuangpin = 1 };

enum class PinyinSpellingRequirement : int32_t {
  required = 0,
  optional = 1,  // full pinyin only: a set without spellings is better than none
};

struct PinyinQueryPolicy {
  bool fuzzy = false;
  uint16_t fuzzy_groups = 0;
};

class PinyinResourceSet {
 public:
  // An empty set. `name` is the scheme's id or reference.
  PinyinResourceSet(std::string name, PinyinSchemeKind kind,
                    std::shared_ptr<const ShuangpinPackInfo> pack_info = nullptr);
  PinyinResourceSet(const PinyinResourceSet&) = delete;
  PinyinResourceSet& operator=(const PinyinResourceSet&) = delete;

  // Both return null on failure.
  static std::shared_ptr<const PinyinResourceSet> create(std::string name, PinyinSchemeKind kind,
                                                         const std::string& path,
                                                         PinyinSpellingRequirement requirement);
  static std::shared_ptr<const PinyinResourceSet> create_from_bytes(
      std::string name, PinyinSchemeKind kind, std::vector<uint8_t> spellings,
      std::shared_ptr<const ShuangpinPackInfo> pack_info);

  SegmentResult segment(std::string_view input, const QueryDeadline* deadline,
                        const SyllabifierOptions& options) const {
    return syllabifier_.segment(input, deadline, options);
  }
  bool has_fuzzy_path(std::string_view input, const SyllabifierOptions& options) const {
    return syllabifier_.has_fuzzy_path(input, options);
  }
  // With completions of the last keys.
  SyllableGraph syllable_graph(std::string_view input, const PinyinQueryPolicy& policy) const;

  std::vector<SpellingMatch> prefix_search(std::string_view key, bool fuzzy,
                                           uint16_t groups) const {
    return index_.prefix_search(key, fuzzy, groups);
  }
  std::vector<SpellingMatch> completion_search(std::string_view key, bool fuzzy,
                                               uint16_t groups) const {
    return index_.completion_search(key, fuzzy, groups);
  }

  const std::string& name() const { return name_; }
  PinyinSchemeKind kind() const { return kind_; }
  const std::shared_ptr<const ShuangpinPackInfo>& pack_info() const { return pack_info_; }
  const SpellingsIndex& index() const { return index_; }
  const Syllabifier& syllabifier() const { return syllabifier_; }

 private:
  std::string name_;
  PinyinSchemeKind kind_;
  std::shared_ptr<const ShuangpinPackInfo> pack_info_;  // set for a scheme pack
  SpellingsIndex index_;
  Syllabifier syllabifier_;
};

}  // namespace mivora
