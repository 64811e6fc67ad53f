#pragma once

// The composition as the text field shows it. Positions are bytes.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/composition/composition.h"

namespace mivora {

class PinyinResourceSet;

struct CompositionPresentation {
  std::string text;          // converted text, active input, aux code
  std::string display_text;  // the same with ' before each syllable of the active input
  size_t cursor = 0;
  size_t converted_length = 0;
  size_t display_cursor = 0;
  size_t display_converted_length = 0;
  size_t focus_start = 0;  // in display_text: what the highlighted candidate covers
  size_t focus_end = 0;
  size_t aux_bytes = 0;        // at the end of `text`
  size_t corrected_start = 0;  // in display_text: what a typing correction changed
  size_t corrected_end = 0;

  bool fits_transport() const;
};

struct PresentationOptions {
  const PinyinResourceSet* resources = nullptr;
  size_t focus_length = 0;  // bytes of the active input
  bool show_syllables = false;
  std::string_view preferred_syllables;
  bool shuangpin = false;
  bool fuzzy = true;
  uint16_t fuzzy_rules = 1023;
  std::optional<std::vector<size_t>> boundaries;
  size_t typed_aux_bytes = 0;
  std::optional<std::vector<size_t>> corrected_positions;
  bool spacing_enabled = false;
};

CompositionPresentation derive_composition_presentation(const CompositionState& state,
                                                        const PresentationOptions& options);
CompositionPresentation derive_composition_presentation(const CompositionState& state);

}  // namespace mivora
