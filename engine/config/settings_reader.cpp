#include <algorithm>

#include "engine/config/color_schemes.h"
#include "engine/config/config.h"
#include "engine/config/json_values.h"
#include "engine/config/model_providers.h"
#include "engine/config/settings_keys.h"
#include "engine/spelling/fuzzy_groups.h"
#include "engine/spelling/pinyin_schemes.h"
#include "formats/scheme_ref.h"
#include "platform/json.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using json_values::find;
using json_values::find_object;
using json_values::read;
using nlohmann::json;

constexpr uint64_t kMaxSettingsFileBytes = 64 << 20;
constexpr char kBackquote[] = "`";

template <class Value>
void limit(Value* value, Value low, Value high) {
  *value = std::clamp(*value, low, high);
}

template <class Value>
void reset_outside(Value* value, Value low, Value high, Value fallback) {
  if (!(*value >= low && *value <= high)) *value = fallback;
}

void reset_unless(std::string* value, std::initializer_list<const char*> accepted,
                  const char* fallback) {
  if (std::find(accepted.begin(), accepted.end(), *value) == accepted.end()) *value = fallback;
}

// Whether the document was written by a version before 1.`minor`. One that does
// not say counts as older than all.
bool config_schema_before(const json& document, int minor) {
  constexpr int kEnough = 100000;  // digits beyond it change no answer
  std::string version;
  if (const json* schema = find_object(document, "schema")) read(*schema, "version", &version);
  size_t pos = 0;
  const auto read_number = [&](int* out) {
    const size_t start = pos;
    for (*out = 0; pos < version.size() && version[pos] >= '0' && version[pos] <= '9'; ++pos) {
      if (*out < kEnough) *out = *out * 10 + (version[pos] - '0');
    }
    return pos > start;
  };
  int major_found = 0;
  int minor_found = 0;
  if (!read_number(&major_found)) return true;
  if (pos < version.size() && (version[pos++] != '.' || !read_number(&minor_found))) return true;
  return major_found < 1 || (major_found == 1 && minor_found < minor);
}

uint16_t fuzzy_groups_of(const json& names) {
  uint16_t groups = 0;
  for (const json& name : names) {
    for (size_t i = 0; i < kFuzzyGroupCount; ++i) {
      if (name == kGroupNames[i]) groups |= 1u << i;
    }
  }
  return groups;
}

void read_fuzzy_groups(const json& engine, Config* config) {
  const json* groups = find(engine, "fuzzy_groups");
  if (groups && groups->is_array()) config->fuzzy_groups = fuzzy_groups_of(*groups);
  const json* presets = find(engine, "fuzzy_presets");
  if (!presets || !presets->is_array()) return;
  config->fuzzy_presets.clear();
  for (const json& preset : *presets) {
    std::string name;
    read(preset, "name", &name);
    const json* names = find(preset, "groups");
    if (names && names->is_array()) {
      add_fuzzy_preset(config->fuzzy_presets, name, fuzzy_groups_of(*names));
    }
  }
}

// A document that names a shuangpin layout as its pinyin scheme means that layout.
void read_schemes(const json& engine, Config* config) {
  read(engine, "pinyin_scheme", &config->pinyin_scheme);
  const PinyinSchemeDescriptor& scheme = resolve_pinyin_scheme(config->pinyin_scheme);
  if (scheme.kind == PinyinSchemeKind::shuangpin) config->shuangpin_scheme = scheme.id;
  config->pinyin_scheme =
      scheme.kind == PinyinSchemeKind::shuangpin ? default_pinyin_scheme().id : scheme.id;
  read(engine, "shuangpin_scheme", &config->shuangpin_scheme);
  config->shuangpin_scheme = normalize_shuangpin_scheme_ref(config->shuangpin_scheme);
}

void read_engine(const json& engine, Config* config) {
  limit(&config->page_size, 1, 100);
  limit(&config->typo_composer_weight, 0.0, 100.0);

  int mode = static_cast<int>(config->input_mode);
  read(engine, "input_mode", &mode);
  config->input_mode = mode == 1 ? InputMode::wubi : InputMode::pinyin;
  if (find(engine, "pinyin_initials")) config->pinyin_style = PinyinStyle::full;
  std::string style;
  read(engine, "input_style", &style);
  if (style == "wubi") {
    config->input_mode = InputMode::wubi;
  } else if (style == "full" || style == "initials" || style == "shuangpin") {
    config->input_mode = InputMode::pinyin;
    config->pinyin_style = style == "shuangpin" ? PinyinStyle::shuangpin : PinyinStyle::full;
  }
  read_schemes(engine, config);
  read_fuzzy_groups(engine, config);
}

