#pragma once

// What one session has typed and not yet committed: confirmed segments, the
// active input with its caret, and an aux code typed after its lead key.
//
// A plain value: the engine tries an edit on a copy first. An edit that would
// pass a limit is refused and changes nothing; nothing is ever cut to fit.
// Always: 64 bytes typed at most, aux code included; 255 bytes of text; `cursor`
// within `input`, which is ASCII without NUL. `revision` rises with every change.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/candidates/text_edges.h"
#include "engine/candidates/text_limit.h"

namespace mivora {

struct ConvertedSegment {
  std::string text;
  std::string input;  // the typed bytes it replaced
  std::vector<CandidateCanonicalVariant> variants;
  size_t variant_index = 0;
  bool space_before = false;
  bool space_after = false;
};

struct CompositionState {
  static constexpr size_t kMaxInput = 64;
  static constexpr size_t kMaxText = kMaxCandidateText;

  std::vector<ConvertedSegment> segments;  // oldest first
  CompositionScheme scheme = CompositionScheme::pinyin;
  std::string input;
  size_t cursor = 0;
  bool aux_active = false;
  char aux_lead = 0;
  std::string aux_letters;
  uint64_t revision = 0;

  bool is_composing() const { return !segments.empty() || !input.empty(); }
  size_t raw_input_size() const;
  size_t text_size() const;
  std::string aux_suffix() const;
  bool aux_fits_as_text() const;
  std::string converted_text(const WordSpacing& spacing) const;
  SpacedText segments_text(const WordSpacing& spacing) const;

  bool set_scheme(CompositionScheme new_scheme);
  void drop_aux();
  bool clear_aux();  // true when an aux code was open
  void touch() { ++revision; }

  bool set_active_input(std::string text, size_t new_cursor);
  bool insert(char c);
  bool erase_before_cursor();  // at the start it reopens the last segment
  bool erase_at_cursor();
  bool move_cursor_left();  // the same
  bool move_cursor_right();
  bool move_cursor_home();
  bool move_cursor_end();
  bool reopen_last_segment();

  bool confirm_prefix(const TextSelectionAction& action);
  bool replace_active_input(const ReplaceActiveInputAction& action);
  bool finalize_candidate(const TextSelectionAction& action, std::string& out,
                          const WordSpacing& spacing);
  bool finalize_raw(std::string& out, const WordSpacing& spacing);
  void cancel();

  bool enter_aux(char lead);
  bool append_aux(char letter, size_t max_letters);
  bool erase_aux();
  bool aux_to_text();
};

}  // namespace mivora
