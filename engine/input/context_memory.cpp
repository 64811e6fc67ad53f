// The text before the caret, as far as models and plugins may know it, and what
// comes back from their work in the background.

#include <algorithm>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "engine/config/config.h"
#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/translate/query_scratch.h"
#include "platform/characters.h"

namespace mivora {
namespace {

// The kept limits lie above those of the tail, so a cut leaves room: after one to 1024 characters,
// 256 more fit before the next.
constexpr size_t kMostCharacters = 1280;  // kept
constexpr size_t kMostBytes = 5120;
constexpr size_t kTailCharacters = 1024;  // left by a cut
constexpr size_t kTailBytes = 4096;

// In UTF-8 the bytes after the first one of a character have the form 10xxxxxx, so whatever
// differs starts a character.
bool starts_character(char byte) { return (byte & 0xC0) != 0x80; }

size_t characters_in(const std::string& text) {
  return std::count_if(text.begin(), text.end(), starts_character);
}

std::string history_tail(const std::string& text) {
  std::string tail(last_characters(text, kTailCharacters));
  if (tail.size() <= kTailBytes) return tail;
  size_t start = tail.size() - kTailBytes;
  // A cut by bytes may land inside a character. At most three bytes follow a first one, so three
  // steps forward reach the next start.
  for (int i = 0; i < 3 && !starts_character(tail[start]); ++i) ++start;
  return tail.substr(start);
}

bool fits(const std::string& text) {
  return text.size() <= kMostBytes && characters_in(text) <= kMostCharacters;
}

void append_bounded(std::string* memory, const std::string& text) {
  // A text too long by itself pushes out everything older, so the old memory is not even joined to
  // it.
  if (!fits(text)) {
    *memory = history_tail(text);
    return;
  }
  *memory += text;
  // With 1200 characters kept and 100 added the sum is 1300, over the limit, and the last 1024 at
  // most remain.
  if (!fits(*memory)) *memory = history_tail(*memory);
}

}  // namespace

void Engine::set_private_input(bool on) {
  private_input_ = on;
  if (!on) return;
  // The memories of the rank and compose pages go too, not just the text itself.
  clear_vexa_context();
  rank_page_memory = {};
  compose_page_memory = {};
}

void Engine::set_text_before_caret(const std::string& text) {
  // Comes before the private check, so old text is gone in either case; the client's text replaces
  // the memory and is not added to it.
  clear_vexa_context();
  if (private_input_) return;
  append_bounded(&context_text_, text);
  // Text from the client does not go stale in live_vexa_history.
  context_from_client_ = true;
  context_stamp_ = std::chrono::steady_clock::now();
}

void Engine::clear_vexa_context() {
  context_text_.clear();
  context_from_client_ = false;
}

void Engine::remember_commit(const std::string& text) {
  context_.note_commit(text);
  // The exchange stands first so that this commit uses the flag up even when it is private or
  // empty; behind the other tests, the flag could hit a later commit.
  if (std::exchange(skip_next_remember_, false) || private_input_ || text.empty()) return;
  // Stale history is dropped before the new text joins it; the fresh stamp below would otherwise
  // bring it back to life.
  context_text_ = live_vexa_history();
  append_bounded(&context_text_, text);
  context_stamp_ = std::chrono::steady_clock::now();
}

// What the session itself committed is forgotten after a while: the caret may
// stand anywhere by then.
std::string Engine::live_vexa_history() const {
  const int seconds = runtime_state_ ? runtime_state_->config.vexa.context_memory_seconds : 0;
  // A limit of 0, or no runtime state, means that nothing expires. With 60 seconds, text stamped
  // 61 seconds ago is gone.
  const bool stale =
      !context_from_client_ && seconds > 0 &&
      std::chrono::steady_clock::now() - context_stamp_ > std::chrono::seconds(seconds);
  return stale ? std::string() : context_text_;
}

std::string Engine::vexa_context(int characters) const {
  const std::string history = live_vexa_history();
  // A negative count becomes 0; cast to size_t as it is, it would be enormous.
  return std::string(last_characters(history, static_cast<size_t>(std::max(characters, 0))));
}

std::string Engine::vexa_context(const CompositionState& state) const {
  constexpr int kMostWanted = 1024;
  int wanted = kMostWanted;
  if (runtime_state_) {
    const Config& settings = runtime_state_->config;
    // The built-in needs set the floor, and a chosen plugin can raise it but not lower it. The
    // call below caps the result at 1024.
    wanted = std::max(approx_builtin_cap(ContextRole::rank, true),
                      approx_builtin_cap(ContextRole::compose, false));
    if (plugin_chosen(settings, ModelScenario::rank)) {
      wanted = std::max(wanted, role_chars(settings, ContextRole::rank));
    }
    if (plugin_chosen(settings, ModelScenario::compose)) {
      wanted = std::max(wanted, role_chars(settings, ContextRole::compose));
    }
  }
  std::string context = vexa_context(std::min(wanted, kMostWanted));
  // Segments already converted stand between the text and the open input, so they are added on top
  // of the cap.
  for (const ConvertedSegment& segment : state.segments) context += segment.text;
  return context;
}

// Joins what the awaited work depends on, so that refresh_continuation can tell by comparing
// strings whether a late result still fits. Anything new that changes the candidates belongs in
// here.
std::string Engine::continuation_key(const CompositionState& state) const {
  std::string key = vexa_context(state);
  // The separator keeps neighbours apart: without it "ab" and "1" would give the same key as "a"
  // and "b1".
  const auto add = [&key](std::string_view part) { (key += '\x1F') += part; };
  add(state.input);
  add(std::to_string(static_cast<int>(state.scheme)));
  add(std::to_string(static_cast<int>(pinyin_style_)));
  if (state.aux_active && runtime_state_) {
    const Config::AdvancedConfig& advanced = runtime_state_->config.advanced;
    const std::shared_ptr<const AuxCodeTable> table = AuxCodeTable::shared();
    add("aux");
    add(state.aux_letters);
    add(advanced.aux_code_scheme);
    add(advanced.aux_code_match);
    // The version changes the key when another table takes the place of this one.
    add(std::to_string(table ? table->version : 0));
  }
  return key;
}

std::string Engine::continuation_key() const {
  // Empty when nothing is composed, which refresh_continuation turns away.
  return composing() ? continuation_key(context_.composition) : std::string();
}

bool Engine::refresh_continuation(const std::string& key) {
  const TranslationResult& page = context_.translation;
  // A late result may redraw the list just while the user has not moved in it: first page,
  // highlight not past the first entry, no expanded panel, and the same key as when the work
  // began.
  if (!translator_ || !composing() || key.empty() || key != continuation_key() || page.page != 0 ||
      page.offset != 0 || page.highlight > 0 || expanded_panel_current()) {
    return false;
  }
  if (english_active_ && context_.composition.scheme == CompositionScheme::english) {
    refresh_english_candidates();
    return true;
  }
  TranslationResult result = translate_current_composition(key_deadline());
  // The work and its key are dropped whatever the translation gave; with no entries the page on
  // show stays.
  continuation_work.reset();
  continuation_key_text.clear();
  if (result.status == TranslationStatus::nothing || result.entries.empty()) return false;
  context_.update_translation(std::move(result));
  return true;
}

CandidatePage Engine::translate_for_search(const std::string& reading, int count) {
  if (!translator_ || count < 1 || reading.empty()) return {};
  // The request holds a pointer to the scratch, which therefore has to outlive the translate call.
  QueryScratch scratch;
  TranslationRequest request;
  request.scheme = scheme_for_mode(input_mode_);
  request.input = reading;
  request.page_size = count;
  request.budget = &search_budget_;
  request.scratch = &scratch;
  return translator_->translate(request).candidate_page();
}

bool Engine::record_search_result(const std::string& reading, const std::string& text) {
  if (!translator_ || reading.empty() || text.empty()) return false;
  // The reading is translated again to find the candidate behind the text; one that is not among
  // the 64 asked for is not recorded.
  const CandidatePage page = translate_for_search(reading, 64);
  const auto chosen = std::find_if(page.candidates.begin(), page.candidates.end(),
                                   [&](const Candidate& c) { return c.text == text; });
  if (chosen == page.candidates.end()) return false;
  const std::shared_ptr<Dict>& dict = chosen->source == CandidateSource::wubi
                                          ? runtime_state_->wubi_dict
                                          : runtime_state_->pinyin_dict;
  // A pinyin candidate that carries its own code is learned under that code, others under the
  // reading searched for.
  const bool own_code = chosen->source == CandidateSource::pinyin && !chosen->input_code.empty();
  // No receipt is asked for, so this lesson is not among those a Backspace can take back.
  return dict && dict->record_candidate_preference(*chosen, own_code ? chosen->input_code : reading,
                                                   nullptr);
}

}  // namespace mivora
