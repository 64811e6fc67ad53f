/*
 * Reads punctuation tables and the user's settings for single keys, lays the settings over a
 * table, and turns edits into changes of the settings' JSON list. PunctTable::parse and
 * PunctList::read give the two inputs that PunctTable::applying joins. On the way back,
 * PunctUserFile::list picks the list to edit, PunctList::changes compares two sets of settings,
 * and PunctList::applying edits the list. Reading and editing must agree that the last element
 * with a usable setting decides for its key, or an edit would land in an element that has no
 * effect.
 */
#include "KolvaSettings/logic/punctuation/punctuation.h"

#include <algorithm>

#include "platform/encodings.h"

namespace kolva::settings {
namespace {

// Strings rather than characters, because U+3000 takes three bytes in UTF-8.
constexpr std::string_view kSpaces[] = {"\t", " ", "\u3000"};

// Shifts printable ASCII to its full-width twin: '!' (0x21) gives U+FF01 and '~' (0x7E) gives
// U+FF5E. The key must lie in that range.
std::string fullWidthForm(uint8_t key) {
  std::string text;
  platform::append_utf8(&text, 0xFF01 + key - 0x21);
  return text;
}

// The length of the space at the start; 0 when there is none.
size_t leadingSpace(std::string_view text) {
  for (const std::string_view space : kSpaces) {
    if (text.starts_with(space)) return space.size();
  }
  return 0;
}

// Refuses empty text, text over the limit, and the control characters below 0x20 and from 0x7F to
// 0x9F. The limit counts characters, not UTF-8 bytes.
bool isValid(std::string_view text) {
  const std::wstring characters = platform::utf8_to_wide(text);
  return !characters.empty() && characters.size() <= Punctuation::maxCharacters &&
         std::none_of(characters.begin(), characters.end(),
                      [](wchar_t one) { return one < 0x20 || (one >= 0x7F && one < 0xA0); });
}

// The value must be an array. Elements that aren't strings are skipped, so the result can be
// shorter than the list and callers check its size.
std::vector<std::string> stringsOf(const JSONValue& list) {
  std::vector<std::string> texts;
  for (const JSONValue& one : *list.arrayValue()) {
    if (one.stringValue()) texts.push_back(*one.stringValue());
  }
  return texts;
}

// The first usable member decides, in the order commit, pair, alternatives. A pair array without
// two strings gives no rule, even when alternatives follow.
std::optional<PunctEntry> rule(const JSONValue& value) {
  const JSONValue* commit = value.member("commit");
  if (commit && commit->stringValue())
    return PunctEntry{PunctEntry::Kind::commit, {*commit->stringValue()}};
  const JSONValue* pair = value.member("pair");
  if (pair && pair->arrayValue()) {
    auto texts = stringsOf(*pair);
    if (texts.size() != 2) return {};
    return PunctEntry{PunctEntry::Kind::pair, std::move(texts)};
  }
  const JSONValue* alternatives = value.member("alternatives");
  if (!alternatives || !alternatives->arrayValue()) return {};
  auto texts = stringsOf(*alternatives);
  if (texts.empty()) return {};
  return PunctEntry{PunctEntry::Kind::alternatives, std::move(texts)};
}

std::map<uint8_t, PunctEntry> rules(const JSONValue* shape) {
  std::map<uint8_t, PunctEntry> all;
  if (!shape || !shape->isObject()) return all;
  for (const auto& [key, value] : *shape->objectValue()) {
    // A bad entry is skipped without failing the whole table. The size is in bytes, so a key
    // outside ASCII is skipped too.
    if (key.size() != 1 || !value.isObject()) continue;
    if (auto entry = rule(value)) all[static_cast<uint8_t>(key[0])] = std::move(*entry);
  }
  return all;
}

// Of an element of the settings' list.
std::optional<uint8_t> keyOf(const JSONValue& element) {
  const std::string key = element.text("key");
  // An element for another key is not ours: read ignores it and applyChange leaves it in the list.
  if (key.size() != 1 || Punctuation::customKeys.find(key[0]) == std::string_view::npos) return {};
  return static_cast<uint8_t>(key[0]);
}

// Each member stands alone: a missing or malformed one is left unset, and the others still count.
PunctSetting settingOf(const JSONValue& element) {
  const auto entry = [&](const char* member) {
    const JSONValue* value = element.member(member);
    return value ? PunctEntry::setting(*value) : std::nullopt;
  };
  const JSONValue* join = element.member("join_code");
  return {entry("half"), entry("full"), join ? join->boolValue() : std::nullopt};
}

template <typename T>
void write(JSONValue::Object* element, const char* member, const T& from, const T& to,
           JSONValue (*json)(const T&)) {
  // A member that doesn't change isn't touched, so a value this code can't read survives an edit
  // of its neighbour. json is called only when there is a value, which is why the callbacks may
  // dereference.
  if (from == to) return;
  if (to) {
    (*element)[member] = json(to);
  } else {
    element->erase(member);
  }
}

void applyChange(const PunctList::KeyChange& change, JSONValue::Array* list) {
  // The last element that counts is changed; or one that says nothing yet; or a new one.
  std::vector<size_t> counting;
  std::optional<size_t> target;
  for (size_t i = 0; i < list->size(); ++i) {
    const JSONValue& element = (*list)[i];
    if (keyOf(element) != change.key) continue;
    if (!settingOf(element).isEmpty()) {
      counting.push_back(i);
    } else if (!element.member("half") && !element.member("full") && !element.member("join_code")) {
      // An element with a malformed member is neither counted nor reused.
      target = i;
    }
  }
  if (!counting.empty()) target = counting.back();
  JSONValue::Object element;
  if (target) {
    // A copy of the whole element, so that members unknown here are kept.
    element = *(*list)[*target].objectValue();
  } else {
    element["key"] = Punctuation::keyText(change.key);
  }
  using Entry = std::optional<PunctEntry>;
  const auto entryJSON = +[](const Entry& entry) { return entry->json(); };
  write<Entry>(&element, "half", change.from.half, change.to.half, entryJSON);
  write<Entry>(&element, "full", change.from.full, change.to.full, entryJSON);
  write<std::optional<bool>>(
      &element, "join_code", change.from.join, change.to.join,
      +[](const std::optional<bool>& join) { return JSONValue(*join); });

  const bool isBare = element.size() == 1;  // only its key
  const bool isReset = settingOf(JSONValue(element)).isEmpty();
  std::set<size_t> removed;
  // On a reset the earlier elements must go too. With half "a" in one element and full "b" in a
  // later one, only "b" is in effect; removing just the later one would bring "a" back.
  if (isReset) removed.insert(counting.begin(), counting.end());
  if (target) {
    // The target is decided separately: it goes when only its key is left, and stays without the
    // setting when it holds anything else.
    removed.erase(*target);
    if (isBare) {
      removed.insert(*target);
    } else {
      (*list)[*target] = std::move(element);
    }
  } else if (!isBare) {
    list->push_back(std::move(element));
  }
  // From the highest index down, so that the lower ones still fit after each erase.
  for (auto at = removed.rbegin(); at != removed.rend(); ++at) {
    list->erase(list->begin() + static_cast<std::ptrdiff_t>(*at));
  }
}

}  // namespace

std::string Punctuation::keyText(uint8_t key) { return {static_cast<char>(key)}; }

// parseCell gives nothing for a blank cell as well as for a wrong one; this tells them apart.
bool Punctuation::isBlank(std::string_view cell) {
  while (const size_t space = leadingSpace(cell)) cell.remove_prefix(space);
  return cell.empty();
}

std::string PunctEntry::display() const {
  if (texts.empty()) return "";
  return kind == Kind::pair ? texts[0] + " " + texts[1] : texts[0];
}

// Alternatives are reduced to their first text, since the settings know only a string or a pair.
JSONValue PunctEntry::json() const {
  if (kind == Kind::pair) return JSONValue::strings(texts);
  return texts.empty() ? "" : texts[0];
}

std::optional<PunctEntry> PunctEntry::setting(const JSONValue& from) {
  PunctEntry entry;
  if (from.stringValue()) {
    entry.texts = {*from.stringValue()};
  } else if (from.arrayValue() && from.arrayValue()->size() == 2) {
    entry = {Kind::pair, stringsOf(from)};
    // stringsOf drops what isn't a string, so ["(", 1] has the right length but leaves one text.
    if (entry.texts.size() != 2) return {};
  } else {
    return {};
  }
  if (!std::all_of(entry.texts.begin(), entry.texts.end(), isValid)) return {};
  return entry;
}

// Splits at runs of spaces: " (  ) " gives the pair "(" and ")", while "a b c" is refused. Going
// byte by byte is fine, as no UTF-8 character has the bytes of a space inside it.
std::optional<PunctEntry> PunctEntry::parseCell(std::string_view text) {
  std::vector<std::string> pieces(1);
  while (!text.empty()) {
    if (const size_t space = leadingSpace(text)) {
      if (!pieces.back().empty()) pieces.emplace_back();
      text.remove_prefix(space);
    } else {
      pieces.back() += text[0];
      text.remove_prefix(1);
    }
  }
  // A space at the end leaves an empty piece, and so does a blank cell, which then has no pieces
  // at all.
  if (pieces.back().empty()) pieces.pop_back();
  if (pieces.empty() || pieces.size() > 2) return {};
  if (!std::all_of(pieces.begin(), pieces.end(), isValid)) return {};
  const Kind kind = pieces.size() == 2 ? Kind::pair : Kind::commit;
  return PunctEntry{kind, std::move(pieces)};
}

bool PunctSetting::has(PunctColumn column) const {
  return column == PunctColumn::half   ? half.has_value()
         : column == PunctColumn::full ? full.has_value()
                                       : join.has_value();
}

std::optional<PunctTable> PunctTable::parse(std::string_view bytes) {
  const auto json = JSONValue::parsed(bytes);
  if (!json || !json->isObject()) return {};
  PunctTable table{rules(json->member("half_shape")), rules(json->member("full_shape")), {}};
  const JSONValue* join = json->member("join_code");
  // An empty string counts as a value and means no keys; the defaults apply when the member is
  // missing or isn't a string.
  const std::string_view keys =
      join && join->stringValue() ? *join->stringValue() : Punctuation::defaultJoinCodeKeys;
  table.joinCode = {keys.begin(), keys.end()};
  for (uint8_t key = 0x21; key <= 0x7E; ++key) {
    // try_emplace keeps the table's own rules and fills only the gaps. Letters and digits get
    // none, so entry() returns them as they are.
    if (!std::isalnum(key)) table.full.try_emplace(key, PunctEntry{{}, {fullWidthForm(key)}});
  }
  return table;
}

PunctEntry PunctTable::entry(uint8_t key, bool fullWidth) const {
  const auto& shape = fullWidth ? full : half;
  const auto found = shape.find(key);
  return found != shape.end() ? found->second : PunctEntry{{}, {Punctuation::keyText(key)}};
}

PunctTable PunctTable::applying(const PunctSettings& settings) const {
  PunctTable table = *this;
  for (const auto& [key, setting] : settings) {
    if (setting.half) table.half[key] = *setting.half;
    if (setting.full) table.full[key] = *setting.full;
    // Unset leaves the table's choice, true adds the key and false takes it out.
    if (!setting.join) continue;
    if (*setting.join) {
      table.joinCode.insert(key);
    } else {
      table.joinCode.erase(key);
    }
  }
  return table;
}

PunctSettings PunctList::read(const JSONValue::Array& list) {
  PunctSettings settings;
  for (const JSONValue& element : list) {
    const auto key = keyOf(element);
    if (!key) continue;
    PunctSetting setting = settingOf(element);
    // A later element replaces an earlier one whole, without merging: half in the first and full
    // in the second gives only full. An empty one replaces nothing.
    if (!setting.isEmpty()) settings[*key] = std::move(setting);
  }
  return settings;
}

std::vector<PunctList::KeyChange> PunctList::changes(const PunctSettings& from,
                                                     const PunctSettings& to) {
  const auto of = [](const PunctSettings& settings, uint8_t key) {
    const auto found = settings.find(key);
    // A missing key equals an empty setting, so going from one to the other is no change.
    return found == settings.end() ? PunctSetting() : found->second;
  };
  std::vector<KeyChange> changes;
  for (const char character : Punctuation::customKeys) {
    const auto key = static_cast<uint8_t>(character);
    const KeyChange change{key, of(from, key), of(to, key)};
    if (change.from != change.to) changes.push_back(change);
  }
  return changes;
}

JSONValue::Array PunctList::applying(const std::vector<KeyChange>& changes, JSONValue::Array to) {
  for (const KeyChange& change : changes) applyChange(change, &to);
  return to;
}

LocalText PunctError::message() const {
  // Indexed by the kind, so the order must follow PunctError::Kind, and a new kind needs its key
  // here.
  constexpr const char* kKeys[] = {"mac.punct.no_defaults", "mac.punct.unreadable",
                                   "mac.punct.not_a_list", "mac.punct.differs"};
  return LocalText::key(kKeys[static_cast<size_t>(kind)], {path});
}

Result<JSONValue::Array, PunctError> PunctUserFile::list(const std::optional<std::string>& file,
                                                         const std::string& path,
                                                         const JSONValue::Array& reported) {
  using enum PunctError::Kind;
  if (!file) return reported;
  // A file over the limit isn't parsed and is reported as unreadable.
  const auto document = file->size() > maxBytes ? std::nullopt : JSONValue::parsed(*file);
  if (!document || !document->isObject()) return PunctError{unreadable, path};
  const JSONValue* section = document->member("punctuation");
  if (!section || section->isNull()) return reported;
  if (!section->isObject()) return PunctError{notAList, path};
  const JSONValue* keys = section->member("keys");
  if (!keys || keys->isNull()) return reported;
  if (!keys->arrayValue()) return PunctError{notAList, path};
  // Compares what the lists mean, not how they are written: element order across keys, overridden
  // duplicates and unknown members make no difference.
  if (PunctList::read(*keys->arrayValue()) != PunctList::read(reported)) {
    return PunctError{differs, path};
  }
  // The file's own elements rather than the reported ones, so that whatever else they hold is
  // still there after an edit.
  return *keys->arrayValue();
}

}  // namespace kolva::settings
