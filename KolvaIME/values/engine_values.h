#pragma once

// What passes between the input adapter and an engine session: codes, keys and
// results. Plain values, copied out of the bridge; none refers to the engine.
//
// Text that goes to or comes from the client's field is UTF-16, and so are its
// offsets; what only the candidate window shows is UTF-8.

#include <cstdint>
#include <optional>
#include <string>

#include "KolvaIME/values/candidate_values.h"
#include "KolvaIME/values/option_set.h"

namespace kolva {

enum class EngineStatus {
  ok = 0,
  invalidSession = 2,  // unknown or ended
  engineNotInitialized = 100,
  processFailed = 101,
  staleCandidate = 102,  // the revision given with a selection has passed
};

enum class EngineResult {
  accepted,
  rejected,
  committed,
  candidateSelected,
  toggleShape,
  togglePunct,
  switchInputMode,
  inputModeShortcutHandled,
  toggleEnglishStyle,
  cycleInputStyle,
  commitTranslation,
};

enum class InputMode { pinyin, wubi, mixed };
enum class PinyinStyle { full = 0, shuangpin = 2 };
enum class VoiceState : uint32_t { idle, listening, recognizing, done, doneCommit };

// The ids of the engine's input menu.
enum class MenuCommand {
  pinyin = 1,
  wubi = 2,
  settings = 6,
  about = 7,
  chinese = 8,
  english = 9,
  englishWords = 11,
  chinesePunct = 12,
  fullShape = 13,
  exit = 14,
  shuangpin = 15,
  englishPunct = 16,
  halfShape = 17,
};

// From the raw values that cross the bridge; none for a value without a case.
std::optional<EngineStatus> engineStatus(int rawValue);
std::optional<EngineResult> engineResult(int rawValue);
std::optional<InputMode> inputMode(int rawValue);
std::optional<PinyinStyle> pinyinStyle(int rawValue);
std::optional<VoiceState> voiceState(uint32_t rawValue);
std::optional<MenuCommand> menuCommand(int rawValue);

// A click on the item in the menu bar.
enum class MenuBarClick { toggle, menu };

enum class EngineModifiers : uint32_t { none = 0, shift = 1, control = 2, alt = 4, capsLock = 8 };
template <>
inline constexpr bool isOptionSet<EngineModifiers> = true;

struct ImeStatus {
  bool chineseMode = true;
  bool capsLock = false;
  bool fullShape = false;
  bool chinesePunct = true;
  bool englishWords = true;
  InputMode inputMode = InputMode::pinyin;
  PinyinStyle pinyinStyle = PinyinStyle::full;
  int shuangpinScheme = 1;
  uint64_t revision = 0;

  bool operator==(const ImeStatus&) const = default;
};

struct StatusOutput {
  EngineStatus status = EngineStatus::invalidSession;
  ImeStatus imeStatus;

  bool operator==(const StatusOutput&) const = default;
};

struct VoiceStatus {
  VoiceState state = VoiceState::idle;
  std::u16string text;

  bool operator==(const VoiceStatus&) const = default;
};

// A composition as the engine reports it: offsets may lie outside the text or
// inside a surrogate pair.
struct PreeditUnits {
  std::u16string text;
  int cursor = 0;
  int convertedPrefix = 0;
  int focusedStart = 0;  // both 0: no focused span is given
  int focusedEnd = 0;
  int auxSuffix = 0;  // length of the shape code at the end
  int correctedStart = 0;
  int correctedEnd = 0;

  bool operator==(const PreeditUnits&) const = default;
};

struct CandidatePage {
  CandidatePageInput input;
  int pageCurrent = 1;
  int pageTotal = 1;
  bool letterLabels = false;

  bool operator==(const CandidatePage&) const = default;
};

// The characters around the caret; 0 stands for none and for unknown.
struct CaretText {
  bool readable = false;    // both were read
  bool beforeOnly = false;  // only the one before was
  uint32_t before = 0;
  uint32_t after = 0;

  bool operator==(const CaretText&) const = default;
};

struct EngineKey {
  uint32_t virtualKey = 0;
  EngineModifiers modifiers = EngineModifiers::none;
  bool isKeyUp = false;
  bool candidateWindowVisible = false;
  int visibleCandidateCount = 0;
  bool wasComposing = false;
  CaretText caret = {};
  bool expandSupported = false;

  bool operator==(const EngineKey&) const = default;
};

// What a key or a candidate operation asks of the front end. The defaults are
// those of an operation that did not take place.
struct KeyOutput {
  EngineStatus status = EngineStatus::invalidSession;
  EngineResult result = EngineResult::rejected;
  bool eaten = false;  // the client must not see the key
  bool keyHandled = false;
  bool keyUpHandled = false;
  std::u16string commitText;
  bool composing = false;
  bool predicting = false;  // the candidates are next words
  PreeditUnits displayPreedit;
  PreeditUnits logicalPreedit;  // without what is only for display
  bool hasSyllableBoundaries = false;
  bool auxError = false;
  CandidatePage page;
  uint64_t candidateRevision = 0;
  ImeStatus imeStatus;
  VoiceState voiceState = VoiceState::idle;
  int caretShift = 0;  // after the commit; negative: back into it
  std::optional<ExpandedPanelInput> expanded;

  bool operator==(const KeyOutput&) const = default;
};

}  // namespace kolva
