// Questions, their answers, and removing what was installed: PackController.

#include "KolvaSettings/logic/packs/pack_controller.h"

namespace kolva::settings {
namespace {

// In the folder of the data.
std::string placeOf(const PackSubject& subject) {
  // The result names the place in an error message, such as "glossary/zh-en.gloss". The translator
  // leaves the switch for the return below.
  switch (subject.kind) {
    case PackSubject::Kind::glossary:
      return "glossary/" + subject.pair + ".gloss";
    case PackSubject::Kind::voice:
      return "local/" + folderName(subject.model);
    case PackSubject::Kind::translator:
      break;
  }
  return "translator";
}

}  // namespace

// Only puts the question; nothing is deleted before answer(true). A subject that is busy gets no
// question, and then a pending import stays as it was.
void PackController::askRemove(const PackSubject& subject) {
  if (!isIdle(subject)) return;
  // The new question takes the place of the one this import was waiting for, so its package must
  // not stay behind.
  pendingImport_.reset();
  if (const ModelCard* model = card(subject)) {
    // A model that is not installed may still have files of a broken-off download or removal, and
    // those get a question of their own.
    if (!model->installed) return askRemoveLeftovers(subject);
    if (subject.kind == PackSubject::Kind::translator) {
      return ask(PackQuestion::Kind::remove, subject,
                 LocalText::key("learning.translator_remove_confirm"));
    }
    const bool isQwen = subject.model == VoiceModelKind::qwen;
    const auto name = LocalText::key(isQwen ? "models.row_qwen" : "models.row_sensevoice");
    return ask(PackQuestion::Kind::remove, subject,
               LocalText::filled("voice.remove_model_confirm", {LocalText::shortName(name)}));
  }
  const PackRow* found = row(subject.pair);
  if (!found->installed) return;
  ask(PackQuestion::Kind::remove, subject,
      LocalText::key("learning.remove_confirm", {}, {{"0", found->languageName()}}));
}

void PackController::askRemoveLeftovers(const PackSubject& subject) {
  if (!card(subject)->hasLeftovers) return;
  ask(PackQuestion::Kind::removeLeftovers, subject,
      LocalText::key("mac.packs.remove_partial_confirm"));
}

void PackController::answer(bool yes) {
  if (!question_) return;
  // Question and import are taken out before anything else happens, so a second answer finds
  // nothing to act on and a "no" drops the package as well.
  const PackQuestion question = *std::exchange(question_, {});
  const auto pending = std::exchange(pendingImport_, {});
  changed();
  // Asked again, because work on the subject may have begun while the question was open.
  if (!yes || !isIdle(question.subject)) return;
  switch (question.kind) {
    case PackQuestion::Kind::remove:
      remove(question.subject);
      break;
    case PackQuestion::Kind::removeLeftovers:
      removeLeftovers(question.subject);
      break;
    case PackQuestion::Kind::importOlder:
      // The package is installed only if it was stored for this very question.
      if (pending && pending->question == question.id) {
        installModel(question.subject, pending->package);
      }
      break;
  }
}

// The subject is taken by value because the coroutine can outlive answer(), whose local question
// holds the original.
Task<void> PackController::remove(PackSubject subject) {
  // Keeps the controller alive while the coroutine is suspended.
  const auto self = shared_from_this();
  const Job job = start({subject}, {PackActivity::Kind::checking}, false);
  if (!subject.isModel()) {
    auto waiting = seeded();
    co_await waiting;
  }
  auto finding = folder();
  const auto found = co_await finding;
  PackResult<void> done;
  if (found) {
    // The work runs with its own copies of subject and store. A pair is split at its first dash:
    // "zh-en" becomes "zh" and "en".
    auto removing = workers_.run(
        [subject, store = glossaries(*found)](const std::stop_token&) {
          if (subject.isModel()) return models(store.dataFolder, subject).remove();
          const std::string& pair = subject.pair;
          return store.remove(pair.substr(0, pair.find('-')), pair.substr(pair.find('-') + 1));
        },
        job.stop);
    done = co_await removing;
  } else {
    done = found.error();
  }
  if (!done) {
    reportRemoval(done.error(), subject);
  } else if (ModelCard* model = findCard(subject)) {
    model->note.reset();
    model->remoteVersion.reset();
    model->remoteName.clear();
  } else {
    findRow(subject.pair)->note.reset();
  }
  auto reading = refresh();
  co_await reading;
  // A model without its record is gone, even when some of its files stay.
  const ModelCard* model = card(subject);
  // A removal can fail and still send this event: if the record went but a file stayed, the error
  // is reported and the model counts as removed.
  if (done || (model && !model->installed)) events({PackEvent::Kind::removed, subject});
  // Comes last, so the subject stays taken until the state has been read again.
  release({subject}, job.token);
}

// Goes the same way as remove(), but for models only, and sends no removed event, since nothing
// installed has gone.
Task<void> PackController::removeLeftovers(PackSubject subject) {
  const auto self = shared_from_this();
  const Job job = start({subject}, {PackActivity::Kind::checking}, false);
  auto finding = folder();
  const auto found = co_await finding;
  PackResult<void> done;
  if (found) {
    auto removing = workers_.run([store = models(*found, subject)](
                                     const std::stop_token&) { return store.removeLeftovers(); },
                                 job.stop);
    done = co_await removing;
  } else {
    done = found.error();
  }
  if (done) {
    findCard(subject)->note.reset();
  } else {
    reportRemoval(done.error(), subject);
  }
  auto reading = refresh();
  co_await reading;
  release({subject}, job.token);
}

// Disk errors are shown with their system error and the place concerned; the others get the
// controller's own text.
void PackController::reportRemoval(const PackError& error, const PackSubject& subject) {
  say(error.kind == PackError::Kind::disk
          ? LocalText::failure(SettingsError::systemErrno(error.code, placeOf(subject)))
          : text(error, subject, false));
}

}  // namespace kolva::settings
