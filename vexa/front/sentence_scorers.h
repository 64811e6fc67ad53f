#pragma once

// The models' part in composing sentences, in three forms. A ComposeScorer lets the
// model compose by itself and compares; the two others give the composer rows of
// character probabilities, all at once or character by character.
//
// A scorer lives for one translation, on its thread. What it needs and nobody has
// worked out yet it computes at once, or queues when a worker does that.

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/translate/composer.h"
#include "engine/translate/span_scorer.h"
#include "vexa/front/models.h"

namespace mivora {

// What is still to be worked out. Read-only once made.
struct ContinuationWork {
  std::string context;
  std::vector<std::vector<vexa::Unit>> paths;
  std::vector<uint32_t> masks;                  // of final "er"s, to compose
  std::vector<std::vector<std::string>> texts;  // to be scored on each path
};

// What a model said about one reading of the input.
struct PathSentences {
  std::string reading;  // "ni:hao"
  std::string code;
  std::string typed_text;
  std::shared_ptr<const vexa::Rows> rows;
  std::vector<vexa::ScoredSentence> sentences;
  std::unordered_map<std::string, double> forced;   // the page's own texts
  std::vector<std::vector<FuzzyReading>> readings;  // of each unit, with fuzzy pinyin
};

struct ComposeSettings {
  explicit ComposeSettings(const Config& config);
  vexa::ComposeSearchOptions search;
  double lm_weight;
};

std::string continuation_key(const std::string& context, const std::vector<vexa::Unit>& units);
std::string compose_key(const std::string& context, const std::vector<vexa::Unit>& units,
                        uint32_t mask, const ComposeSettings& settings);

// Whatever spells the letters, or else a full unit for each syllable.
std::vector<vexa::Unit> units_or_full(const std::vector<std::string>& syllables,
                                      const std::string& letters, uint32_t* mask,
                                      char erhua_letter);

// Takes the last syllable as the start of a longer one, where the model can tell.
bool read_last_as_prefix(const vexa::UnifiedVocab& vocab, std::vector<vexa::Unit>* units);

// Everything that the model has to say about a path of units. Composed or read from
// the cache; null when `stale` answered true.
std::shared_ptr<const ComposedRows> composed_rows(const ModelsPtr& models,
                                                  const std::string& context,
                                                  const std::string& key,
                                                  const std::vector<vexa::Unit>& units,
                                                  uint32_t mask, const ComposeSettings& settings,
                                                  const vexa::Stale& stale);
std::vector<std::string> unscored(const std::string& key, const ComposedRows& rows,
                                  const std::vector<std::string>& texts);
void score_and_cache(const ModelsPtr& models, const std::string& context, const std::string& key,
                     const std::vector<vexa::Unit>& units, uint32_t mask,
                     const ComposeSettings& settings, const std::vector<std::string>& texts);
std::string forced_key(const std::string& compose_key, const std::string& text);

class ModelScorer : public SpanScorer {
 public:
  ModelScorer(const Config& config, ModelsPtr models, const std::string& context, char erhua_letter,
              bool background);

  size_t min_syllables() const override { return min_syllables_; }
  bool scored() const override { return scored_; }
  void discard() override { scored_ = false; }
  bool score(std::string_view, size_t, size_t, double*) const override { return false; }
  bool sequential() const override { return false; }
  bool step(const std::vector<std::string_view>&, size_t) override { return false; }
  bool char_ln_p(size_t, std::string_view, double*) const override { return false; }
  size_t beam_width() const override { return 16; }
  bool lattice() const override { return true; }

  virtual std::shared_ptr<ContinuationWork> take_work();

  const vexa::UnifiedVocab& vocab() const { return *models_->reranker->vocab(); }
  const std::string& context() const { return context_; }
  const std::vector<PathSentences>& paths() const { return paths_; }

 protected:
  struct PathUnits {
    std::vector<vexa::Unit> units;  // none: the path is not for the model
    uint32_t mask = 0;
    std::string key;
  };
  PathUnits units_of(const CompositionPath& path, std::string_view input) const;
  void queue(const std::string& key, const std::vector<vexa::Unit>& units);

