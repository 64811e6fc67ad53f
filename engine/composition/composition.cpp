/*
 * Edits a composition made of confirmed segments, the active input with its caret, and optional
 * aux letters behind that input. Operations that add text test the size limits before changing
 * anything, so a refusal leaves the state alone. Most edits of the input drop the aux letters
 * first. The finalize functions build the committed text from segments and input, then clear
 * everything through cancel().
 */
#include "engine/composition/composition.h"

#include <algorithm>
#include <utility>

namespace mivora {
namespace {

// The null byte is refused along with non-ASCII bytes.
bool is_ascii(char c) { return c != 0 && static_cast<unsigned char>(c) < 0x80; }
bool is_ascii(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char c) { return is_ascii(c); });
}

// Text that the segments take, with the byte that ends every piece.
size_t segment_text_size(const CompositionState& state) {
  // Starts at 1 for the end byte of the active input. One segment of 6 bytes makes 1 + 6 + 1 = 8.
  size_t size = 1;
  for (const ConvertedSegment& segment : state.segments) size += segment.text.size() + 1;
  return size;
}

size_t segment_input_size(const CompositionState& state) {
  return state.raw_input_size() - state.input.size();
}

// Whether `input` could be the active input.
bool accepts(const CompositionState& state, const std::string& input, size_t cursor) {
  // The new input is measured against the segments alone, because it replaces the old one.
  return cursor <= input.size() && is_ascii(input) &&
         segment_input_size(state) + input.size() <= CompositionState::kMaxInput &&
         segment_text_size(state) + input.size() <= CompositionState::kMaxText;
}

}  // namespace

// Aux letters are not included; callers that need them add them.
size_t CompositionState::raw_input_size() const {
  size_t size = input.size();
  for (const ConvertedSegment& segment : segments) size += segment.input.size();
  return size;
}

size_t CompositionState::text_size() const {
  return segment_text_size(*this) + input.size() + (aux_active ? 1 + aux_letters.size() : 0);
}

std::string CompositionState::aux_suffix() const {
  return aux_active ? aux_lead + aux_letters : std::string();
}

// Turned into text, the lead and the letters count as raw input, which they don't while aux is
// active.
bool CompositionState::aux_fits_as_text() const {
  return !aux_active ||
         (raw_input_size() + 1 + aux_letters.size() <= kMaxInput && text_size() <= kMaxText);
}

std::string CompositionState::converted_text(const WordSpacing& spacing) const {
  return segments_text(spacing).text;
}

// Starts from the caller's edge, so even the first segment can get a space. The result keeps the
// last edge for the piece appended next.
SpacedText CompositionState::segments_text(const WordSpacing& spacing) const {
  SpacedText text{spacing, {}};
  for (const ConvertedSegment& segment : segments) {
    text.append(segment.text, segment.space_before, segment.space_after);
  }
  return text;
}

bool CompositionState::set_scheme(CompositionScheme new_scheme) {
  // Setting the same scheme again leaves the aux letters in place.
  if (scheme == new_scheme) return true;
  drop_aux();
  scheme = new_scheme;
  touch();
  return true;
}

// Tells whether aux was active, which some callers report as their own change.
bool CompositionState::clear_aux() {
  if (!aux_active) return false;
  aux_active = false;
  aux_letters.clear();
  touch();
  return true;
}

void CompositionState::drop_aux() { clear_aux(); }

bool CompositionState::set_active_input(std::string text, size_t new_cursor) {
  if (!accepts(*this, text, new_cursor)) return false;
  // Aux goes even when text and caret turn out to be unchanged.
  drop_aux();
  if (text == input && new_cursor == cursor) return true;
  input = std::move(text);
  cursor = new_cursor;
  touch();
  return true;
}

bool CompositionState::insert(char c) {
  if (!is_ascii(c) || raw_input_size() >= kMaxInput || text_size() >= kMaxText) return false;
  drop_aux();
  input.insert(cursor++, 1, c);
  touch();
  return true;
}

bool CompositionState::erase_before_cursor() {
  drop_aux();
  // With nothing before the caret, the last segment becomes editable again and no character is
  // erased.
  if (cursor == 0) return reopen_last_segment();
  input.erase(--cursor, 1);
  touch();
  return true;
}

bool CompositionState::erase_at_cursor() {
  const bool left_aux = clear_aux();
  // At the end of the input, leaving aux is the only change there can be.
  if (cursor == input.size()) return left_aux;
  input.erase(cursor, 1);
  touch();
  return true;
}

bool CompositionState::move_cursor_left() {
  drop_aux();
  if (cursor == 0) return reopen_last_segment();
  --cursor;
  return true;
}

bool CompositionState::move_cursor_right() {
  if (cursor == input.size()) return false;
  ++cursor;
  return true;
}

bool CompositionState::move_cursor_home() {
  const bool left_aux = clear_aux();
  if (cursor == 0) return left_aux;
  cursor = 0;
  return true;
}

