#pragma once

// Turns typed pinyin, full or shuangpin, into ranked pages of candidates.
//
// An engine owns one and calls it from one thread at a time; nothing here locks.
// What the dictionary, the resource set and the user's stores hold is shared and
// only read. Answers are remembered as long as the user's stores do not change.
//
// Follow a query through the files of this folder:
//   translate            dispatch.cpp: full pinyin, shuangpin, pools, aux codes
//     translate_page     page_translation.cpp: segment, look up, rank, cut the page
//       composition      page_composition.cpp, composer.cpp, typed_spans.cpp
//     front parts        partial_candidates.cpp, page_grouping.cpp
//     typing mistakes    typo_translation.cpp, typo_edits.cpp
//     shuangpin          shuangpin_translation.cpp, shuangpin_paths.cpp
//       through pinyin   bridge_translation.cpp, bridge_readings.cpp
//     aux codes          aux_translation.cpp

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/candidates/translation.h"
#include "engine/spelling/fuzzy_groups.h"
#include "engine/spelling/pinyin_resource_set.h"
#include "engine/spelling/pinyin_segmentor.h"
#include "engine/translate/query_scratch.h"
#include "engine/translate/typo_edit.h"

namespace mivora {

class Dict;
struct TypoSpellings;
struct WordTail;

// The sentences that one query composed, for later queries of the same input.
struct PageComposition {
  bool filled = false;
  bool reusable = false;  // its deadline did not cut it short
  size_t asked = 0;       // sentences wanted
  std::vector<Candidate> candidates;
  bool truncated = false;
  bool typed_spans_added = false;
  bool list_cut = false;  // the page did not hold all that was found
};

// A word that some letters may stand for, on the scale of sentences.
struct TypedWord {
  int64_t score = 0;
  Candidate candidate;
};

// Shows the reading of an entry that only a fuzzy rule matches to the input.
void annotate_fuzzy_match(const PinyinResourceSet& pinyin, const std::string& input,
                          CandidateEntry* entry);

class PinyinTranslator : public ITranslator {
 public:
  PinyinTranslator();
  ~PinyinTranslator() override;

  // The dictionary must outlive the translator or be taken out with null. Every
  // change here or of the switches below forgets the remembered answers.
  void set_dict(const Dict* dict);
  void bind_pinyin(std::shared_ptr<const PinyinResourceSet> pinyin, PinyinQueryPolicy policy);
  // Lets a shuangpin translator read single keys through full pinyin. Null: off.
  void set_shuangpin_bridge(std::shared_ptr<const PinyinResourceSet> full_pinyin,
                            PinyinQueryPolicy policy);
  void set_typo_threshold(double threshold) { typo_threshold_ = threshold; }

  TranslationResult translate(const TranslationRequest& request) override;
  void clear_query_cache() override;
  void set_sentence_composition_enabled(bool enabled) override;
  void set_candidate_learning_enabled(bool enabled) override;

  PinyinSchemeKind pinyin_scheme() const;
  SyllabifierOptions fuzzy_options() const;

  // The most credible corrections of the letters, best first.
  std::vector<TypoEdit> typo_edits(const std::string& input, TypoStep step,
                                   const QueryBudget* budget);

  // Pointers may be null and must outlive the call.
  struct PageOptions {
    SpanScorer* span_scorer = nullptr;
    const AuxConstraint* aux_constraint = nullptr;
    const PageComposition* reused_composition = nullptr;
    PageComposition* composition_out = nullptr;
    bool paging_pool = false;      // collect everything, in an order that is the same every time
    WordTail* tail_out = nullptr;  // may take words that are not worth a candidate yet
  };
  // An offset below 0 means that of the page number.
  CandidatePage translate_page(const std::string& input, int32_t page, int32_t page_size,
                               QueryTrace* trace, const QueryBudget* budget, QueryScratch* scratch,
                               int32_t offset, bool bypass_cache, const PageOptions& options);

