/*
 * Checks a path before it is sent and reads the part that answers share. An answer must name the
 * operation asked for before its outcome counts.
 */
#include "KolvaSettings/logic/channel/answer_head.h"

#include "KolvaSettings/logic/channel/backup_requests.h"
#include "KolvaSettings/logic/state/answer_reader.h"

namespace kolva::settings {

std::optional<SettingsError> refusedPath(const std::string& path) {
  if (!path.empty() && path.size() <= BackupOps::maxPathBytes) return {};
  // An empty path gets the same error as one that is too long.
  return SettingsError::errnoCode(wire::NameTooLong, path);
}

std::optional<int64_t> refusalCode(const JSONValue& answer, const std::string& operation) {
  if (!answer.isObject()) malformed("the answer is not an object");
  const JSONValue* echoed = answer.member("operation");
  if (!echoed || *echoed != JSONValue(operation)) {
    malformed("the answer is not for " + quoted(operation));
  }
  const JSONValue* succeeded = answer.member("succeeded");
  if (!succeeded || !succeeded->boolValue()) malformed("no \"succeeded\"");
  const JSONValue* code = answer.member("error_code");
  // The code must be there and not negative even when the answer says yes.
  if (!code || code->intValue().value_or(-1) < 0) malformed("no \"error_code\"");
  if (*succeeded->boolValue()) return {};
  return code->intValue();
}

}  // namespace kolva::settings
