#pragma once

// Which model serves a use, the one built in or a plugin, and how much of the
// text before the caret the front end must read for it. Pure functions of the
// settings; a plugin counts only where plugins can be started at all.

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/config/config.h"

namespace mivora {

enum class ModelScenario : int32_t { rank = 0, compose = 1, next = 2 };
enum class ContextRole : int32_t { rank = 0, compose = 1, next = 2, translate = 3 };

struct ProviderInfo {
  ModelScenario scenario = ModelScenario::rank;
  std::string plugin_id;  // empty for the model built in
  bool builtin = false;
  bool plugin = false;
  bool plugin_or_compose = false;
};

// The parts of the built-in model that must be loaded.
struct VexaNeeds {
  bool rank = false;
  bool compose = false;
  bool next = false;

  bool operator==(const VexaNeeds&) const = default;
};

bool valid_plugin_id_syntax(std::string_view id);
bool plugin_chosen(const Config& config, ModelScenario scenario);
bool any_plugin_chosen(const Config& config);  // for one of the scenarios
bool translate_plugin_chosen(const Config& config);
bool builtin_translator_runs(const Config& config);  // unless a plugin is chosen
bool voice_plugin_chosen(const Config& config);
bool external_plugin_chosen(const Config& config);  // for anything

ProviderInfo builtin_provider_info(ModelScenario scenario);
ProviderInfo plugin_provider_info(ModelScenario scenario, const std::string& id);
ProviderInfo configured_provider(ModelScenario scenario, const Config& config);
const char* model_scenario_name(ModelScenario scenario);
VexaNeeds vexa_needs(const Config& config);

// Lengths are in characters before the caret.
int approx_builtin_cap(ContextRole role, bool english);
int approx_builtin_chars(ContextRole role);
int english_chars(int chars);
int role_chars(const Config& config, ContextRole role);
bool translation_wants_context(const Config& config);
bool context_wanted(const Config& config);
int role_read_units(const Config& config, ContextRole role);
int context_read_units(const Config& config);  // what the front end reads

// Clamps the section `context` and sets the lengths in `vexa` that follow from it.
void normalize_context(Config& config);

}  // namespace mivora
