#pragma once

// One typing session. Each key becomes an edit, a choice, a page, a change of
// mode or a commit; the session layer reads the context afterwards.
//
// The session's lock is held around every call. The Engine shares its runtime
// state with all other sessions and never changes it. One source file for each
// task: setup.cpp, key_road.cpp, mode_keys.cpp, expanded_keys.cpp,
// punctuation.cpp, english_keys.cpp, commit.cpp and context_memory.cpp here, and everything that
// makes pages in engine/pages/.

#include <chrono>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/candidates/query_budget.h"
#include "engine/config/input_mode.h"
#include "engine/config/model_providers.h"
#include "engine/input/ascii_composer.h"
#include "engine/input/context.h"
#include "engine/input/output_options.h"
#include "engine/input/processor.h"
#include "engine/input/runtime_state.h"
#include "engine/lexicon/candidate_preference.h"
#include "engine/pages/expanded_panel.h"
#include "engine/pages/followers.h"
#include "engine/pages/plugin_ranking.h"
#include "formats/key_event.h"
#include "formats/keyboard_shortcut.h"
#include "platform/query_trace.h"

namespace mivora {

struct ContinuationWork;
struct EnglishLaneEntries;
struct EnglishWord;
struct PageAssembly;
class FuzzyPinyin;
struct PunctEntry;
struct QueryScratch;
struct SymbolCategory;
class PagingAdmission;
struct ExtensionRange;

using ExactSpelling = std::function<bool(const Candidate&)>;

enum class VoiceRequest : int32_t { none = 0, toggle = 1, finish = 2, cancel = 3 };

// What the last commit taught, so that a Backspace right after it can take it back.
struct CommitLearningSession {
  std::vector<std::pair<std::shared_ptr<Dict>, CandidatePreferenceReceipt>> receipts;
  std::string typo_key;
  bool active = false;
};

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
  static CompositionScheme scheme_for_mode(InputMode mode);
  const PinyinResourceSet* active_pinyin_resources() const;
  std::shared_ptr<const PinyinResourceSet> active_pinyin_resources_ptr() const;
  std::string composition_reading() const;
  void finalize();  // needs `initialize` before the next key

  // Modes
  void switch_mode(InputMode mode);
  void set_pinyin_style(PinyinStyle style);
  void set_sentence_composition_enabled(bool enabled);
  void set_voice_key_from_client(bool client);
  void clear_query_cache();
  const MethodTraits& pinyin_method() const;

  // Keys (key_road.cpp)
  ProcessResult process_key(const KeyEvent& key);
  ProcessResult process_key(const KeyEvent& key, const OutputOptions& options, int visible_count);
  bool words_spaced() const;
  bool learning_number_keys() const;
  bool learning_number_keys_swapped() const;

  // Choosing and committing (commit.cpp)
  bool select_candidate(int index);
  ProcessResult commit_translation(int index, const std::string& text, bool spaced_language);
  std::optional<CandidateEntry> candidate_at(int index);
  void revoke_last_commit_learning();
  CommitText take_commit_text_with_source();
  std::string get_commit_text();
  CommitText commit_composition_with_source();
  std::string commit_raw_composition();
  void clear();
  void clear_composition();
  std::string typed_aux_code() const;
  size_t typed_aux_input_bytes() const;
  std::vector<std::string> shown_hints(const std::vector<CandidateEntry>& entries) const;
  Context& context() { return context_; }
  const Context& context() const { return context_; }

  // Pages
  TranslationResult translate_composition(const CompositionState& state, int page, int offset,
                                          const QueryDeadline& deadline, int pool_limit,
                                          int pool_hint, bool partial_extra);
  TranslationResult translate_current_composition(const QueryDeadline& deadline);
  bool turn_to_next_page(const QueryDeadline& deadline);
  std::vector<CandidateEntry> read_candidates(int start, int count, bool* ended = nullptr);
  std::vector<CandidateEntry> peek_candidates(int start, int count);
  bool select_global(int index);
  bool expanded_panel_action(ExpandedPanelAction action, int visible_count);
  ExpandedCandidateView expanded_candidate_view() const;
  bool expanded_panel_current() const;

  // What the models may know of the text before the caret (context_memory.cpp)
  void set_private_input(bool on);
  void set_text_before_caret(const std::string& text);
  void clear_vexa_context();
  void remember_commit(const std::string& text);
  std::string vexa_context(int characters) const;
  std::string vexa_context(const CompositionState& state) const;
  std::string continuation_key(const CompositionState& state) const;
  std::string continuation_key() const;
  bool refresh_continuation(const std::string& key);

  // On a temporary engine: the settings application's search
  CandidatePage translate_for_search(const std::string& reading, int count);
  bool record_search_result(const std::string& reading, const std::string& text);

  const std::shared_ptr<const EngineRuntimeState>& runtime_state() const { return runtime_state_; }
  InputMode input_mode() const { return input_mode_; }
  PinyinStyle pinyin_style() const { return pinyin_style_; }
  AsciiComposer& ascii_composer() { return ascii_composer_; }
  const AsciiComposer& ascii_composer() const { return ascii_composer_; }

