#pragma once

// What a session answers to a key, a choice or a change of focus: text to insert,
// the composition to show, and the candidates of the page. Plain values.

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "engine/input/engine.h"
#include "service/ime_status.h"

namespace mivora {

struct CandidatePresentationItem {
  std::string text;
  std::string comment;
  bool recommended = false;
  bool learned = false;
  std::string gloss;  // see `decode_candidate_gloss`

  bool operator==(const CandidatePresentationItem&) const = default;
};

struct CandidatePresentationPage {
  int32_t page_index = 0;
  int32_t page_offset = 0;  // candidates before this page
  int32_t page_size = 9;
  int32_t extent_known_count = 0;
  ExtentState extent_state = ExtentState::exhausted;
  bool extent_complete = true;
  int32_t highlighted = -1;
  std::vector<CandidatePresentationItem> items;

  bool operator==(const CandidatePresentationPage&) const = default;
};

enum PreeditFlag : uint32_t {
  kPreeditSyllables = 0x1,     // ' stands between syllables
  kPreeditLetterLabels = 0x2,  // candidates are picked by letters
  kPreeditAuxSuffix = 0x4,     // `aux_suffix` is valid
  kPreeditAuxError = 0x8,      // the typed aux code fits nothing
  kPreeditNoHighlight = 0x10,
};

// Positions and lengths are bytes of `preedit_text`.
struct ProcessKeyResult {
  IPCStatus status = IPCStatus::ok;
  ProcessResult result = ProcessResult::accepted;
  std::string commit_text;
  bool composing = false;
  std::string preedit_text;
  uint64_t cursor = 0;
  uint64_t converted_prefix = 0;
  uint64_t focused_start = 0;
  uint64_t focused_end = 0;
  uint32_t preedit_flags = 0;
  uint64_t aux_suffix = 0;  // length of the aux code at the end
  uint64_t corrected_start = 0;
  uint64_t corrected_end = 0;
  CandidatePresentationPage page;
  uint64_t candidate_revision = 0;
  ImeStatus ime_status;
  bool predicting = false;  // the page holds next words, not candidates
  bool eaten = false;
  VoiceRequest voice_request = VoiceRequest::none;
  int32_t caret_shift = 0;  // UTF-16 units, after the commit
};

// A gloss is a list of texts, each with a label such as a word class, or none.
std::vector<std::pair<std::string, std::string>> decode_candidate_gloss(const std::string& gloss);

}  // namespace mivora
