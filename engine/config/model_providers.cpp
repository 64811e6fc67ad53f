#include "engine/config/model_providers.h"

#include <algorithm>

#include "platform/plugin_barrier.h"

namespace mivora {
namespace {

constexpr int kMaxContextChars = 1024;  // what a plugin may read
constexpr ContextRole kContextRoles[] = {ContextRole::rank, ContextRole::compose, ContextRole::next,
                                         ContextRole::translate};

int clamp_chars(int chars) { return std::clamp(chars, 0, kMaxContextChars); }

bool plugins_count(const Config& config) { return kPluginHostAvailable && config.plugins.enable; }

const std::string& plugin_id(const Config& config, ModelScenario scenario) {
  switch (scenario) {
    case ModelScenario::rank:
      return config.plugins.rank;
    case ModelScenario::compose:
      return config.plugins.compose;
    default:
      return config.plugins.next;
  }
}

bool has_translation_target(const Config& config) {
  return !config.chinese_target.empty() || !config.english_target.empty();
}

// English words take more tokens for the same characters.
int with_half_more(int chars) { return chars + chars / 2; }

}  // namespace

bool builtin_translator_runs(const Config& config) {
  return config.translator && !config.translator_device.empty();
}

bool valid_plugin_id_syntax(std::string_view id) {
  const auto is_lower_or_digit = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
  };
  return !id.empty() && id.size() <= 64 && is_lower_or_digit(id.front()) &&
         std::all_of(id.begin(), id.end(), [&](char c) {
           return is_lower_or_digit(c) || c == '-' || c == '.' || c == '_';
         });
}

bool plugin_chosen(const Config& config, ModelScenario scenario) {
  return plugins_count(config) && valid_plugin_id_syntax(plugin_id(config, scenario));
}

bool any_plugin_chosen(const Config& config) {
  return plugin_chosen(config, ModelScenario::rank) ||
         plugin_chosen(config, ModelScenario::compose) ||
         plugin_chosen(config, ModelScenario::next);
}

bool translate_plugin_chosen(const Config& config) {
  return plugins_count(config) && valid_plugin_id_syntax(config.plugins.translate);
}

bool voice_plugin_chosen(const Config& config) {
  return plugins_count(config) && valid_plugin_id_syntax(config.plugins.voice);
}

bool external_plugin_chosen(const Config& config) {
  return any_plugin_chosen(config) || translate_plugin_chosen(config) ||
         voice_plugin_chosen(config);
}

ProviderInfo builtin_provider_info(ModelScenario scenario) {
  return {scenario, "", true, false, scenario == ModelScenario::compose};
}

ProviderInfo plugin_provider_info(ModelScenario scenario, const std::string& id) {
  return {scenario, id, false, true, true};
}

ProviderInfo configured_provider(ModelScenario scenario, const Config& config) {
  return plugin_chosen(config, scenario)
             ? plugin_provider_info(scenario, plugin_id(config, scenario))
             : builtin_provider_info(scenario);
}

const char* model_scenario_name(ModelScenario scenario) {
  switch (scenario) {
    case ModelScenario::compose:
      return "compose";
    case ModelScenario::next:
      return "next";
    default:
      return "rank";
  }
}

VexaNeeds vexa_needs(const Config& config) {
  if (!config.vexa.enable) return {};
  return {!plugin_chosen(config, ModelScenario::rank),
          !plugin_chosen(config, ModelScenario::compose),
          config.vexa.next_words && !plugin_chosen(config, ModelScenario::next)};
}

int approx_builtin_cap(ContextRole role, bool) {
  switch (role) {
    case ContextRole::rank:
    case ContextRole::next:
      return 512;
    case ContextRole::compose:
      return 640;
    case ContextRole::translate:
      return 120;
  }
  return 0;
}

int approx_builtin_chars(ContextRole role) {
  switch (role) {
    case ContextRole::rank:
    case ContextRole::next:
      return 170;
    case ContextRole::compose:
      return 200;
    case ContextRole::translate:
      return 120;
  }
  return 0;
}

int english_chars(int chars) {
  return std::min(with_half_more(clamp_chars(chars)), kMaxContextChars);
}

int role_chars(const Config& config, ContextRole role) {
  switch (role) {
    case ContextRole::rank:
      return clamp_chars(config.context.rank);
    case ContextRole::compose:
      return clamp_chars(config.context.compose);
    case ContextRole::next:
      return clamp_chars(config.context.next);
    case ContextRole::translate:
      return clamp_chars(config.context.translate);
  }
  return 0;
}

bool translation_wants_context(const Config& config) {
  return builtin_translator_runs(config) && has_translation_target(config);
}

bool context_wanted(const Config& config) {
  return config.vexa.enable || external_plugin_chosen(config) || translation_wants_context(config);
}

int role_read_units(const Config& config, ContextRole role) {
  const int chars = role_chars(config, role);
  const int builtin = std::min(chars, approx_builtin_cap(role, config.vexa.english));
  switch (role) {
    case ContextRole::rank:
      if (plugin_chosen(config, ModelScenario::rank)) return chars;
      if (!config.vexa.enable) return 0;
      return config.vexa.english ? std::min(with_half_more(chars), approx_builtin_cap(role, true))
                                 : builtin;
    case ContextRole::compose:
      if (plugin_chosen(config, ModelScenario::compose)) return chars;
      return config.vexa.enable && config.vexa.continuation ? builtin : 0;
    case ContextRole::next:
      if (!config.vexa.next_words) return 0;
      if (plugin_chosen(config, ModelScenario::next)) return chars;
      return config.vexa.enable ? builtin : 0;
    case ContextRole::translate:
      if (!has_translation_target(config)) return 0;
      if (translate_plugin_chosen(config)) return chars;
      return builtin_translator_runs(config) ? builtin : 0;
  }
  return 0;
}

int context_read_units(const Config& config) {
  int units = 0;
  for (const ContextRole role : kContextRoles) {
    units = std::max(units, role_read_units(config, role));
  }
  return units;
}

void normalize_context(Config& config) {
  Config::ContextConfig& context = config.context;
  for (int* chars : {&context.rank, &context.compose, &context.next, &context.translate}) {
    *chars = clamp_chars(*chars);
  }
  const int rank_cap = approx_builtin_cap(ContextRole::rank, false);
  config.vexa.rank_context_chars = std::min(context.rank, rank_cap);
  config.vexa.compose_context_chars =
      std::min(context.compose, approx_builtin_cap(ContextRole::compose, false));
  config.vexa.rank_context_tokens = std::min(with_half_more(context.rank), rank_cap);
}

}  // namespace mivora
