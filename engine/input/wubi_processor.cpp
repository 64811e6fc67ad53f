/*
 * Handles the keys of a wubi composition and decides when a code commits by itself. WubiProcessor
 * turns keys into edits and candidate requests on the Context; the two WubiInputPolicy functions
 * change nothing and just judge an input together with its page of candidates. fifth_key_action()
 * must see the input before the fifth letter is inserted, as it answers none for a length other
 * than four.
 */
#include "engine/input/wubi_processor.h"

#include <algorithm>

#include "engine/config/config.h"

namespace mivora {
namespace {

constexpr size_t kFullCode = 4;

bool begins_with_wubi_word(const TranslationResult& page) {
  return !page.entries.empty() && page.entries[0].candidate.source == CandidateSource::wubi;
}

}  // namespace

ProcessResult WubiProcessor::process_key(const KeyEvent& key, Context& context) {
  if (key.key_up) return ProcessResult::rejected;
  if (key.vk == kVkEscape) {
    context.reset();
    return ProcessResult::accepted;
  }
  if (context.edit_preedit(key)) return ProcessResult::accepted;

  const bool composing = context.composition.is_composing();
  if (key.vk == kVkSpace) {
    if (!composing) return ProcessResult::rejected;
    if (context.request_candidate_selection(std::max(context.translation.highlight, 0))) {
      return ProcessResult::candidate_selected;
    }
    // Nothing that was typed is lost.
    return context.finalize_raw(CommitSource::raw) ? ProcessResult::committed
                                                   : ProcessResult::accepted;
  }
  const int digit = digit_index(key.vk);
  // The key for 0 means the tenth candidate, so it counts just when there are more than nine.
  if (digit >= 0 && (digit < 9 || context.selectable_candidate_count() > 9)) {
    return request_candidate(digit, context);
  }
  if (is_letter_key(key.vk)) {
    const uint32_t modifiers = key.modifiers & (kShiftModifier | kCapsLockModifier);
    // Shift gives a capital once a composition has begun; with Caps Lock on as well the letter is
    // lower case.
    const bool capital = composing && modifiers == kShiftModifier;
    context.insert_preedit(static_cast<char>(capital ? key.vk : key.vk - 'A' + 'a'));
    return ProcessResult::accepted;
  }
  return move_in_candidates(key, context);
}

WubiInputPolicy::FifthKey WubiInputPolicy::fifth_key_action(CompositionScheme scheme,
                                                            const std::string& input, size_t cursor,
                                                            const TranslationResult& page,
                                                            const Config& config, uint32_t vk) {
  if (!is_letter_key(vk) || scheme != CompositionScheme::wubi || input.size() != kFullCode ||
      cursor != kFullCode) {
    return FifthKey::none;
  }
  const bool exhausted = page.extent.state == ExtentState::exhausted;
  // A sole word of an exhausted search does not count here: one word with no more to come gives
  // none, two words give commit_first.
  if (config.wubi_commit_first_on_fifth_key && (page.extent.known_count > 1 || !exhausted) &&
      begins_with_wubi_word(page)) {
    return FifthKey::commit_first;
  }
  // A search that was cut short may have missed words, so the letters are given up only after an
  // exhausted one.
  if (config.wubi_restart_on_fifth_after_miss && page.entries.empty() &&
      page.extent.known_count == 0 && exhausted) {
    return FifthKey::restart;
  }
  return FifthKey::none;
}

bool WubiInputPolicy::should_auto_commit(CompositionScheme scheme, const std::string& input,
                                         const TranslationResult& page, const Config& config) {
  // known_count rules out a last page with one of six words, and exhausted a search that may still
  // find a second.
  return scheme == CompositionScheme::wubi && config.wubi_auto_commit &&
         input.size() == kFullCode && page.entries.size() == 1 && page.extent.known_count == 1 &&
         page.extent.state == ExtentState::exhausted && begins_with_wubi_word(page);
}

}  // namespace mivora
