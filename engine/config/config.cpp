#include "engine/config/config.h"

#include <algorithm>

namespace mivora {

bool Config::english_spaced() const {
  return auto_space &&
         std::find(space_languages.begin(), space_languages.end(), "en") != space_languages.end();
}

bool switch_keys_valid(const Config& config) {
  std::vector<KeyboardShortcut> taken = {config.activate_ime};
  for (const KeyboardShortcut& shortcut :
       {config.ascii_toggle, config.english_style, config.punct_toggle, config.shape_toggle,
        config.voice_input}) {
    if (shortcut.key == 0) continue;
    if (!is_valid_input_mode_shortcut(shortcut) ||
        std::find(taken.begin(), taken.end(), shortcut) != taken.end()) {
      return false;
    }
    taken.push_back(shortcut);
  }
  return true;
}

void reset_switch_keys(Config& config) {
  static const Config defaults;
  for (const auto member : {&Config::english_style, &Config::ascii_toggle, &Config::punct_toggle,
                            &Config::shape_toggle, &Config::voice_input}) {
    config.*member = defaults.*member;
    if (config.*member == config.activate_ime) config.*member = {};
  }
  for (const char* shift : {"Shift_L", "Shift_R"}) config.switch_key[shift] = "code";
  for (const char* other : {"Control_L", "Control_R", "Alt_L", "Alt_R"}) {
    config.switch_key[other] = "noop";
  }
}

}  // namespace mivora