  // Set by the session layer.
  plugin::Ranking* rank_plugin = nullptr;  // null while the session may not use plugins
  plugin::Ranking* compose_plugin = nullptr;
  bool partial_capability = false;  // the client takes candidates for a mere prefix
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
  PluginPageMemory rank_page_memory;
  PluginPageMemory compose_page_memory;
  std::shared_ptr<ContinuationWork> continuation_work;
  std::string continuation_key_text;  // the composition that work belongs to
  QueryTrace trace;

 private:
  struct Held;      // a composition that outlives a change of the runtime state
  struct KeyPress;  // one key on its way through the key road

  // setup.cpp
  void init_per_session(const Config& config);
  std::optional<Held> hold_composition() const;
  void replace_runtime_state(std::shared_ptr<const EngineRuntimeState> state,
                             std::optional<Held> held, bool keep_choices);
  void restore_composition(Held held, bool same_pipeline);
  void start_english(const std::string& input, size_t cursor);
  void reset_composition_state();
  bool symbol_input_enabled(const OutputOptions& options) const;
  const Config* config() const { return runtime_state_ ? &runtime_state_->config : nullptr; }
  bool typing_shuangpin() const;
  const MethodTraits& method_traits_for(CompositionScheme scheme) const;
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
  char uv_mode_trigger(const KeyEvent& key, const OutputOptions& options) const;

  // mode_keys.cpp: the last step, for the processor of the mode
  ProcessResult process_mode_key(KeyPress& press);
  Step type_code_key(KeyPress& press);
  static bool is_main_candidate_command(const KeyEvent& key, const Context& context);
  ProcessResult type_into_composition(char c, bool literal, const OutputOptions& options);
  Step type_fifth_wubi_key(KeyPress& press);
  ProcessResult run_processor(KeyPress& press);
  ProcessResult translate_after_key(KeyPress& press);
  void translate_again(const QueryDeadline& deadline);
  bool translate_next_page(KeyPress& press);
  void note_translation(const KeyPress& press, int64_t microseconds);

  // expanded_keys.cpp
  bool expand_allowed() const;
  Step handle_expanded_key(const KeyEvent& key);
  ProcessResult choose_expanded(int index);

  // commit.cpp
  bool dispatch_candidate_selection(int index, const QueryDeadline& deadline);
  static CandidatePick pick_of(const std::vector<CandidateEntry>& block, int index);
  bool finalize_selection(const CandidateEntry& entry);
  void apply_commit_learning_plan();
  std::string english_auto_space() const;
  bool aux_data_ready() const;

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
  ProcessResult edit_english_word(const KeyEvent& key, const OutputOptions& options);
  ProcessResult choose_english_word(const std::string& word, const std::string& behind);
  void learn_english_commit(const std::string& typed, const std::string& text);
  void refresh_english_candidates();

  // context_memory.cpp
  std::string live_vexa_history() const;

  // engine/pages/: the stages of a first page
  void choose_stages(PageAssembly& work);
  void run_model_stages(PageAssembly& work);
  void add_first_page_extras(PageAssembly& work);
  void place_extras_by_aux(PageAssembly& work, std::vector<SlotRequest> requests,
                           std::optional<EnglishLaneEntries> lane);
  bool rank_plugin_active() const;
  bool stage_active(ModelScenario scenario, bool plugin, CompositionScheme scheme) const;
  ProviderInfo stage_info(ModelScenario scenario, bool plugin) const;
  ProviderInfo serving_provider(ModelScenario scenario, CompositionScheme scheme) const;
  std::shared_ptr<const PluginRankQuery> make_plugin_query(const CompositionState& state,
                                                           const TranslationResult& page,
                                                           const std::vector<size_t>& indices,
                                                           ContextRole role) const;
  bool page_plugin_applied() const;
  void compose_with_plugin(const CompositionState& state, TranslationResult& page,
                           const ExactSpelling& exact, const AuxConstraint* aux);
  void rank_with_plugin(const CompositionState& state, TranslationResult& page,
                        const ExactSpelling& exact);
  bool rank_english_with_plugin(const CompositionState& state, const std::string& typed,
                                std::vector<EnglishWord>& words);

