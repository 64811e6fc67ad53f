#pragma once

// What all sessions share: dictionaries, spellings, symbols and punctuation.
//
// The runtime state is never changed, only replaced whole; who needs it takes a
// snapshot, which keeps it alive. Everything slow happens outside the mutex, and
// what was built is installed only when nobody replaced the runtime meanwhile.
// The caller lets one of `load`, `reload_dictionaries` and the three functions for
// new settings run at a time.

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "engine/config/config.h"
#include "engine/lexicon/user_dict_types.h"

namespace mivora {

class Dict;
struct EngineRuntimeState;
struct PunctMapping;

struct SharedResourceSnapshot {
  std::shared_ptr<const EngineRuntimeState> runtime;  // null until loaded
  std::shared_ptr<const PunctMapping> punctuation;    // null without a punctuation file
};

class SharedResources {
 public:
  // On failure nothing is installed.
  bool load(const std::string& pinyin_dictionary, const std::shared_ptr<const Config>& config);
  // Saves what the user taught the old dictionaries, and lets the new ones go on
  // learning into the same stores.
  bool reload_dictionaries();
  bool load_punctuation(const std::string& path);

  // New settings: `prepare_config` builds their runtime state, which then waits for
  // one of the other two. Reasons for a refusal go to the problems log.
  bool prepare_config(const std::shared_ptr<const Config>& config);
  bool commit_prepared_config(const std::shared_ptr<const Config>& config);
  void cancel_prepared_config();

  SharedResourceSnapshot snapshot() const;
  std::shared_ptr<Dict> dict_for_kind(UserDictKind kind) const;  // null until loaded

 private:
  struct PendingRuntime {
    std::shared_ptr<const EngineRuntimeState> runtime;
    std::shared_ptr<const Config> config;  // the object that it was made for
    std::shared_ptr<const PunctMapping> punctuation;
    uint64_t generation = 0;
  };

  mutable std::mutex mutex_;  // guards everything below
  std::shared_ptr<const EngineRuntimeState> runtime_;
  std::shared_ptr<const PunctMapping> base_punctuation_;  // as read from the file
  std::shared_ptr<const PunctMapping> punctuation_;       // with the user's own keys
  std::string manifest_path_;
  std::optional<PendingRuntime> pending_;
  uint64_t generation_ = 0;  // rises whenever `runtime_` is replaced
};

}  // namespace mivora
