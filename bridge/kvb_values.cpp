/*
 * Translates the engine's statuses into the bridge's plain values, and one of them back. Flag bits
 * are unpacked into separate fields, while the raw word travels along so that the way back loses
 * nothing. Calls that could not be carried out get results built here, with defaults in the fields
 * that have no answer.
 */
#include "bridge/kvb_values.h"

#include "engine/input/output_options.h"

namespace kvb {

// There is no default case: `failed` and a value outside the list both leave the switch and end as
// `KVBStatusFailed`.
KVBStatus kvb_status(mivora::IPCStatus status) {
  switch (status) {
    case mivora::IPCStatus::ok:
      return KVBStatusOK;
    case mivora::IPCStatus::invalid_session:
      return KVBStatusInvalidSession;
    case mivora::IPCStatus::not_initialized:
      return KVBStatusNotInitialized;
    case mivora::IPCStatus::stale_candidates:
      return KVBStatusStaleCandidates;
    case mivora::IPCStatus::failed:
      break;
  }
  return KVBStatusFailed;
}

KVBImeStatus ime_status_from(const mivora::ImeStatus& status) {
  const uint32_t style =
      (status.flags & mivora::kStatusPinyinStyleMask) >> mivora::kStatusPinyinStyleShift;
  KVBImeStatus out;
  out.chineseMode = status.flags & mivora::kStatusChinese;
  out.capsLock = status.flags & mivora::kStatusCapsLock;
  out.fullShape = status.flags & mivora::kStatusFullShape;
  out.chinesePunct = status.flags & mivora::kStatusChinesePunct;
  out.englishWords = status.flags & mivora::kStatusEnglishWords;
  out.inputMode = static_cast<int32_t>(status.input_mode);
  // Styles from 2 upwards are reported as 2, so a stored 3 also comes out as 2.
  out.pinyinStyle = style >= 2 ? 2 : static_cast<int32_t>(style);
  out.shuangpinScheme = (status.flags & mivora::kStatusLayoutMask) >> mivora::kStatusLayoutShift;
  out.revision = status.revision;
  out.rawFlags = status.flags;
  return out;
}

// Built from `rawFlags`, not from the separate bools: changing `chineseMode` in a copy does not
// reach the engine's form, while a changed `inputMode` does.
mivora::ImeStatus KVBImeStatus::engineStatus() const {
  return {rawFlags, static_cast<uint32_t>(inputMode), revision};
}

KVBStatusResult status_result_from(const mivora::StatusResult& result) {
  // On failure the status fields are the struct's defaults, such as Chinese mode on, and say
  // nothing about the session.
  if (result.status != mivora::IPCStatus::ok) return {kvb_status(result.status), {}};
  return {KVBStatusOK, ime_status_from(result.ime_status)};
}

// `eaten` and `keyHandled` keep their default of false, so a failed call does not claim the key.
KVBKeyResult failed_key_result(KVBStatus status) {
  KVBKeyResult result;
  result.status = status;
  result.result = static_cast<int32_t>(mivora::ProcessResult::rejected);
  return result;
}

KVBStatusResult failed_status_result(KVBStatus status) {
  // A status call names no candidates that could be stale.
  return {status == KVBStatusStaleCandidates ? KVBStatusFailed : status, {}};
}

}  // namespace kvb
