#pragma once

#include <string>

#include "KolvaIME/theme/candidate_style.h"

namespace kolva {

class ScriptPlayer;

// What headless typing prints of one line of script: a JSON object, on one line.
struct CaseReport {
  std::string json;
  bool hasError = false;
};

// The layout is that of the real window, measured with letters of one width.
CaseReport reportCase(const std::string& script, const ScriptPlayer& player,
                      const CandidateStyle& style);
CaseReport reportRefusedScript(const std::string& script);

}  // namespace kolva
