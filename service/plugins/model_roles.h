#pragma once

// Which plugin the settings name for which task, and the changes that take a plugin out
// of its tasks and give them back.

#include <functional>
#include <string>
#include <string_view>

#include "engine/config/config.h"

namespace mivora::settings::models {

using Plugins = Config::PluginsConfig;

// A setting that names a plugin.
struct Role {
  const char* name;
  std::string Plugins::*id;
  bool active = true;  // else the plugin is only set aside
};
inline constexpr Role kRoles[] = {{"next", &Plugins::next},
                                  {"rank", &Plugins::rank},
                                  {"compose", &Plugins::compose},
                                  {"translate", &Plugins::translate},
                                  {"voice", &Plugins::voice},
                                  {"translate_paused", &Plugins::translate_paused, false},
                                  {"voice_paused", &Plugins::voice_paused, false}};

// In one of the five tasks; a plugin that is only set aside doesn't count.
bool uses_plugin(const Plugins& plugins, const std::string& id);
bool names_plugin(const Plugins& plugins, const std::string& id);  // that one too

int next_generation(int generation);

// JSON merge patches. Clearing empties what holds `id`. Restoring gives back what held it
// in `before` and is still empty in `now`; the user may have chosen another meanwhile.
std::string clear_patch(const Plugins& plugins, const std::string& id);
std::string restore_patch(const Plugins& before, const Plugins& now, const std::string& id);

// An id for a plugin that calls itself `name`.
std::string derive_plugin_id(std::string_view name);
// `id`, or the first of "id-2", "id-3" ... that isn't taken.
std::string unused_plugin_id(const std::string& id,
                             const std::function<bool(const std::string&)>& taken);

}  // namespace mivora::settings::models
