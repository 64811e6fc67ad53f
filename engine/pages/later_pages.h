#pragma once

// The pages behind the first. They are cut from a pool: one long translation, put in order
// once, which then serves every page and the grid. A pool belongs to one composition and
// its first page as it was shown.
//
// later_pages.cpp builds the pool and cuts pages from it, later_page_order.cpp puts it in
// order, paging_tail.cpp makes its last words into entries when they are needed.

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/pages/context.h"
#include "engine/pages/page_maker.h"
#include "engine/pages/paging_admission.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

struct ExtensionRange;
struct PagingTail;
struct WordTail;

class LaterPages {
 public:
  LaterPages(const TypingSetup& setup, const Context& context, PageMaker& pages);
  ~LaterPages();

  // The page that begins at `offset`, right behind the `shown` candidates of the current
  // one or later.
  TranslationResult translate_later_page(const QueryDeadline& deadline, int shown, int offset);
  // Candidates by their place among those of all pages; sets `ended` when there are no
  // more of them.
  std::vector<CandidateEntry> read_candidates(const QueryDeadline& deadline, int start, int count,
                                              bool* ended);
  // False when the pool knows that nothing stands there.
  bool may_have_more(int shown, int offset) const;
  void clear();

  int pool_size() const { return pool_.end() - pool_.start; }
  uint32_t pool_builds = 0;  // counted for the trace

 private:
  // What a pool was built for.
  struct Key {
    uint64_t revision = 0;  // the composition's
    uint64_t page_sequence = 0;
    std::string input;
    uint64_t lead_key = 0;
    bool later_segments = false;
    bool aux_active = false;

    bool operator==(const Key&) const = default;
  };

  struct Pool {
    bool valid = false;
    Key key;
    uint64_t caret = 0;  // counts only with key.later_segments
    int32_t start = 0;   // global index of the first entry
    std::vector<CandidateEntry> entries;
    std::vector<uint8_t> fits_aux;     // 1: fits the typed aux code
    std::shared_ptr<PagingTail> tail;  // what follows, still to be made into entries
    int32_t tail_size = 0;             // so many
    bool exhausted = false;            // no larger build will add anything
    int32_t limit = 0;                 // of the last build, in entries
    uint32_t extra = 0;
    bool incomplete = false;
    int32_t timeouts = 0;  // outlives an invalid pool of the same key
    bool aux_mismatch = false;
    PagingAdmission admission;

    // The global index behind the last entry, that of the tail included.
    int32_t end() const { return made_end() + tail_size; }
    int32_t made_end() const { return start + static_cast<int32_t>(entries.size()); }
  };

  Key key_for(int shown) const;
  bool serves(int shown, int offset) const;
  bool start_pool(const QueryDeadline& deadline, int shown, int offset);
  bool grow_pool(const QueryDeadline& deadline);
  std::optional<TranslationResult> build(const QueryDeadline& deadline, int limit, unsigned extra);
  void note_build(const TranslationResult& build, int limit, unsigned extra);
  void fill_from(TranslationResult&& build, int shown);
  bool read_behind_page(const QueryDeadline& deadline, int start, size_t wanted,
                        std::vector<CandidateEntry>& found);

  // paging_tail.cpp
  void lay_out_followers_of_pool(int shown);
  void set_tail_aside(WordTail words, const ExtensionRange& extensions);
  int32_t count_tail() const;
  void read_tail();

  const TypingSetup& setup_;
  const Context& context_;
  PageMaker& pages_;
  Pool pool_;
};

}  // namespace mivora
