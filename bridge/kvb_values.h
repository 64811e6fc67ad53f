#pragma once

// What the bridge hands to the application: plain values, copied out of the
// engine, with no lock and no way back into it. Texts are valid UTF-8 without NUL.
// Preedits are UTF-16, as text fields count.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "service/ime_status.h"

namespace kvb {

enum KVBStatus : int32_t {
  KVBStatusOK = 0,
  KVBStatusInvalidSession = 2,  // ended, or never opened
  KVBStatusNotInitialized = 100,
  KVBStatusFailed = 101,
  KVBStatusStaleCandidates = 102,
};

// 0 idle, 1 listening, 2 recognizing, 3 done, 4 done and committed.
using KVBVoiceState = uint32_t;

struct KVBImeStatus {
  bool chineseMode = true;
  bool capsLock = false;
  bool fullShape = false;
  bool chinesePunct = true;
  bool englishWords = true;
  int32_t inputMode = 0;
  int32_t pinyinStyle = 0;
  uint32_t shuangpinScheme = 1;
  uint64_t revision = 0;
  uint32_t rawFlags = mivora::kDefaultStatusFlags;

  mivora::ImeStatus engineStatus() const;
};

struct KVBCandidate {
  std::string text;
  std::string comment;
  bool recommended = false;
  bool learned = false;
  std::string gloss;
};

struct KVBCandidatePage {
  std::vector<KVBCandidate> items;
  int32_t highlighted = -1;
  int32_t pageOffset = 0;
  int32_t extentKnownCount = 0;
  int32_t extentState = 0;
  bool extentComplete = true;
  uint32_t pageCurrent = 1;
  uint32_t pageTotal = 1;
  bool letterLabels = false;
};

// Positions and lengths are UTF-16 units of `text`.
struct KVBPreedit {
  std::u16string text;
  uint64_t cursor = 0;
  uint64_t convertedPrefix = 0;
  uint64_t focusedStart = 0;
  uint64_t focusedEnd = 0;
  uint64_t auxSuffix = 0;
  uint64_t correctedStart = 0;
  uint64_t correctedEnd = 0;
};

struct KVBExpandedCell {
  KVBCandidate candidate;
  int32_t row = 0;
  int32_t column = 0;
  int32_t span = 0;
};

struct KVBExpandedPanel {
  uint64_t revision = 0;
  uint64_t candidateRevision = 0;
  bool allowed = false;
  bool expandable = false;
  bool open = false;
  int32_t columns = 0;
  int32_t row0Offset = 0;
  int32_t row0Count = 0;
  int32_t gridOffset = 0;
  int32_t highlighted = -1;  // in the whole candidate list
  int32_t firstIndex = 0;    // of the panel's first cell, in the whole list
  int32_t scrollRow = 0;
  int32_t knownRows = 0;
  bool hasMore = false;
  int32_t highlightRow = -1;
  std::vector<KVBExpandedCell> cells;
};

struct KVBKeyResult {
  KVBStatus status = KVBStatusOK;
  int32_t result = 0;  // mivora::ProcessResult
  bool eaten = false;
  bool keyHandled = false;
  bool keyUpHandled = false;
  std::string commitText;
  bool composing = false;
  bool predicting = false;
  KVBPreedit displayPreedit;  // with syllable separators
  KVBPreedit logicalPreedit;  // without
  bool hasSyllableBoundaries = false;
  bool auxError = false;
  KVBCandidatePage page;
  uint64_t candidateRevision = 0;
  KVBImeStatus imeStatus;
  KVBVoiceState voiceState = 0;
  int32_t caretShift = 0;
  std::optional<KVBExpandedPanel> expandedPanel;
};

struct KVBStatusResult {
  KVBStatus status = KVBStatusOK;
  KVBImeStatus imeStatus;
};

struct KVBMenuItem {
  int32_t command = 0;
  std::string title;
  bool checked = false;
  bool startsGroup = false;
  bool isStateCommand = false;
};

// What the client knows of the text around its caret. `flags`: 1 readable,
// 2 only the character before the caret is known.
struct KVBCaretText {
  uint32_t flags = 0;
  uint32_t before = 0;
  uint32_t after = 0;
};

KVBStatus kvb_status(mivora::IPCStatus status);
KVBImeStatus ime_status_from(const mivora::ImeStatus& status);
KVBStatusResult status_result_from(const mivora::StatusResult& result);

// The results of calls that could not be carried out.
KVBKeyResult failed_key_result(KVBStatus status);
KVBStatusResult failed_status_result(KVBStatus status);

}  // namespace kvb
