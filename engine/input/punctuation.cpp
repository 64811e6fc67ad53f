// Marks, full-width characters and pairs of brackets.

#include "engine/input/auto_pair.h"
#include "engine/input/key_press.h"
#include "engine/input/output_composer.h"
#include "engine/input/punctuation_table.h"

namespace mivora {
namespace {

const PunctEntry* entry_for(char c, const OutputOptions& options) {
  if (!options.chinese_punct || !options.punctuation) return nullptr;
  return options.punctuation->find(c, options.full_shape);
}

}  // namespace

std::string Engine::punctuation_text(const PunctEntry& entry, char key, bool advance) {
  const std::string name(1, key);
  if (entry.kind == PunctEntry::kCommit) return entry.text;
  if (entry.kind == PunctEntry::kPair && entry.pair.size() == 2) {
    bool& open = context_.punctuation_pair_open[name];
    const std::string& text = entry.pair[open];
    if (advance) open = !open;
    return text;
  }
  if (entry.kind == PunctEntry::kAlternatives && !entry.alternatives.empty()) {
    uint32_t& counter = context_.punctuation_alternative[name];
    const uint32_t index = counter % entry.alternatives.size();
    if (advance) counter = index + 1;
    return entry.alternatives[index];
  }
  return name;
}

std::string Engine::key_value(char c, const OutputOptions& options, bool advance) {
  if (const PunctEntry* entry = entry_for(c, options)) return punctuation_text(*entry, c, advance);
  return options.full_shape ? OutputComposer::to_full_width(c) : std::string(1, c);
}

bool Engine::handle_punctuation(const KeyEvent& key, const OutputOptions& options) {
  const char c = static_cast<char>(normalize_ascii_key(key) & 0x7F);
  const PunctEntry* entry = c ? entry_for(c, options) : nullptr;
  if (!entry) return false;
  const std::string own(1, c);
  std::string text = punctuation_text(*entry, c, false);
  if (!composing() && text == "。" && is_ascii_digit(context_.last_ascii_key)) {
    text = options.full_shape ? OutputComposer::to_full_width('.') : ".";  // 3.14
  } else {
    if ((text != own || composing()) && commit_key_auto_pair(c, options)) return true;
    text = punctuation_text(*entry, c, true);
  }
  if (text == own && !composing()) return false;
  commit_with_punctuation(text);
  return true;
}

bool Engine::handle_full_shape(const KeyEvent& key, const OutputOptions& options) {
  const char c = static_cast<char>(normalize_ascii_key(key) & 0x7F);
  if (!options.full_shape || c < ' ' || entry_for(c, options)) return false;
  const std::string text = OutputComposer::to_full_width(c);
  if (!commit_auto_pair(text, {}, options)) commit_with_punctuation(text);
  return true;
}

// With a composition, its candidate goes first.
void Engine::commit_with_punctuation(const std::string& text) {
  if (context_.translation.literal_page) return;
  if (!composing()) {
    commit_direct(text);
    return;
  }
  const CandidateEntry* pick = expanded_pick_ ? &*expanded_pick_ : nullptr;
  const int count = context_.selectable_candidate_count();
  if (count > 0) {
    const int highlight = context_.translation.highlight;
    const CandidateEntry chosen =
        pick ? *pick
             : context_.translation.entries[highlight >= 0 && highlight < count ? highlight : 0];
    if (context_.commit_entry(chosen)) {
      context_.commit_text += text;
      return;
    }
  }
  context_.commit_text = context_.commit_with_source(pick).text + text;
  context_.commit_source = CommitSource::raw;
}

bool Engine::commit_key_auto_pair(char c, const OutputOptions& options) {
  std::string closing;
  if (const PunctEntry* entry = entry_for(c, options)) {
    if (entry->kind == PunctEntry::kAlternatives) return false;
    if (entry->kind == PunctEntry::kPair && entry->pair.size() == 2) closing = entry->pair[1];
  }
  return commit_auto_pair(key_value(c, options, false), closing, options);
}

bool Engine::commit_auto_pair(const std::string& text, const std::string& closing,
                              const OutputOptions& options) {
  if (!options.auto_pair || !options.caret.readable || context_.translation.literal_page) {
    return false;
  }
  const bool after_word = composing() || is_word_unit(options.caret.before);
  const std::optional<AutoPair> pair = auto_pair(text, closing, after_word, options.caret.after);
  if (!pair) return false;
  commit_with_punctuation(pair->opening);
  if (!composing()) {
    context_.commit_text += pair->closing;
    caret_shift = pair->caret_move;
  }
  return true;
}

bool Engine::type_english_auto_pair(const KeyEvent& key, const OutputOptions& options) {
  const char c = static_cast<char>(normalize_ascii_key(key) & 0x7F);
  if (composing() || is_numpad_key(key.vk) || !is_printable(c) || is_ascii_letter(c) ||
      is_ascii_digit(c)) {
    return false;
  }
  return commit_auto_pair(std::string(1, c), {}, options);
}

}  // namespace mivora
