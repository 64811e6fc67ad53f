#pragma once

// Switch keys (taps of a lone modifier, Caps Lock) and the mode in which letters
// go to the client as they are.

#include <cstdint>
#include <unordered_map>

#include "engine/pages/context.h"
#include "formats/key_event.h"

namespace mivora {

struct Config;

enum class InlineAsciiResult : int32_t {
  not_handled = 0,
  handled = 1,
  retranslate = 2,
  committed = 3,
};

class AsciiComposer {
 public:
  void load_config(const Config& config);
  SwitchAction get_binding(uint32_t vk) const;

  // True when a tap changed the mode.
  bool process_key(uint32_t vk, bool key_up, Context& context, bool caps_on);
  void toggle_mode(uint32_t vk, Context& context);
  void apply_caps_lock_overlay(bool caps_on, Context& context);
  InlineAsciiResult process_inline_ascii_composition(const KeyEvent& key, Context& context,
                                                     bool chinese);
  void finish_temporary_ascii();
  void set_ascii_mode_from_switch(bool on);
  void toggle_by_shortcut(Context& context);
  static bool commit_raw_composition(Context& context);
  static void commit_candidate_or_raw(Context& context);

  bool ascii_mode = false;
  bool temporary = false;  // ends after the next commit
  SwitchAction pending_action = SwitchAction::none;

 private:
  void flip();
  bool turn_into_inline_ascii(Context& context, bool remember);

  std::unordered_map<uint32_t, SwitchAction> bindings_;
  bool caps_overlay_ = false;
  bool saved_ascii_mode_ = false;
  uint32_t tapped_key_ = 0;  // a modifier that went down alone and is still a tap
};

}  // namespace mivora
