// Packages that the user brings along: PackController.

#include <algorithm>

#include "KolvaSettings/logic/packs/pack_controller.h"

namespace kolva::settings {
namespace {

// The time between two looks at question_ in importModel().
constexpr double questionInterval = 0.05;  // seconds

// Gives the place where a package of this kind belongs; learning is never the answer.
PackImportPlace homeOf(const PackageKind& kind) {
  switch (kind.kind) {
    case PackageKind::Kind::translator:
      return PackImportPlace::translator;
    case PackageKind::Kind::voice:
      return PackImportPlace::voice;
    case PackageKind::Kind::glossary:
      break;
  }
  return PackImportPlace::glossary;
}

// Three kinds have a text of their own, and the rest are told as an invalid package. As opening
// failed, the package's kind isn't known, so the translator is passed as the subject.
LocalText openingFailure(const PackError& error) {
  switch (error.kind) {
    case PackError::Kind::ambiguous:
    case PackError::Kind::unreadable:
    case PackError::Kind::noSource:
      return PackController::text(error, PackSubject::translator(), true);
    default:
      return LocalText::key("offline.invalid");
  }
}

}  // namespace

// Voices depend only on their own place and cards. Learning excludes glossary and translator
// imports in both directions, while those two may run side by side.
bool PackController::canImport(PackImportPlace place) const {
  if (importing_.count(place)) return false;
  if (place == PackImportPlace::voice) {
    // True as well when there are no voices.
    return std::all_of(voices_.begin(), voices_.end(),
                       [](const auto& entry) { return entry.second.activity.isIdle(); });
  }
  if (importing_.count(PackImportPlace::learning)) return false;
  if (place == PackImportPlace::glossary) return true;
  if (place == PackImportPlace::translator) return translator_.activity.isIdle();
  return !importing_.count(PackImportPlace::glossary) &&
         !importing_.count(PackImportPlace::translator);
}

void PackController::importPackage(const std::string& path, PackImportPlace place) {
  if (!canImport(place)) return;
  // Entered before the task starts, so that a second import into the same place is refused from
  // here on.
  importing_.insert(place);
  // Also lets go an importModel() that is waiting for the question to disappear.
  question_.reset();
  pendingImport_.reset();
  changed();
  runImport(path, place);
}

// Opens the package on a worker, then compares where it belongs with where it was dropped. Every
// outcome runs down to the erase at the end; a return in between would block the place for good.
Task<void> PackController::runImport(std::string path, PackImportPlace place) {
  const auto self = shared_from_this();
  auto opening = workers_.run([path, trust = parts_.trust](const std::stop_token&) {
    return OfflinePackage::open(path, trust);
  });
  const auto package = co_await opening;
  if (!package) {
    say(openingFailure(package.error()));
  } else if (const PackImportPlace home = homeOf(package->kind); !takes(place, home)) {
    say(LocalText::key("offline.wrong_kind", {},
                       {{"0", LocalText::key("offline.kind_" + std::string(placeName(home)))},
                        {"1", PackController::place(home)}}));
  } else {
    auto importing =
        home == PackImportPlace::glossary ? importGlossaries(*package) : importModel(*package);
    co_await importing;
  }
  importing_.erase(place);
  changed();
}

Task<void> PackController::importModel(OfflinePackage package) {
  const auto self = shared_from_this();
  const PackSubject subject =
      package.translator ? PackSubject::translator() : PackSubject::voice(package.kind.model);
  const ModelPlan plan =
      package.translator ? ModelPlan(*package.translator) : ModelPlan(*package.voice);
  // A package this application can't use is refused at once, without waiting for an open question.
  if (const auto refusal = plan.refusal(parts_.appVersion)) {
    say(text(*refusal, subject, true));
    co_return;
  }
  while (question_) {
    auto waiting = pause(questionInterval);
    co_await waiting;
  }
  // Read after the wait, because the installed version may have changed in the meantime and is
  // compared below.
  auto reading = refresh();
  co_await reading;
  const ModelCard& card = *findCard(subject);
  if (problem_ && !ready_) {
    say(*problem_);
  } else if (!card.activity.isIdle()) {
    say(LocalText::key("mac.packs.busy"));
  } else if (card.installed && plan.version == card.installed->version) {
    say(LocalText::key("offline.same", {card.installed->shownVersion()}));
  } else if (card.installed && plan.version < card.installed->version) {
    // With version 5 installed, a package of 5 ended above, one of 4 asks here, and one of 6 is
    // installed without asking.
    ask(PackQuestion::Kind::importOlder, subject,
        LocalText::key("offline.older", {plan.shownVersion, card.installed->shownVersion()}));
    // The import ends here without installing; the package is kept under the question's id, so
    // that an answer can be matched to it.
    pendingImport_ = PendingImport{package, question_->id};
  } else {
    auto installing = installModel(subject, package);
    co_await installing;
  }
}

// Imports the glossaries one after another and sums them up in a single message at the end.
Task<void> PackController::importGlossaries(OfflinePackage package) {
  const auto self = shared_from_this();
  auto reading = refresh();
  co_await reading;
  if (problem_ && !ready_) {
    say(*problem_);
    co_return;
  }
  int imported = 0, failed = 0;
  bool isCancelled = false;
  for (const GlossaryPackInfo& info : package.glossaries) {
    if (!info.isUsable(parts_.appVersion)) continue;
    // A loop, because seeding may have begun again while refresh() was awaited.
    while (seeding_) {
      auto waiting = seeded();
      co_await waiting;
      auto again = refresh();
      co_await again;
    }
    const PackRow* row = findRow(info.id);
    // Pairs that are unknown, busy or installed in the same or a newer version are passed over and
    // count neither as imported nor as failed.
    if (!row || !row->activity.isIdle() ||
        (row->installed && row->installed->version >= info.version)) {
      continue;
    }
    auto importing = importGlossary(package, info);
    const Imported done = co_await importing;
    imported += done == Imported::done;
    failed += done == Imported::failed;
    isCancelled = done == Imported::cancelled;
    // A cancel ends the whole import and not just this glossary; those already installed stay.
    if (isCancelled) break;
  }
  // Two imported and one failed give two lines. A cancel before the first success leaves out the
  // line that nothing was imported.
  std::vector<LocalText> lines;
  if (imported > 0) {
    lines.push_back(LocalText::key("offline.packs_imported", {std::to_string(imported)}));
  } else if (!isCancelled) {
    lines.push_back(LocalText::key("offline.packs_none"));
  }
  if (failed > 0) lines.push_back(LocalText::key("offline.packs_failed", {std::to_string(failed)}));
  if (isCancelled) lines.push_back(LocalText::key("offline.cancelled"));
  say(LocalText::lines(std::move(lines)));
}

// Takes the same steps as a download, with the file extracted from the package: prepare, extract,
// check the folder, install.
Task<PackController::Imported> PackController::importGlossary(OfflinePackage package,
                                                              GlossaryPackInfo info) {
  const auto self = shared_from_this();
  const PackSubject subject = PackSubject::glossary(info.id);
  findRow(info.id)->note.reset();
  findRow(info.id)->noteIsGood = false;
  const Job job = start({subject}, {PackActivity::Kind::importing, 0, info.size}, false);
  auto finding = folder();
  const auto found = co_await finding;
  PackResult<void> done;
  if (found) {
    auto running = workers_.run(
        [package, info, store = glossaries(*found), free = downloader_.freeBytes,
         progress = progressOf(subject, job.token, true),
         same = sameFolder(*found, job.stop)](const std::stop_token& stop) -> PackResult<void> {
          if (const auto prepared = store.prepare(); !prepared) return prepared;
          const std::string file = store.downloadPath(info);
          const auto copied = package.extract(info.packFile(), file, progress, free, stop);
          if (!copied) return copied;
          if (const auto unmoved = same(); !unmoved) return unmoved;
          return store.install(file, info.source, info.target);
        },
        job.stop);
    done = co_await running;
  } else {
    done = found.error();
  }
  if (done) {
    findRow(info.id)->remote = info;
    events({PackEvent::Kind::installed, subject});
  } else {
    findRow(info.id)->note = text(done.error(), subject, true);
  }
  release({subject}, job.token);
  auto reading = refresh();
  co_await reading;
  // Once a stop was requested, any failure counts as cancelled, whatever its error says; a
  // glossary that was installed all the same counts as done.
  co_return done              ? Imported::done
  : job.stop.stop_requested() ? Imported::cancelled
                              : Imported::failed;
}

}  // namespace kolva::settings
