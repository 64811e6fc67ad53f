/*
 * Builds the picture of a keyboard from the tool's answer: what stands on each key, and which key,
 * if there is one, begins the codes of syllables without an initial. The vowel syllables are
 * collected first, since each key is then tested against all of them. Only a missing or false "ok"
 * refuses the answer; malformed parts are skipped.
 */
#include "KolvaSettings/logic/schemes/scheme_keyboard.h"

#include <algorithm>

#include "platform/graphemes.h"

namespace kolva::settings {
namespace {

using Strings = std::vector<std::string>;

// Falls back to a shared empty array, so callers can loop without a check. Otherwise the reference
// points into `object`, which must outlive it.
const JSONValue::Array& arrayAt(const JSONValue& object, const char* key) {
  static const JSONValue::Array none;
  const JSONValue* value = object.member(key);
  return value && value->arrayValue() ? *value->arrayValue() : none;
}

Strings textsOf(const JSONValue::Array& values) {
  Strings texts;
  for (const JSONValue& value : values) {
    if (value.stringValue() && !value.stringValue()->empty()) texts.push_back(*value.stringValue());
  }
  return texts;
}

// Values equal to the key itself are left out, so a key that carries nothing else ends with an
// empty legend.
SchemeKeyboard::Legend legendOf(const std::string& key, const JSONValue& entry) {
  SchemeKeyboard::Legend legend;
  for (const std::string& initial : textsOf(arrayAt(entry, "initials"))) {
    if (initial != key) legend.initials.push_back(initial);
  }
  const Strings finals = textsOf(arrayAt(entry, "finals"));
  for (const std::string& name : finals) {
    if (name == key) continue;
    // A "v" stands for ü. It is dropped if the same key has the final with u: "ue" and "ve" leave
    // only "ue", while "ve" alone becomes "üe".
    if (name[0] != 'v') {
      legend.finals.push_back(name);
    } else if (std::find(finals.begin(), finals.end(), "u" + name.substr(1)) == finals.end()) {
      legend.finals.push_back("ü" + name.substr(1));
    }
  }
  return legend;
}

// The syllables that begin with their vowel, and their codes.
std::vector<std::pair<std::string, Strings>> vowelSyllables(const JSONValue& answer) {
  std::vector<std::pair<std::string, Strings>> syllables;
  for (const JSONValue& entry : arrayAt(answer, "zero_initials")) {
    const JSONValue::Array* pair = entry.arrayValue();
    if (!pair || pair->size() != 2 || !(*pair)[0].stringValue()) continue;
    const std::string& syllable = *(*pair)[0].stringValue();
    if (syllable.empty() || std::string_view("aeo").find(syllable[0]) == std::string_view::npos) {
      continue;
    }
    const JSONValue::Array* codes = (*pair)[1].arrayValue();
    // Codes that aren't an array become an empty list. No key can begin those, so zeroKey then
    // stays empty.
    syllables.emplace_back(syllable, codes ? textsOf(*codes) : Strings());
  }
  return syllables;
}

}  // namespace

std::optional<SchemeKeyboard> SchemeKeyboard::read(const JSONValue& answer) {
  const JSONValue* ok = answer.member("ok");
  if (!ok || !ok->boolValue().value_or(false)) return {};
  SchemeKeyboard keyboard;
  const auto syllables = vowelSyllables(answer);
  for (const JSONValue& entry : arrayAt(answer, "keys")) {
    const std::string key = entry.text("key");
    if (platform::graphemes(key).size() != 1) continue;
    Legend legend = legendOf(key, entry);
    // A key without a legend gets no place in the map but can still become zeroKey below.
    if (!legend.initials.empty() || !legend.finals.empty()) keyboard.keys[key] = std::move(legend);

    const auto begins = [&](const std::string& text) { return text.starts_with(key); };
    const bool beginsAll = std::ranges::all_of(
        syllables, [&](const auto& one) { return std::ranges::any_of(one.second, begins); });
    // Rules out a key that merely repeats the syllables' own first letter. With no syllables both
    // tests are true, and so no key is chosen.
    const bool isTheirLetter =
        std::ranges::all_of(syllables, [&](const auto& one) { return begins(one.first); });
    // The first match wins. With "a" coded "oa" and "e" coded "oe", the key "o" begins both codes
    // but not both syllables, and becomes zeroKey.
    if (keyboard.zeroKey.empty() && beginsAll && !isTheirLetter) keyboard.zeroKey = key;
  }
  return keyboard;
}

}  // namespace kolva::settings