void read_vexa(const json& document, const json& section, Config* config) {
  read(section, "context_chars", &config->vexa_context_chars);
  limit(&config->vexa_context_chars, 0, 1024);

  const Config::VexaConfig defaults;
  Config::VexaConfig& vexa = config->vexa;
  vexa.context_memory_seconds = std::max(vexa.context_memory_seconds, 0);
  reset_outside(&vexa.next_beam, 1, 32, defaults.next_beam);
  reset_outside(&vexa.next_max_chars, 1, 8, defaults.next_max_chars);
  reset_outside(&vexa.next_min_chars, 1, vexa.next_max_chars, defaults.next_min_chars);
  reset_outside(&vexa.next_relative_probability, 0.0, 1.0, defaults.next_relative_probability);
  reset_outside(&vexa.next_marks_per_page, 0, 10, defaults.next_marks_per_page);
  limit(&vexa.model_sentences, 0, 256);
  limit(&vexa.compose_beam, 1, 64);
  limit(&vexa.compose_sentences, 1, 64);

  // Defaults of former versions that their documents wrote out.
  const auto migrate = [&](const char* key, double* value, double former, double now) {
    if (section.contains(key) && *value == former) *value = now;
  };
  if (config_schema_before(document, 1) && vexa.rank_prior_weight == 0.4) {
    vexa.rank_prior_weight = defaults.rank_prior_weight;
  }
  if (config_schema_before(document, 2)) {
    migrate("model_sentence_ngram_weight", &vexa.model_sentence_ngram_weight, 3.0,
            defaults.model_sentence_ngram_weight);
    migrate("model_sentence_margin", &vexa.model_sentence_margin, 12.0,
            defaults.model_sentence_margin);
  }
  if (config_schema_before(document, 3)) {
    migrate("next_min_probability", &vexa.next_min_probability, 0.01,
            defaults.next_min_probability);
  }
}

void check_advanced(Config::AdvancedConfig* advanced) {
  std::string& scheme = advanced->aux_code_scheme;
  if (scheme == "wubi86" || scheme == "wubi2") scheme = "wubi";
  if (scheme == "stroke") scheme = "strokes";
  SchemeRef ref;
  if (!parse_scheme_ref(scheme, &ref)) scheme = "components";
  reset_unless(&advanced->aux_code_key, {"/", kBackquote}, kBackquote);
  reset_unless(&advanced->aux_code_match, {"any", "last"}, "last");
}

std::optional<PunctEntry> load_punctuation_value(const json* value) {
  PunctEntry entry;
  if (value && value->is_string()) {
    entry.text = *value;
  } else if (value && value->is_array() && value->size() == 2 && (*value)[0].is_string() &&
             (*value)[1].is_string()) {
    entry.kind = PunctEntry::kPair;
    entry.pair = *value;
  } else {
    return std::nullopt;
  }
  if (!valid_punctuation_entry(entry)) return std::nullopt;
  return entry;
}

void read_punctuation(const json& punctuation, Config* config) {
  const json* keys = find(punctuation, "keys");
  if (!keys || !keys->is_array()) return;
  config->keys.clear();
  for (const json& value : *keys) {
    std::string name;
    read(value, "key", &name);
    if (name.size() != 1 || !is_custom_punctuation_key(name[0])) continue;
    PunctuationKeyConfig entry{name[0], load_punctuation_value(find(value, "half")),
                               load_punctuation_value(find(value, "full")), std::nullopt};
    const json* join_code = find(value, "join_code");
    if (join_code && join_code->is_boolean()) entry.join_code = join_code->get<bool>();
    if (!entry.half && !entry.full && !entry.join_code) continue;
    std::erase_if(config->keys, [&](const auto& earlier) { return earlier.key == entry.key; });
    config->keys.push_back(std::move(entry));
  }
}

void read_english(const json& section, Config::EnglishConfig* english) {
  read(section, "sentence_weight", &english->sentence_weight);
  read(section, "sentence_ambiguous_position", &english->sentence_ambiguous_position);
  read(section, "sentence_progress_margin", &english->sentence_progress_margin);
  read(section, "sentence_max_paths", &english->sentence_max_paths);
  read(section, "sentence_deadline_ms", &english->sentence_deadline_ms);
  limit(&english->sentence_weight, 0.000001, 1.0);
  limit(&english->sentence_ambiguous_position, 1, 10);
  limit(&english->sentence_progress_margin, 0.0, 50.0);
  limit(&english->sentence_max_paths, 1, 16);
  limit(&english->sentence_deadline_ms, 1, 200);
}

