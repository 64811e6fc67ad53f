#pragma once

// Reads the text before the caret, which the engine takes as its context. Never
// from password fields, and never from terminals.

#include <optional>
#include <set>
#include <string>

#include "KolvaIME/adapter/text_client.h"

namespace kolva::ContextReader {

inline constexpr int maximumUnits = 256;  // UTF-16

// Program names, as clients give them for their `bundleIdentifier`.
const std::set<std::string>& terminalBundleIdentifiers();
bool isTerminal(const TextClient& client);
// Tells one field from another: its own identifier, else that of its application.
std::optional<std::string> identity(const TextClient& client);

struct Result {
  enum class Kind {
    text,
    skipped,      // must not be read
    unavailable,  // the client cannot tell
  };
  Kind kind = Kind::unavailable;
  std::u16string text = {};

  bool operator==(const Result&) const = default;
};

Result read(TextClient& client, int maximum = maximumUnits);

}  // namespace kolva::ContextReader
