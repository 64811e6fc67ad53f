#pragma once

// Everything that the candidate window shows at one moment.

#include <optional>

#include "KolvaIME/values/candidate_values.h"

namespace kolva {

struct CandidateWindowContent {
  CandidatePageInput page;
  int pageCurrent = 1;
  int pageTotal = 1;
  std::optional<PreeditInput> preedit = {};
  bool letterLabels = false;
  bool auxError = false;  // show the shape code at the end as an error
  std::optional<ExpandedPanelInput> expanded = {};

  bool operator==(const CandidateWindowContent&) const = default;
};

}  // namespace kolva
