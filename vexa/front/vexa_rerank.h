#pragma once

// The one door to the neural models that ship with the program: they rank
// candidates, compose sentences and predict words. Any thread may call.
//
// Models load in the background. Until then, and without a model, every question
// answers that there is none, and callers go on without.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

struct Config;
struct ContinuationWork;  // sentences to work out in the background
struct EnglishWord;
struct TranslationResult;
class FuzzyPinyin;
class SpanScorer;

struct VexaApplyOptions {
  bool pinyin = false;                          // the input method spells pinyin
  bool scored = false;                          // the query's scorer took part in the composition
  std::function<bool(const Candidate&)> exact;  // spelled exactly as typed; may be empty
  std::vector<std::pair<std::string, double>>* scores_out = nullptr;
  bool rank = false;
  bool compose = false;
  const FuzzyPinyin* fuzzy = nullptr;
};

struct VexaStats {
  bool loaded = false;
  bool failed = false;
  uint64_t calls = 0;      // pages and English words that were ranked
  uint64_t reordered = 0;  // and of those, how often something moved
  double last_ms = 0;      // what the last ranking took that was not remembered
  bool ngram = false;
  bool disabled = false;  // the settings want no model
};

// Sees each ranking before the model does: context, typed input, texts. False stops it.
using VexaCapture = std::function<bool(const std::string& context, const std::string& input,
                                       const std::vector<std::string>& texts)>;

class VexaRerank {
 public:
  static VexaRerank& instance();

  // Load or drop models in the background.
  void preload(const Config& config);
  void configure(const Config& config);
  void set_capture(VexaCapture hook);
  VexaStats stats();

  // Sentences. `erhua_key` is the letter that stands for a final "er".
  std::unique_ptr<SpanScorer> span_scorer(const Config& config, const std::string& context,
                                          char erhua_key);
  bool prepare_sentences(const Config& config, const std::string& input,
                         const std::string& model_pinyin, const TranslationResult& result,
                         SpanScorer& scorer, const FuzzyPinyin* fuzzy);
  bool promote_model_sentence(const Config& config, const std::string& input,
                              TranslationResult& result, SpanScorer& scorer,
                              const std::function<bool(const Candidate&)>& exact);

  void set_continuation_in_background(bool on);
  std::shared_ptr<ContinuationWork> take_continuation_work(SpanScorer& scorer);
  bool compute_continuation(const Config& config, const ContinuationWork& work,
                            const std::function<bool()>& stop);

  // True when the model ranked the candidates.
  bool apply(const Config& config, const std::string& context, const std::string& input,
             TranslationResult& result, const std::string& model_pinyin,
             const VexaApplyOptions& options);
  bool apply_english(const Config& config, const std::string& context, const std::string& input,
                     std::vector<EnglishWord>& words);

  bool has_next_words();
  std::vector<std::string> next_words(const Config& config, const std::string& context,
                                      const std::string& language, int count,
                                      bool chinese_punctuation);

 private:
  VexaRerank() = default;
};

// False when a model is still loading after that time.
bool finish_model_loads_for_exit(uint32_t limit_ms);

}  // namespace mivora
