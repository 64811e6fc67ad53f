/*
 * Turns a line of script into steps and answers questions about modifier and keypad key codes.
 * parseScript cuts the line into single characters and braced items; typedCharacter looks the
 * first up in the key rows, and bracedItem tries the second against the tables and forms in turn.
 * Each helper returns none for what it does not know, and a single none refuses the whole line, so
 * no script is played in part.
 */
#include "KolvaIME/headless/key_script.h"

#include <algorithm>
#include <charconv>
#include <map>

namespace kolva {
namespace {

constexpr uint16_t shiftKey = 56;
constexpr uint16_t spaceKey = 49;
constexpr int longestIdle = 120000;

// The main keys in their rows: what each types, without and with Shift.
struct KeyRow {
  std::string_view plain;
  std::string_view shifted;
  // Runs parallel to both strings: the place of a character in either one is the place of its code
  // here, so all three must have the same length. "q" and "Q" both stand at 0 in their row and
  // give 12.
  std::vector<uint16_t> keyCodes;
};
const KeyRow keyRows[] = {
    {"`1234567890-=", "~!@#$%^&*()_+", {50, 18, 19, 20, 21, 23, 22, 26, 28, 25, 29, 27, 24}},
    {"qwertyuiop[]\\", "QWERTYUIOP{}|", {12, 13, 14, 15, 17, 16, 32, 34, 31, 35, 33, 30, 42}},
    {"asdfghjkl;'", "ASDFGHJKL:\"", {0, 1, 2, 3, 5, 4, 38, 40, 37, 41, 39}},
    {"zxcvbnm,./", "ZXCVBNM<>?", {6, 7, 8, 9, 11, 45, 46, 43, 47, 44}},
};

using KeyCodes = std::map<std::string_view, uint16_t>;

// Kept apart from namedKeys because isKeypadKey searches this table by code.
const KeyCodes keypadKeys = {
    {"kp0", 82}, {"kp1", 83}, {"kp2", 84}, {"kp3", 85},     {"kp4", 86}, {"kp5", 87},
    {"kp6", 88}, {"kp7", 89}, {"kp8", 91}, {"kp9", 92},     {"kp.", 65}, {"kp+", 69},
    {"kp-", 78}, {"kp*", 67}, {"kp/", 75}, {"kpenter", 76}, {"kp=", 81}, {"kpclear", 71},
};

// Names here and in the other tables must be in lower case, since bracedItem lowers its text
// before the lookup.
const KeyCodes namedKeys = {
    {"space", 49}, {"enter", 36},  {"bs", 51},    {"esc", 53},   {"tab", 48},   {"del", 117},
    {"left", 123}, {"right", 124}, {"down", 125}, {"up", 126},   {"home", 115}, {"end", 119},
    {"pgup", 116}, {"pgdn", 121},  {"f1", 122},   {"f2", 120},   {"f3", 99},    {"f4", 118},
    {"f5", 96},    {"f6", 97},     {"f7", 98},    {"f8", 100},   {"f9", 101},   {"f10", 109},
    {"f11", 103},  {"f12", 111},   {"help", 114}, {"eisu", 102}, {"kana", 104},
};

const KeyCodes modifierKeys = {
    {"shift", 56}, {"rshift", 60}, {"ctrl", 59}, {"rctrl", 62},
    {"alt", 58},   {"ralt", 61},   {"cmd", 55},  {"rcmd", 54},
};

const std::map<std::string_view, MenuCommand> menuCommands = {
    {"pinyin", MenuCommand::pinyin},       {"wubi", MenuCommand::wubi},
    {"shuangpin", MenuCommand::shuangpin}, {"chinese", MenuCommand::chinese},
    {"english", MenuCommand::english},     {"englishwords", MenuCommand::englishWords},
    {"cpunct", MenuCommand::chinesePunct}, {"epunct", MenuCommand::englishPunct},
    {"full", MenuCommand::fullShape},      {"half", MenuCommand::halfShape},
};

const std::map<std::string_view, ScriptStep> plainItems = {
    {"caps", Step::Simple::capsLock},
    {"wait:gloss", Step::Simple::waitForGlosses},
    {"wait:voice", Step::Simple::waitForVoice},
    {"secure:on", Step::Secure{true}},
    {"secure:off", Step::Secure{false}},
    {"blur", Step::Simple::blur},
    {"focus", Step::Simple::focus},
    {"commit", Step::Simple::commit},
    {"nomarked", Step::Simple::noMarked},
};

template <class Value>
std::optional<Value> find(const std::map<std::string_view, Value>& table, std::string_view name) {
  const auto found = table.find(name);
  return found == table.end() ? std::nullopt : std::optional(found->second);
}

std::optional<uint16_t> namedKey(std::string_view name) {
  const auto key = find(namedKeys, name);
  return key ? key : find(keypadKeys, name);
}

std::optional<uint16_t> plainKey(char character) {
  for (const KeyRow& row : keyRows) {
    const size_t i = row.plain.find(character);
    if (i != row.plain.npos) return row.keyCodes[i];
  }
  return {};
}

// Takes the whole text or nothing: "3" and "+3" give 3, while "0", "-3", "3x", an empty text and a
// number too large for int give none.
std::optional<int> positiveInteger(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  int value = 0;
  const char* end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, value);
  if (text.starts_with('-') || result.ec != std::errc() || result.ptr != end || value < 1) {
    return {};
  }
  return value;
}

// Shifted characters become the plain key with Shift: "A" gives key 0 with modifier 56 and keeps
// the label "A". Characters outside the rows, such as the bytes of Chinese text, give none.
std::optional<ScriptStep> typedCharacter(char character) {
  if (character == ' ') return Step::Key{.keyCode = spaceKey, .label = "space"};
  const std::string label(1, character);
  if (const auto key = plainKey(character)) return Step::Key{.keyCode = *key, .label = label};
  for (const KeyRow& row : keyRows) {
    const size_t i = row.shifted.find(character);
    if (i != row.shifted.npos) return Step::Key{row.keyCodes[i], {shiftKey}, label};
  }
  return {};
}

// "ctrl+shift+a": every piece but the last is a modifier.
std::optional<ScriptStep> combination(std::string_view name, int repeats) {
  Step::Key step{.label = std::string(name), .repeats = repeats};
  // Cuts off one modifier per turn, so "ctrl+shift+a" collects 59 and 56 and leaves "a", key 0.
  // Each "+" is a separator, so "ctrl++" is refused; the same keys are written "ctrl+shift+=".
  for (size_t plus = name.find('+'); plus != name.npos; plus = name.find('+')) {
    const auto modifier = find(modifierKeys, name.substr(0, plus));
    if (!modifier) return {};
    step.modifiers.push_back(*modifier);
    name.remove_prefix(plus + 1);
  }
  // A lone plain character in braces, like {a}, ends here and is refused, as it needs no braces.
  if (step.modifiers.empty()) return {};
  auto key = namedKey(name);
  // Looks only at unshifted characters, so Shift must be named as a modifier: "ctrl+1" is accepted
  // and "ctrl+!" is not.
  if (!key && name.size() == 1) key = plainKey(name[0]);
  if (!key) return {};
  step.keyCode = *key;
  return step;
}

// "select:2" and the like; none when the word is another or its value does not fit.
std::optional<ScriptStep> itemWithValue(std::string_view item) {
  const size_t colon = item.find(':');
  if (colon == item.npos) return {};
  const std::string_view word = item.substr(0, colon);
  const std::string_view value = item.substr(colon + 1);
  if (word == "voice") return Step::Voice{std::string(value)};
  if (word == "menu") {
    if (const auto command = find(menuCommands, value)) return Step::Menu{*command};
    return {};
  }
  if (word == "idle" || word == "select") {
    const auto number = positiveInteger(value);
    if (!number) return {};
    // Scripts count candidates from 1 and Click from 0, so "select:2" becomes Click{1}.
    if (word == "select") return Step::Click{*number - 1};
    if (*number > longestIdle) return {};
    return Step::Idle{*number};
  }
  // The words left all take a modifier's name, so the value is checked once before the word is.
  const auto modifier = find(modifierKeys, value);
  if (!modifier) return {};
  if (word == "hold") return Step::Modifier{*modifier, true};
  if (word == "release") return Step::Modifier{*modifier, false};
  if (word == "lose") return Step::LoseModifier{*modifier};
  return {};
}

std::optional<ScriptStep> bracedItem(std::string_view text) {
  std::string lowered(text);
  // Only ASCII letters are lowered, which leaves the bytes of UTF-8 text in a voice step whole.
  std::transform(lowered.begin(), lowered.end(), lowered.begin(),
                 [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });

  std::string_view name = lowered;
  int repeats = 0;
  // The last star begins a count only if a positive number follows. "left*3" is left with 2
  // repeats after the first press; "kp*" has no number and stays the keypad key, and "kp**3" is
  // that key three times.
  const size_t star = name.rfind('*');
  if (star != name.npos && star > 0) {
    if (const auto times = positiveInteger(name.substr(star + 1))) {
      repeats = *times - 1;
      name = name.substr(0, star);
    }
  }

  if (auto step = find(plainItems, name)) return step;
  if (auto step = itemWithValue(name)) return step;
  // A modifier alone is a tap. It must be tried before combination, which refuses a name without
  // "+".
  if (const auto key = find(modifierKeys, name)) return Step::ModifierTap{*key};
  if (const auto key = namedKey(name)) return Step::Key{*key, {}, std::string(name), repeats};
  return combination(name, repeats);
}

}  // namespace

