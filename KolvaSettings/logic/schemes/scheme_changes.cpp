// Bringing schemes in, sending them on, and removing them.

#include "KolvaSettings/logic/schemes/scheme_controller.h"
#include "KolvaSettings/logic/schemes/scheme_text.h"
#include "KolvaSettings/logic/texts/one_line.h"

namespace kolva::settings {
namespace {

// A missing member, or one that yields no boolean, counts as false.
bool isTrue(const JSONValue& object, const char* key) {
  const JSONValue* value = object.member(key);
  return value && value->boolValue().value_or(false);
}

LocalText importFailed(LocalText detail) {
  return LocalText::filled("scheme.import_failed", {std::move(detail)});
}

// The detail falls back to "?" when the tool gave no output or its message has nothing left after
// oneLine.
LocalText toolSaid(const std::optional<HelperOutput>& output) {
  const std::string said = output ? oneLine(output->message, SchemeText::mostCharacters) : "";
  return importFailed(LocalText::literal(said.empty() ? "?" : said));
}

LocalText fallbackName(SchemeKind kind) {
  return LocalText::key(SchemeText::titleKey(kind, std::string(fallbackRef(kind))));
}

}  // namespace

// Staging runs on a worker, with copies of the staging area and the path, so that the worker
// doesn't touch this object, which belongs to the main thread. `self` keeps the object alive over
// each co_await.
Task<void> SchemeController::importPack(std::string path) {
  const auto self = shared_from_this();
  if (!parts_.tool) {
    tell(LocalText::key("mac.scheme.no_tool"));
    co_return;
  }
  // held_ has room for one package. A second import during an open question could overwrite it,
  // and the first package would stay staged with nothing left to discard it.
  if (isWorking_ || held_ || question_) co_return;
  setWorking(true);
  auto staging =
      on_worker([area = parts_.staging, path] { return area->stage(path, largestPackage); });
  const auto staged = co_await staging;
  if (staged) {
    auto import = runImport(*staged, "");
    co_await import;
  } else {
    tell(importFailed(LocalText::failure(staged.error())));
  }
  setWorking(false);
}

// Can take two passes. The first has an empty mode and may stop at a taken id, leaving the package
// in held_ and a question for the user. answerExists then calls again with the same package and
// the chosen mode. On the other paths the package is discarded here.
Task<void> SchemeController::runImport(StagingArea::Item package, std::string mode) {
  const auto self = shared_from_this();
  std::vector<std::string> arguments = {"import", package.path};
  if (!mode.empty()) arguments.push_back(mode);
  auto run = parts_.tool->run(arguments);
  const std::optional<HelperOutput> output = co_await run;
  const auto answer = output ? JSONValue::parsed(output->output) : std::nullopt;
  const bool isTaken = answer && isTrue(*answer, "id_taken");
  // Asks only in the first pass and only if the tool offers a free id. With a mode given, an id
  // that is still taken is reported as an error below, so the user isn't asked in circles.
  if (mode.empty() && isTaken && !answer->text("free_id").empty()) {
    held_ = package;
    question_ = {Question::Kind::exists,
                 {},
                 {},
                 LocalText::key("scheme.import_exists_sheet",
                                {answer->text("id"), answer->text("free_id")})};
    changed();
    co_return;
  }
  // Not before this point: the tool reads the package from its staged path, and the question above
  // needs it for the second pass.
  parts_.staging->discard(package);
  if (!answer) {
    tell(toolSaid(output));
    co_return;
  }
  if (output->status != 0 || !isTrue(*answer, "ok")) {
    // From the most exact reason to the vaguest: the taken id, then the tool's own structured
    // answer if it has "ok", then whatever text it printed.
    tell(isTaken ? importFailed(LocalText::key("scheme.err_id_taken", {answer->text("id")}))
         : answer->member("ok") ? SchemeText::importFailed(*answer)
                                : toolSaid(output));
    co_return;
  }
  const SchemeKind kind = answer->text("kind") == "aux" ? SchemeKind::aux : SchemeKind::shuangpin;
  const std::string ref = answer->text("ref");
  // Must be read before the setting is changed below; afterwards the two would be equal for each
  // import.
  const bool wasInUse = inUse(kind) == ref;
  // The catalog is read first, so that it can already list the new scheme when the setting names
  // it.
  auto loaded = load();
  co_await loaded;
  parts_.model->set(ConfigKey(settingOf(kind)), ref);
  auto saved = parts_.model->flush();
  co_await saved;
  if (wasInUse && isTrue(*answer, "replaced")) {  // the setting is the same, its files are not
    auto reloaded = parts_.model->reloadFiles();
    co_await reloaded;
  }
  tell(SchemeText::importDone(*answer));
}

// Ends the question that runImport left. Question and package are both taken out before anything
// else runs, so a second answer finds nothing to act on.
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

// The tool writes to a staged slot, and deliver brings the result to the user's path only after
// the tool reports "ok". `entry` points into the catalog's list and is used only before the first
// co_await.
Task<void> SchemeController::exportPack(std::string ref, std::string path) {
  const auto self = shared_from_this();
  const SchemeKind kind = tab_;
  const SchemeEntry* entry = find(kind, ref);
  if (!parts_.tool || isWorking_ || !entry || !entry->canExport) co_return;
  setWorking(true);
  const auto slot = parts_.staging->slot("pack.zip");
  if (!slot) {
    tell(LocalText::key("scheme.err_export_write"));
  } else {
    auto exporting = run({"export", std::string(word(kind)), ref, slot->path});
    const auto answer = co_await exporting;
    if (answer && isTrue(*answer, "ok")) {
      tell(parts_.staging->deliver(*slot, path) ? LocalText::key("scheme.export_done", {path})
                                                : LocalText::key("scheme.err_export_write"));
    } else {
      parts_.staging->discard(*slot);
      // Without an answer there is nothing to add, since run() has told the reason.
      if (answer) tell(SchemeText::error(answer->text("error_key")));
    }
  }
  setWorking(false);
}

// The question keeps the tab and ref of its own, so switching tabs or rows before the answer
// doesn't change what gets removed.
void SchemeController::askRemove() {
  const auto entry = chosen();
  if (question_ || isWorking_ || !entry || !entry->canDelete) return;
  // chosen() may have fallen back to the scheme in use or the first row; this makes it an explicit
  // selection.
  selected_[tab_] = entry->ref;
  const LocalText name = SchemeText::name(*entry);
  question_ = {Question::Kind::remove, tab_, entry->ref,
               entry->ref == inUse(tab_)
                   ? LocalText::filled("scheme.delete_in_use", {name, fallbackName(tab_)})
                   : LocalText::filled("scheme.delete_confirm", {name})};
  changed();
}

Task<void> SchemeController::answerRemove(bool yes) {
  const auto self = shared_from_this();
  if (!question_ || question_->kind != Question::Kind::remove) co_return;
  const Question question = *std::exchange(question_, {});
  changed();
  // Looked up again, because the list may have been reloaded while the question was open. remove()
  // takes the entry by value and so doesn't depend on the list, which it reloads itself.
  const SchemeEntry* entry = find(question.scheme, question.ref);
  if (!yes || !parts_.tool || isWorking_ || !entry) co_return;
  setWorking(true);
  auto removed = remove(*entry, question.scheme);
  co_await removed;
  setWorking(false);
}

// The order matters: switch the setting to the fallback, save it, have the tool remove the files,
// then reload the list. The settings thus don't name a scheme whose files are already gone.
Task<void> SchemeController::remove(SchemeEntry entry, SchemeKind kind) {
  const auto self = shared_from_this();
  const bool wasInUse = inUse(kind) == entry.ref;
  if (wasInUse) {  // the settings let go of it first
    const std::string fallback(fallbackRef(kind));
    // flush() is judged by this counter: if it was 2 before and is 3 afterwards, the save failed
    // and nothing is removed. The same holds if the setting has some other value by then.
    const int failures = parts_.model->failedSaves();
    parts_.model->set(ConfigKey(settingOf(kind)), fallback);
    auto saved = parts_.model->flush();
    co_await saved;
    if (parts_.model->failedSaves() != failures || inUse(kind) != fallback) co_return;
  }
  auto removing = run({"remove", std::string(word(kind)), entry.ref});
  const auto answer = co_await removing;
  // Reloaded even after a failure, so that the list shows what is really there.
  auto loaded = load();
  co_await loaded;
  shown_.reset();
  if (!answer) co_return;
  if (!isTrue(*answer, "ok")) {
    tell(SchemeText::error(answer->text("error_key")));
    co_return;
  }
  // chosen() then falls back to the scheme in use.
  selected_.erase(kind);
  if (wasInUse) {
    tell(LocalText::filled("scheme.deleted_fallback",
                           {SchemeText::name(entry), fallbackName(kind)}));
  }
}

}  // namespace kolva::settings
