#pragma once

// What the punctuation keys type: the built-in table, and the user's changes to it as they
// lie in the settings. Plain values; any thread.
//
// A key is the ASCII code of its character.

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/state/json_value.h"
#include "KolvaSettings/logic/state/result.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

namespace Punctuation {
// Those that the user may change, in the order of the table.
inline constexpr std::string_view customKeys = "`~!@#$%^&*()-_=+[]{}\\|;:'\",.<>?";
inline constexpr std::string_view defaultJoinCodeKeys = "~@#$%^&*_+{}|";
inline constexpr size_t maxCharacters = 8;
std::string keyText(uint8_t key);
bool isBlank(std::string_view cell);  // nothing but spaces, also ideographic ones
}  // namespace Punctuation

// What one key types in one width.
struct PunctEntry {
  enum class Kind {
    commit,
    pair,          // in turns: the opening and the closing one
    alternatives,  // only in the built-in table
  };
  Kind kind = Kind::commit;
  std::vector<std::string> texts;

  bool operator==(const PunctEntry&) const = default;
  std::string display() const;
  JSONValue json() const;

  static std::optional<PunctEntry> setting(const JSONValue& from);
  // As the user types it: one text, or two with a space between them.
  static std::optional<PunctEntry> parseCell(std::string_view text);
};

enum class PunctColumn { half, full, join };

// The user's changes to one key. What is absent is as built in.
struct PunctSetting {
  std::optional<PunctEntry> half;
  std::optional<PunctEntry> full;
  std::optional<bool> join;  // the key is part of the input code

  bool isEmpty() const { return !half && !full && !join; }
  bool has(PunctColumn column) const;
  bool operator==(const PunctSetting&) const = default;
};

using PunctSettings = std::map<uint8_t, PunctSetting>;

struct PunctTable {
  std::map<uint8_t, PunctEntry> half;
  std::map<uint8_t, PunctEntry> full;
  std::set<uint8_t> joinCode;

  // Of the file with the built-in table.
  static std::optional<PunctTable> parse(std::string_view bytes);

  PunctEntry entry(uint8_t key, bool fullWidth) const;
  bool joins(uint8_t key) const { return joinCode.contains(key); }
  PunctTable applying(const PunctSettings& settings) const;
};

// The list "punctuation.keys" of the settings. Elements that are not understood here stay
// as they are.
namespace PunctList {
struct KeyChange {
  uint8_t key;
  PunctSetting from;
  PunctSetting to;
  bool operator==(const KeyChange&) const = default;
};

PunctSettings read(const JSONValue::Array& list);
std::vector<KeyChange> changes(const PunctSettings& from, const PunctSettings& to);
JSONValue::Array applying(const std::vector<KeyChange>& changes, JSONValue::Array to);
}  // namespace PunctList

struct PunctError {
  enum class Kind { noDefaults, unreadable, notAList, differs };
  Kind kind;
  std::string path;
  LocalText message() const;
  bool operator==(const PunctError&) const = default;
};

namespace PunctUserFile {
inline constexpr const char* name = "default.json";
inline constexpr uint64_t maxBytes = 1 << 20;
// The list to edit. The file's, which may hold more than the input method reports, as long
// as both mean the same.
Result<JSONValue::Array, PunctError> list(const std::optional<std::string>& file,
                                          const std::string& path,
                                          const JSONValue::Array& reported);
}  // namespace PunctUserFile

}  // namespace kolva::settings
