#include <algorithm>

#include "engine/config/config.h"
#include "engine/config/json_values.h"
#include "engine/config/settings_keys.h"
#include "engine/spelling/fuzzy_groups.h"
#include "engine/spelling/pinyin_schemes.h"
#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr int kMaxPinyinLength = 64;
constexpr int kMaxLegacyContextChars = 256;

json fuzzy_group_names(uint16_t groups) {
  json names = json::array();
  for (size_t i = 0; i < kFuzzyGroupCount; ++i) {
    if (groups >> i & 1) names.push_back(kGroupNames[i]);
  }
  return names;
}

json punctuation_value_json(const PunctEntry& entry) {
  if (entry.kind == PunctEntry::kPair && entry.pair.size() == 2) return entry.pair;
  return entry.text;
}

json punctuation_keys_json(const std::vector<PunctuationKeyConfig>& keys) {
  json list = json::array();
  for (const PunctuationKeyConfig& key : keys) {
    json entry = {{"key", std::string{key.key}}};
    if (key.half) entry["half"] = punctuation_value_json(*key.half);
    if (key.full) entry["full"] = punctuation_value_json(*key.full);
    if (key.join_code) entry["join_code"] = *key.join_code;
    list.push_back(std::move(entry));
  }
  return list;
}

json diagnostics_json(const DiagnosticsConfig& diagnostics) {
  return {{"trace_mode", diagnostic_trace_mode_name(diagnostics.trace_mode)},
          {"log_max_size", diagnostics.log_max_size},
          {"log_max_files", diagnostics.log_max_files},
          {"normal_sample_rate", diagnostics.normal_sample_rate},
          {"truncated_sample_rate", diagnostics.truncated_sample_rate},
          {"slow_query_us", diagnostics.slow_query_us},
          {"cache_miss_slow_us", diagnostics.cache_miss_slow_us},
          {"slow_ipc_us", diagnostics.slow_ipc_us},
          {"slow_window_us", diagnostics.slow_window_us},
          {"slow_total_us", diagnostics.slow_total_us}};
}

std::string page_key(char key) { return key ? std::string{key} : std::string(); }

// The legacy keys of the context lengths follow from `context`, for programs of
// former versions that read the document.
void write_context(const Config& config, json* document) {
  const Config::ContextConfig& context = config.context;
  (*document)["context"] = {{"rank", context.rank},
                            {"compose", context.compose},
                            {"next", context.next},
                            {"translate", context.translate}};
  (*document)["plugins"]["context_chars"] = std::clamp(
      std::min({context.rank, context.compose, context.next}), 0, kMaxLegacyContextChars);
  (*document)["learning"]["translator_context_chars"] =
      std::clamp(context.translate, 0, kMaxLegacyContextChars);
}

json build_config_json(const Config& config) {
  json document = json::object();
  visit_settings_keys(config, [&](const char* section, const char* key, const auto& value) {
    (section ? document[section] : document)[key] = value;
  });

  document["schema"] = {{"name", "柯瓦输入法"},
                        {"version", "1.4"},
                        {"description", "Kolva IME default configuration"}};

  json& engine = document["engine"];
  engine["input_style"] = config.input_mode == InputMode::wubi            ? "wubi"
                          : config.pinyin_style == PinyinStyle::shuangpin ? "shuangpin"
                                                                          : "full";
  engine["pinyin_scheme"] = normalize_pinyin_scheme_id(config.pinyin_scheme);
  engine["shuangpin_scheme"] = normalize_shuangpin_scheme_ref(config.shuangpin_scheme);
  engine["max_pinyin_length"] = kMaxPinyinLength;
  engine["fuzzy_groups"] = fuzzy_group_names(config.fuzzy_groups);
  json& presets = engine["fuzzy_presets"] = json::array();
  for (const FuzzyPreset& preset : config.fuzzy_presets) {
    presets.push_back({{"name", preset.name}, {"groups", fuzzy_group_names(preset.groups)}});
  }

  document["punctuation"]["keys"] = punctuation_keys_json(config.keys);
  if (config.candidate_backdrop == "auto") document["style"].erase("candidate_backdrop");
  write_context(config, &document);

  json& switch_key = document["ascii_composer"]["switch_key"];  // null when there is none
  for (const auto& [key, action] : config.switch_key) switch_key[key] = action;

  json& shortcuts = document["shortcuts"];
  shortcuts["activate_ime"] = keyboard_shortcut_string(config.activate_ime);
  shortcuts["english_style"] = keyboard_shortcut_string(config.english_style);
  shortcuts["ascii_toggle"] = keyboard_shortcut_string(config.ascii_toggle);
  shortcuts["punct_toggle"] = keyboard_shortcut_string(config.punct_toggle);
  shortcuts["shape_toggle"] = keyboard_shortcut_string(config.shape_toggle);
  shortcuts["voice_input"] = keyboard_shortcut_string(config.voice_input);
  shortcuts["page_up"] = page_key(config.page_up);
  shortcuts["page_down"] = page_key(config.page_down);

  document["privacy"]["collect_input"] = config.collect_input && config.experience_program;
  document["learning"]["space_languages"] = config.space_languages;
  return document;
}

}  // namespace

std::string Config::to_user_json() const {
  json document = build_config_json(*this);
  document["diagnostics"]["trace_mode"] = diagnostic_trace_mode_name(diagnostics.trace_mode);
  return json_values::serialize(document);
}

std::string Config::to_runtime_json() const {
  json document = build_config_json(*this);
  document["diagnostics"] = diagnostics_json(diagnostics);
  if (skin_applied) document["skin_applied"] = true;
  if (skin_glass) document["skin_glass"] = true;

  json& schemes = document["resolved_color_schemes"] = json::object();
  for (const auto& [key, colors] : color_schemes) {
    json& scheme = schemes[key];
    for (const SchemeColorKey& color : kSchemeColorKeys) scheme[color.name] = colors.*color.member;
  }
  return json_values::serialize(document);
}

}  // namespace mivora