  // engine/pages/: literal letters, special modes, slots
  TranslationResult translate_literal_letters(const CompositionState& state, int page, int offset,
                                              const QueryDeadline& deadline, int pool_limit,
                                              int pool_hint, bool partial_extra);
  void append_literal_letters(SpacedText& out, CompositionScheme scheme, std::string_view letters,
                              const QueryDeadline& deadline);
  std::optional<FuzzyPinyin> fuzzy_pinyin(CompositionScheme scheme) const;
  ExactSpelling exact_spelling(const std::string& input) const;
  TranslationResult translate_uv_mode(const std::string& input, int page, int offset);
  const std::vector<CandidateEntry>& uv_mode_entries(const std::string& input);
  std::vector<CandidateEntry> letter_words_spelled_in_full(const std::string& input, int limit);
  std::vector<SymbolCategory> time_symbol_categories(const std::string& input);
  bool english_candidate(const std::string& input, const TranslationResult& page,
                         CandidateEntry* entry, int32_t* position);
  void follow_english_navigation();
  ProcessResult commit_english(std::string text);
  TranslationResult english_page(int offset, int page) const;
  std::vector<SlotRequest> phrase_requests(const std::string& input, bool builtin_allowed);
  const std::tm& phrase_time(const std::string& input);
  void add_emoji_candidates(int limit, TranslationResult& result, int marked);
  std::optional<CandidateEntry> sentence_prefix_entry(const std::string& input,
                                                      const CandidateEntry& sentence) const;

  // engine/pages/: later pages
  TranslationResult translate_later_page(const QueryDeadline& deadline, int shown, int next_offset);
  bool paging_later_segments() const;
  bool paging_aux_state() const;
  PagingKey paging_key(int shown) const;
  bool paging_state_current(int shown, int offset) const;
  bool start_paging_pool(const QueryDeadline& deadline, int shown, int offset);
  bool grow_paging_pool(const QueryDeadline& deadline);
  std::optional<TranslationResult> build_paging_pool(const QueryDeadline& deadline, int limit,
                                                     unsigned extra);
  void commit_paging_pool(const TranslationResult& build, int limit, unsigned extra);
  bool read_later_candidates(int start, size_t wanted, std::vector<CandidateEntry>& found);
  FollowerSource followers_of(std::unordered_set<std::string>& texts) const;
  void lay_out_paging_followers(int shown, int page_size);
  void set_paging_tail_aside(WordTail words, const ExtensionRange& extensions);
  int32_t count_paging_tail() const;
  void read_paging_tail();
  std::vector<CandidateEntry> arrange_long_pinyin_pages(std::vector<CandidateEntry> pool,
                                                        const std::string& input, size_t caret,
                                                        const TranslationResult& first_page,
                                                        int shown,
                                                        PagingAdmission& admission) const;
  void fill_short_long_pinyin_page(const CompositionState& state, const QueryDeadline& deadline,
                                   const std::unordered_set<std::string>& moved_back,
                                   TranslationResult& page);

  // engine/pages/: chosen candidates
  bool dispatch_entry_selection(const CandidateEntry& entry, const CandidatePick& pick,
                                const QueryDeadline& deadline);
  bool replace_active_input(const ReplaceActiveInputAction& action, const QueryDeadline& deadline);
  bool adopt_composition(CompositionState&& state, const QueryDeadline& deadline);

  // engine/pages/: the expanded grid
  bool can_expand() const;
  bool open_expanded_panel();
  void drop_stale_expanded_panel();
  void fill_expanded_cells(int row);
  void show_expanded_row(int row);
  bool highlight_expanded(int index, const ExpandedPanelState& previous);
  bool move_expanded_row(int row);
  bool step_expanded_highlight(int delta);
  bool select_grid_candidate(int index);

  std::shared_ptr<const EngineRuntimeState> runtime_state_;
  std::unique_ptr<IProcessor> processor_;
  std::unique_ptr<ITranslator> translator_;
  std::unique_ptr<QueryScratch> scratch_;  // emptied before every first page
  Context context_;
  AsciiComposer ascii_composer_;
  InputMode input_mode_ = InputMode::pinyin;
  PinyinStyle pinyin_style_ = PinyinStyle::full;
  bool sentence_composition_ = true;
  bool client_handles_voice_key_ = false;

  KeyboardShortcut english_style_key_;
  KeyboardShortcut ascii_toggle_key_;
  KeyboardShortcut punct_toggle_key_;
  KeyboardShortcut shape_toggle_key_;
  KeyboardShortcut voice_input_key_;

  CommitLearningSession commit_learning_;
  uint32_t held_command_key_ = 0;      // its repeats are swallowed
  uint32_t swallowed_repeat_key_ = 0;  // Backspace or Delete after it emptied the composition
  bool redispatching_number_key_ = false;
  std::optional<CandidateEntry> expanded_pick_;  // carried through one key

  bool english_active_ = false;  // a word is being typed in ASCII mode
  std::vector<CandidateEntry> english_entries_;
  std::vector<std::string> english_words_;

  std::string uv_input_;  // what uv_entries_ were built for
  std::vector<CandidateEntry> uv_entries_;
  std::string phrase_time_input_;
  std::tm phrase_time_{};
  bool in_literal_pass_ = false;

  bool private_input_ = false;
  bool skip_next_remember_ = false;
  std::string context_text_;  // at most 1280 characters before the caret
  bool context_from_client_ = false;
  std::chrono::steady_clock::time_point context_stamp_{};

  const QueryBudget search_budget_;
  uint32_t pool_builds_ = 0;  // by this key, for the trace
};

}  // namespace mivora
