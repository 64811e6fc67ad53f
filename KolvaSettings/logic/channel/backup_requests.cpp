/*
 * Sends the three backup requests, inspect, export and import, and turns their answers into typed
 * results. All go through one coroutine, which checks the path, waits for the reply, looks for a
 * refusal and only then reads the rest with the function it was given. Failures come back as
 * errors in the result.
 */
#include "KolvaSettings/logic/channel/backup_requests.h"

#include "KolvaSettings/logic/channel/answer_head.h"
#include "KolvaSettings/logic/settings/settings_backend.h"
#include "KolvaSettings/logic/state/answer_reader.h"

namespace kolva::settings {
namespace {

// A member that is missing, no integer or negative ends up as -1 or below and is refused, so 0 is
// the least value that passes.
int64_t required(const JSONValue& summary, const std::string& key) {
  const JSONValue* member = summary.member(key);
  const int64_t number = member ? member->intValue().value_or(-1) : -1;
  if (number < 0) malformed("summary " + quoted(key) + " is missing");
  return number;
}

std::string requiredText(const JSONValue& summary, const std::string& key) {
  if (!summary.member(key)) malformed("no " + quoted(key));
  return readText(summary, key);
}

BackupSummary readSummary(const JSONValue& answer) {
  const JSONValue* summary = answer.member("summary");
  if (!summary || !summary->isObject()) malformed("no \"summary\"");
  BackupSummary read;
  read.formatVersion = required(*summary, "format_version");
  read.components = required(*summary, "components");
  read.appVersion = requiredText(*summary, "app_version");
  read.createdAtUTC = requiredText(*summary, "created_at_utc");
  read.entryCount = required(*summary, "entry_count");
  read.totalSize = required(*summary, "total_size");
  return read;
}

BackupImportResult readImport(const JSONValue& answer) {
  return {readSummary(answer), readCount(answer, "imported_count"),
          readCount(answer, "skipped_count")};
}

// The read function picks the result type and sees only answers that were not refused.
template <typename T>
Task<Result<T>> ask(ControlRequester* requester, JSONValue::Object request, double timeout,
                    T (*read)(const JSONValue&)) {
  const JSONValue sent = request;
  // A path that can't be sent ends here, before anything reaches the requester.
  if (const auto error = refusedPath(sent.text("path"))) co_return *error;
  auto asking = requester->requestJSON(ControlRequestKind::userBackup, sent, timeout);
  const auto answer = co_await asking;
  if (!answer) co_return answer.error();
  // What refusalCode and read throw is caught by readAnswer and becomes the error of the result.
  const Result<T> result = readAnswer([&] {
    if (const auto code = refusalCode(*answer, sent.text("operation"))) {
      // A refusal with code 0 gives no reason, so it becomes a plain rejection; other codes are
      // passed on as the server's error.
      throw *code != 0 ? SettingsError::serverError(static_cast<int32_t>(*code))
                       : SettingsError::rejected();
    }
    return read(*answer);
  });
  co_return result;
}

}  // namespace

Task<Result<BackupSummary>> ControlRequester::inspectBackup(std::string path, double timeout) {
  return ask(this, {{"operation", "inspect"}, {"path", path}}, timeout, readSummary);
}

Task<Result<BackupSummary>> ControlRequester::exportBackup(std::string path, int64_t components,
                                                           double timeout) {
  return ask(this, {{"operation", "export"}, {"path", path}, {"components", components}}, timeout,
             readSummary);
}

Task<Result<BackupImportResult>> ControlRequester::importBackup(std::string path,
                                                                int64_t components,
                                                                double timeout) {
  return ask(this, {{"operation", "import"}, {"path", path}, {"components", components}}, timeout,
             readImport);
}

}  // namespace kolva::settings
