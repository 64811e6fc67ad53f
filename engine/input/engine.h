#pragma once

// One typing session. Each key becomes an edit, a choice, a page, a change of mode or a
// commit; the session layer reads the context afterwards.
//
// The engine keeps the road of a key and asks others for what it needs on the way: pages
// (engine/pages/), what is typed (engine/composition/), what a commit taught
// (commit_learning.h). One source file here for each part of the road: key_road.cpp
// begins it, setup.cpp says what the engine is made of.
//
// The session's lock is held around every call. The engine shares its runtime state with
// all other sessions and never changes it.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/candidates/query_budget.h"
#include "engine/config/input_mode.h"
#include "engine/input/ascii_composer.h"
#include "engine/input/commit_learning.h"
#include "engine/input/output_options.h"
#include "engine/input/processor.h"
#include "engine/pages/context.h"
#include "engine/pages/later_pages.h"
#include "engine/pages/page_maker.h"
#include "engine/pages/plugin_stages.h"
#include "engine/pages/runtime_state.h"
#include "engine/pages/shape_code_hints.h"
#include "engine/pages/text_memory.h"
#include "engine/pages/typed_english_word.h"
#include "engine/pages/typing_setup.h"
#include "formats/key_event.h"
#include "formats/keyboard_shortcut.h"
#include "platform/query_trace.h"

namespace mivora {

struct PunctEntry;

enum class VoiceRequest : int32_t { none = 0, toggle = 1, finish = 2, cancel = 3 };

class Engine {
 public:
  Engine();
  ~Engine();
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;

  // Set-up and shared state (setup.cpp)
  bool initialize(std::shared_ptr<const EngineRuntimeState> state);
  bool initialize(const std::string& dictionary_path, const std::string& settings_path);
  static std::string derive_spellings_path(const std::string& dictionary_path);
  bool apply_runtime_state(std::shared_ptr<const EngineRuntimeState> state);
  bool apply_runtime_state(std::shared_ptr<const EngineRuntimeState> state, bool keep_composition);
  void rebuild_pipeline(InputMode mode, bool force);
  void finalize();  // needs `initialize` before the next key

  // Modes
  void switch_mode(InputMode mode);
  void set_pinyin_style(PinyinStyle style);
  void set_sentence_composition_enabled(bool enabled);
  void set_voice_key_from_client(bool client);
  void set_partial_capability(bool on) { setup_.partial_capability = on; }
  InputMode input_mode() const { return setup_.input_mode; }
  const PinyinResourceSet* active_pinyin_resources() const { return setup_.pinyin().get(); }
  AsciiComposer& ascii_composer() { return ascii_composer_; }
  const AsciiComposer& ascii_composer() const { return ascii_composer_; }

  // Keys (key_road.cpp)
  ProcessResult process_key(const KeyEvent& key);
  ProcessResult process_key(const KeyEvent& key, const OutputOptions& options, int visible_count);

  // Choosing (choice.cpp, expanded_grid_keys.cpp). Indexes count within the page, or with
  // `global` in the name from the first candidate of all pages.
  bool select_candidate(int index);
  bool select_global(int index);
  std::optional<CandidateEntry> candidate_at(int global_index);
  ProcessResult commit_translation(int global_index, const std::string& text, bool spaced_language);
  bool expanded_panel_action(ExpandedPanelAction action, int visible_count);
  ExpandedCandidateView expanded_candidate_view() const;

  // Committing (commit.cpp)
  CommitText take_commit_text_with_source();
  std::string get_commit_text();
  CommitText commit_composition_with_source();
  std::string commit_raw_composition();
  void revoke_last_commit_learning() { commit_learning_.revoke(setup_); }
  void clear();
  void clear_composition();
  void release_memory();  // that a new key makes again

  // Pages (page_turns.cpp)
  bool turn_to_next_page(const QueryDeadline& deadline);
  std::vector<CandidateEntry> read_candidates(int start, int count, bool* ended = nullptr);
  bool refresh_continuation(const std::string& key);
  void clear_query_cache();

