/*
 * Keeps a bounded piece of the text before the caret and hands out its end as context for ranking
 * and composing. Text told by the client replaces what was there, while commits are appended to
 * it. Only memory built from commits alone goes stale, which `live_text` decides at each reading.
 * Private input empties the memory and keeps new text out.
 */
#include "engine/pages/text_memory.h"

#include <algorithm>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "engine/config/model_providers.h"
#include "platform/characters.h"

namespace mivora {
namespace {

constexpr size_t kMostCharacters = 1280;  // kept
constexpr size_t kMostBytes = 5120;
// A cut goes well below the limits that trigger it, so that 256 more characters fit before the
// next cut, unless the byte limit is met first.
constexpr size_t kTailCharacters = 1024;  // left by a cut
constexpr size_t kTailBytes = 4096;

bool starts_character(char byte) { return (byte & 0xC0) != 0x80; }

size_t characters_in(const std::string& text) {
  return std::count_if(text.begin(), text.end(), starts_character);
}

std::string history_tail(const std::string& text) {
  std::string tail(last_characters(text, kTailCharacters));
  if (tail.size() <= kTailBytes) return tail;
  size_t start = tail.size() - kTailBytes;
  // The byte cut may land inside a character. UTF-8 has at most three continuation bytes in a row,
  // so three steps reach the next start.
  for (int i = 0; i < 3 && !starts_character(tail[start]); ++i) ++start;
  return tail.substr(start);
}

bool fits(const std::string& text) {
  return text.size() <= kMostBytes && characters_in(text) <= kMostCharacters;
}

void append_bounded(std::string* memory, const std::string& text) {
  // Text that is too long by itself pushes out all older memory, so there is no need to join the
  // two first.
  if (!fits(text)) {
    *memory = history_tail(text);
    return;
  }
  *memory += text;
  if (!fits(*memory)) *memory = history_tail(*memory);
}

}  // namespace

void TextMemory::set_private_input(bool on) {
  private_input_ = on;
  if (on) clear();
}

// Clearing comes before the test for private input, so the old text is gone in either case.
void TextMemory::set_text_before_caret(const std::string& text) {
  clear();
  if (private_input_) return;
  append_bounded(&text_, text);
  // Later commits leave this flag set, so the client's text and what is appended to it do not go
  // stale until `clear`.
  from_client_ = true;
  stamp_ = std::chrono::steady_clock::now();
}

void TextMemory::clear() {
  text_.clear();
  from_client_ = false;
}

void TextMemory::remember_commit(const std::string& text) {
  // The exchange must come first: the skip is used up by the next commit even when that one is
  // private or empty, and does not reach a later one.
  if (std::exchange(skip_next_, false) || private_input_ || text.empty()) return;
  // Stale text has to go before the append, because the new stamp below would otherwise make it
  // count as fresh again.
  text_ = live_text();
  append_bounded(&text_, text);
  stamp_ = std::chrono::steady_clock::now();
}

// What the session itself committed is forgotten after a while: the caret may
// stand anywhere by then.
std::string TextMemory::live_text() const {
  const int seconds = setup_.runtime ? setup_.runtime->config.vexa.context_memory_seconds : 0;
  const bool stale = !from_client_ && seconds > 0 &&
                     std::chrono::steady_clock::now() - stamp_ > std::chrono::seconds(seconds);
  return stale ? std::string() : text_;
}

// A negative count is taken as zero and asks for no characters.
std::string TextMemory::vexa_context(int characters) const {
  const std::string text = live_text();
  return std::string(last_characters(text, static_cast<size_t>(std::max(characters, 0))));
}

std::string TextMemory::vexa_context(const CompositionState& state) const {
  constexpr int kMostWanted = 1024;
  int wanted = kMostWanted;
  if (const Config* settings = setup_.config()) {
    // One context serves both ranking and composing, so the larger need decides. Role settings
    // count only where a plugin is chosen, and the result is capped at 1024, the number of
    // characters a cut leaves.
    wanted = std::max(approx_builtin_cap(ContextRole::rank, true),
                      approx_builtin_cap(ContextRole::compose, false));
    if (plugin_chosen(*settings, ModelScenario::rank)) {
      wanted = std::max(wanted, role_chars(*settings, ContextRole::rank));
    }
    if (plugin_chosen(*settings, ModelScenario::compose)) {
      wanted = std::max(wanted, role_chars(*settings, ContextRole::compose));
    }
  }
  std::string text = vexa_context(std::min(wanted, kMostWanted));
  for (const ConvertedSegment& segment : state.segments) text += segment.text;
  return text;
}

std::string TextMemory::continuation_key(const CompositionState& state) const {
  std::string key = vexa_context(state);
  // The separator keeps neighbouring parts apart; without it ab, c and a, bc would give the same
  // key.
  const auto add = [&key](std::string_view part) { (key += '\x1F') += part; };
  add(state.input);
  add(std::to_string(static_cast<int>(state.scheme)));
  add(std::to_string(static_cast<int>(setup_.pinyin_style)));
  if (state.aux_active && setup_.runtime) {
    const Config::AdvancedConfig& advanced = setup_.runtime->config.advanced;
    const std::shared_ptr<const AuxCodeTable> table = AuxCodeTable::shared();
    add("aux");
    add(state.aux_letters);
    add(advanced.aux_code_scheme);
    add(advanced.aux_code_match);
    // The table version is part of the key, so an answer found with one version is not taken for
    // another.
    add(std::to_string(table ? table->version : 0));
  }
  return key;
}

}  // namespace mivora