std::optional<std::vector<ScriptStep>> parseScript(std::string_view line) {
  std::vector<ScriptStep> steps;
  while (!line.empty()) {
    std::optional<ScriptStep> step;
    size_t length = 1;
    // Tested before the single brace, which would otherwise take "{{" for the start of an item.
    if (line.starts_with("{{")) {
      step = typedCharacter('{');
      length = 2;
    } else if (line.starts_with('{')) {
      // The first closing brace ends the item, so its text cannot contain one. For "{bs}" close is
      // 3, the text is the 2 characters from 1, and 4 are consumed. A closing brace outside an
      // item is typed as a character.
      const size_t close = line.find('}');
      if (close == line.npos) return {};
      step = bracedItem(line.substr(1, close - 1));
      length = close + 1;
    } else {
      step = typedCharacter(line[0]);
    }
    if (!step) return {};
    steps.push_back(std::move(*step));
    line.remove_prefix(length);
  }
  // An empty line gives an empty list, which is not the same as none.
  return steps;
}

// Gives the flag of the modifier together with that of its side, so 56 yields shift and leftShift.
// The codes are those of modifierKeys; a key added there also needs a case here, or it would hold
// no flags.
ModifierFlags heldFlags(uint16_t modifierKeyCode) {
  using enum ModifierFlags;
  switch (modifierKeyCode) {
    case 56:
      return shift | leftShift;
    case 60:
      return shift | rightShift;
    case 59:
      return control | leftControl;
    case 62:
      return control | rightControl;
    case 58:
      return option | leftOption;
    case 61:
      return option | rightOption;
    case 55:
      return command | leftCommand;
    case 54:
      return command | rightCommand;
    default:
      return none;
  }
}

// Tells keys apart that share a meaning: "kpenter" (76) is found here, "enter" (36) is not.
bool isKeypadKey(uint16_t keyCode) {
  return std::any_of(keypadKeys.begin(), keypadKeys.end(),
                     [&](const auto& key) { return key.second == keyCode; });
}

}  // namespace kolva
