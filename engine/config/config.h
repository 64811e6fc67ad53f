#pragma once

// Every setting of the input engine in one value.
//
// One thread builds it: the defaults below, then the program's `default.json`,
// the user's, `themes.json` and the skin. It is then published as
// shared_ptr<const Config> and never changed again; a change of settings is a
// new value. Members carry the names of their keys in the settings document,
// with the section in front where two sections share a key.

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/config/fuzzy_preset.h"
#include "engine/config/input_mode.h"
#include "engine/config/punctuation.h"
#include "formats/color_scheme.h"
#include "formats/key_event.h"
#include "formats/keyboard_shortcut.h"
#include "platform/diagnostics.h"

namespace mivora {

struct SkinPackage;

struct Config {
  // The plugin that serves each use, by id.
  struct PluginsConfig {
    bool enable = false;
    std::string next;
    std::string rank;
    std::string compose;
    std::string translate;
    std::string voice;
    std::string translate_paused;  // remembered while translation is off
    std::string voice_paused;
    int generation = 0;  // counts changes of the choice
  };

  // How many characters before the caret each consumer may read.
  struct ContextConfig {
    int rank = 128;
    int compose = 128;
    int next = 256;
    int translate = 32;
  };

  // The local neural model.
  struct VexaConfig {
    bool enable = true;
    std::string model_dir = "vexa";
    std::string onnx = "vexa.int8g.onnx";
    int min_candidates = 2;
    bool exact_pinyin_first = false;
    int max_candidates = 0;
    double rank_prior_weight = 0.0;
    double english_rank_prior_weight = 0.2;
    double sentence_score_weight = 1.0;
    int sentence_min_chars = 4;
    int rank_context_chars = 128;     // this, compose_context_chars and
    int compose_context_chars = 128;  // rank_context_tokens follow from `context`
    int context_memory_seconds = 60;
    int threads = 4;
    bool cache = true;
    bool context_cache = true;
    bool next_words = true;
    double next_min_probability = 0.001;
    double next_relative_probability = 0.05;
    double next_ngram_weight = 0.75;
    int next_ngram_pool = 10;
    int next_marks_per_page = 1;
    int next_beam = 12;
    int next_min_chars = 1;
    int next_max_chars = 4;
    bool english = true;
    int rank_context_tokens = 192;
    double english_freq_weight = 0.0;
    double english_correction_weight = 1.0;
    bool continuation = true;
    double continuation_weight = 0.5;
    int continuation_min_syllables = 4;
    int decoder_beam = 16;
    double decoder_weight = 0.3;
    bool decoder_cache = true;
    int continuation_paths = 4;
    int continuation_delay_ms = 100;
    bool continuation_rerank = true;
    std::string ngram = "ngram/zh.ngram";
    double ngram_weight = 1.0;
    bool ngram_without_context = true;
    int model_sentences = 16;
    double model_sentence_ngram_weight = 1.0;
    double model_sentence_margin = 2.0;
    double compose_lm_weight = 0.5;
    int compose_beam = 8;
    int compose_sentences = 8;
  };

  // English words inside Chinese typing.
  struct EnglishConfig {
    bool mixed_in_chinese = true;
    int min_input = 3;
    int position_in_pinyin = 1;
    bool mixed_in_sentence = false;
    double sentence_weight = 0.01;
    int sentence_ambiguous_position = 2;
    double sentence_progress_margin = 6.907755;  // ln 1000
    int sentence_max_paths = 4;
    int sentence_deadline_ms = 8;
    bool completion_in_ascii = true;
    bool word_mode = true;
    int min_score = 300;
    bool correction = true;
    int correction_count = 2;
  };

  struct AdvancedConfig {
    bool u_mode = true;
    bool v_mode = true;
    bool aux_code = false;
    std::string aux_code_scheme = "components";  // a table of ours or a scheme reference
    std::string aux_code_key = "`";              // or "/"
    std::string aux_code_match = "last";         // or "any"
    bool aux_code_show = false;
    bool later_page_segments = true;
  };

  using SchemeColors = mivora::SchemeColors;

  // engine
  int page_size = 7;  // 1 to 100
  InputMode input_mode = InputMode::pinyin;
  PinyinStyle pinyin_style = PinyinStyle::full;
  std::string pinyin_scheme = "full_pinyin";
  std::string shuangpin_scheme = "xiaohe_shuangpin";  // a layout of ours or a scheme reference
  bool wubi_auto_commit = true;
  bool auto_space = true;
  bool emoji_candidates = true;
  bool slash_symbols = true;
  bool wubi_commit_first_on_fifth_key = true;
  bool wubi_restart_on_fifth_after_miss = true;
  bool wubi_code_hint = false;
  bool candidate_learning = true;

  // privacy, update, startup
  bool experience_program = false;
  bool collect_input = false;  // never true without experience_program
  bool notify = true;
  bool autostart = true;

  // learning: machine translation of candidates
  std::string chinese_target;
  std::string english_target;
  std::vector<std::string> space_languages = {"en", "ko", "fr", "de", "es", "ru"};
  bool digits_type_translation = false;
  bool translator = false;
  std::string translator_device;
  int translator_idle_seconds = 60;
  int translator_min_gpu_memory_mb = 1000;
  double translator_pos_min_probability = 0.4;
  int translator_pos_max_labels = 3;

