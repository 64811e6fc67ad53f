#pragma once

// Answers typed wubi codes. Keeps the candidates of the last code, which grow as
// the user pages on, until the code or the user's words and choices change.

#include <cstdint>
#include <string>
#include <vector>

#include "engine/candidates/translation.h"

namespace mivora {

class Dict;

class WubiTranslator : public ITranslator {
 public:
  // The dictionary must outlive the translator.
  void set_dict(const Dict* dict);

  TranslationResult translate(const TranslationRequest& request) override;
  void clear_query_cache() override { reset_query_snapshot(); }
  void set_candidate_learning_enabled(bool enabled) override;
  void reset_query_snapshot();

  // An offset below 0 means that of the page number. Trace and budget may be null.
  CandidatePage translate_page(const std::string& code, int32_t page, int32_t page_size,
                               QueryTrace* trace, const QueryBudget* budget, int32_t offset);

 private:
  // What the kept candidates depend on.
  struct Versions {
    uint64_t user_dictionary = 0;
    uint64_t preferences = 0;  // 0 while learning is off
    uint64_t manual_order = 0;
    uint64_t disabled_entries = 0;

    bool operator==(const Versions&) const = default;
  };
  struct Lookup {
    std::vector<Candidate> candidates;
    bool all = false;  // the dictionary had fewer than it was asked for
  };

  Versions versions() const;
  Lookup lookup_candidates(const std::string& code, int32_t limit, QueryTrace* trace,
                           const QueryBudget* budget) const;
  void grow(size_t end, QueryTrace* trace, const QueryBudget* budget);

  const Dict* dict_ = nullptr;
  std::string code_;
  std::vector<Candidate> pool_;  // in their final order, no text twice
  Versions versions_;
  int32_t limit_ = 0;  // candidates that the dictionary was last asked for
  bool exhausted_ = false;
  bool learning_ = false;
};

}  // namespace mivora