  // What is typed and shown
  Context& context() { return context_; }
  const Context& context() const { return context_; }
  std::vector<std::string> shown_hints(const std::vector<CandidateEntry>& entries) const {
    return mivora::shown_hints(setup_, context_.composition, entries);
  }
  std::string typed_aux_code() const {
    return mivora::typed_aux_code(setup_, context_.composition);
  }
  size_t typed_aux_input_bytes() const {
    return context_.composition.aux_active ? 0 : typed_aux_code().size();
  }

  // What the models may know of the text before the caret
  void set_private_input(bool on);
  void set_text_before_caret(const std::string& text) { memory_.set_text_before_caret(text); }
  void clear_vexa_context() { memory_.clear(); }
  void remember_commit(const std::string& text);
  std::string vexa_context(int characters) const { return memory_.vexa_context(characters); }
  std::string continuation_key() const {
    return composing() ? memory_.continuation_key(context_.composition) : std::string();
  }

  // On a temporary engine: search outside any text field (search.cpp)
  CandidatePage translate_for_search(const std::string& reading, int count);
  bool record_search_result(const std::string& reading, const std::string& text);

  // What plugins are asked, and work that models leave for the background.
  PluginStages& plugins() { return plugins_; }
  PageMaker& pages() { return pages_; }

  // Set by the session layer.
  bool expand_on_down_allowed = false;
  bool voice_capture_active = false;
  bool english_word_mode = true;
  bool trace_enabled = true;
  int32_t query_deadline_ms = 500;  // 0: none

  // Left for the session layer after a key; it takes and clears them.
  VoiceRequest voice_request = VoiceRequest::none;
  int32_t caret_shift = 0;  // UTF-16 units, after an auto-paired commit
  std::optional<int32_t> pending_translation_index;
  std::optional<CandidatePick> pending_pick;
  QueryTrace trace;

 private:
  struct Held;      // a composition that outlives a change of the runtime state
  struct KeyPress;  // one key on its way through the key road

  // setup.cpp
  void init_per_session(const Config& config);
  std::string composition_reading() const;
  std::optional<Held> hold_composition() const;
  void replace_runtime_state(std::shared_ptr<const EngineRuntimeState> state,
                             std::optional<Held> held, bool keep_choices);
  void restore_composition(Held held, bool same_pipeline);
  void reset_composition_state();
  const Config* config() const { return setup_.config(); }
  QueryDeadline key_deadline() const;
  bool composing() const { return context_.composition.is_composing(); }

  // key_road.cpp: the steps of one key, in this order. A step that ends the key
  // returns its result.
  using Step = std::optional<ProcessResult>;
  ProcessResult process_key_event(const KeyEvent& key, const OutputOptions& options,
                                  int visible_count);
  ProcessResult run_key_road(KeyPress& press, int visible_count);
  Step swallow_repeat(const KeyEvent& key);
  Step process_voice_key(const KeyEvent& key);
  void refresh_key_state(KeyPress& press, int visible_count);
  Step process_switch_keys(KeyPress& press);
  Step process_voice_capture(const KeyEvent& key);
  void update_learning_receipt(const KeyEvent& key);
  Step process_shortcuts(const KeyPress& press);
  Step process_number_command(const KeyPress& press, int visible_count);
  Step process_direct_keys(const KeyPress& press);
  Step process_return(const KeyEvent& key);
  Step start_uv_mode(const KeyPress& press);
  Step process_inline_ascii(const KeyPress& press);
  Step process_caps_lock_letter(const KeyEvent& key);
  Step process_ascii_mode(const KeyPress& press);
  ProcessResult request_voice_input();
  ProcessResult commit_direct(std::string text);
  ProcessResult commit_mark_or_reject(const KeyPress& press);
  void show_as_typed();
  bool words_spaced() const;
  bool learning_number_keys() const;
  bool learning_number_keys_swapped() const;
  char uv_mode_trigger(const KeyEvent& key, const OutputOptions& options) const;