  ModelsPtr models_;
  std::string context_;
  size_t min_syllables_;
  size_t max_paths_;
  char erhua_letter_;
  bool background_;
  bool scored_ = false;
  std::vector<PathSentences> paths_;
  std::set<std::string> queued_;
  ContinuationWork pending_;
};

class ComposeScorer : public ModelScorer {
 public:
  ComposeScorer(const Config& config, ModelsPtr models, const std::string& context,
                char erhua_letter, bool background);

  bool prepare(const CompositionPath&, std::string_view) override { return false; }
  double word_weight() const override { return 0; }
  bool lattice() const override { return false; }

  // Finds the readings of the page and has the model compose each.
  void prepare_sentences(const std::string& input, const std::string& model_pinyin,
                         const TranslationResult& page, const FuzzyPinyin* fuzzy);

  // How fuzzy the text reads on a path, and the reading it takes there.
  double fuzzy_units(const PathSentences& path, const std::string& text,
                     std::string* reading) const;

 private:
  void add_path(const std::vector<vexa::Unit>& units, uint32_t mask, PathSentences path);
  void add_typed_paths(const std::string& input, const TranslationResult& page,
                       const FuzzyPinyin& fuzzy);
  void add_fuzzy_path(const std::string& input, const std::vector<std::string>& syllables,
                      const FuzzyPinyin& fuzzy);
  void add_page_paths(const std::string& input, const std::string& model_pinyin,
                      const TranslationResult& page, const FuzzyPinyin* fuzzy);
  bool fits(const std::vector<std::string>& syllables) const;

  ComposeSettings settings_;
  size_t page_width_;
  std::vector<std::string> page_texts_;
  std::set<std::string> keys_;  // of this call's paths
  size_t path_count_ = 0;
};

class ContinuationScorer : public ModelScorer {
 public:
  ContinuationScorer(const Config& config, ModelsPtr models, const std::string& context,
                     char erhua_letter, bool background);

  bool prepare(const CompositionPath& path, std::string_view input) override;
  bool score(std::string_view text, size_t from, size_t to, double* ln_p) const override;
  double word_weight() const override { return word_weight_; }
  std::shared_ptr<ContinuationWork> take_work() override;

  bool row_ln_p(const PathSentences& path, const std::string& text, double* ln_p) const;

 private:
  std::vector<int32_t> columns(std::string_view text) const;
  void add_prefix_reading(const CompositionPath& path, std::string_view input, PathUnits units);
  void add_model_sentences(const CompositionPath& path, std::string_view input,
                           const std::shared_ptr<const vexa::Rows>& rows, uint32_t mask);

  double word_weight_;
  size_t model_sentences_;
  std::unordered_map<std::string, std::shared_ptr<const vexa::Rows>> rows_;
  std::shared_ptr<const vexa::Rows> current_;
  bool prefix_added_ = false;
  bool prefix_queued_ = false;
};

class DecoderScorer : public ModelScorer {
 public:
  DecoderScorer(const Config& config, ModelsPtr models, const std::string& context,
                char erhua_letter, bool background);

  bool prepare(const CompositionPath& path, std::string_view input) override;
  double word_weight() const override { return word_weight_; }
  bool sequential() const override { return true; }
  bool step(const std::vector<std::string_view>& prefixes, size_t position) override;
  bool char_ln_p(size_t prefix, std::string_view character, double* ln_p) const override;
  size_t beam_width() const override { return beam_; }

 private:
  double word_weight_;
  size_t beam_;
  bool use_cache_;
  std::unordered_map<std::string, std::shared_ptr<const vexa::Encoded>> encoded_;
  std::unordered_map<std::string, vexa::DecoderCache> caches_;
  std::shared_ptr<const vexa::Encoded> current_;
  vexa::DecoderCache* current_cache_ = nullptr;
  vexa::Rows step_rows_;
};

// Never throw: a failed run gives an empty result, which is kept like any other.
std::shared_ptr<const vexa::Rows> continuation_rows(const ModelsPtr& models,
                                                    const std::string& context,
                                                    const std::string& key,
                                                    const std::vector<vexa::Unit>& units);
std::shared_ptr<const vexa::Encoded> encoded_path(const ModelsPtr& models,
                                                  const std::string& context,
                                                  const std::string& key,
                                                  const std::vector<vexa::Unit>& units);

}  // namespace mivora
