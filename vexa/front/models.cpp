/*
 * Decides from the settings which models to load, loads them on a background thread and publishes
 * them in one shared state that the ranking and prediction code reads. A settings change resolves
 * paths and checks files without the lock, then compares a key with the one held; a new key drops
 * the old models and remembered answers and raises the generation. The loader works unlocked and
 * publishes only if its generation is still current. Readers get a shared pointer, so a switch
 * never frees models in use. At exit, new loads are barred and running ones are awaited for a
 * limited time.
 */
#include "vexa/front/models.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <utility>

#include "engine/config/config.h"
#include "engine/config/model_providers.h"
#include "platform/data_folders.h"
#include "platform/debug_log.h"
#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/free_memory.h"
#include "vexa/onnx_runtime.h"

// Counts element payload alone, without container overhead. With 4-byte floats, 1000 floats and
// 100 ids come to 4000 + 800 = 4800 bytes.
uint64_t vexa::value_bytes(const Encoded& encoded) {
  return (encoded.memory.size() + encoded.slot_vec.size()) * sizeof(float) +
         (encoded.memory_mask.size() + encoded.slot_unit_ids.size()) * sizeof(int64_t);
}

namespace mivora {
namespace {

using kolva::platform::file_exists;

struct LoadJob {
  vexa::RerankerOptions options;
  std::string ngram_path;
  uint64_t generation = 0;
};

bool any_needed(const Config& config) { return vexa_needs(config) != VexaNeeds(); }

// Joining with an absolute path discards the resource folder, so a setting may also name a folder
// elsewhere. The normalizing is purely textual and does not touch the disk.
std::string resolve_model_dir(const std::string& path) {
  const std::filesystem::path resources =
      kolva::platform::directory_location(kolva::platform::Directory::Resource);
  return (resources / path).lexically_normal().string();
}

// Looks at the disk, so it is called before the state's mutex is taken. The generation stays 0
// here; choose_models fills it in under the lock.
LoadJob job_for(const Config& config) {
  LoadJob job;
  job.options.model_dir = resolve_model_dir(config.vexa.model_dir);
  job.options.model_file = config.vexa.onnx;
  job.options.threads = std::max(config.vexa.threads, 1);
  if (config.vexa.cache) job.options.cache_dir = local_data_path("vexa-cache");
  // The one-graph form is also the fallback when the whole model file is absent.
  job.options.one_graph = config.vexa.context_cache ||
                          !file_exists(job.options.model_dir + "/" + job.options.model_file);
  if (!config.vexa.ngram.empty()) job.ngram_path = resolve_model_dir(config.vexa.ngram);
  return job;
}

// Two jobs with equal keys count as the same models. Threads and cache folder are left out, so
// changing just those keeps what is loaded.
std::string key_of(const LoadJob& job) {
  return job.options.model_dir + "|" + job.options.model_file + "|" + job.ngram_path + "|" +
         (job.options.one_graph ? "one" : "whole");
}

// Returns the first missing name, or an empty string when loading can be tried. Without the main
// model file, unified_vocab.json plus at least one of the one-graph files is enough. The n-gram is
// not checked, since load() can do without it.
std::string missing_file(const vexa::RerankerOptions& options) {
  const auto has = [&](const char* name) { return file_exists(options.model_dir + "/" + name); };
  if (!has("tokenizer.json")) return "tokenizer.json";
  if (!has(options.model_file.c_str()) &&
      (!has("unified_vocab.json") ||
       std::none_of(std::begin(vexa::kOneGraphFiles), std::end(vexa::kOneGraphFiles), has))) {
    return options.model_file;
  }
  return "";
}

void log_missing(const std::string& what, const std::string& model_dir) {
  log_vexa("disabled: " + what + " not found (model dir " + model_dir + ")");
}

// Null means that the runtime or the reranker failed. The other parts are optional: each failure
// is logged and leaves its pointer null. The reranker comes first because the later parts are
// built on it.
std::shared_ptr<Models> load(const LoadJob& job) {
  const std::string& folder = job.options.model_dir;
  if (std::string error; !vexa::load_onnx_runtime(&error)) {
    log_missing("libonnxruntime.so (" + error + ")", folder);
    return nullptr;
  }
  auto models = std::make_shared<Models>();
  const auto start = std::chrono::steady_clock::now();
  try {
    models->reranker = std::make_shared<vexa::Reranker>(job.options);
  } catch (const std::exception& error) {
    log_vexa("failed to load model from " + folder + ": " + error.what());
    return nullptr;
  }
  const auto spent = std::chrono::duration_cast<std::chrono::milliseconds>(
      std::chrono::steady_clock::now() - start);
  log_vexa("model loaded from " + folder + " in " + std::to_string(spent.count()) + " ms (" +
           models->reranker->load_note() + ")");

  if (!job.ngram_path.empty()) {
    const auto ngram = std::make_shared<vexa::Ngram>();
    if (ngram->open(job.ngram_path)) {
      log_vexa("n-gram loaded from " + job.ngram_path + " (" +
               std::to_string(ngram->file_size() >> 20) + " MB)");
      ngram->next_words("", 1);  // lists the common words now, not after a commit
      models->ngram = ngram;
    } else {
      log_vexa("no n-gram: " + job.ngram_path + " missing or not a .ngram file");
    }
  }
  if (models->reranker->facts().next_decoder) {
    const std::string rows = folder + "/next_rows.json";
    try {
      models->next_words = std::make_shared<vexa::NextWords>(models->reranker, rows);
      log_vexa("next words: the model's decoder with " + rows);
    } catch (const std::exception& error) {
      log_vexa(std::string("no next words (") + error.what() + ")");
    }
  }
  if (models->reranker->facts().compose_decoder) {
    try {
      models->composer = std::make_shared<vexa::DecoderComposer>(models->reranker, folder);
      log_vexa("composition: the model's decoder (compose_lm)");
    } catch (const std::exception& error) {
      log_vexa(std::string("no composition by the decoder (") + error.what() + ")");
    }
  }
  return models;
}

// Thread body of one load. An exception leaving it would end the process, so a throw becomes a
// null result, which is recorded as a failure.
void run_loader(const LoadJob& job, ModelState::Loader* self) {
  std::shared_ptr<const Models> models;
  try {
    models = load(job);
  } catch (const std::exception& error) {
    log_vexa("failed to load model from " + job.options.model_dir + ": " + error.what());
  }
  ModelState& state = model_state();
  {
    std::lock_guard lock(state.mutex);
    // If this job began as generation 3 and the settings have since moved to 4, nothing is
    // written: the flags now describe the newer job.
    if (state.generation == job.generation) {
      state.loading = false;
      state.failed = state.stats.failed = !models;
      state.stats.loaded = models != nullptr;
      state.stats.ngram = models && models->ngram;
      state.models = std::move(models);
    }
  }
  models.reset();  // a model that came too late goes here, outside the lock
  kolva::platform::return_free_memory();
  std::lock_guard lock(state.mutex);
  // Set as the last step and under the mutex. Whoever sees it while holding the mutex can join at
  // once, because this thread no longer needs the lock. The list node may be erased after that, so
  // self must not be used later.
  self->done = true;
  state.loader_done.notify_all();
}

// The caller holds the mutex. Joining comes before erasing because destroying a joinable
// std::thread terminates the process.
void join_finished(ModelState& state) {
  state.loaders.remove_if([](ModelState::Loader& loader) {
    if (loader.done) loader.thread.join();
    return loader.done;
  });
}

// Only new settings may choose other models. A session that still works with old
// ones takes what is loaded.
void choose_models(const Config& config) {
  LoadJob job = job_for(config);
  std::string key = key_of(job);
  const std::string missing = missing_file(job.options);
  // Declared before the lock guard and so destroyed after it: old models are not freed under the
  // mutex.
  ModelsPtr dropped;
  ModelState& state = model_state();
  std::lock_guard lock(state.mutex);
  // Preloading cannot undo a switch-off; configure() clears this flag first.
  if (state.disabled) return;
  if (state.key != key) {
    state.key = std::move(key);
    dropped = std::exchange(state.models, nullptr);
    state.loading = state.failed = false;
    state.stats.loaded = state.stats.failed = state.stats.ngram = false;
    // The remembered rankings are keyed by text and weights, not by model, so they would be wrong
    // for the new one.
    state.forget_answers();
    ++state.generation;
  }
  // A failure also stops here, so the same settings are not retried until the key changes.
  if (state.models || state.loading || state.failed || state.exiting) return;
  if (!missing.empty()) {
    log_missing(missing, job.options.model_dir);
    state.failed = state.stats.failed = true;
    return;
  }
  join_finished(state);
  job.generation = state.generation;
  // The node must exist before the thread starts, as the thread keeps its address; a list does not
  // move its nodes. The loader cannot publish before loading is set, because this function still
  // holds the mutex.
  ModelState::Loader& loader = state.loaders.emplace_back();
  try {
    loader.thread = std::thread(run_loader, std::move(job), &loader);
    state.loading = true;
  } catch (const std::exception& error) {
    log_vexa(std::string("no thread to load the model: ") + error.what());
    // Without this, the exit wait would count a loader that can never be done. Neither loading nor
    // failed is set, so a later call tries again.
    state.loaders.pop_back();
  }
}

}  // namespace

// Sentences of 6 and 9 bytes give 24 + 38 + 41 = 103.
uint64_t value_bytes(const ComposedRows& rows) {
  uint64_t bytes = 24;
  for (const vexa::ScoredSentence& sentence : rows.sentences) bytes += 32 + sentence.text.size();
  return bytes;
}

uint64_t value_bytes(const ForcedScore&) { return sizeof(double); }

// The caller holds the mutex; locking it here again would deadlock.
void ModelState::forget_answers() {
  order_memo.clear();
  score_memo.clear();
  continuation_cache.clear();
  encoded_cache.clear();
  composed_cache.clear();
  forced_cache.clear();
}

ModelState& model_state() {
  static ModelState& state = *new ModelState;  // threads may still ask at exit
  return state;
}

ModelsPtr loaded_models(const Config& config) {
  if (!any_needed(config)) return nullptr;
  ModelState& state = model_state();
  std::lock_guard lock(state.mutex);
  return state.disabled ? nullptr : state.models;
}

void log_vexa(const std::string& message) {
  kolva::platform::debug_log(L"[KolvaIME][vexa] %s\n",
                             kolva::platform::utf8_to_wide(message).c_str());
}

// The ideographic space U+3000 counts as blank too. Empty text gives false.
bool has_context(const std::string& text) {
  const std::wstring wide = kolva::platform::utf8_to_wide(text);
  return wide.find_first_not_of(L"\t\n\r \x3000") != std::wstring::npos;
}

void VexaRerank::preload(const Config& config) {
  if (any_needed(config)) choose_models(config);
}

void VexaRerank::configure(const Config& config) {
  ModelState& state = model_state();
  if (any_needed(config)) {
    {
      std::lock_guard lock(state.mutex);
      state.disabled = state.stats.disabled = false;
    }
    choose_models(config);
    return;
  }
  ModelsPtr dropped;  // after the lock
  std::lock_guard lock(state.mutex);
  dropped = std::exchange(state.models, nullptr);
  state.disabled = state.stats.disabled = true;
  // Makes a load still in progress stale, so its result is discarded. With the key cleared as
  // well, turning the same settings on again starts a fresh load.
  ++state.generation;
  state.loading = state.failed = false;
  state.key.clear();
  state.forget_answers();
  state.stats.loaded = state.stats.failed = state.stats.ngram = false;
}

void VexaRerank::set_capture(VexaCapture hook) {
  ModelState& state = model_state();
  std::lock_guard lock(state.mutex);
  // After the swap the parameter holds the old hook, which is destroyed once the lock is released.
  state.capture.swap(hook);
}

VexaStats VexaRerank::stats() {
  ModelState& state = model_state();
  std::lock_guard lock(state.mutex);
  return state.stats;
}

// Returns false on timeout. The wait releases the mutex, which loaders need to finish. Threads
// still running stay in the list unjoined, which is harmless to the process because the state is
// never destroyed.
bool finish_model_loads_for_exit(uint32_t limit_ms) {
  ModelState& state = model_state();
  std::unique_lock lock(state.mutex);
  state.exiting = true;
  const auto all_done = [&] {
    return std::all_of(state.loaders.begin(), state.loaders.end(),
                       [](const ModelState::Loader& loader) { return loader.done; });
  };
  const bool finished =
      state.loader_done.wait_for(lock, std::chrono::milliseconds(limit_ms), all_done);
  join_finished(state);
  if (!finished) log_vexa("a model load is still running at exit");
  return finished;
}

}  // namespace mivora