  // voice
  bool voice_enable = false;
  std::string model = "sensevoice";  // or "qwen3-asr"
  std::string device;
  std::string voice_language = "auto";  // or "zh", "en", "yue"
  bool itn = true;
  int max_seconds = 60;
  std::string key_mode = "tap";  // or "hold"
  int auto_stop_ms = 2000;       // 0 for never
  int min_gpu_memory_mb = 1000;

  bool learning_present = false;  // the last document read had a section `learning`

  // engine, continued
  bool fuzzy_pinyin = false;
  uint16_t fuzzy_groups = 0;
  std::vector<FuzzyPreset> fuzzy_presets;
  double typo_composer_weight = 18.0;

  // initial_state
  bool full_shape = false;
  bool chinese_punct = true;
  bool initial_state_present = false;  // some document had this section

  // style
  std::string font_face = "Microsoft YaHei UI";
  int font_point = 14;                    // 8 to 72
  std::string style_layout = "vertical";  // anything else is horizontal
  bool expand_on_down = true;
  std::string render_backend = "d2d";
  std::string preedit_type = "composition";  // or "preview"
  bool pinyin_in_candidates = false;

  std::string theme = "moon_light";  // a key of color_schemes
  bool theme_follow_system = false;
  std::string candidate_backdrop = "auto";  // style.candidate_backdrop

  std::string skin;
  std::string skin_light;
  std::string skin_dark;
  std::shared_ptr<const SkinPackage> skin_package;
  bool skin_applied = false;
  bool skin_glass = false;
  std::shared_ptr<const Config> unskinned;  // this value before the skin was applied

  PluginsConfig plugins;

  ContextConfig context;
  // Keys of former versions, from which `context` follows until a document has it.
  int plugin_context_chars = 32;
  int vexa_context_chars = 128;
  int translator_context_chars = 32;
  bool context_explicit = false;

  // ui: the settings application
  std::string ui_language = "auto";
  std::string settings_theme;  // "light", "dark", "system" or empty

  // layout: measures of the candidate window
  int min_width = 160;
  int max_width = 0;
  int max_height = 0;
  int margin_x = 12;
  int margin_y = 12;
  int spacing = 10;
  int candidate_spacing = 8;
  int row_spacing = 4;
  int hilite_spacing = 4;
  int hilite_padding_x = 4;
  int hilite_padding_y = 2;
  int round_corner = 4;
  int round_corner_ex = 4;
  int border_width = 1;
  int label_font_point = 0;
  int preedit_confirmed_gap = 6;
  int preedit_boundary_gap = 1;
  int expanded_cell_min_width = 0;  // only a skin sets it

  // ascii_composer: what a modifier key pressed alone does, "Shift_L" to "code"
  std::unordered_map<std::string, std::string> switch_key;

  // shortcuts. The five from english_style to voice_input are the switch keys.
  KeyboardShortcut activate_ime;
  KeyboardShortcut english_style{kControlModifier, 186};  // Ctrl+;
  KeyboardShortcut ascii_toggle;
  KeyboardShortcut punct_toggle{kControlModifier, 190};  // Ctrl+.
  KeyboardShortcut shape_toggle{kShiftModifier, 32};     // Shift+Space
  KeyboardShortcut voice_input;
  char page_up = '-';    // 0 for none
  char page_down = '=';  // 0 for none
  int hold_ms = 400;

  DiagnosticsConfig diagnostics;
  VexaConfig vexa;
  EnglishConfig english;

  // phrases
  bool phrases_enable = true;
  bool builtin_date = true;
  bool builtin_time = true;
  bool builtin_week = true;

  AdvancedConfig advanced;

  // punctuation
  std::vector<PunctuationKeyConfig> keys;
  bool auto_pair = false;

  std::unordered_map<std::string, SchemeColors> color_schemes;
  std::vector<std::string> color_scheme_order;  // as in the themes file

  // Readers lay a document over this value. No value of a key is an error: a
  // wrong type is ignored, what is out of range is clamped or replaced. False
  // for what cannot be read or is no JSON object; throw this value away then.
  bool load(const std::string& path);  // an empty path reads nothing, and succeeds
  bool load_json(const std::string& text);
  // The user's document may not choose all that ours does.
  bool load_user(const std::string& path);
  bool load_user_json(const std::string& text);
  bool load_runtime_json(const std::string& text);
  bool load_themes(const std::string& path);

  std::string to_user_json() const;
  // What the front end reads: the same with the diagnostics and all colours.
  std::string to_runtime_json() const;

  // Whether a space goes between English words.
  bool english_spaced() const;
};

// Each switch key is allowed, and no two of them nor `activate_ime` are the same.
bool switch_keys_valid(const Config& config);
// Puts the switch keys and the actions of the modifier keys back to the defaults.
void reset_switch_keys(Config& config);

// For a value that is not published yet. Nothing happens when either is null.
void apply_skin_to_config(Config* config, std::shared_ptr<const SkinPackage> skin);

}  // namespace mivora
