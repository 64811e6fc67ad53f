#pragma once

// The keys of the settings document that are read and written as they stand:
// one member of the record each, a bool, int, double or string. The reader adds
// the limits, and both sides the keys that need more than copying.

namespace mivora {

// Calls visit(section, key, member) for each; the section is null at the top
// level. `Record` is Config or const Config.
template <class Record, class Visit>
void visit_settings_keys(Record& config, Visit&& visit) {
  visit("engine", "page_size", config.page_size);
  visit("engine", "wubi_auto_commit", config.wubi_auto_commit);
  visit("engine", "auto_space", config.auto_space);
  visit("engine", "emoji_candidates", config.emoji_candidates);
  visit("engine", "slash_symbols", config.slash_symbols);
  visit("engine", "wubi_commit_first_on_fifth_key", config.wubi_commit_first_on_fifth_key);
  visit("engine", "wubi_restart_on_fifth_after_miss", config.wubi_restart_on_fifth_after_miss);
  visit("engine", "wubi_code_hint", config.wubi_code_hint);
  visit("engine", "candidate_learning", config.candidate_learning);
  visit("engine", "fuzzy_pinyin", config.fuzzy_pinyin);
  visit("engine", "typo_composer_weight", config.typo_composer_weight);

  auto& vexa = config.vexa;
  visit("vexa", "enable", vexa.enable);
  visit("vexa", "model_dir", vexa.model_dir);
  visit("vexa", "onnx", vexa.onnx);
  visit("vexa", "min_candidates", vexa.min_candidates);
  visit("vexa", "exact_pinyin_first", vexa.exact_pinyin_first);
  visit("vexa", "max_candidates", vexa.max_candidates);
  visit("vexa", "rank_prior_weight", vexa.rank_prior_weight);
  visit("vexa", "english_rank_prior_weight", vexa.english_rank_prior_weight);
  visit("vexa", "sentence_score_weight", vexa.sentence_score_weight);
  visit("vexa", "sentence_min_chars", vexa.sentence_min_chars);
  visit("vexa", "context_memory_seconds", vexa.context_memory_seconds);
  visit("vexa", "threads", vexa.threads);
  visit("vexa", "cache", vexa.cache);
  visit("vexa", "context_cache", vexa.context_cache);
  visit("vexa", "next_words", vexa.next_words);
  visit("vexa", "next_min_probability", vexa.next_min_probability);
  visit("vexa", "next_relative_probability", vexa.next_relative_probability);
  visit("vexa", "next_ngram_weight", vexa.next_ngram_weight);
  visit("vexa", "next_ngram_pool", vexa.next_ngram_pool);
  visit("vexa", "next_marks_per_page", vexa.next_marks_per_page);
  visit("vexa", "next_beam", vexa.next_beam);
  visit("vexa", "next_min_chars", vexa.next_min_chars);
  visit("vexa", "next_max_chars", vexa.next_max_chars);
  visit("vexa", "english", vexa.english);
  visit("vexa", "english_freq_weight", vexa.english_freq_weight);
  visit("vexa", "english_correction_weight", vexa.english_correction_weight);
  visit("vexa", "continuation", vexa.continuation);
  visit("vexa", "continuation_weight", vexa.continuation_weight);
  visit("vexa", "continuation_min_syllables", vexa.continuation_min_syllables);
  visit("vexa", "decoder_beam", vexa.decoder_beam);
  visit("vexa", "decoder_weight", vexa.decoder_weight);
  visit("vexa", "decoder_cache", vexa.decoder_cache);
  visit("vexa", "continuation_paths", vexa.continuation_paths);
  visit("vexa", "continuation_delay_ms", vexa.continuation_delay_ms);
  visit("vexa", "continuation_rerank", vexa.continuation_rerank);
  visit("vexa", "ngram", vexa.ngram);
  visit("vexa", "ngram_weight", vexa.ngram_weight);
  visit("vexa", "ngram_without_context", vexa.ngram_without_context);
  visit("vexa", "model_sentences", vexa.model_sentences);
  visit("vexa", "model_sentence_ngram_weight", vexa.model_sentence_ngram_weight);
  visit("vexa", "model_sentence_margin", vexa.model_sentence_margin);
  visit("vexa", "compose_lm_weight", vexa.compose_lm_weight);
  visit("vexa", "compose_beam", vexa.compose_beam);
  visit("vexa", "compose_sentences", vexa.compose_sentences);

  visit("phrases", "enable", config.phrases_enable);
  visit("phrases", "builtin_date", config.builtin_date);
  visit("phrases", "builtin_time", config.builtin_time);
  visit("phrases", "builtin_week", config.builtin_week);

  auto& advanced = config.advanced;
  visit("advanced", "u_mode", advanced.u_mode);
  visit("advanced", "v_mode", advanced.v_mode);
  visit("advanced", "aux_code", advanced.aux_code);
  visit("advanced", "aux_code_scheme", advanced.aux_code_scheme);
  visit("advanced", "aux_code_key", advanced.aux_code_key);
  visit("advanced", "aux_code_match", advanced.aux_code_match);
  visit("advanced", "aux_code_show", advanced.aux_code_show);
  visit("advanced", "later_page_segments", advanced.later_page_segments);

  visit("punctuation", "auto_pair", config.auto_pair);

  auto& english = config.english;
  visit("english", "mixed_in_chinese", english.mixed_in_chinese);
  visit("english", "min_input", english.min_input);
  visit("english", "position_in_pinyin", english.position_in_pinyin);
  visit("english", "mixed_in_sentence", english.mixed_in_sentence);
  visit("english", "completion_in_ascii", english.completion_in_ascii);
  visit("english", "word_mode", english.word_mode);
  visit("english", "min_score", english.min_score);
  visit("english", "correction", english.correction);
  visit("english", "correction_count", english.correction_count);

  visit("style", "font_face", config.font_face);
  visit("style", "font_point", config.font_point);
  visit("style", "layout", config.style_layout);
  visit("style", "expand_on_down", config.expand_on_down);
  visit("style", "render_backend", config.render_backend);
  visit("style", "candidate_backdrop", config.candidate_backdrop);
  visit("style", "preedit_type", config.preedit_type);
  visit("style", "pinyin_in_candidates", config.pinyin_in_candidates);

  visit("layout", "min_width", config.min_width);
  visit("layout", "max_width", config.max_width);
  visit("layout", "max_height", config.max_height);
  visit("layout", "margin_x", config.margin_x);
  visit("layout", "margin_y", config.margin_y);
  visit("layout", "spacing", config.spacing);
  visit("layout", "candidate_spacing", config.candidate_spacing);
  visit("layout", "row_spacing", config.row_spacing);
  visit("layout", "hilite_spacing", config.hilite_spacing);
  visit("layout", "hilite_padding_x", config.hilite_padding_x);
  visit("layout", "hilite_padding_y", config.hilite_padding_y);
  visit("layout", "round_corner", config.round_corner);
  visit("layout", "round_corner_ex", config.round_corner_ex);
  visit("layout", "label_font_point", config.label_font_point);
  visit("layout", "border_width", config.border_width);
  visit("layout", "preedit_confirmed_gap", config.preedit_confirmed_gap);
  visit("layout", "preedit_boundary_gap", config.preedit_boundary_gap);

  visit(nullptr, "theme", config.theme);
  visit(nullptr, "theme_follow_system", config.theme_follow_system);
  visit(nullptr, "skin", config.skin);
  visit(nullptr, "skin_light", config.skin_light);
  visit(nullptr, "skin_dark", config.skin_dark);

  auto& plugins = config.plugins;
  visit("plugins", "enable", plugins.enable);
  visit("plugins", "next", plugins.next);
  visit("plugins", "rank", plugins.rank);
  visit("plugins", "compose", plugins.compose);
  visit("plugins", "translate", plugins.translate);
  visit("plugins", "voice", plugins.voice);
  visit("plugins", "translate_paused", plugins.translate_paused);
  visit("plugins", "voice_paused", plugins.voice_paused);
  visit("plugins", "generation", plugins.generation);

  visit("ui", "language", config.ui_language);
  visit("ui", "settings_theme", config.settings_theme);

  visit("privacy", "experience_program", config.experience_program);
  visit("privacy", "collect_input", config.collect_input);
  visit("update", "notify", config.notify);
  visit("startup", "autostart", config.autostart);

  visit("learning", "chinese_target", config.chinese_target);
  visit("learning", "english_target", config.english_target);
  visit("learning", "translator", config.translator);
  visit("learning", "translator_device", config.translator_device);
  visit("learning", "translator_idle_seconds", config.translator_idle_seconds);
  visit("learning", "translator_min_gpu_memory_mb", config.translator_min_gpu_memory_mb);
  visit("learning", "translator_pos_min_probability", config.translator_pos_min_probability);
  visit("learning", "translator_pos_max_labels", config.translator_pos_max_labels);
  visit("learning", "digits_type_translation", config.digits_type_translation);

  visit("voice", "enable", config.voice_enable);
  visit("voice", "model", config.model);
  visit("voice", "device", config.device);
  visit("voice", "language", config.voice_language);
  visit("voice", "itn", config.itn);
  visit("voice", "max_seconds", config.max_seconds);
  visit("voice", "key_mode", config.key_mode);
  visit("voice", "auto_stop_ms", config.auto_stop_ms);
  visit("voice", "min_gpu_memory_mb", config.min_gpu_memory_mb);

  visit("shortcuts", "hold_ms", config.hold_ms);
}

}  // namespace mivora