  // mode_keys.cpp: the last step, for the processor of the mode
  ProcessResult process_mode_key(KeyPress& press);
  Step type_code_key(KeyPress& press);
  static bool is_main_candidate_command(const KeyEvent& key, const Context& context);
  ProcessResult type_into_composition(char c, bool literal, const OutputOptions& options);
  Step type_fifth_wubi_key(KeyPress& press);
  bool symbol_input_enabled(const OutputOptions& options) const;
  ProcessResult run_processor(KeyPress& press);
  ProcessResult translate_after_key(KeyPress& press);
  void note_translation(const KeyPress& press, int64_t microseconds);

  // expanded_grid_keys.cpp
  bool expand_allowed() const;
  bool can_expand() const;
  ExpandedGrid::Page grid_page(int shown) const;
  bool expanded_panel_current() const;
  ExpandedGrid::Reader grid_reader();
  bool open_expanded_panel();
  bool follow_grid(bool moved);
  Step handle_expanded_key(const KeyEvent& key);
  ProcessResult choose_expanded(int index);
  bool select_grid_candidate(int index);

  // choice.cpp
  static CandidatePick pick_of(const std::vector<CandidateEntry>& block, int index);
  bool dispatch_candidate_selection(int index, const QueryDeadline& deadline);
  bool dispatch_entry_selection(const CandidateEntry& entry, const CandidatePick& pick,
                                const QueryDeadline& deadline);
  bool finalize_selection(const CandidateEntry& entry);
  bool replace_active_input(const ReplaceActiveInputAction& action, const QueryDeadline& deadline);
  bool adopt_composition(CompositionState&& state, const QueryDeadline& deadline);

  // commit.cpp
  void apply_commit_learning_plan();

  // punctuation.cpp
  bool handle_punctuation(const KeyEvent& key, const OutputOptions& options);
  bool handle_full_shape(const KeyEvent& key, const OutputOptions& options);
  void commit_with_punctuation(const std::string& text);
  std::string punctuation_text(const PunctEntry& entry, char key, bool advance);
  std::string key_value(char c, const OutputOptions& options, bool advance);
  bool commit_key_auto_pair(char c, const OutputOptions& options);
  bool commit_auto_pair(const std::string& text, const std::string& closing,
                        const OutputOptions& options);
  bool type_english_auto_pair(const KeyEvent& key, const OutputOptions& options);

  // english_keys.cpp: words typed in ASCII mode
  Step process_english_key(const KeyEvent& key, const OutputOptions& options);
  void start_english(const std::string& input, size_t cursor);
  ProcessResult edit_english_word(const KeyEvent& key, const OutputOptions& options);
  ProcessResult choose_english_word(const std::string& word, const std::string& behind);
  std::string english_auto_space() const;
  void offer_english_words();
  void follow_english_navigation();

  // page_turns.cpp
  TranslationResult translate_composition(const CompositionState& state, PageRequest request);
  TranslationResult translate_current_composition(const QueryDeadline& deadline);
  void translate_again(const QueryDeadline& deadline);
  bool translate_next_page(KeyPress& press);

  TypingSetup setup_;
  Context context_;
  TextMemory memory_{setup_};
  PluginStages plugins_{setup_, memory_};
  PageMaker pages_{setup_, memory_, plugins_};
  LaterPages later_pages_{setup_, context_, pages_};
  TypedEnglishWord english_word_{setup_, memory_, plugins_};
  CommitLearning commit_learning_;
  AsciiComposer ascii_composer_;
  std::unique_ptr<IProcessor> processor_;  // of the input mode
  bool sentence_composition_ = true;
  bool client_handles_voice_key_ = false;

  KeyboardShortcut english_style_key_;
  KeyboardShortcut ascii_toggle_key_;
  KeyboardShortcut punct_toggle_key_;
  KeyboardShortcut shape_toggle_key_;
  KeyboardShortcut voice_input_key_;

  uint32_t held_command_key_ = 0;      // its repeats are swallowed
  uint32_t swallowed_repeat_key_ = 0;  // Backspace or Delete after it emptied the composition
  bool redispatching_number_key_ = false;
  std::optional<CandidateEntry> expanded_pick_;  // carried through one key
};

}  // namespace mivora
