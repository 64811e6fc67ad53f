// Importing, renaming and removing skins.

#include "KolvaSettings/logic/skins/skin_controller.h"
#include "KolvaSettings/logic/texts/one_line.h"
#include "platform/ascii.h"

namespace kolva::settings {
namespace {

using Object = JSONValue::Object;
using Answer = std::optional<JSONValue>;

Answer answerOf(const std::optional<HelperOutput>& output) {
  return output ? JSONValue::parsed(output->output) : std::nullopt;
}

bool isTrue(const Answer& answer, const char* key) {
  const JSONValue* value = answer ? answer->member(key) : nullptr;
  return value && value->boolValue().value_or(false);
}

// Exit status and the answer's own `ok` must agree. True also means that `answer` holds a value,
// on which runImport() relies when it reads the warnings.
bool succeeded(const std::optional<HelperOutput>& output, const Answer& answer) {
  return output && output->status == 0 && isTrue(answer, "ok");
}

LocalText failureText(const std::optional<JSONValue>& answer, const char* key,
                      const char* unknown) {
  const auto message = SkinMessage::read(answer ? answer->member("error") : nullptr);
  return message ? LocalText::filled(key, {message->text()}) : LocalText::key(unknown);
}

// Takes the first reason there is: the first of `errors`, then `error`, then the tool's message
// outside its JSON, and at last a question mark.
LocalText importFailure(const std::optional<HelperOutput>& output,
                        const std::optional<JSONValue>& answer) {
  constexpr const char* kKey = "skin.import_failed";
  const auto errors = SkinMessage::readAll(answer ? answer->member("errors") : nullptr);
  if (!errors.empty()) return LocalText::filled(kKey, {errors[0].text()});
  const auto message = SkinMessage::read(answer ? answer->member("error") : nullptr);
  if (message) return LocalText::filled(kKey, {message->text()});
  const std::string said = output ? oneLine(output->message) : "";
  return LocalText::key(kKey, {said.empty() ? "?" : said});
}

// Above 40 characters the tool refuses it.
std::string shortened(const std::string& name) {
  // Counts only bytes that begin a UTF-8 character, so no character is cut in two. Of 41
  // characters with three bytes each, the loop stops at the 41st and 120 bytes remain.
  size_t end = 0;
  for (size_t left = SkinController::longestName; end < name.size(); ++end) {
    const bool starts = (static_cast<unsigned char>(name[end]) & 0xC0) != 0x80;
    if (starts && left-- == 0) break;
  }
  return name.substr(0, end);
}

// An empty `id` clears the keys; remove() does that first and puts the real id back if the tool
// fails.
JSONValue patchOf(const std::vector<std::string>& keys, const std::string& id) {
  Object patch;
  for (const std::string& key : keys) patch.emplace(key, id);
  return patch;
}

}  // namespace

// There is one place each for a held package and a question, so an import is turned away while
// either is taken.
Task<void> SkinController::importSkin(std::string path) {
  // Keeps the controller alive while the coroutine is suspended, even if its page lets go of it.
  const auto self = shared_from_this();
  if (!parts_.tool || isWorking_ || held_ || question_) co_return;
  isWorking_ = true;
  note_.reset();
  changed();
  Held package{path, {}};
  // Only a .zip, in upper or lower case, is staged; any other path goes to the tool directly. The
  // lambda has its own share of the area, so it needs nothing of the controller.
  if (platform::ascii_lower(path).ends_with(".zip")) {
    auto staging =
        on_worker([area = parts_.staging, path] { return area->stage(path, largestPackage); });
    const auto staged = co_await staging;
    if (!staged) {
      isWorking_ = false;
      fail(LocalText::filled("skin.import_failed", {LocalText::failure(staged.error())}));
      co_return;
    }
    package = {staged->path, *staged};
  }
  auto import = runImport(package, "");
  co_await import;
  isWorking_ = false;
  changed();
}

// Serves the first try, with an empty mode, and the one after the user's answer. With a mode, a
// taken id no longer leads to a question, so the user isn't asked twice.
Task<void> SkinController::runImport(Held package, std::string mode) {
  const auto self = shared_from_this();
  std::vector<std::string> arguments = {"import", package.path};
  if (!mode.empty()) arguments.push_back(mode);
  arguments.emplace_back("--json");
  auto run = parts_.tool->run(arguments);
  const std::optional<HelperOutput> output = co_await run;
  const Answer answer = answerOf(output);
  const std::string id = answer ? answer->text("id") : "";
  if (mode.empty() && isTrue(answer, "id_taken")) {
    // This branch returns before the discard because the second try reads the same staged copy.
    held_ = package;
    question_ = {Question::Kind::exists, id,
                 LocalText::key("skin.import_exists_sheet", {id, answer->text("suggested_id")})};
    changed();
    co_return;
  }
  if (package.item) parts_.staging->discard(*package.item);
  if (!succeeded(output, answer)) {
    fail(importFailure(output, answer));
    co_return;
  }
  // A replaced skin keeps its id, so the import changes no setting. When one names the skin, the
  // model is asked to reload.
  if (isTrue(answer, "replaced") && !keysNaming(id).empty()) {
    auto reloaded = parts_.model->reloadFiles();
    co_await reloaded;
  }
  // Set before load(), which ends by validating the chosen skin.
  selected_ = id;
  auto loaded = load();
  co_await loaded;
  note_ = LocalText::key("skin.import_done", {id});
  const auto warnings = SkinMessage::readAll(answer->member("warnings"));
  if (!warnings.empty()) {
    note_ =
        LocalText::lines({*note_, LocalText::filled("skin.status_warning", {warnings[0].text()})});
  }
  changed();
}

Task<void> SkinController::answerExists(std::string mode) {
  const auto self = shared_from_this();
  if (!question_ || question_->kind != Question::Kind::exists || !held_) co_return;
  question_.reset();
  // Question and package are taken out before the wait, so a second answer returns at the guard
  // above.
  const Held package = *std::exchange(held_, {});
  if (mode.empty()) {
    if (package.item) parts_.staging->discard(*package.item);
    changed();
    co_return;
  }
  isWorking_ = true;
  changed();
  auto import = runImport(package, mode);
  co_await import;
  isWorking_ = false;
  changed();
}

void SkinController::startRename(const std::string& id, const UIStrings& strings) {
  for (const SkinRow& row : rows(strings)) {
    if (row.id != id || !row.canRename) continue;
    // rows() adds the id to a name that occurs twice, and the edit must start without it: "Ink
    // (a)" with id "a" becomes "Ink". A name that is nothing but the tail stays whole.
    const std::string tail = " (" + id + ")";
    const bool hasTail = row.name.size() > tail.size() && row.name.ends_with(tail);
    note_.reset();
    selected_ = id;
    renaming_ = {id, row.name.substr(0, row.name.size() - (hasTail ? tail.size() : 0))};
    changed();
    return;
  }
}

void SkinController::cancelRename() {
  renaming_.reset();
  changed();
}

Task<void> SkinController::rename(std::string name) {
  const auto self = shared_from_this();
  if (!renaming_) co_return;
  // Taken out before the wait, so the edit closes and a second call does nothing.
  const std::string id = std::exchange(renaming_, {})->id;
  const std::string wanted = shortened(oneLine(name));
  changed();
  if (!parts_.tool || wanted.empty()) co_return;
  if (wanted.starts_with('-')) {  // the tool would take it for an option
    fail(LocalText::key("skin.rename_failed_unknown"));
    co_return;
  }
  auto run = parts_.tool->run({"rename", id, wanted, "--json"});
  const std::optional<HelperOutput> output = co_await run;
  const Answer answer = answerOf(output);
  if (!succeeded(output, answer)) {
    fail(failureText(answer, "skin.rename_failed", "skin.rename_failed_unknown"));
  }
  auto loaded = load();
  co_await loaded;
}

void SkinController::askRemove(const std::string& id, const UIStrings& strings) {
  // Overwriting the question of an import would leave its package in held_ with no way to answer,
  // and so block later imports.
  if (question_) return;
  for (const SkinRow& row : rows(strings)) {
    if (row.id != id || !row.canDelete) continue;
    std::vector<LocalText> text = {LocalText::key("skin.delete_confirm", {row.name})};
    if (row.isUsed()) text.push_back(LocalText::key("skin.delete_in_use"));
    note_.reset();
    selected_ = id;
    question_ = {Question::Kind::remove, id, LocalText::joined(text, "\n\n")};
    changed();
    return;
  }
}

Task<void> SkinController::answerRemove(bool yes) {
  const auto self = shared_from_this();
  if (!question_ || question_->kind != Question::Kind::remove) co_return;
  const std::string id = std::exchange(question_, {})->id;
  // A yes during other work only closes the question. The flag is cleared below only by the call
  // that set it, so the other work keeps its mark.
  const bool begins = yes && parts_.tool && !isWorking_;
  isWorking_ = isWorking_ || begins;
  changed();
  if (!begins) co_return;
  auto removed = remove(id);
  co_await removed;
  isWorking_ = false;
  changed();
}

Task<void> SkinController::remove(std::string id) {
  const auto self = shared_from_this();
  const std::vector<std::string> keys = keysNaming(id);
  if (!keys.empty()) {  // the settings let go of it first
    // A failed save shows only as a higher count, so the count before is kept. The package stays
    // if the save failed or a setting still names the skin.
    const int failures = parts_.model->failedSaves();
    parts_.model->chooseSkin(patchOf(keys, ""));
    auto saved = parts_.model->flush();
    co_await saved;
    if (parts_.model->failedSaves() != failures || !keysNaming(id).empty()) co_return;
  }
  auto run = parts_.tool->run({"remove", id, "--json"});
  const std::optional<HelperOutput> output = co_await run;
  const Answer answer = answerOf(output);
  // The list is read before the outcome is judged, since find() below must tell whether the
  // package survived a failed removal.
  auto loaded = load();
  co_await loaded;
  if (succeeded(output, answer)) co_return;
  const std::optional<SkinEntry> left = find(id);
  if (!keys.empty() && left && !left->missing) {
    // Only the keys that named the skin get it back. If just `skin_light` did, `skin` and
    // `skin_dark` aren't touched.
    parts_.model->chooseSkin(patchOf(keys, id));
    auto saved = parts_.model->flush();
    co_await saved;
  }
  fail(failureText(answer, "skin.delete_failed", "skin.delete_failed_unknown"));
}

}  // namespace kolva::settings
