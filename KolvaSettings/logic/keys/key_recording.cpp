#include "KolvaSettings/logic/keys/key_recording.h"

#include <chrono>
#include <limits>
#include <map>
#include <utility>

namespace kolva::settings {
namespace {

using Step = KeyRecording::Step;
using Flag = KeyRecording::Flag;
using Rejection = KeyRecording::Rejection;

constexpr uint16_t kCapsLock = 57;
constexpr uint16_t kRightCommand = 54;
constexpr uint16_t kLeftCommand = 55;

struct Modifier {
  ModifierFamily family;
  uint64_t familyFlag;
  uint64_t deviceFlag;
};

const std::map<uint16_t, Modifier>& modifiers() {
  using enum ModifierFamily;
  static const std::map<uint16_t, Modifier> keys = {
      {56, {shift, Flag::shift, 0x2}},     {60, {shift, Flag::shift, 0x4}},
      {59, {control, Flag::control, 0x1}}, {62, {control, Flag::control, 0x2000}},
      {58, {option, Flag::option, 0x20}},  {61, {option, Flag::option, 0x40}},
  };
  return keys;
}

const std::map<uint16_t, uint32_t>& virtualKeys() {
  static const std::map<uint16_t, uint32_t> keys = {
      {0, 'A'},   {1, 'S'},    {2, 'D'},    {3, 'F'},    {4, 'H'},    {5, 'G'},   {6, 'Z'},
      {7, 'X'},   {8, 'C'},    {9, 'V'},    {11, 'B'},   {12, 'Q'},   {13, 'W'},  {14, 'E'},
      {15, 'R'},  {16, 'Y'},   {17, 'T'},   {31, 'O'},   {32, 'U'},   {34, 'I'},  {35, 'P'},
      {37, 'L'},  {38, 'J'},   {40, 'K'},   {45, 'N'},   {46, 'M'},   {18, '1'},  {19, '2'},
      {20, '3'},  {21, '4'},   {23, '5'},   {22, '6'},   {26, '7'},   {28, '8'},  {25, '9'},
      {29, '0'},  {122, 0x70}, {120, 0x71}, {99, 0x72},  {118, 0x73}, {96, 0x74}, {97, 0x75},
      {98, 0x76}, {100, 0x77}, {101, 0x78}, {109, 0x79}, {103, 0x7A}, {41, 186},  {24, 187},
      {43, 188},  {27, 189},   {47, 190},   {44, 191},   {50, 192},   {33, 219},  {42, 220},
      {93, 220},  {30, 221},   {39, 222},   {49, 0x20},
  };
  return keys;
}

Step choose(KeyChoice choice) { return {Step::Case::choose, choice, {}}; }
Step reject(Rejection rejection) { return {Step::Case::reject, {}, rejection}; }

}  // namespace

std::string_view KeyRecording::textKey(Rejection rejection) {
  constexpr std::string_view kKeys[] = {"keys.unsupported", "keys.common", "keys.need_combo",
                                        "mac.keys.command", "mac.keys.taken_elsewhere"};
  return kKeys[static_cast<size_t>(rejection)];
}

Step KeyRecording::keyDown(uint16_t keyCode, uint64_t flags, bool isRepeat) {
  flags_ = flags;
  if (isRepeat) return {};
  otherKeySeen_ = true;
  if (flags & Flag::command) return reject(Rejection::command);
  mivora::KeyboardShortcut shortcut;
  if (flags & Flag::shift) shortcut.modifiers |= modifierBit(ModifierFamily::shift);
  if (flags & Flag::control) shortcut.modifiers |= modifierBit(ModifierFamily::control);
  if (flags & Flag::option) shortcut.modifiers |= modifierBit(ModifierFamily::option);
  if (keyCode == escapeKeyCode && shortcut.modifiers == 0) return {Step::Case::cancel};
  const auto key = virtualKeys().find(keyCode);
  if (key == virtualKeys().end()) return reject(Rejection::unsupported);
  shortcut.key = key->second;
  if (mivora::is_common_app_shortcut(shortcut)) return reject(Rejection::common);
  if (mivora::is_valid_input_mode_shortcut(shortcut)) return choose(shortcut);
  return reject(mivora::is_valid_keyboard_shortcut(shortcut) ? Rejection::needsCombination
                                                             : Rejection::unsupported);
}

void KeyRecording::endGestureUnlessHeld(uint64_t held) {
  if (flags_ & held) return;
  modifiersSeen_ = 0;
  otherKeySeen_ = false;
}

Step KeyRecording::flagsChanged(uint16_t keyCode, uint64_t flags, double time,
                                const std::function<bool(double)>& keyPressedSince) {
  const uint64_t before = std::exchange(flags_, flags);
  if (keyCode == kCapsLock) {
    otherKeySeen_ = true;
    return reject(Rejection::unsupported);
  }
  if (keyCode == kLeftCommand || keyCode == kRightCommand) {
    otherKeySeen_ = true;
    if (flags & Flag::command) return reject(Rejection::command);
    endGestureUnlessHeld(Flag::shift | Flag::control | Flag::option);
    return {};
  }
  const auto found = modifiers().find(keyCode);
  if (found == modifiers().end()) return {};
  const Modifier& key = found->second;
  const uint32_t bit = modifierBit(key.family);
  const bool tellsSides = ((before | flags) & Flag::deviceBits) != 0;

  if (flags & (tellsSides ? key.deviceFlag : key.familyFlag)) {  // it went down
    if (flags & Flag::command) otherKeySeen_ = true;
    if (modifiersSeen_ == 0) modifierDownAt_ = time;
    modifiersSeen_ |= bit;
    return {};
  }
  if (otherKeySeen_ || modifiersSeen_ != bit) {
    endGestureUnlessHeld(Flag::held);
    return {};
  }
  if (!keyPressedSince(modifierDownAt_)) return choose(KeyTap{key.family});
  otherKeySeen_ = true;
  endGestureUnlessHeld(Flag::held);
  return reject(Rejection::takenElsewhere);
}

KeyboardActivity KeyboardActivity::system() {
  return {[] { return std::numeric_limits<double>::infinity(); },
          [] {
            const auto now = std::chrono::steady_clock::now().time_since_epoch();
            return std::chrono::duration<double>(now).count();
          }};
}

}  // namespace kolva::settings
