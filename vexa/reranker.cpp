// Opening a model folder: which graphs it holds, and what they can do.

#include "vexa/reranker.h"

#include <algorithm>
#include <stdexcept>

#include "platform/files.h"
#include "platform/json.h"
#include "vexa/onnx_runtime.h"
#include "vexa/prepared_model.h"

namespace vexa {
namespace {

using kolva::platform::file_exists;
using nlohmann::json;

// Construction runs in one pass and fixes everything the model can do. The tokenizer and the
// length settings come first, then a single main session: a graph that keeps the context's state
// if one is wanted and fits, otherwise the configured model file. The inputs and outputs of that
// session decide the flags in `facts_`, and these decide whether a vocabulary and decoder graphs
// are opened too. Problems with optional parts mostly end up as text in `load_note_`, while the
// rest leave the constructor as exceptions.
constexpr uint64_t kMaxJsonBytes = 64 << 20;
constexpr char kQuestion[] =
    "choice question: Which candidate word most likely comes next after the text so far?";

// Layers, heads and head width of a past input [layers, batch, heads, tokens, width].
bool has_past_shape(const Shape& shape) {
  // Batch and token count are not tested; the three sizes that are tested are the ones copied into
  // `facts_` and later multiplied into buffer sizes, so none of them may be zero.
  return shape.size() == 5 && shape[0] >= 1 && shape[2] >= 1 && shape[4] >= 1;
}

// A missing key leaves the default in place, and a negative number becomes 0. A value that is not
// a number throws, which ends the construction.
void read_length(const json& document, const char* key, int64_t* out) {
  const auto found = document.find(key);
  if (found != document.end()) *out = std::max<int64_t>(found->get<int64_t>(), 0);
}

}  // namespace

Reranker::Reranker() = default;
Reranker::~Reranker() = default;

std::unique_ptr<Session> Reranker::open_session(const std::string& file) {
  // The lightest model is as fast without a second copy of its weights.
  const bool light = file == kOneGraphFiles[0];
  return cpu_session(options_.model_dir + "/" + file,
                     {.threads = options_.threads, .prepack = !light}, &load_note_);
}

Reranker::Reranker(const RerankerOptions& options) : options_(options) {
  // The runtime has to be loaded before the first session is opened further down.
  if (std::string error; !load_onnx_runtime(&error)) {
    throw std::runtime_error("ONNX Runtime: " + error);
  }
  const std::string folder = options.model_dir + "/";
  // Without a cache folder this stays empty, which also turns off the tokenizer's binary copy and
  // the prepared session.
  const std::string key_folder =
      options.cache_dir.empty()
          ? ""
          : prepared_folder(options.cache_dir, options.model_dir, options.model_file);
  tokenizer_ = std::make_unique<BpeTokenizer>(
      folder + "tokenizer.json", key_folder.empty() ? "" : key_folder + "/tokenizer.bin");
  load_note_ = tokenizer_->mapped() ? "tokenizer mapped; " : "tokenizer built from json; ";

  // The settings file is optional: if it cannot be read, the defaults of 1024 and 256 stand. If it
  // is there but is not valid JSON, the parser throws and the model does not load.
  if (std::string text;
      kolva::platform::read_file(folder + "rl_agent_config.json", kMaxJsonBytes, &text)) {
    const json lengths = json::parse(text);
    if (!lengths.is_object()) throw std::runtime_error("rl_agent_config.json: not an object");
    read_length(lengths, "max_len", &facts_.max_len);
    read_length(lengths, "head_max_len", &facts_.head_max_len);
  }

  const bool unified = file_exists(folder + "unified_vocab.json");
  if (unified && options.gpu_device < 0 && options.one_graph) {
    // Only the first file that exists is tried. If it turns out unusable, the next step is the
    // main graph, not the next name in the list.
    const auto file = std::find_if(std::begin(kOneGraphFiles), std::end(kOneGraphFiles),
                                   [&](const char* name) { return file_exists(folder + name); });
    if (file != std::end(kOneGraphFiles)) load_one_graph(*file);
  }
  // The session is null both when no one graph was looked for and when `load_one_graph` gave up. A
  // unified model passes an empty folder, so it is not opened through a prepared copy.
  if (!main_session_) load_main_graph(unified ? "" : key_folder);

  // These flags are read from whichever session won, so they hold for a one graph and for the main
  // graph alike.
  facts_.has_unit_ids = main_session_->has_input("unit_ids");
  facts_.has_slot_pos = main_session_->has_input("slot_pos");
  facts_.has_char_logits = main_session_->has_output("char_logits");
  if (facts_.has_unit_ids) {
    vocab_ = std::make_unique<UnifiedVocab>(folder + "unified_vocab.json");
    context_prefix_ids_ = tokenizer_->encode(vocab_->context_prefix);
    load_note_ += "; unified model (" + std::to_string(vocab_->chars.size()) + " characters)";
    facts_.has_memory = main_session_->has_output("memory");
    if (!facts_.has_char_logits && !facts_.has_memory) load_note_ += "; choice head only";
    // The separate decoder works from the encoder's memory, so it is opened only when the main
    // graph puts that out and the vocabulary names a decoder file.
    if (facts_.has_memory && !vocab_->decoder.empty()) open_decoder();
  }
  question_ids_ = tokenizer_->encode(tokenizer_->without_special(kQuestion));
}

// Either sets up the session together with all its facts, or leaves things as they were apart from
// the note. It does not throw for an unfit graph; the caller sees a null `main_session_`.
void Reranker::load_one_graph(const std::string& file) {
  // Taken after the length settings were read, so that going back to it keeps them.
  const ModelFacts before = facts_;
  try {
    std::string text;
    // A missing `choice_format` reads as an empty string and is refused like any other format.
    if (!kolva::platform::read_file(options_.model_dir + "/unified_vocab.json", kMaxJsonBytes,
                                    &text) ||
        json::parse(text).value("choice_format", "") != "ctx-first") {
      throw std::runtime_error("not the ctx-first format");
    }
    main_session_ = open_session(file);
    const Session& graph = *main_session_;
    const Shape encoder = graph.input_shape("past_enc_k");
    const Shape choice = graph.input_shape("past_choice_k");
    const Shape slot_x = graph.input_shape("slot_x");
    const bool composes = graph.has_input("is_compose") && graph.has_input("dec_comp") &&
                          slot_x.size() == 2 && slot_x[1] >= 1 && graph.has_output("slot_states");
    // Encoder and choice layers may differ in number, but heads and head width must agree, because
    // `facts_` has one pair of values for both pasts. Either the composition inputs or the slot
    // positions with character logits must be there as well.
    if (!has_past_shape(encoder) || !has_past_shape(choice) || choice[2] != encoder[2] ||
        choice[4] != encoder[4] || !graph.has_input("past_mask") || !graph.has_input("unit_ids") ||
        !(composes || (graph.has_input("slot_pos") && graph.has_output("char_logits")))) {
      throw std::runtime_error("not a one graph with both heads");
    }
    facts_.enc_layers = encoder[0];
    facts_.choice_layers = choice[0];
    facts_.kv_heads = encoder[2];
    facts_.kv_head_dim = encoder[4];
    // Graphs name these four outputs in one of two ways. The order must stay encoder keys, encoder
    // values, choice keys, choice values, since `read_context` copies them by index.
    if (graph.has_output("present_enc_k")) {
      present_names_ = {"present_enc_k", "present_enc_v", "present_choice_k", "present_choice_v"};
    } else if (graph.has_output("present_3")) {
      present_names_ = {"present_0", "present_1", "present_2", "present_3"};
    } else {
      throw std::runtime_error("no present outputs");
    }
    find_next_decoder(graph, slot_x, composes);
    facts_.context_cache = true;
    load_note_ += file + " with the context's cache";
    if (next_head_session_) {
      load_note_ += " and the next-word decoder graphs";
    } else if (facts_.next_decoder) {
      load_note_ += " and the next-word decoder";
    }
    if (facts_.compose_decoder) load_note_ += " and the composition decoder";
    load_note_ += ", weights packed on the heap";
  } catch (const std::exception& error) {
    // The main session may already be open when a later check fails. It must be null again, or the
    // constructor would skip `load_main_graph`; the next-word sessions belong to the refused graph
    // and go with it.
    main_session_.reset();
    next_head_session_.reset();
    next_step_session_.reset();
    facts_ = before;
    load_note_ += file + " not used (" + load_error_note(error) + "); ";
  }
}

// Prefers a decoder inside the graph and otherwise tries the two separate files. Finding neither
// is no error: the graph is still used, without next-word steps. An exception while opening the
// separate files, however, reaches `load_one_graph` and drops the whole graph.
void Reranker::find_next_decoder(const Session& graph, const Shape& slot_x, bool composes) {
  facts_.has_ctx_tail = graph.has_input("ctx_tail");
  const Shape past = graph.input_shape("dec_past_k");
  // The graph must be able to give out the cross state, either on request through `need_cross` or,
  // with a context tail, along with its own mask.
  if (graph.has_input("is_step") && has_past_shape(past) && graph.has_output("cross_k_out") &&
      (graph.has_input("need_cross") ||
       (facts_.has_ctx_tail && graph.has_output("cross_mask_out")))) {
    facts_.next_decoder = true;
    facts_.dec_layers = past[0];
    facts_.dec_heads = past[2];
    facts_.dec_head_dim = past[4];
    facts_.compose_decoder = composes;
    facts_.slot_width = composes ? slot_x[1] : 0;
    facts_.has_dec_word = graph.has_input("dec_word");
    return;
  }
  const std::string folder = options_.model_dir + "/";
  if (graph.has_output("hidden") && file_exists(folder + kNextHeadFile) &&
      file_exists(folder + kNextStepFile) && !open_next_graphs()) {
    load_note_ += std::string(kNextHeadFile) + " / " + kNextStepFile + " not used (inputs); ";
  }
}

// The sessions stay in local variables until all checks have passed, because elsewhere a non-null
// `next_head_session_` means that the separate graphs are in use. A `past_k` of [6, 1, 8, 1, 64]
// gives 6 layers, 8 heads and width 64, so 512 floats a position and layer.
bool Reranker::open_next_graphs() {
  std::unique_ptr<Session> head = open_session(kNextHeadFile);
  std::unique_ptr<Session> step = open_session(kNextStepFile);
  const Shape past = step->input_shape("past_k");
  if (!has_past_shape(past) || !head->has_input("hidden") || !head->has_input("input_ids") ||
      !head->has_output("cross_mask") || !step->has_input("cross_mask") ||
      !step->has_output("present_k")) {
    return false;
  }
  next_head_session_ = std::move(head);
  next_step_session_ = std::move(step);
  facts_.next_decoder = true;
  facts_.dec_layers = past[0];
  facts_.dec_heads = past[2];
  facts_.dec_head_dim = past[4];
  return true;
}

void Reranker::load_main_graph(const std::string& key_folder) {
  // Asking for a graphics card fails in either case; the file check only picks the more useful
  // message.
  if (options_.gpu_device >= 0) {
    if (!file_exists(options_.model_dir + "/" + options_.model_file)) {
      throw std::runtime_error("cannot read the model file");
    }
    throw std::runtime_error(
        "no graphics card provider on this platform (the model runs on the CPU)");
  }
  // A null result is not fatal: its reason is in the note, and the model file is then opened
  // directly below.
  if (!key_folder.empty()) {
    main_session_ = prepared_session(options_.cache_dir, key_folder,
                                     options_.model_dir + "/" + options_.model_file,
                                     options_.threads, &load_note_);
    if (main_session_) return;
  } else if (!options_.cache_dir.empty()) {
    load_note_ += "prepacked cache not used (unified model); ";
  }
  main_session_ = open_session(options_.model_file);
  load_note_ += "weights packed on the heap";
}

// Needs `vocab_` to be loaded. A missing decoder file costs only the slot-by-slot decoding and is
// noted.
void Reranker::open_decoder() {
  const std::string folder = options_.model_dir + "/";
  if (!file_exists(folder + vocab_->decoder)) {
    load_note_ += "; decoder file missing: " + vocab_->decoder;
    return;
  }
  decoder_session_ = open_session(vocab_->decoder);
  facts_.step_decoding = true;
  load_note_ += "; decoder " + vocab_->decoder;
  // The cached way needs both the memory and the step graph. With one of them missing,
  // `step_decoding` stays true and `cached_decoding` false.
  if (vocab_->decoder_memory.empty() || vocab_->decoder_step.empty() ||
      !file_exists(folder + vocab_->decoder_memory) ||
      !file_exists(folder + vocab_->decoder_step)) {
    return;
  }
  decoder_memory_session_ = open_session(vocab_->decoder_memory);
  decoder_step_session_ = open_session(vocab_->decoder_step);
  facts_.cached_decoding = true;
  load_note_ += " (KV cache: " + vocab_->decoder_memory + ", " + vocab_->decoder_step + ")";
}

}  // namespace vexa
