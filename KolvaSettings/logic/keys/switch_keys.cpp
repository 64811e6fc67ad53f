/*
 * Reads the switch keys from a settings document and puts them back into one. The constructor
 * fills in defaults where the document is silent. writing() reads the target document the same way
 * and sets only what differs from that, so a default that was merely assumed isn't stored as a
 * change. completing() works on patches and widens one that touches these settings. All three find
 * their values through the same paths.
 */
#include "KolvaSettings/logic/keys/switch_keys.h"

#include <algorithm>
#include <vector>

namespace kolva::settings {
namespace {

using Path = std::vector<std::string>;

const Path kTaps = {"ascii_composer", "switch_key"};

Path shortcutPath(SwitchSlot slot) { return {"shortcuts", std::string(shortcutName(slot))}; }
Path tapPath(std::string_view name) { return {kTaps[0], kTaps[1], std::string(name)}; }

}  // namespace

std::string_view shortcutName(SwitchSlot slot) {
  constexpr std::string_view kNames[] = {"ascii_toggle", "english_style", "punct_toggle",
                                         "shape_toggle", "voice_input"};
  return kNames[static_cast<size_t>(slot)];
}

std::string_view defaultShortcut(SwitchSlot slot) {
  constexpr std::string_view kShortcuts[] = {"disabled", "Ctrl+;", "Ctrl+.", "Shift+Space",
                                             "disabled"};
  return kShortcuts[static_cast<size_t>(slot)];
}

SwitchKeys::SwitchKeys(const JSONValue& document) {
  for (const SwitchSlot slot : allSwitchSlots) {
    // A missing value and one that isn't a string both give the default, so `shortcuts` has an
    // entry for each slot afterwards, as writing() expects of `old`.
    const JSONValue* stored = document.value(shortcutPath(slot));
    const std::string* text = stored ? stored->stringValue() : nullptr;
    shortcuts[slot] = text ? *text : std::string(defaultShortcut(slot));
  }
  const JSONValue* taps = document.value(kTaps);
  // An object counts as the full list even if it is empty: names it lacks get no default and have
  // no owner.
  if (taps && taps->isObject()) {
    for (const std::string_view name : tapNames) {
      const JSONValue* action = taps->member(name);
      if (action && action->stringValue()) tapActions[std::string(name)] = *action->stringValue();
    }
  } else {
    tapActions = {
        {"Shift_L", "code"}, {"Shift_R", "code"}, {"Control_L", "noop"}, {"Control_R", "noop"}};
  }
  const JSONValue* activate = document.value(Path{"shortcuts", "activate_ime"});
  if (activate && activate->stringValue()) {
    mivora::parse_keyboard_shortcut(*activate->stringValue(), &activateIME);
  }
}

JSONValue SwitchKeys::writing(const JSONValue& to) const {
  const SwitchKeys old(to);
  JSONValue document = to;
  for (const SwitchSlot slot : allSwitchSlots) {
    const auto text = shortcuts.find(slot);
    if (text != shortcuts.end() && text->second == old.shortcuts.at(slot)) continue;
    // A slot without an entry is written as "disabled"; leaving it out would bring its default
    // back on the next read.
    document =
        document.setting(shortcutPath(slot), text == shortcuts.end() ? "disabled" : text->second);
  }
  // A document that says nothing about taps gets all of them or none.
  const JSONValue* taps = to.value(kTaps);
  // Writing Control_L alone would create the object, and the next read would then find no action
  // for the Shift keys instead of their defaults.
  const bool whole = !(taps && taps->isObject()) && tapActions != old.tapActions;
  for (const std::string_view name : tapNames) {
    const auto action = tapActions.find(std::string(name));
    if (action == tapActions.end()) continue;
    const auto before = old.tapActions.find(action->first);
    const bool known = before != old.tapActions.end();
    // A name the document lacks already acts as "noop", so that action isn't worth writing.
    const bool changed = known ? before->second != action->second : action->second != "noop";
    if (changed || whole) document = document.setting(tapPath(name), action->second);
  }
  return document;
}

JSONValue SwitchKeys::completing(const JSONValue& patch, const JSONValue& from) {
  std::vector<Path> paths;
  for (const SwitchSlot slot : allSwitchSlots) paths.push_back(shortcutPath(slot));
  for (const std::string_view name : tapNames) paths.push_back(tapPath(name));
  // The paths are five shortcuts and six taps; a patch with none of them is returned unchanged.
  if (std::none_of(paths.begin(), paths.end(),
                   [&](const Path& path) { return patch.value(path); })) {
    return patch;
  }
  JSONValue completed = patch;
  for (const Path& path : paths) {
    const JSONValue* value = from.value(path);
    // What the patch says wins, and what `from` lacks stays absent.
    if (value && !patch.value(path)) completed = completed.setting(path, *value);
  }
  return completed;
}

}  // namespace kolva::settings
