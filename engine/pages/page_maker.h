#pragma once

// Turns a composition into a page: asks the translator, then lets everybody have their say
// who knows more than the dictionary. Keeps no pages.
//
// page_maker.cpp shows the order of the steps; model_stages.cpp, first_page_extras.cpp,
// literal_letters.cpp and long_pinyin_pages.cpp hold the larger ones.

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "engine/candidates/query_budget.h"
#include "engine/candidates/text_edges.h"
#include "engine/candidates/translation.h"
#include "engine/pages/plugin_stages.h"
#include "engine/pages/text_memory.h"
#include "engine/pages/typing_setup.h"
#include "engine/pages/uv_pages.h"
#include "engine/phrases/phrase_candidates.h"

namespace mivora {

struct ContinuationWork;
struct EnglishLaneEntries;
struct PageAssembly;

// The entries of a pool that holds everything.
constexpr int kWholePool = 1 << 20;

struct PageRequest {
  int page = 0;
  int offset = 0;
  QueryDeadline deadline;
  int pool_limit = 0;  // positive: not a page, but a pool of so many entries for later pages
  int pool_hint = 0;
  bool partial_extra = false;
  bool words_spaced = false;    // between English words and Chinese ones
  bool among_capitals = false;  // a part of letters in mixed case

  bool first_page() const { return page == 0 && offset == 0 && pool_limit < 1; }
};

class PageMaker {
 public:
  PageMaker(const TypingSetup& setup, const TextMemory& memory, PluginStages& plugins);
  ~PageMaker();

  void set_translator(std::unique_ptr<ITranslator> translator);  // null: there are no pages
  ITranslator* translator() const { return translator_.get(); }

  TranslationResult translate_composition(const CompositionState& state,
                                          const PageRequest& request);
  const PluginStages& plugins() const { return plugins_; }
  void clear();  // frees what was made for the last composition

  QueryTrace* trace = nullptr;  // null while nobody reads it
  void note_deadline();         // in the trace: it passed

  // Left for the session layer, which takes them.
  std::shared_ptr<ContinuationWork> continuation_work;
  std::string continuation_key_text;  // the composition that work belongs to

 private:
  TranslationResult translate_symbols(const CompositionState& state, const PageRequest& request);
  TranslationResult ask_translator(PageAssembly& work, const PageRequest& request);
  void rank_first_page(PageAssembly& work);
  void rank_aux_page(PageAssembly& work);

  // model_stages.cpp
  void choose_stages(PageAssembly& work);
  void run_model_stages(PageAssembly& work);

  // first_page_extras.cpp
  void add_first_page_extras(PageAssembly& work);
  void place_extras_by_aux(PageAssembly& work, std::vector<SlotRequest> requests,
                           std::optional<EnglishLaneEntries> lane);
  void add_emoji_candidates(int limit, TranslationResult& result, int marked);

  // literal_letters.cpp
  TranslationResult translate_literal_letters(const CompositionState& state,
                                              const PageRequest& request);
  void append_literal_letters(SpacedText& out, CompositionScheme scheme, std::string_view letters,
                              const QueryDeadline& deadline);

  // long_pinyin_pages.cpp
  void fill_short_long_pinyin_page(const CompositionState& state, const QueryDeadline& deadline,
                                   const std::unordered_set<std::string>& moved_back,
                                   TranslationResult& page);

  const TypingSetup& setup_;
  const TextMemory& memory_;
  PluginStages& plugins_;
  std::unique_ptr<ITranslator> translator_;
  std::unique_ptr<QueryScratch> scratch_;  // emptied before every first page
  PhraseCandidates phrases_;
  UvPages uv_pages_;
};

}  // namespace mivora
