#pragma once

// A loaded neural model: reads the text before the caret and the typed syllables,
// ranks choices, composes sentences and goes on with the next token.
//
// A model is a folder; which graphs it holds decides what it can do. After
// construction any thread may ask, several at once. Whoever uses the model holds its
// shared pointer. Operations that a front end needs are virtual, so that it can be
// tested on a stand-in. Scores are natural logarithms unless said.

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "vexa/session.h"
#include "vexa/tokenizer.h"
#include "vexa/unified_vocab.h"
#include "vexa/unit.h"

namespace vexa {

struct RerankerOptions {
  std::string model_dir;
  std::string model_file = "vexa.int8g.onnx";
  int threads = 1;
  std::string cache_dir;   // where prepared copies are kept; empty: nowhere
  int gpu_device = -1;     // −1, the processor, is all there is
  bool one_graph = false;  // look for a graph that keeps the context's state first
};

// Graphs that hold everything, the preferred one first.
inline constexpr const char* kOneGraphFiles[] = {
    "vexa.feather.onnx", "vexa.one.next.slim.onnx",   "vexa.one.next.w8.onnx",
    "vexa.one.w4.onnx",  "vexa.one.fused.int8g.onnx", "vexa.one.int8g.onnx"};
inline constexpr char kNextHeadFile[] = "vexa.next.head.w4.onnx";
inline constexpr char kNextStepFile[] = "vexa.next.step.w4.onnx";

struct ScoredSentence {
  std::string text;
  double score = 0;
};

// What a model reads to score choices.
struct Sequence {
  std::vector<int64_t> ids;
  std::vector<int64_t> markers;   // where each choice is scored
  std::vector<int64_t> unit_ids;  // one an id, 0 for what is no slot; or none at all
  std::vector<int64_t> slot_positions;
};

// The encoder's view of a context and its slots.
struct Encoded {
  size_t tokens = 0;
  size_t width = 0;
  size_t slots = 0;
  std::vector<float> memory;         // tokens × width
  std::vector<int64_t> memory_mask;  // tokens
  std::vector<float> slot_vec;       // slots × width
  std::vector<int64_t> slot_unit_ids;
};

// The decoder's state after the last slot, for each sentence so far. For one Encoded
// and one thread.
struct DecoderCache {
  Shape cross_shape;  // layers, heads, tokens, head width; empty at the start
  std::vector<float> cross_k;
  std::vector<float> cross_v;
  int64_t step = 0;  // the slot that must come next; −1: only the first one may
  std::unordered_map<std::string, std::pair<std::vector<float>, std::vector<float>>> entries;
};

// The state of a context, kept so that it is read only once.
struct ContextKV {
  std::vector<int64_t> ids;
  std::vector<float> enc_k;
  std::vector<float> enc_v;
  std::vector<float> choice_k;
  std::vector<float> choice_v;
  std::vector<float> cross_k;  // for the next token; may be missing
  std::vector<float> cross_v;
  int64_t cross_len = 0;
  std::vector<uint8_t> cross_mask;
  std::vector<float> hidden;
};

struct ComposeEncoded {
  ContextKV context;  // only its cross part
  size_t tokens = 0;
  size_t width = 0;
  std::vector<float> slot_states;  // tokens × width
};

// The cross part of a context, once for each hypothesis of a search.
struct TiledCross {
  const ContextKV* context = nullptr;  // which the owner of the search holds
  size_t rows = 0;
  std::vector<float> keys;
  std::vector<float> values;
  std::vector<uint8_t> mask;
};

struct StepInputs {
  bool dec_word = false;
  const std::vector<float>* slot_x = nullptr;  // the slot of each hypothesis, to compose
  TiledCross* tiled = nullptr;
};

// What the graphs of a model offer.
struct ModelFacts {
  int64_t max_len = 1024;
  int64_t head_max_len = 256;
  bool has_unit_ids = false;
  bool has_slot_pos = false;
  bool has_char_logits = false;
  bool has_memory = false;
  bool step_decoding = false;    // a decoder that goes on slot by slot
  bool cached_decoding = false;  // and keeps its state
  bool context_cache = false;
  int64_t enc_layers = 0;
  int64_t choice_layers = 0;
  int64_t kv_heads = 0;
  int64_t kv_head_dim = 0;
  bool next_decoder = false;
  bool has_ctx_tail = false;
  bool compose_decoder = false;
  bool has_dec_word = false;
  int64_t slot_width = 0;
  int64_t dec_layers = 0;
  int64_t dec_heads = 0;
  int64_t dec_head_dim = 0;

  size_t dec_position() const {  // floats that one position adds to a layer
    return static_cast<size_t>(dec_heads * dec_head_dim);
  }
};

enum class Task { plain = 0, letters = 1 };

class Reranker {
 public:
  // Takes its time; throws when the folder holds no usable model. What merely makes it
  // worse is told in `load_note`.
  explicit Reranker(const RerankerOptions& options);
  virtual ~Reranker();
  Reranker(const Reranker&) = delete;
  Reranker& operator=(const Reranker&) = delete;

