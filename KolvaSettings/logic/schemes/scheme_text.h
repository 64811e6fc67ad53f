#pragma once

// What the scheme tool answers, in words. Nothing here keeps state; the texts follow the
// language when they are shown.

#include <string>
#include <vector>

#include "KolvaSettings/logic/schemes/scheme_entry.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings::SchemeText {

inline constexpr size_t mostCharacters = 200;  // of a text from outside
inline constexpr size_t mostWarnings = 8;      // after an import
inline constexpr size_t mostIssues = 12;       // after a check

std::string titleKey(SchemeKind kind, const std::string& builtIn);

// "scheme.err_field: /kind, missing"
LocalText error(const std::string& code);
LocalText message(const std::string& key, const JSONValue* args);

LocalText name(const SchemeEntry& entry);
LocalText source(const SchemeEntry& entry);
LocalText state(const SchemeEntry& entry);
LocalText details(const SchemeEntry& entry);

// Of the tool's answers to "view", "check" and "import".
LocalText keyMap(const JSONValue& answer);
LocalText table(const JSONValue& answer);
LocalText recheck(const JSONValue& answer);
LocalText importFailed(const JSONValue& answer);
LocalText importDone(const JSONValue& answer);

}  // namespace kolva::settings::SchemeText
