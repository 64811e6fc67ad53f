#pragma once

#include <string>

#include "KolvaIME/adapter/context_reader.h"

namespace kolva {

// The settings that the input adapter reads, anew at every use.
struct AdapterSettings {
  std::string preeditType = "composition";  // or "preview"
  bool readsContext = false;
  int contextReadUnits = ContextReader::maximumUnits;
  bool voicePluginChosen = false;
  bool showsNextWords = false;
  bool reportsInputTarget = false;  // tell the engine which application is typed into
  bool uiLanguageIsChinese = true;
  bool pinyinInCandidates = false;
  bool autoPairWanted = false;     // read the characters around the caret for symbols
  bool caretBeforeWanted = false;  // and the one before it for letters

  bool operator==(const AdapterSettings&) const = default;
};

}  // namespace kolva
