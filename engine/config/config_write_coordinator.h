#pragma once

// The one place where the user's settings change: a thread that takes requests
// in the order of their arrival. Patches that come within 16 ms of the first one
// that waits are one change with one write and one outcome. Reading the document
// goes through the same queue, so a reader sees every earlier change.
//
// Its owner starts and stops it; any thread may make requests. The callbacks run on
// the writer thread and must not wait for a request of their own.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "engine/config/config_store.h"

namespace mivora {

class ConfigWriteCoordinator {
 public:
  // After a change is in the user's file.
  using Publish = std::function<void(const std::shared_ptr<const Config>& config)>;
  // Before that: gets ready what the new settings need, or refuses them.
  using Prepare = std::function<bool(const std::shared_ptr<const Config>& config, uint64_t* error)>;
  // What was made ready will not be needed.
  using Cancel = std::function<void()>;

  ConfigWriteCoordinator();
  ~ConfigWriteCoordinator();  // stops

  // `prepare` and `cancel` are given both or not at all. False when it runs
  // already, an argument is missing or no thread can be started.
  bool start(ConfigStore* store, Publish publish, Prepare prepare = nullptr,
             Cancel cancel = nullptr);

  // Finishes every request that is queued. Later ones fail with ECANCELED.
  void stop();

  // Waits for the outcome. `runtime_json` receives the new settings as the front
  // end reads them. At most 65,536 bytes of text; errors are errno values.
  bool submit(UserConfigMutationKind kind, const std::string& text, std::string* runtime_json,
              uint64_t* error);

  // Does not wait; a failure is only logged.
  bool enqueue_patch(const std::string& text);

  // The user's document after all earlier requests.
  bool snapshot_user_config(std::string* text, uint64_t* error);

 private:
  struct Implementation;
  std::unique_ptr<Implementation> implementation;
};

}  // namespace mivora
