#pragma once

// One run of PinyinTranslator::translate_page. Its steps are in page_translation.cpp,
// page_composition.cpp and word_tail.cpp; nobody else needs this header.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/candidates/top_k_collector.h"
#include "engine/translate/composer.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/query_scratch.h"
#include "engine/translate/ranking.h"
#include "engine/translate/shuangpin_key.h"

namespace mivora {

struct PinyinTranslator::PageQuery {
  // A segmentation whose syllables the dictionary knows. Its ids are in the scratch,
  // at the same place.
  struct Path {
    pinyin_internal::PathMatchTier tier = pinyin_internal::PathMatchTier::Exact;
    float score = 0;
    pinyin_internal::ShuangpinKey key;  // shuangpin only
    bool has_partial = false;
    bool has_fuzzy = false;
    uint32_t erhua_mask = 0;
    uint64_t ids_hash = 0;
    size_t same_ids = 0;  // the first path with the same syllables
  };
  // A segmentation that sentences may be composed over.
  struct CompositionPathSpec {
    size_t path = 0;  // in `paths`
    const SegmentedPath* segment = nullptr;
    bool repeated = false;
    uint16_t ordinal = 0;
  };
  struct Composed {
    std::vector<Candidate> sentences;
    CompositionStats stats;
  };

  CandidatePage run();

  // The steps, in their order.
  bool finish_fast(IndexedFastResult* fast);
  void segment();
  void add_segments();
  void add_repeated_short_code();
  void find_live_paths(size_t first);
  void add_completions();
  void collect(const IndexedFastResult& fast);
  // The live paths, one of each sequence of syllables.
  std::vector<size_t> paths_to_look_up() const;
  void collect_all(const IndexedFastResult& fast);
  bool has_tail() const;
  void collect_with_tail(const IndexedFastResult& fast);
  void lower_shortened_words();
  void compose();
  void put_in_order();
  void cut_page();

  bool add_path(const std::vector<std::string>& syllables, Path path);
  void consider_composition(size_t segment);
  void mix_initials(TopKCollector* collector);
  CandidatePage out_of_time();

  // Composition.
  std::vector<CompositionPath> composition_paths() const;
  void compose_syllables(size_t count);
  void compose_typed();
  Composed compose_paths(const std::vector<CompositionPath>& composition, size_t count,
                         const QueryDeadline& deadline, SpanScorer* scorer,
                         const AuxConstraint* aux) const;
  // Over `all` paths without the scorer when it found little over the `first` ones.
  Composed compose_with_fallback(const std::vector<CompositionPath>& first,
                                 const std::vector<CompositionPath>& all, size_t count,
                                 SpanScorer* scorer, const AuxConstraint* aux) const;
  void insert_sentence(Candidate sentence);

  bool past_deadline() const { return budget != nullptr && budget->deadline.passed(); }
  void note_deadline();
  const std::vector<uint32_t>& ids(size_t path) const { return scratch.path_ids[path]; }

  PinyinTranslator& translator;
  const Dict& dict;
  const std::string& input;
  QueryTrace* const trace;          // may be null
  const QueryBudget* const budget;  // may be null
  QueryScratch& scratch;
  const bool bypass_cache;
  const PageOptions& options;
  const bool shuangpin;
  const int32_t page_size;
  const int32_t offset;
  const int32_t needed;  // candidates: those of the page, all before it, and one more
  const bool aux_active;
  const bool spans_given;  // the bridge says where syllables end
  CandidatePage result;

  const std::vector<SegmentedPath> no_segments;
  const std::vector<SegmentedPath>* segments = &no_segments;
  SegmentedPath spelled_repeat;  // "ggg" with a syllable for every g
  std::vector<Path> paths;
  std::vector<CompositionPathSpec> to_compose;
  bool normal_path = false;                     // some segmentation can be composed
  std::optional<CompositionPathSpec> repeated;  // used when there is no normal path
  bool reads_as_syllables = false;
  bool deadline_hit = false;

  std::vector<Candidate> list;
  bool lookup_full = false;
  bool list_full = false;
  bool whole_word = false;    // some word has just the typed syllables
  bool strong = false;        // some word answers the input well
  bool exact_strong = false;  // and is spelled out in full
  bool typed_spans_added = false;
};

}  // namespace mivora
