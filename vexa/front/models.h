#pragma once

// The loaded models and what they have answered, shared by all sessions.
//
// One mutex guards everything here. No model runs and no other lock of the engine is
// taken under it.

#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

#include "vexa/decoder_composer.h"
#include "vexa/front/generation_cache.h"
#include "vexa/front/vexa_rerank.h"
#include "vexa/next_words.h"
#include "vexa/ngram.h"
#include "vexa/reranker.h"

namespace vexa {
uint64_t value_bytes(const Encoded& encoded);
}

namespace mivora {

// Models that were loaded together. Whoever works with them holds this.
struct Models {
  std::shared_ptr<const vexa::Reranker> reranker;
  std::shared_ptr<const vexa::Ngram> ngram;               // may be missing
  std::shared_ptr<const vexa::NextWords> next_words;      // may be missing
  std::shared_ptr<const vexa::DecoderComposer> composer;  // may be missing
};
using ModelsPtr = std::shared_ptr<const Models>;

struct ComposedRows {
  std::vector<vexa::ScoredSentence> sentences;
};
struct ForcedScore {
  double score = 0;  // NaN when the model gave none
};
uint64_t value_bytes(const ComposedRows& rows);
uint64_t value_bytes(const ForcedScore& score);

struct ModelState {
  struct Loader {
    std::thread thread;
    bool done = false;
  };

  std::mutex mutex;
  ModelsPtr models;  // null while nothing is loaded
  std::string key;   // of the models held or being loaded
  bool loading = false;
  bool failed = false;
  bool disabled = false;
  uint64_t generation = 0;  // a loader publishes only while it is still its own

  // Orders and scores of first pages and English words.
  std::unordered_map<std::string, std::vector<size_t>> order_memo;
  std::unordered_map<std::string, std::vector<double>> score_memo;

  vexa::GenerationCache<vexa::Rows> continuation_cache{8 << 20};
  vexa::GenerationCache<vexa::Encoded> encoded_cache{8 << 20};
  vexa::GenerationCache<ComposedRows> composed_cache{8 << 20};
  vexa::GenerationCache<ForcedScore> forced_cache{1 << 20};

  bool continuation_in_background = false;
  VexaStats stats;
  VexaCapture capture;

  std::list<Loader> loaders;
  std::condition_variable loader_done;
  bool exiting = false;

  void forget_answers();
};

ModelState& model_state();

// The models for these settings, or null: none is wanted or none is loaded yet.
ModelsPtr loaded_models(const Config& config);

template <class T>
using CacheMember = vexa::GenerationCache<T> ModelState::*;

template <class T>
std::shared_ptr<const T> cached(CacheMember<T> cache, const std::string& key) {
  ModelState& state = model_state();
  std::lock_guard lock(state.mutex);
  return (state.*cache).find(key);
}

// Keeps a result only while the models it came from are the loaded ones.
template <class T>
void keep(const ModelsPtr& models, CacheMember<T> cache, const std::string& key,
          std::shared_ptr<const T> value) {
  ModelState& state = model_state();
  std::lock_guard lock(state.mutex);
  if (state.models == models) (state.*cache).insert(key, std::move(value));
}

void log_vexa(const std::string& message);

// Whether a text holds more than blanks.
bool has_context(const std::string& text);

}  // namespace mivora
