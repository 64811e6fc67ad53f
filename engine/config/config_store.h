#pragma once

// The user's settings document and the configuration that follows from it.
//
// A change is first prepared, which touches nothing, and then committed, which
// replaces the user's file whole. The document stays the user's own: it is
// patched as it stands and never written anew from a Config.
//
// The thread that starts the program calls `initialize`; from then on only the
// settings writer thread calls the store, which has no lock.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/config/config.h"
#include "engine/config/skin_loader.h"

namespace mivora {

// The longest settings file that a start reads, and the longest change.
inline constexpr size_t kMaxUserSettingsBytes = 65536;
// Deeper documents are refused: each level costs memory and stack.
inline constexpr int kMaxSettingsDepth = 64;

// Which file stopped the build of a configuration.
enum class ConfigStoreFailure : uint32_t {
  none = 0,
  package_settings = 1,
  user_settings = 2,
  themes = 3,
};

enum class UserConfigMutationKind : uint8_t {
  Replace = 1,  // the text is the new document
  Patch = 2,    // the text is a JSON merge patch (RFC 7386)
};

struct ConfigMutation {
  UserConfigMutationKind kind = UserConfigMutationKind::Patch;
  std::string text;
};

struct PreparedConfigUpdate {
  std::shared_ptr<const Config> config;
  std::string user_settings;
};

// Errors are errno values, 0 on success; `error` and `failure` may be null.
class ConfigStore {
 public:
  bool initialize(const std::string& package_path, const std::string& user_path,
                  const std::string& themes_path, std::shared_ptr<const Config>* config,
                  uint64_t* error, ConfigStoreFailure* failure);

  bool build_effective_config(const std::string& user_settings,
                              std::shared_ptr<const Config>* config, uint64_t* error,
                              ConfigStoreFailure* failure);

  // What these refuse, they also write to the problems log.
  bool prepare_update(const std::vector<ConfigMutation>& mutations, PreparedConfigUpdate* update,
                      uint64_t* error);
  bool commit_update(const PreparedConfigUpdate& update, uint64_t* error);

  const std::string& user_settings() const { return user_settings_text; }

  void set_skin_image_check(SkinLoader::ImageCheck check);
  void set_skin_light_mode(SkinLoader::LightMode light);
  const SkinLoader& skins() const { return skin_loader; }

  // The user's document as the engine reads it: documents of former versions
  // get the version and the context lengths of `defaults`.
  static std::string engine_user_json(const Config& defaults, const std::string& user_settings);

 private:
  std::string package_settings_path;
  std::string user_settings_path;
  std::string themes_path;
  std::string user_settings_text;  // without a final line feed
  SkinLoader skin_loader;
};

}  // namespace mivora