void read_learning(const json& learning, Config* config) {
  read(learning, "translator_context_chars", &config->translator_context_chars);
  limit(&config->translator_context_chars, 0, 256);
  config->translator_idle_seconds = std::max(config->translator_idle_seconds, 5);
  limit(&config->translator_min_gpu_memory_mb, 0, 1048576);
  limit(&config->translator_pos_min_probability, 0.0, 1.0);
  limit(&config->translator_pos_max_labels, 0, 5);
  const json* languages = find(learning, "space_languages");
  if (!languages || !languages->is_array()) return;
  config->space_languages.clear();
  for (const json& language : *languages) {
    if (language.is_string()) config->space_languages.push_back(language);
  }
}

void check_voice(Config* config) {
  reset_unless(&config->model, {"qwen3-asr"}, "sensevoice");
  reset_unless(&config->voice_language, {"zh", "en", "yue"}, "auto");
  limit(&config->max_seconds, 5, 300);
  reset_unless(&config->key_mode, {"hold"}, "tap");
  if (config->auto_stop_ms != 0) limit(&config->auto_stop_ms, 500, 10000);
  limit(&config->min_gpu_memory_mb, 0, 1048576);
}

// Before 1.4, a voice plugin stayed chosen while voice input was off.
void drop_unused_voice_plugin(Config* config) {
  Config::PluginsConfig& plugins = config->plugins;
  if (config->voice_enable || plugins.voice.empty()) return;
  plugins.voice.clear();
  plugins.enable = plugins.enable && !(plugins.next.empty() && plugins.rank.empty() &&
                                       plugins.compose.empty() && plugins.translate.empty());
}

void load_page_key(const json& shortcuts, const char* key, std::string_view allowed, char* out) {
  const json* value = find(shortcuts, key);
  if (!value) return;
  std::string text;
  read(shortcuts, key, &text);
  *out = text.size() == 1 && allowed.find(text[0]) != std::string_view::npos ? text[0] : '\0';
}

// False when the key is there and holds no shortcut that `valid` accepts.
bool load_shortcut(const json& shortcuts, const char* key, bool (*valid)(const KeyboardShortcut&),
                   KeyboardShortcut* out) {
  if (!find(shortcuts, key)) return true;
  std::string text;
  read(shortcuts, key, &text);
  KeyboardShortcut shortcut;
  const bool good = parse_keyboard_shortcut(text, &shortcut) && valid(shortcut);
  *out = good ? shortcut : KeyboardShortcut{};
  return good;
}

void read_shortcuts(const json* shortcuts, Config* config) {
  bool good = true;
  if (shortcuts) {
    load_shortcut(*shortcuts, "activate_ime", is_valid_activate_ime_shortcut,
                  &config->activate_ime);
    load_page_key(*shortcuts, "page_up", "-,[", &config->page_up);
    load_page_key(*shortcuts, "page_down", "=.]", &config->page_down);
    limit(&config->hold_ms, 100, 2000);
    const struct {
      const char* name;
      KeyboardShortcut* shortcut;
    } switch_keys[] = {{"english_style", &config->english_style},
                       {"ascii_toggle", &config->ascii_toggle},
                       {"punct_toggle", &config->punct_toggle},
                       {"shape_toggle", &config->shape_toggle},
                       {"voice_input", &config->voice_input}};
    for (const auto& key : switch_keys) {
      good &= load_shortcut(*shortcuts, key.name, is_valid_input_mode_shortcut, key.shortcut);
    }
  }
  if (!good || !switch_keys_valid(*config)) reset_switch_keys(*config);
}

