#pragma once

// One translation of a composition on its way to a page.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/candidates/slot_request.h"
#include "engine/candidates/translation.h"
#include "engine/composition/composition.h"
#include "engine/config/config.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/translate/span_scorer.h"

namespace mivora {

struct PageAssembly {
  const CompositionState& state;
  const Config& config;
  const MethodTraits& method;

  bool leads = false;       // begins at the first candidate; true for a pool as well
  bool full_first = false;  // the first page, as it will be shown
  AuxConstraint aux;

  // Who may reorder and extend a full first page.
  bool builtin_rank = false;
  bool builtin_compose = false;
  bool rank_plugin = false;
  bool compose_plugin = false;
  std::unique_ptr<SpanScorer> scorer;  // null without a model
  std::optional<FuzzyPinyin> fuzzy;

  TranslationResult page;
  // What gave way to the sentence that leads the page, by identity.
  std::unordered_set<std::string> moved_back;

  const std::string& input() const { return state.input; }
  int32_t page_size() const { return config.page_size; }
  bool any_stage() const {
    return builtin_rank || builtin_compose || rank_plugin || compose_plugin;
  }
  bool fits_aux(const CandidateEntry& entry) const;  // true without typed aux letters
  int32_t entry_count() const { return static_cast<int32_t>(page.entries.size()); }
};

// Longer inputs match fewer words, so they may look at more of them.
QueryBudget typing_budget(size_t typed_letters, const QueryDeadline& deadline);

// Moves what stands behind the first `count` entries to the front of the later entries.
void cut_to_later_entries(size_t count, TranslationResult& page);

// True when nothing was found for letters that nobody has confirmed yet: the
// letters themselves are then the one candidate.
bool typed_text_due(const CompositionState& state, const TranslationResult& page);
void show_typed_text(const std::string& input, TranslationResult& page);

}  // namespace mivora
