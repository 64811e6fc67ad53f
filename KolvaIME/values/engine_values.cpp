/*
 * Turns raw integers into enum values, giving none for a number without a case, so that callers
 * never hold an unnamed value.
 */
#include "KolvaIME/values/engine_values.h"

namespace kolva {

std::optional<EngineStatus> engineStatus(int rawValue) {
  // Any int may be held by this enum, so the cast is valid before the check.
  switch (const auto status = EngineStatus{rawValue}) {
    case EngineStatus::ok:
    case EngineStatus::invalidSession:
    case EngineStatus::engineNotInitialized:
    case EngineStatus::processFailed:
    case EngineStatus::staleCandidate:
      return status;
  }
  return {};
}

std::optional<EngineResult> engineResult(int rawValue) {
  // The last enumerator is the upper bound; a case added after it must replace it here.
  if (rawValue < 0 || rawValue > static_cast<int>(EngineResult::commitTranslation)) return {};
  return EngineResult{rawValue};
}

std::optional<InputMode> inputMode(int rawValue) {
  if (rawValue < 0 || rawValue > static_cast<int>(InputMode::mixed)) return {};
  return InputMode{rawValue};
}

std::optional<PinyinStyle> pinyinStyle(int rawValue) {
  if (rawValue != 0 && rawValue != 2) return {};
  return PinyinStyle{rawValue};
}

std::optional<VoiceState> voiceState(uint32_t rawValue) {
  if (rawValue > static_cast<uint32_t>(VoiceState::doneCommit)) return {};
  return VoiceState{rawValue};
}

std::optional<MenuCommand> menuCommand(int rawValue) {
  // These are the gaps in the enum between 1 and 17; a new command in one must be removed here.
  const bool unused = rawValue == 3 || rawValue == 4 || rawValue == 5 || rawValue == 10;
  if (rawValue < 1 || rawValue > 17 || unused) return {};
  return MenuCommand{rawValue};
}

}  // namespace kolva
