#pragma once

// The key scripts of headless typing. A line is typed as it stands; what braces
// hold is done: {enter}, {bs*3}, {ctrl+shift+a}, {hold:shift}, {select:2},
// {menu:wubi}, {idle:600}, ...

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "KolvaIME/adapter/key_map.h"

namespace kolva {

namespace Step {

struct Key {
  uint16_t keyCode = 0;
  std::vector<uint16_t> modifiers = {};  // pressed before it, in this order
  std::string label = {};
  int repeats = 0;

  bool operator==(const Key&) const = default;
};
struct ModifierTap {
  uint16_t keyCode;
  bool operator==(const ModifierTap&) const = default;
};
struct Click {
  int index;  // on the page
  bool operator==(const Click&) const = default;
};
struct Menu {
  MenuCommand command;
  bool operator==(const Menu&) const = default;
};
struct Idle {
  int milliseconds;
  bool operator==(const Idle&) const = default;
};
struct Modifier {
  uint16_t keyCode;
  bool down;
  bool operator==(const Modifier&) const = default;
};
// It goes up, and the input method is not told.
struct LoseModifier {
  uint16_t keyCode;
  bool operator==(const LoseModifier&) const = default;
};
struct Secure {
  bool on;
  bool operator==(const Secure&) const = default;
};
struct Voice {
  std::string text;
  bool operator==(const Voice&) const = default;
};
enum class Simple { capsLock, waitForGlosses, blur, focus, commit, noMarked, waitForVoice };

}  // namespace Step

using ScriptStep =
    std::variant<Step::Key, Step::ModifierTap, Step::Click, Step::Menu, Step::Idle, Step::Modifier,
                 Step::LoseModifier, Step::Secure, Step::Voice, Step::Simple>;

// None when any part of the line is wrong.
std::optional<std::vector<ScriptStep>> parseScript(std::string_view line);

// What a modifier key adds to the flags while it is held.
ModifierFlags heldFlags(uint16_t modifierKeyCode);
bool isKeypadKey(uint16_t keyCode);

}  // namespace kolva