 private:
  // What an answer depends on in the user's stores.
  struct QueryCacheVersions {
    uint64_t user_lexicon = 0;
    uint64_t preferences = 0;  // 0 while learning is off
    uint64_t manual_order = 0;
    uint64_t disabled_entries = 0;
    uint64_t fuzzy_picks = 0;

    bool operator==(const QueryCacheVersions&) const = default;
  };
  struct QueryCacheEntry {
    std::string input;
    int32_t page = 0;
    int32_t offset = 0;
    int32_t page_size = 0;
    QueryCacheVersions versions;
    uint64_t last_used = 0;
    CandidatePage result;
  };

  struct IndexedFastResult {
    bool found = false;
    bool complete = false;  // nothing else needs to be asked
    std::vector<Candidate> candidates;
  };

  // All candidates of one input, to be narrowed by one aux code after another.
  struct AuxPool {
    std::string input;
    QueryCacheVersions versions;
    uint64_t last_used = 0;
    std::vector<Candidate> candidates;
    std::vector<Candidate> homophones;
    PageComposition composition;
    bool scan_capped = false;
    bool settled = false;  // not cut short
    bool exhaustive = true;
  };
  struct AuxCacheEntry {
    std::string input;
    std::string aux_code;
    AuxScheme scheme = AuxScheme::components;
    AuxMatchMode match_mode = AuxMatchMode::last;
    uint64_t table_id = 0;
    QueryCacheVersions versions;
    uint64_t last_used = 0;
    std::vector<Candidate> candidates;
  };

  // One unit of shuangpin keys read as full pinyin: a key pair, or a key alone.
  struct ShuangpinBridgeToken {
    bool single_key = false;
    bool letter_syllable = false;        // the single key is a whole syllable
    std::string initial;                 // of a single key
    std::vector<std::string> syllables;  // of a pair
    size_t key_end = 0;
    size_t reading_end = 0;
  };
  struct ShuangpinBridgeReading {
    std::string text;
    std::vector<ShuangpinBridgeToken> tokens;
  };

  struct PageQuery;  // one run of translate_page
  struct Typos;      // one run of typo_edits

  void forget_answers();

  // Remembered pages.
  QueryCacheVersions query_cache_versions() const;
  QueryCacheEntry* find_query(const std::string& input, int32_t page, int32_t offset,
                              int32_t page_size, const QueryCacheVersions& versions);
  bool lookup_query_cache(const std::string& input, int32_t page, int32_t offset, int32_t page_size,
                          const QueryCacheVersions& versions, CandidatePage* out,
                          QueryTrace* trace);
  void store_query_cache(const std::string& input, int32_t page, int32_t offset, int32_t page_size,
                         const QueryCacheVersions& versions, const CandidatePage& result);

  // Short keys, answered from indexes alone.
  static bool is_indexable_key(const std::string& key);
  IndexedFastResult lookup_indexed_fast(const std::string& key, int32_t limit,
                                        QueryTrace* trace) const;
  // Whether these letters shorten a word, not just any run of words.
  bool abbreviates_word(const std::string& input) const;

  // Pages.
  TranslationResult translate_scheme(const TranslationRequest& request);
  TranslationResult translate_mixed(const TranslationRequest& request, bool fuzzy_path);
  TranslationResult translate_paging(const TranslationRequest& request);
  bool add_front_parts(const TranslationRequest& request, TranslationResult* result);
  bool annotates_fuzzy_matches() const;
  void annotate_fuzzy_matches(const std::string& input, std::vector<CandidateEntry>* entries,
                              size_t first, size_t end) const;
  void promote_long_words(const std::string& input, std::vector<Candidate>* candidates,
                          const QueryBudget* budget);
  // What the bridge says about this input; empty: nothing.
  std::span<const size_t> span_ends_of(const std::string& input) const;
  // How the input splits into syllables; lone letters only where a word needs them.
  // Several steps of a query ask for it, and it is worked out once. The reference
  // holds until another input is asked for.
  const SegmentResult& segmentation(const std::string& input, const QueryBudget* budget);
  std::vector<Candidate> compose_typed_spans(const std::string& input, size_t max_results,
                                             const QueryBudget* budget, SpanScorer* scorer,
                                             const std::vector<size_t>* boundaries);
  const std::vector<TypedWord>& typed_words(const std::string& typed);
  std::vector<TypedWord> find_typed_words(const std::string& typed, int32_t asked) const;
  bool insert_unfinished_sentence(const TranslationRequest& request, size_t found,
                                  std::vector<CandidateEntry>* entries);

