#pragma once

// What the engine asks a translator, and the page it gets back.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/candidates/aux_constraint.h"
#include "engine/candidates/candidate.h"
#include "engine/candidates/query_budget.h"
#include "engine/candidates/slot_request.h"

namespace mivora {

struct QueryTrace;
struct QueryScratch;
class SpanScorer;
struct WordTail;

enum class TranslationStatus : int32_t {
  complete = 0,
  partial = 1,  // cut short, with entries
  nothing = 2,  // cut short without entries, or no dictionary
};

struct TranslationResult {
  TranslationStatus status = TranslationStatus::complete;
  int32_t page = 0;
  int32_t offset = 0;  // candidates before this page
  int32_t page_size = 9;
  CandidateExtent extent;
  bool extent_complete = true;
  int32_t highlight = -1;
  std::vector<CandidateEntry> entries;
  bool literal_page = false;                  // an aux code was typed and fits nothing here
  int32_t aux_match_count = 0;                // entries that fit it
  bool sentence = false;                      // a composed sentence answers the whole input
  std::vector<CandidateEntry> later_entries;  // cut off the first page; later pages begin with them
  bool plugin_applied = false;
  bool letters_choose = false;  // letter keys choose candidates instead of being typed
  std::vector<SlotRequest> slot_requests;
  std::shared_ptr<WordTail> tail;  // more words of a pool, among its last entries

  CandidatePage candidate_page() const;
};

TranslationResult make_translation_result(CandidatePage page, size_t consumed);

// Pointers live for the one call; all but `budget` may be null.
struct TranslationRequest {
  CompositionScheme scheme = CompositionScheme::pinyin;
  std::string input;
  int32_t page = 0;
  int32_t offset = 0;
  int32_t page_size = 9;
  bool partial = false;  // candidates for a mere prefix of the input may be added
  QueryTrace* trace = nullptr;
  const QueryBudget* budget = nullptr;
  QueryScratch* scratch = nullptr;
  SpanScorer* scorer = nullptr;
  AuxConstraint aux;
  bool partial_extra = false;
  int32_t pool_whole_cap = 0;  // positive: a pool for later pages, with so many whole candidates
  int32_t pool_hint = 0;
  bool pool_tail = false;        // the pool may leave words in its tail
  bool group_sentences = false;  // a first page may stretch for repeated sentence readings
};

class ITranslator {
 public:
  virtual ~ITranslator() = default;
  virtual TranslationResult translate(const TranslationRequest& request) = 0;
  virtual void clear_query_cache() = 0;
  virtual void set_sentence_composition_enabled(bool) {}
  virtual void set_candidate_learning_enabled(bool enabled) = 0;
};

}  // namespace mivora
