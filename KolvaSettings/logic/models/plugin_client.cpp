/*
 * Sends plugin requests over the control channel and turns the JSON answers into typed values. The
 * typed calls all go through `ask`, which sorts an answer into success, a refusal with a code, or
 * a settings error when no proper answer came. A job that was started is known only by its number,
 * and its progress is read by asking for that number again. Members that are missing mostly become
 * defaults; an answer without "ok", a start without a job number and a row without an id do not.
 */
#include "KolvaSettings/logic/models/plugin_client.h"

namespace kolva::settings {
namespace {

PluginFailure malformed(const char* what) { return {SettingsError::malformedReply(what)}; }

// An absent member and one that is not a boolean both read as false, so a consent counts only when
// it is stated outright.
bool flag(const JSONValue& object, const char* key) {
  const JSONValue* member = object.member(key);
  return member && member->boolValue().value_or(false);
}

// Empty when there is no such integer. The callers decide what that means: `start` fails without a
// job number, while sizes become 0.
std::optional<int64_t> number(const JSONValue& object, const char* key) {
  const JSONValue* member = object.member(key);
  if (!member) return {};
  return member->intValue();
}

// Elements that are not strings are left out instead of spoiling the list: ["en", 5, "de"] gives
// "en" and "de". A member that is no array gives an empty list.
std::vector<std::string> texts(const JSONValue& object, const char* key) {
  std::vector<std::string> list;
  const JSONValue* member = object.member(key);
  if (!member || !member->arrayValue()) return list;
  for (const JSONValue& element : *member->arrayValue()) {
    if (element.stringValue()) list.push_back(*element.stringValue());
  }
  return list;
}

// The empty object takes the place of an absent member, so callers can read from the copy without
// a null check.
JSONValue anyOf(const JSONValue& object, const char* key) {
  const JSONValue* member = object.member(key);
  return member ? *member : JSONValue::Object{};
}

}  // namespace

std::optional<PluginRow> PluginRow::read(const JSONValue& value) {
  PluginRow row;
  row.id = value.text("id");
  if (row.id.empty()) return {};
  row.valid = flag(value, "valid");
  row.name = value.text("name");
  row.version = value.text("version");
  row.summary = value.text("description");
  for (std::string& ability : texts(value, "declares")) row.declares.insert(std::move(ability));
  row.recorded = flag(value, "recorded");
  row.voiceRecorded = flag(value, "voice_recorded");
  row.voiceStream = flag(value, "voice_stream");
  row.voiceMaxSeconds = number(value, "voice_max_seconds");
  row.translateSources = texts(value, "translate_sources");
  row.translateTargets = texts(value, "translate_targets");
  row.error = value.text("error");
  return row;
}

PluginDetails::PluginDetails(const JSONValue& value)
    : id(value.text("id")),
      name(value.text("name")),
      version(value.text("version")),
      summary(value.text("description")),
      command(value.text("command")),
      folder(value.text("folder")),
      files(number(value, "files").value_or(0)),
      bytes(number(value, "bytes").value_or(0)),
      granted(value.text("consent") == "granted") {
  const JSONValue variables = anyOf(value, "env");
  // An "env" that is present but no object leaves the environment empty.
  if (variables.isObject()) {
    for (const auto& [variable, content] : *variables.objectValue()) {
      environment.push_back(variable + "=" + variables.text(variable));
    }
  }
  const JSONValue signature = anyOf(value, "signature");
  signatureState = signature.text("state");
  signer = signature.text("signer");
  team = signature.text("team");
  quarantined = flag(signature, "quarantined");
}

// `op` is written into the parameters last and replaces an "op" that the caller put there. An
// answer with "ok" false is turned into a refusal here, so callers see a value only for a request
// that was accepted.
Task<PluginClient::Answer<JSONValue>> PluginClient::ask(std::string op,
                                                        JSONValue::Object params) const {
  params.insert_or_assign("op", op);
  auto asking = requester_->requestJSON(ControlRequestKind::plugin, params);
  const auto answer = co_await asking;
  if (!answer) co_return PluginFailure{answer.error()};
  const JSONValue* ok = answer->member("ok");
  // A missing "ok" and one that is not a boolean are both a malformed reply, not a refusal.
  if (!ok || !ok->boolValue()) co_return malformed("no \"ok\" in the answer");
  if (*ok->boolValue()) co_return *answer;
  const JSONValue* error = answer->member("error");
  co_return PluginFailure{PluginError{
      error && error->stringValue() ? *error->stringValue() : "failed", answer->text("detail")}};
}

Task<PluginClient::Answer<int64_t>> PluginClient::start(std::string op,
                                                        JSONValue::Object params) const {
  auto asking = ask(std::move(op), std::move(params));
  const auto answer = co_await asking;
  if (!answer) co_return answer.error();
  const auto job = number(*answer, "job");
  if (!job) co_return malformed("no job in the answer");
  co_return *job;
}

Task<PluginClient::Answer<PluginService>> PluginClient::status() const {
  auto asking = ask("status");
  const auto answer = co_await asking;
  if (!answer) co_return answer.error();
  co_return PluginService{flag(*answer, "available"), answer->text("reason"),
                          anyOf(*answer, "plugins")};
}

// Collects the pages into one list. A page that fails makes the whole call fail, and the rows
// gathered before it are dropped.
Task<PluginClient::Answer<std::vector<PluginRow>>> PluginClient::list() const {
  constexpr int kMostPages = 1000;
  const PluginClient client = *this;  // this one may go meanwhile
  std::vector<PluginRow> rows;
  int64_t offset = 0;
  // Bounds the number of requests even if every answer promises more. At the limit the rows so far
  // are returned as a success.
  for (int page = 0; page < kMostPages; ++page) {
    auto asking = client.ask("list", {{"offset", offset}});
    const auto answer = co_await asking;
    if (!answer) co_return answer.error();
    const JSONValue plugins = anyOf(*answer, "plugins");
    if (plugins.arrayValue()) {
      for (const JSONValue& plugin : *plugins.arrayValue()) {
        if (auto row = PluginRow::read(plugin)) rows.push_back(std::move(*row));
      }
    }
    // The offset has to grow, or the same page would be fetched again. With offset 0 and "next" 50
    // the second request asks from 50; if that answer says 50 again, the loop ends. A missing
    // "next" counts as 0 and ends it too.
    const int64_t next = number(*answer, "next").value_or(0);
    if (!flag(*answer, "more") || next <= offset) break;
    offset = next;
  }
  co_return rows;
}

// A job that failed is still a successful answer: its error is in the returned job. The call
// itself fails only when the question about the job did.
Task<PluginClient::Answer<PluginJob>> PluginClient::job(int64_t id) const {
  auto asking = ask("job", {{"job", id}});
  const auto answer = co_await asking;
  if (!answer) co_return answer.error();
  PluginJob job;
  job.state = answer->text("state");
  job.result = anyOf(*answer, "result");
  const std::string error = answer->text("error");
  if (!error.empty()) job.error = PluginError{error, answer->text("detail")};
  job.doneBytes = number(*answer, "done_bytes").value_or(0);
  job.totalBytes = number(*answer, "total_bytes").value_or(0);
  co_return job;
}

}  // namespace kolva::settings