void read_context(const json& document, Config* config) {
  Config::ContextConfig& context = config->context;
  if (!config->context_explicit) {
    const Config::ContextConfig defaults;
    const int shared = std::min(config->vexa_context_chars, config->plugin_context_chars);
    const auto chars = [&](ModelScenario scenario, int plugin, int builtin) {
      return plugin_chosen(*config, scenario) ? plugin : builtin;
    };
    context.rank = chars(ModelScenario::rank, shared, config->vexa_context_chars);
    context.compose = chars(ModelScenario::compose, shared, config->vexa_context_chars);
    context.next = chars(ModelScenario::next, config->plugin_context_chars, defaults.next);
    context.translate = config->translator_context_chars;
  }
  if (const json* section = find_object(document, "context")) {
    read(*section, "rank", &context.rank);
    read(*section, "compose", &context.compose);
    read(*section, "next", &context.next);
    read(*section, "translate", &context.translate);
    config->context_explicit = true;
  }
  normalize_context(*config);
}

// First the keys that are copied as they stand, then section by section the
// limits and whatever needs more than copying.
void apply_config_json(const json& document, Config* config) {
  const std::string former_theme = config->theme;
  std::string theme;
  read(document, "theme", &theme);
  if (theme == "system") config->theme_follow_system = true;
  visit_settings_keys(*config, [&](const char* section, const char* key, auto& member) {
    const json* object = section ? find(document, section) : &document;
    if (object) read(*object, key, &member);
  });
  if (theme == "system") config->theme = former_theme;

  if (const json* engine = find_object(document, "engine")) read_engine(*engine, config);
  if (const json* state = find_object(document, "initial_state")) {
    config->initial_state_present = true;
    read(*state, "full_shape", &config->full_shape);
    read(*state, "chinese_punct", &config->chinese_punct);
  }
  if (const json* vexa = find_object(document, "vexa")) read_vexa(document, *vexa, config);
  if (find_object(document, "advanced")) check_advanced(&config->advanced);
  if (const json* marks = find_object(document, "punctuation")) read_punctuation(*marks, config);
  if (const json* english = find_object(document, "english")) {
    read_english(*english, &config->english);
  }
  if (find_object(document, "style")) {
    limit(&config->font_point, 8, 72);
    reset_unless(&config->preedit_type, {"composition", "preview"}, "composition");
  }
  if (const json* plugins = find_object(document, "plugins")) {
    read(*plugins, "context_chars", &config->plugin_context_chars);
    limit(&config->plugin_context_chars, 0, 256);
  }
  if (find_object(document, "ui")) {
    reset_unless(&config->settings_theme, {"light", "dark", "system"}, "");
  }
  if (const json* composer = find_object(document, "ascii_composer")) {
    if (const json* keys = find_object(*composer, "switch_key")) {
      for (const auto& [key, action] : keys->items()) {
        if (action.is_string()) config->switch_key[key] = action;
      }
    }
  }
  config->collect_input = config->collect_input && config->experience_program;
  const json* learning = find_object(document, "learning");
  config->learning_present = learning != nullptr;
  if (learning) read_learning(*learning, config);
  if (find_object(document, "voice")) check_voice(config);
  if (config_schema_before(document, 4)) drop_unused_voice_plugin(config);
  read_shortcuts(find_object(document, "shortcuts"), config);
  read_context(document, config);
}

}  // namespace

bool Config::load(const std::string& path) {
  if (path.empty()) return true;
  std::string text;
  return read_text_file_utf8(path, &text, kMaxSettingsFileBytes) && load_json(text);
}

bool Config::load_json(const std::string& text) {
  const json document = json::parse(text, nullptr, false);
  if (!document.is_object()) return false;
  apply_config_json(document, this);
  return load_diagnostics_config_json(text, &diagnostics);
}

bool Config::load_user(const std::string& path) {
  if (path.empty()) return true;
  std::string text;
  return read_text_file_utf8(path, &text, kMaxSettingsFileBytes) && load_user_json(text);
}

bool Config::load_user_json(const std::string& text) {
  const DiagnosticsConfig former_diagnostics = diagnostics;
  const std::string former_layout = style_layout;
  if (!load_json(text)) return false;
  const DiagnosticTraceMode trace_mode = diagnostics.trace_mode;
  diagnostics = former_diagnostics;
  diagnostics.trace_mode = trace_mode;
  // Documents without `learning` come from versions whose layout was no choice.
  if (!learning_present) style_layout = former_layout;
  return true;
}

bool Config::load_runtime_json(const std::string& text) {
  if (!load_json(text)) return false;
  const json document = json::parse(text, nullptr, false);
  skin_applied = false;
  skin_glass = false;
  read(document, "skin_applied", &skin_applied);
  read(document, "skin_glass", &skin_glass);
  return read_color_schemes(text, "resolved_color_schemes", this) && color_schemes.contains(theme);
}

}  // namespace mivora
