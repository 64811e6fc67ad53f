/*
 * Builds the engine's runtime state from dictionary files and settings and installs it by swapping
 * pointers under the mutex. `load` comes first; a reload or new settings then start from the parts
 * of the state in use. Both remember the generation they began with and give up if it has moved
 * on. Installing a runtime raises the generation and clears what was prepared, so a commit cannot
 * bring back dictionaries that a reload has replaced.
 */
#include "service/shared_resources.h"

#include <utility>

#include "engine/dict/dict.h"
#include "engine/dict/dictionary_manifest.h"
#include "engine/english/english_learning.h"
#include "engine/input/punctuation_table.h"
#include "engine/pages/runtime_state.h"
#include "engine/schemes/shuangpin_pack.h"
#include "engine/spelling/pinyin_schemes.h"
#include "engine/symbols/symbol_table.h"
#include "platform/data_folders.h"
#include "platform/problem_log.h"
#include "service/dictionary_resources.h"
#include "service/word_list_store.h"

namespace mivora {
namespace {

// Starts from the mapping as read from the file, not from the last customised one, so keys that
// the user took out of the settings disappear as well.
std::shared_ptr<const PunctMapping> custom_punctuation(
    const std::shared_ptr<const PunctMapping>& base, const Config& config) {
  if (!base) return nullptr;
  return std::make_shared<const PunctMapping>(apply_punctuation_config(*base, config.keys));
}

bool refuse(const std::string& reason) {
  log_problem("config", reason);
  return false;
}

bool save_user_stores(Dict& dict) {
  // Stops at the first store that cannot be written; the ones after it are not tried.
  return dict.save_user_dict() && dict.save_candidate_preferences() &&
         dict.save_disabled_system_entries();
}

// A pack of the user's may have changed under its old name.
bool shuangpin_is_current(const PinyinResourceSet* set, std::string_view reference) {
  if (!set || set->name() != normalize_shuangpin_scheme_ref(reference)) return false;
  const std::shared_ptr<const ShuangpinPackInfo>& pack = set->pack_info();
  // Without pack information the name decides alone. With it, the key is computed again from the
  // folders, so a pack edited in place counts as another one.
  return !pack || pack->pack_key == shuangpin_pack_key(pack->ref, default_shuangpin_roots());
}

}  // namespace

SharedResourceSnapshot SharedResources::snapshot() const {
  std::lock_guard lock(mutex_);
  return {runtime_, punctuation_};
}

std::shared_ptr<Dict> SharedResources::dict_for_kind(UserDictKind kind) const {
  std::lock_guard lock(mutex_);
  if (!runtime_) return nullptr;
  // Whatever is not wubi gets the pinyin dictionary. The wubi one can be null even after loading.
  return kind == UserDictKind::wubi ? runtime_->wubi_dict : runtime_->pinyin_dict;
}

bool SharedResources::load(const std::string& pinyin_dictionary,
                           const std::shared_ptr<const Config>& config) {
  if (!config) return false;
  const std::string manifest_path = dictionary_manifest_path_for_dict(pinyin_dictionary);
  DictionaryResources built;
  if (!load_dictionary_resources(manifest_path, config->pinyin_scheme, config->shuangpin_scheme,
                                 &built)) {
    return false;
  }
  const std::shared_ptr<const PunctMapping> base =
      load_punctuation_file(data_path("punctuation.json"));
  auto symbols = std::make_shared<SymbolTable>();
  // Neither symbols nor punctuation are required: without their files the pointers stay null and
  // loading goes on.
  if (!symbols->load(data_path("symbols.json"))) symbols.reset();
  auto runtime = EngineRuntimeState::create(*config, built.pinyin, built.wubi, built.full_pinyin,
                                            std::move(symbols), built.shuangpin);
  if (!runtime) return false;
  EnglishLearning::open_shared(user_data_path("learning_english.json"));

  auto punctuation = custom_punctuation(base, *config);
  std::lock_guard lock(mutex_);
  runtime_ = std::move(runtime);
  base_punctuation_ = base;
  punctuation_ = std::move(punctuation);
  manifest_path_ = manifest_path;
  pending_.reset();
  ++generation_;
  return true;
}

bool SharedResources::load_punctuation(const std::string& path) {
  // No path is no failure; the punctuation in use stays.
  if (path.empty()) return true;
  std::shared_ptr<const PunctMapping> base = load_punctuation_file(path);
  if (!base) return false;
  std::lock_guard lock(mutex_);
  // Before `load` there are no settings to apply, so the mapping is used as read. This has to come
  // before the next line, which moves `base` away.
  punctuation_ = runtime_ ? custom_punctuation(base, runtime_->config) : base;
  base_punctuation_ = std::move(base);
  return true;
}

bool SharedResources::reload_dictionaries() {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<const EngineRuntimeState> old = runtime_;
  const std::string manifest_path = manifest_path_;
  const uint64_t generation = generation_;
  lock.unlock();
  // Without a loaded runtime there are neither settings nor a manifest to reload from.
  if (!old || manifest_path.empty()) return false;

  // The new dictionaries read what the old ones write here.
  if (!save_user_stores(*old->pinyin_dict)) return false;
  if (old->wubi_dict && !save_user_stores(*old->wubi_dict)) return false;
  DictionaryResources built;
  if (!load_dictionary_resources(manifest_path, old->config.pinyin_scheme,
                                 old->config.shuangpin_scheme, &built)) {
    return false;
  }
  // Done while nobody else can see the new dictionaries, so no session meets them half filled.
  apply_word_lists(built.pinyin.get(), built.wubi.get());
  // People type on: what they taught the old dictionaries meanwhile must not be lost.
  built.pinyin->share_candidate_preferences(*old->pinyin_dict);
  if (old->wubi_dict) built.wubi->share_candidate_preferences(*old->wubi_dict);
  auto runtime = EngineRuntimeState::create(old->config, built.pinyin, built.wubi,
                                            built.full_pinyin, old->symbols, built.shuangpin);
  if (!runtime) return false;

  lock.lock();
  // The lock was free during the slow work. If a commit took place then, this state was built with
  // the old settings and would undo the new ones, so it is dropped.
  if (generation_ != generation || runtime_ != old) return false;
  runtime_ = std::move(runtime);
  pending_.reset();
  ++generation_;
  return true;
}

bool SharedResources::prepare_config(const std::shared_ptr<const Config>& config) {
  if (!config) return false;
  std::unique_lock lock(mutex_);
  // Whatever was prepared before is gone even if this call is refused, so a refusal leaves nothing
  // to commit.
  pending_.reset();
  const std::shared_ptr<const EngineRuntimeState> old = runtime_;
  const std::shared_ptr<const PunctMapping> base = base_punctuation_;
  const std::string manifest_path = manifest_path_;
  const uint64_t generation = generation_;
  lock.unlock();
  if (!old) return refuse("no dictionaries are loaded");

  DictionaryManifest manifest;
  const PinyinSchemeDescriptor& scheme = resolve_pinyin_scheme(config->pinyin_scheme);
  std::shared_ptr<const PinyinResourceSet> full_pinyin = old->full_pinyin;
  // Spellings are read again only when the scheme changes. Then just the file with that scheme's
  // role is checked, not all that the manifest lists.
  if (full_pinyin->name() != scheme.id) {
    const std::string id(scheme.id);
    std::string error;
    if (!load_dictionary_manifest(manifest_path, &manifest, &error) ||
        !validate_dictionary_manifest_files(manifest, {std::string(scheme.manifest_role)},
                                            &error)) {
      return refuse("dictionary files for " + id + " are missing or damaged: " + error);
    }
    full_pinyin = load_spelling_resources(manifest, scheme);
    if (!full_pinyin) return refuse("cannot load the spellings of " + id);
  }
  std::shared_ptr<const PinyinResourceSet> shuangpin = old->shuangpin;
  if (!shuangpin_is_current(shuangpin.get(), config->shuangpin_scheme)) {
    // Unlike the full spellings, a shuangpin scheme that cannot be loaded is not refused here:
    // null goes on to `create`, which decides.
    shuangpin = load_dictionary_manifest(manifest_path, &manifest, nullptr)
                    ? load_shuangpin_resources(manifest, config->shuangpin_scheme)
                    : nullptr;
  }
  // Takes over the dictionaries in use, so what users teach them meanwhile is not lost when this
  // state is installed.
  auto runtime = EngineRuntimeState::create(*config, old->pinyin_dict, old->wubi_dict, full_pinyin,
                                            old->symbols, shuangpin);
  if (!runtime) return refuse("the input engine cannot be set up with these settings");

  PendingRuntime pending{std::move(runtime), config, custom_punctuation(base, *config), generation};
  lock.lock();
  if (generation_ != generation || runtime_ != old) {
    // Lets go first, so that the problems log is not written under the mutex.
    lock.unlock();
    return refuse("the dictionaries were reloaded meanwhile (saving again works)");
  }
  pending_ = std::move(pending);
  return true;
}

bool SharedResources::commit_prepared_config(const std::shared_ptr<const Config>& config) {
  std::lock_guard lock(mutex_);
  // Compares the pointers, not the contents: only the very object given to `prepare_config` can be
  // committed. State prepared at generation 3 is useless once the count is 4.
  if (!config || !pending_ || pending_->config != config || pending_->generation != generation_) {
    return false;
  }
  // Runtime and punctuation change under one lock, so a snapshot never pairs new settings with old
  // keys.
  runtime_ = std::move(pending_->runtime);
  punctuation_ = std::move(pending_->punctuation);
  pending_.reset();
  ++generation_;
  return true;
}

void SharedResources::cancel_prepared_config() {
  std::lock_guard lock(mutex_);
  pending_.reset();
}

}  // namespace mivora