bool CompositionState::move_cursor_end() {
  if (cursor == input.size()) return false;
  cursor = input.size();
  return true;
}

// Puts the segment's input back in front of the active input with the caret at the seam: "nihao"
// before "ma" gives "nihaoma" and caret 5. The chosen text is lost, but raw_input_size() stays the
// same.
bool CompositionState::reopen_last_segment() {
  if (segments.empty() || cursor != 0) return false;
  drop_aux();
  // Taken out before pop_back() destroys the segment.
  const std::string reopened = std::move(segments.back().input);
  segments.pop_back();
  input.insert(0, reopened);
  cursor = reopened.size();
  touch();
  return true;
}

// Some input must remain; an action that consumes all of it belongs to finalize_candidate().
bool CompositionState::confirm_prefix(const TextSelectionAction& action) {
  if (action.text.empty() || action.consumed == 0 || action.consumed >= input.size() ||
      action.variant_index >= action.variants.size()) {
    return false;
  }
  // The extra 1 is the new segment's end byte, as in segment_text_size().
  const size_t text = segment_text_size(*this) + action.text.size() + 1;
  if (text + input.size() - action.consumed > kMaxText) return false;
  drop_aux();
  // Must precede the erase below, which removes the prefix stored here.
  segments.push_back({action.text, input.substr(0, action.consumed), action.variants,
                      action.variant_index, action.space_before, action.space_after});
  // With "nihaoma" and 5 bytes consumed, a caret at 6 moves to 1, and one at 3 goes to 2, the end
  // of "ma".
  input.erase(0, action.consumed);
  // A caret inside the word goes to where typing continues.
  cursor = cursor < action.consumed ? input.size() : cursor - action.consumed;
  touch();
  return true;
}

// Scheme, input and caret change together after one check; the segments stay.
bool CompositionState::replace_active_input(const ReplaceActiveInputAction& action) {
  if (!accepts(*this, action.input, action.cursor)) return false;
  drop_aux();
  scheme = action.scheme;
  input = action.input;
  cursor = action.cursor;
  touch();
  return true;
}

// The action must consume the whole active input. `out` is written only on success, and the
// composition is then over.
bool CompositionState::finalize_candidate(const TextSelectionAction& action, std::string& out,
                                          const WordSpacing& spacing) {
  if (action.text.empty() || action.consumed != input.size() ||
      action.variant_index >= action.variants.size()) {
    return false;
  }
  SpacedText text = segments_text(spacing);
  text.append(action.text, action.space_before, action.space_after);
  // A phrase of its own may be as long as it likes.
  if (!segments.empty() && text.text.size() > kMaxText) return false;
  out = std::move(text.text);
  cancel();
  return true;
}

bool CompositionState::finalize_raw(std::string& out, const WordSpacing& spacing) {
  if (!is_composing() || text_size() > kMaxText) return false;
  SpacedText text = segments_text(spacing);
  const std::string raw = input + aux_suffix();
  // In the English scheme the letters are a word and get spaces at both edges; elsewhere they are
  // joined without any.
  if (scheme == CompositionScheme::english) {
    text.append(raw, true, true);
  } else {
    text.append_as_typed(raw);
  }
  out = std::move(text.text);
  cancel();
  return true;
}

void CompositionState::cancel() {
  // An idle composition is left without a touch().
  if (!is_composing() && cursor == 0) return;
  segments.clear();
  input.clear();
  cursor = 0;
  aux_active = false;
  aux_letters.clear();
  touch();
}

// Needs some active input to stand behind. The caret goes to the end, where aux_to_text() would
// append the letters.
bool CompositionState::enter_aux(char lead) {
  if (aux_active || !is_ascii(lead) || input.empty() || raw_input_size() >= kMaxInput ||
      text_size() >= kMaxText) {
    return false;
  }
  cursor = input.size();
  aux_active = true;
  aux_lead = lead;
  aux_letters.clear();
  touch();
  return true;
}

bool CompositionState::append_aux(char letter, size_t max_letters) {
  // The added 1 is the lead character. Because one more byte must fit both limits, letters
  // accepted here can still become text later.
  if (letter < 'a' || letter > 'z' || !aux_active || aux_letters.size() >= max_letters ||
      raw_input_size() + 1 + aux_letters.size() >= kMaxInput || text_size() >= kMaxText) {
    return false;
  }
  aux_letters += letter;
  touch();
  return true;
}

bool CompositionState::erase_aux() {
  if (!aux_active) return false;
  // With no letters left, the next erase leaves aux itself: two letters take three calls.
  if (aux_letters.empty()) return clear_aux();
  aux_letters.pop_back();
  touch();
  return true;
}

bool CompositionState::aux_to_text() {
  if (!aux_active || !aux_fits_as_text()) return false;
  // Read before `aux_active` is cleared, after which aux_suffix() is empty.
  input += aux_suffix();
  cursor = input.size();
  aux_active = false;
  aux_letters.clear();
  touch();
  return true;
}

}  // namespace mivora