  const ModelFacts& facts() const { return facts_; }
  const std::string& load_note() const { return load_note_; }
  const BpeTokenizer* tokenizer() const { return tokenizer_.get(); }  // null in stand-ins
  const UnifiedVocab* vocab() const { return vocab_.get(); }          // may be null

  // How likely each choice comes next; they sum to 1. Nothing when the model cannot
  // tell. `score` and the next three throw when a graph fails.
  virtual std::vector<float> score(const std::string& context,
                                   const std::vector<std::string>& choices,
                                   const std::vector<Unit>& units) const;
  std::vector<float> score(const std::string& context, const std::string& typed,
                           const std::vector<std::string>& choices, Task task) const;

  // One row a unit, with ln P of every character; −10000 for what the unit forbids.
  virtual std::vector<std::vector<float>> continuation(const std::string& context,
                                                       const std::vector<Unit>& units) const;

  // Slot by slot: one row for each prefix of character indices.
  virtual std::shared_ptr<const Encoded> encode(const std::string& context,
                                                const std::vector<Unit>& units) const;
  virtual std::vector<std::vector<float>> decode(const Encoded& encoded,
                                                 const std::vector<std::vector<int32_t>>& prefixes,
                                                 size_t slot, DecoderCache* cache) const;

  // The rest never throws.
  virtual std::shared_ptr<const ContextKV> next_context(const std::vector<int64_t>& ids) const;

  // One more token for every hypothesis. Past and present hold, for each layer and
  // hypothesis, step + 1 and step + 2 positions.
  virtual bool next_step(const ContextKV& context, const std::vector<int64_t>& tokens, int64_t step,
                         const std::vector<float>& past_k, const std::vector<float>& past_v,
                         std::vector<float>* logits, std::vector<float>* present_k,
                         std::vector<float>* present_v, const StepInputs& inputs) const;

  virtual std::shared_ptr<const ComposeEncoded> compose_encode(
      const std::vector<int64_t>& ids, const std::vector<int64_t>& unit_ids) const;

  // The parts of the above.
  Sequence build(const std::string& context, const std::vector<std::string>& choices,
                 const std::vector<Unit>& units) const;
  Sequence continuation_sequence(const std::string& context, const std::vector<Unit>& units) const;
  std::vector<float> score(const Sequence& sequence) const;
  std::shared_ptr<const ContextKV> context_kv(const std::vector<int64_t>& ids,
                                              const std::vector<int64_t>& unit_ids,
                                              bool want_cross) const;

 protected:
  Reranker();  // a stand-in sets what it offers and overrides what it answers

  ModelFacts facts_;
  std::unique_ptr<const BpeTokenizer> tokenizer_;
  std::unique_ptr<const UnifiedVocab> vocab_;

 private:
  struct RunOutputs {
    std::vector<float>* logits = nullptr;
    std::vector<float>* char_logits = nullptr;
    size_t* char_width = nullptr;
    Encoded* encoded = nullptr;
  };

  std::unique_ptr<Session> open_session(const std::string& file);
  void load_one_graph(const std::string& file);
  void find_next_decoder(const Session& graph, const Shape& slot_x, bool composes);
  bool open_next_graphs();
  void load_main_graph(const std::string& key_folder);
  void open_decoder();

  void append_slots(Sequence* sequence, const std::vector<Unit>& units) const;
  Sequence build_context_first(const std::string& context, const std::vector<std::string>& choices,
                               const std::vector<Unit>& units) const;
  Sequence build_choice_first(const std::string& context, const std::vector<std::string>& choices,
                              const std::vector<Unit>& units) const;
  bool run(const Sequence& sequence, const RunOutputs& wanted) const;
  bool run_one(const Sequence& sequence, const RunOutputs& wanted) const;
  std::vector<std::vector<float>> decode_cached(const Encoded& encoded,
                                                const std::vector<std::vector<int32_t>>& prefixes,
                                                size_t slot, DecoderCache* cache) const;
  std::shared_ptr<const ContextKV> read_context(const std::vector<int64_t>& ids,
                                                const std::vector<int64_t>& unit_ids,
                                                bool want_cross) const;
  bool head_cross(ContextKV* context) const;
  std::shared_ptr<const ContextKV> remember(std::shared_ptr<const ContextKV> context) const;

  RerankerOptions options_;
  std::string load_note_;
  std::vector<int64_t> question_ids_;
  std::vector<int64_t> context_prefix_ids_;

  std::unique_ptr<Session> main_session_;
  std::unique_ptr<Session> decoder_session_;
  std::unique_ptr<Session> decoder_memory_session_;
  std::unique_ptr<Session> decoder_step_session_;
  std::unique_ptr<Session> next_head_session_;
  std::unique_ptr<Session> next_step_session_;
  std::array<const char*, 4> present_names_{};

  // The last few contexts, the latest first.
  mutable std::mutex context_lock_;
  mutable std::vector<std::shared_ptr<const ContextKV>> contexts_;
};

// ln P over the allowed entries; −10000 for all others.
std::vector<float> masked_ln_softmax(std::span<const float> logits,
                                     const std::vector<uint8_t>& allowed);

}  // namespace vexa
