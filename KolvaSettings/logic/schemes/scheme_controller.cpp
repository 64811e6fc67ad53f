#include "KolvaSettings/logic/schemes/scheme_controller.h"

#include <algorithm>

#include "KolvaSettings/logic/texts/one_line.h"
#include "formats/scheme_ref.h"

namespace kolva::settings {
namespace {

using Answer = std::optional<JSONValue>;

bool isTrue(const JSONValue& object, const char* key) {
  const JSONValue* value = object.member(key);
  return value && value->boolValue().value_or(false);
}

Answer answerOf(const std::optional<HelperOutput>& output) {
  return output ? JSONValue::parsed(output->output) : std::nullopt;
}

std::string titleKey(SchemeKind kind, const std::string& id) {
  return kind == SchemeKind::aux ? "advanced.aux_code_scheme_" + id : ShuangpinChoice::titleKey(id);
}

// A finding of the tool: its code is the key of a text with room for the details.
LocalText finding(const std::string& code, const JSONValue* details) {
  std::string joined;
  if (details && details->arrayValue()) {
    for (const JSONValue& one : *details->arrayValue()) {
      if (!one.stringValue()) continue;
      joined += (joined.empty() ? "" : ", ") + oneLine(*one.stringValue());
    }
  }
  return LocalText::key(code.empty() ? "scheme.err_load_failed" : code, {joined});
}

LocalText importFailure(const std::optional<HelperOutput>& output, const Answer& answer) {
  constexpr const char* kKey = "scheme.import_failed";
  if (!answer) {
    const std::string said = output ? oneLine(output->message) : "";
    return LocalText::key(kKey, {said.empty() ? "?" : said});
  }
  const JSONValue* issues = answer->member("issues");
  if (issues && issues->arrayValue()) {
    for (const JSONValue& issue : *issues->arrayValue()) {
      if (!isTrue(issue, "error")) continue;
      return LocalText::filled(kKey, {finding(issue.text("key"), issue.member("args"))});
    }
  }
  return LocalText::filled(kKey,
                           {finding(answer->text("error_key"), answer->member("error_args"))});
}

std::optional<SchemeEntry> readEntry(SchemeKind kind, const JSONValue& value) {
  SchemeEntry entry;
  entry.kind = kind;
  entry.ref = value.text("ref");
  if (entry.ref.empty()) return {};
  const std::string label = value.text("label_key");
  const std::string name = oneLine(value.text("name"));
  const std::string english = oneLine(value.text("name_en"));
  entry.name = !label.empty()
                   ? LocalText::key(label)
                   : LocalText::byLanguage(LocalText::literal(name),
                                           LocalText::literal(english.empty() ? name : english));
  entry.canDelete = isTrue(value, "can_delete");
  entry.canExport = isTrue(value, "can_export");
  entry.selectable = isTrue(value, "selectable");
  return entry;
}

}  // namespace

void SchemeController::setWorking(bool isWorking) {
  isWorking_ = isWorking;
  changed();
}

void SchemeController::tell(LocalText message) {
  message_ = std::move(message);
  changed();
}

void SchemeController::dismissMessage() {
  message_.reset();
  changed();
}

std::vector<SchemeController::Choice> SchemeController::choices(SchemeKind kind) const {
  std::vector<Choice> choices;
  for (const std::string& id : builtInSchemes(kind)) {
    choices.push_back({id, LocalText::key(titleKey(kind, id))});
  }
  for (const SchemeEntry& entry : entries_) {
    if (entry.kind != kind || !entry.canDelete || !entry.selectable) continue;
    choices.push_back({entry.ref, entry.name});
  }
  const std::string stored = parts_.model->string(settingOf(kind));
  const bool isKnown = std::any_of(choices.begin(), choices.end(),
                                   [&](const Choice& choice) { return choice.ref == stored; });
  if (!isKnown && !stored.empty()) {
    mivora::SchemeRef ref;
    const bool isRef = mivora::parse_scheme_ref(stored, &ref);
    choices.push_back({stored, LocalText::key("scheme.missing_row", {isRef ? ref.id : stored})});
  }
  return choices;
}

std::optional<SchemeEntry> SchemeController::chosen(SchemeKind kind) const {
  const std::string stored = parts_.model->string(settingOf(kind));
  for (const SchemeEntry& entry : entries_) {
    if (entry.kind == kind && entry.ref == stored) return entry;
  }
  return {};
}

Task<void> SchemeController::load() {
  const auto self = shared_from_this();
  if (!parts_.tool) co_return;
  const int number = ++listing_;
  auto run = parts_.tool->run({"list"});
  const std::optional<HelperOutput> output = co_await run;
  const Answer answer = answerOf(output);
  if (number != listing_ || !answer || !isTrue(*answer, "ok")) co_return;
  entries_.clear();
  for (const SchemeKind kind : allSchemeKinds) {
    const JSONValue* list = answer->member(word(kind));
    if (!list || !list->arrayValue()) continue;
    for (const JSONValue& value : *list->arrayValue()) {
      if (auto entry = readEntry(kind, value)) entries_.push_back(std::move(*entry));
    }
  }
  changed();
}

Task<void> SchemeController::importPack(std::string path) {
  const auto self = shared_from_this();
  if (!isReady() || held_ || question_) co_return;
  setWorking(true);
  auto staging =
      on_worker([area = parts_.staging, path] { return area->stage(path, largestPackage); });
  const auto staged = co_await staging;
  if (staged) {
    auto import = runImport(*staged, "");
    co_await import;
  } else {
    tell(LocalText::filled("scheme.import_failed", {LocalText::failure(staged.error())}));
  }
  setWorking(false);
}

Task<void> SchemeController::runImport(StagingArea::Item package, std::string mode) {
  const auto self = shared_from_this();
  std::vector<std::string> arguments = {"import", package.path};
  if (!mode.empty()) arguments.push_back(mode);
  auto run = parts_.tool->run(arguments);
  const std::optional<HelperOutput> output = co_await run;
  const Answer answer = answerOf(output);
  const std::string free = answer ? answer->text("free_id") : "";
  if (mode.empty() && !free.empty() && isTrue(*answer, "id_taken")) {
    held_ = package;
    question_ = {Question::Kind::exists,
                 {},
                 LocalText::key("scheme.import_exists_sheet", {answer->text("id"), free})};
    changed();
    co_return;
  }
  parts_.staging->discard(package);
  if (!answer || output->status != 0 || !isTrue(*answer, "ok")) {
    tell(importFailure(output, answer));
    co_return;
  }
  const SchemeKind kind = answer->text("kind") == "aux" ? SchemeKind::aux : SchemeKind::shuangpin;
  const std::string ref = answer->text("ref");
  const bool wasInUse = parts_.model->string(settingOf(kind)) == ref;
  auto loaded = load();
  co_await loaded;
  parts_.model->set(ConfigKey(settingOf(kind)), ref);
  auto saved = parts_.model->flush();
  co_await saved;
  if (wasInUse) {  // the setting is the same, its files are not
    auto reloaded = parts_.model->reloadFiles();
    co_await reloaded;
  }
  tell(LocalText::key("scheme.import_done", {answer->text("id")}));
}

Task<void> SchemeController::answerExists(std::string mode) {
  const auto self = shared_from_this();
  if (!question_ || question_->kind != Question::Kind::exists || !held_) co_return;
  question_.reset();
  const StagingArea::Item package = *std::exchange(held_, {});
  if (mode.empty()) {
    parts_.staging->discard(package);
    changed();
    co_return;
  }
  setWorking(true);
  auto import = runImport(package, mode);
  co_await import;
  setWorking(false);
}

Task<void> SchemeController::exportChosen(SchemeKind kind, std::string path) {
  const auto self = shared_from_this();
  const std::optional<SchemeEntry> entry = chosen(kind);
  if (!isReady() || !entry || !entry->canExport) co_return;
  setWorking(true);
  const auto slot = parts_.staging->slot("pack.zip");
  std::string error = "scheme.err_export_write";
  if (slot) {
    auto run = parts_.tool->run({"export", std::string(word(kind)), entry->ref, slot->path});
    const std::optional<HelperOutput> output = co_await run;
    const Answer answer = answerOf(output);
    if (!answer || !isTrue(*answer, "ok")) {
      if (answer) error = answer->text("error_key");
      parts_.staging->discard(*slot);
    } else if (parts_.staging->deliver(*slot, path)) {
      error.clear();
    }
  }
  isWorking_ = false;
  tell(error.empty() ? LocalText::key("scheme.export_done", {path}) : finding(error, nullptr));
}

void SchemeController::askRemove(SchemeKind kind) {
  const std::optional<SchemeEntry> entry = chosen(kind);
  if (question_ || !isReady() || !entry || !entry->canDelete) return;
  const LocalText fallback = LocalText::key(titleKey(kind, std::string(fallbackRef(kind))));
  question_ = {Question::Kind::remove, *entry,
               LocalText::filled("scheme.delete_in_use", {entry->name, fallback})};
  changed();
}

Task<void> SchemeController::answerRemove(bool yes) {
  const auto self = shared_from_this();
  if (!question_ || question_->kind != Question::Kind::remove) co_return;
  const SchemeEntry entry = std::exchange(question_, {})->entry;
  changed();
  if (!yes || !isReady()) co_return;
  setWorking(true);
  auto removed = remove(entry);
  co_await removed;
  setWorking(false);
}

Task<void> SchemeController::remove(SchemeEntry entry) {
  const auto self = shared_from_this();
  const char* setting = settingOf(entry.kind);
  const std::string fallback(fallbackRef(entry.kind));
  if (parts_.model->string(setting) == entry.ref) {  // the settings let go of it first
    const int failures = parts_.model->failedSaves();
    parts_.model->set(ConfigKey(setting), fallback);
    auto saved = parts_.model->flush();
    co_await saved;
    if (parts_.model->failedSaves() != failures || parts_.model->string(setting) != fallback) {
      co_return;
    }
  }
  auto run = parts_.tool->run({"remove", std::string(word(entry.kind)), entry.ref});
  const std::optional<HelperOutput> output = co_await run;
  const Answer answer = answerOf(output);
  auto loaded = load();
  co_await loaded;
  if (!answer || !isTrue(*answer, "ok")) {
    tell(finding(answer ? answer->text("error_key") : "scheme.err_delete", nullptr));
  }
}

}  // namespace kolva::settings
