#pragma once

// What the session layer knows when a key comes, and what the key road answers.

#include <cstdint>
#include <memory>

namespace mivora {

struct PunctMapping;

struct CaretText {
  bool readable = false;
  char32_t before = 0;
  char32_t after = 0;
  bool before_only = false;
};

struct OutputOptions {
  bool chinese = true;
  bool caps_lock = false;
  bool full_shape = false;
  bool chinese_punct = true;  // Chinese mode, Chinese punctuation and no Caps Lock
  std::shared_ptr<const PunctMapping> punctuation;
  bool auto_pair = false;
  CaretText caret;
};

enum class ProcessResult : int32_t {
  accepted = 0,  // show the new composition and candidates
  rejected = 1,  // the client gets the key
  committed = 2,
  candidate_selected = 3,  // from a processor to the key road only
  toggle_shape = 4,
  toggle_punct = 5,
  switch_input_mode = 6,
  swallowed = 7,
  toggle_english_style = 8,
  cycle_input_style = 9,
  commit_translation = 10,
};

}  // namespace mivora
