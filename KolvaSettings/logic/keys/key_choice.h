#pragma once

// What a switch key can be: a lone tap of a modifier key, a combination, or nothing.

#include <cstdint>
#include <string>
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

// From the settings, and not understood here.
struct UnknownKey {
  std::string text;
  bool operator==(const UnknownKey&) const = default;
};

struct NoKey {
  bool operator==(const NoKey&) const = default;
};

using KeyChoice = std::variant<KeyTap, mivora::KeyboardShortcut, UnknownKey, NoKey>;

}  // namespace kolva::settings
