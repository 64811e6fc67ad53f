#pragma once

// What a switch key can be: a lone tap of a modifier key, or a combination.

#include <cstdint>
#include <variant>

#include "formats/keyboard_shortcut.h"

namespace kolva::settings {

enum class ModifierFamily { shift, control, option };

// The family's bit in the modifiers of a shortcut.
constexpr uint32_t modifierBit(ModifierFamily family) { return 1u << static_cast<int>(family); }

enum class TapSide { either, left, right };

struct KeyTap {
  ModifierFamily family;
  TapSide side = TapSide::either;
  bool operator==(const KeyTap&) const = default;
};

using KeyChoice = std::variant<KeyTap, mivora::KeyboardShortcut>;

}  // namespace kolva::settings