  // Aux codes.
  TranslationResult translate_aux(const TranslationRequest& request);
  AuxPool& aux_pool(const std::string& input, const QueryBudget* budget, QueryTrace* trace,
                    bool* from_cache);
  int32_t add_aux_homophones(const std::string& input, const QueryDeadline& deadline,
                             AuxPool* pool);
  TranslationResult aux_page(const TranslationRequest& request,
                             const std::vector<const Candidate*>& candidates, bool exhaustive);

  // Typing mistakes.
  bool may_correct(const std::string& input) const;
  bool typo_translate(const TranslationRequest& request, TranslationResult* result);
  void add_typo_correction(const TranslationRequest& request, TranslationResult* result);
  void add_common_word(const TranslationRequest& request, TranslationResult* result) const;
  TranslationResult translate_typo_letters(const TranslationRequest& request,
                                           const std::string& letters);

  // Shuangpin.
  TranslationResult translate_shuangpin(const TranslationRequest& request);
  TranslationResult shuangpin_scheme_list(const TranslationRequest& request);
  size_t keep_spellable_readings(const std::string& input, std::vector<CandidateEntry>* entries,
                                 size_t protect) const;
  IndexedFastResult lookup_shuangpin_paths(const std::string& input,
                                           const std::vector<SegmentedPath>& paths,
                                           size_t max_paths, int32_t limit, bool plain_path,
                                           QueryTrace* trace) const;
  void finish_shuangpin_path(const std::string& key, const std::string& code,
                             std::vector<Candidate>* candidates) const;
  std::vector<ShuangpinBridgeReading> shuangpin_bridge_readings(const std::string& input,
                                                                int* fewest_single_keys) const;
  static bool shuangpin_bridge_spells(const ShuangpinBridgeReading& reading, size_t count,
                                      const std::string& syllables);
  bool bridge_translate(const TranslationRequest& request, TranslationResult* result);

  const Dict* dict_ = nullptr;
  std::shared_ptr<const PinyinResourceSet> pinyin_;
  PinyinQueryPolicy policy_{true, kAllFuzzyGroups};
  PinyinSegmentor segmentor_;
  bool sentence_composition_enabled_ = true;
  bool candidate_learning_enabled_ = false;

  struct Segmentation {
    std::string input;  // empty: none
    uint64_t dict_version = 0;
    std::vector<size_t> ends;
    SegmentResult result;
  };
  Segmentation segmentation_;

  // Each clock stamps the uses of its list, whose oldest entry makes room.
  std::vector<QueryCacheEntry> query_cache_;
  uint64_t query_clock_ = 0;
  std::unordered_map<std::string, std::vector<TypedWord>> typed_words_;
  QueryCacheVersions typed_words_versions_;
  std::vector<AuxPool> aux_pools_;
  uint64_t aux_pool_clock_ = 0;
  AuxPool spare_aux_pool_;  // one that may not be kept
  std::vector<AuxCacheEntry> aux_cache_;
  uint64_t aux_cache_clock_ = 0;

  std::unique_ptr<PinyinTranslator> bridge_;
  std::map<char, std::vector<std::string>> bridge_keys_;  // the initials that a key can stand for
  // In the bridge, during one query: where the syllables of its input must end.
  std::vector<size_t> typed_span_ends_;

  bool typo_correction_enabled_ = true;  // never in the bridge
  double typo_threshold_ = 18.0;
  std::unordered_map<std::string, std::optional<double>> typo_memo_;
  QueryCacheVersions typo_memo_versions_;
  std::shared_ptr<TypoSpellings> typo_spellings_;
};

}  // namespace mivora
