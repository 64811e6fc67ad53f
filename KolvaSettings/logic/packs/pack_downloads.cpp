// Checks, downloads, updates and restores: PackController.

#include <algorithm>

#include "KolvaSettings/logic/packs/pack_controller.h"
#include "KolvaSettings/logic/settings/config_model.h"

namespace kolva::settings {
namespace {

// Takes the first entry that has this id and that isUsable() accepts. An entry that exists but
// doesn't suit appVersion gives the same empty result as one that isn't listed.
std::optional<GlossaryPackInfo> usable(const std::vector<GlossaryPackInfo>& packs,
                                       const std::string& pair, const std::string& appVersion) {
  const auto found = std::find_if(packs.begin(), packs.end(), [&](const GlossaryPackInfo& pack) {
    return pack.id == pair && pack.isUsable(appVersion);
  });
  return found == packs.end() ? std::nullopt : std::optional(*found);
}

// Holds its own copies of the row, the store and the callbacks, because run() is executed by
// workers_ while the controller goes on with its rows.
struct GlossaryDownload {
  PackDownloader downloader;
  GlossaryStore store;
  PackRow row;
  std::string appVersion;
  PackProgress progress;
  std::function<PackResult<void>()> sameFolder;

  // Fetches into the store's download path first and installs from there, so a failed download
  // never reaches install(). Returns the entry that was installed, which downloadPack() keeps as
  // the row's remote.
  PackResult<GlossaryPackInfo> run(const std::stop_token& stop) const {
    std::optional<GlossaryPackInfo> info = row.remote;
    // A list is asked for only when no earlier check left an entry in the row.
    if (!info) {
      const auto packs = downloader.checkGlossaries(stop);
      if (!packs) return packs.error();
      info = usable(*packs, row.id(), appVersion);
      if (!info) return PackError::notFound();
    }
    if (const auto prepared = store.prepare(); !prepared) return prepared.error();
    const std::string part = store.downloadPath(*info);
    const std::string path = "glossary/" + info->file;
    const auto done = downloader.download({path, info->packFile(), part, path, info->checkedFrom},
                                          progress, stop);
    if (!done) return done.error();
    // Asked after the long download and right before install(), since the folder chosen at the
    // start may no longer be the right one by then.
    if (const auto same = sameFolder(); !same) return same.error();
    const auto installed = store.install(part, row.source, row.target);
    if (!installed) return installed.error();
    return *info;
  }
};

struct CheckedModel {
  ModelPlan plan;
  std::string name;
};

// Every kind other than voice is checked as the translator. A voice gets an empty name, as only
// the translator's manifest hands one on.
PackResult<CheckedModel> checkOne(const PackDownloader& downloader, const PackSubject& subject,
                                  const std::stop_token& stop) {
  if (subject.kind == PackSubject::Kind::voice) {
    const auto manifest = downloader.checkVoice(subject.model, stop);
    if (!manifest) return manifest.error();
    return CheckedModel{ModelPlan(*manifest), ""};
  }
  const auto manifest = downloader.checkTranslator(stop);
  if (!manifest) return manifest.error();
  return CheckedModel{ModelPlan(*manifest), manifest->name};
}

// Serves both downloads and imports: with a package the files are extracted from it, without one
// they come from the downloader. An absent plan makes run() ask for the manifest itself.
struct ModelInstallation {
  PackDownloader downloader;
  ModelStore store;
  PackSubject subject;
  std::string appVersion;
  std::optional<ModelPlan> plan;
  std::optional<OfflinePackage> package;
  PackProgress progress;
  std::function<PackResult<void>()> sameFolder;

  PackResult<void> run(const std::stop_token& stop) const {
    ModelPlan wanted;
    if (plan) {
      wanted = *plan;
    } else {
      const auto checked = checkOne(downloader, subject, stop);
      if (!checked) return checked.error();
      wanted = checked->plan;
    }
    // Comes before the store is touched, so a plan that doesn't suit this application costs no
    // transfer.
    if (const auto refusal = wanted.refusal(appVersion)) return *refusal;

    const bool isVoice = subject.kind == PackSubject::Kind::voice;
    const std::string primary = isVoice ? "voice/" : "translator/";
    // The mirror path has the version in it, the primary one hasn't. For version 3 of the
    // translator and a file a.bin they are translator/v3/a.bin and translator/a.bin.
    const std::string mirror = (isVoice ? "voice/" + folderName(subject.model) : "translator") +
                               "/v" + std::to_string(wanted.version) + "/";
    ModelStore::Installation installation;
    installation.version = wanted.version;
    installation.files = wanted.files;
    installation.extra = wanted.extra;
    installation.progress = progress;
    installation.beforeCommit = sameFolder;
    // Captures locals of run() by reference, so the store may call it only until install()
    // returns. The progress to report to is the one the store passes in, not the member.
    installation.fetch = [&](const PackFile& file, const std::string& to,
                             const PackProgress& bytes) {
      if (package) return package->extract(file, to, bytes, downloader.freeBytes, stop);
      return downloader.download(
          {primary + file.file, file, to, mirror + file.file, wanted.checkedFrom}, bytes, stop);
    };
    return store.install(installation, stop);
  }
};

}  // namespace

// One button whose meaning follows from the state: it cancels a transfer, does nothing during
// other work, and otherwise checks, installs, restores or downloads. Rows are searched only when
// the subject has no card.
void PackController::press(const PackSubject& subject) {
  const ModelCard* model = card(subject);
  const PackRow* found = model ? nullptr : row(subject.pair);
  if (!model && !found) return;
  const PackActivity& activity = model ? model->activity : found->activity;
  if (activity.isTransfer()) return cancel(subject);
  if (!activity.isIdle()) return;
  if (model) {
    // A model that is missing and one that has an update take the same way, as installModel()
    // covers both.
    if (model->installed && !model->hasUpdate()) {
      checkModel(subject);
    } else {
      installModel(subject, {});
    }
  } else if (found->installed && !found->hasUpdate()) {
    checkPacks({subject.pair});
  } else if (!found->installed && found->builtinVersion &&
             (!found->remote || *found->builtinVersion >= found->remote->version)) {
    // The built-in glossary is enough when no remote one is known or when it is at least as new.
    // Built-in 5 against remote 5 is restored without a download; against remote 6 it is
    // downloaded.
    restorePack(*found);
  } else {
    downloadPack(*found);
  }
}

// A running transfer can be pressed even during an import, because that press cancels it. An idle
// row has to wait for the imports that canCheckAll() looks at.
bool PackController::canPress(const PackRow& row) const {
  return row.activity.isTransfer() || (row.activity.isIdle() && canCheckAll());
}

// Only imports into the glossary and learning places count here; those of a translator or a voice
// leave the rows usable.
bool PackController::canCheckAll() const {
  return !importing_.count(PackImportPlace::glossary) &&
         !importing_.count(PackImportPlace::learning);
}

void PackController::checkAllPacks() { checkPacks(installedPairs()); }

std::vector<std::string> PackController::installedPairs() const {
  std::vector<std::string> pairs;
  for (const PackRow& row : rows_) {
    if (row.installed) pairs.push_back(row.id());
  }
  return pairs;
}

// One request for the list serves all the pairs, which share one job from start() to release().
Task<void> PackController::checkPacks(std::vector<std::string> pairs) {
  // Keeps the controller alive while the coroutine is suspended; the other tasks here do the same.
  const auto self = shared_from_this();
  Subjects subjects;
  for (const std::string& pair : pairs) {
    PackRow* row = findRow(pair);
    // Unknown and busy pairs are left out without a note, so they don't hold up the rest.
    if (!row || !row->activity.isIdle()) continue;
    row->note.reset();
    row->noteIsGood = false;
    subjects.push_back(row->subject());
  }
  if (subjects.empty()) co_return;
  const Job job = start(subjects, {PackActivity::Kind::checking}, true);
  auto waiting = seeded();
  co_await waiting;
  auto checking =
      workers_.run([downloader = downloader_](
                       const std::stop_token& stop) { return downloader.checkGlossaries(stop); },
                   job.stop);
  const auto packs = co_await checking;
  for (const PackSubject& subject : subjects) {
    PackRow& row = *findRow(subject.pair);
    // Without a list every subject gets the error as its note and keeps the remote entry it had.
    if (!packs) {
      row.note = text(packs.error(), subject, false);
      continue;
    }
    // Clears the entry when the list has nothing usable for the pair; the note then says that the
    // pack is the latest.
    row.remote = usable(*packs, subject.pair, parts_.appVersion);
    // A pack that isn't installed counts as version 0, so remote 1 is news for it. With 4
    // installed, remote 4 is not.
    row.noteIsGood =
        row.remote && row.remote->version > (row.installed ? row.installed->version : 0);
    row.note = row.noteIsGood
                   ? LocalText::key("learning.has_update", {std::to_string(row.remote->version)})
                   : LocalText::key("learning.latest");
  }
  release(subjects, job.token);
}

// Takes the row by value, since it is still needed after the awaits, when a reference into rows_
// might no longer hold.
Task<void> PackController::downloadPack(PackRow row) {
  const auto self = shared_from_this();
  const PackSubject subject = row.subject();
  findRow(subject.pair)->note.reset();
  findRow(subject.pair)->noteIsGood = false;
  const Job job = start(
      {subject}, {PackActivity::Kind::downloading, 0, row.remote ? row.remote->size : 0}, false);
  auto waiting = seeded();
  co_await waiting;
  auto finding = folder();
  const auto found = co_await finding;
  // The cancelled value is only a start for the case that the folder is found; the worker's result
  // replaces it.
  PackResult<GlossaryPackInfo> done = found ? PackError::cancelled() : found.error();
  if (found) {
    GlossaryDownload download{downloader_,
                              glossaries(*found),
                              row,
                              parts_.appVersion,
                              progressOf(subject, job.token, false),
                              sameFolder(*found, job.stop)};
    auto running = workers_.run([download = std::move(download)](
                                    const std::stop_token& stop) { return download.run(stop); },
                                job.stop);
    done = co_await running;
  }
  if (done) {
    findRow(subject.pair)->remote = *done;
  } else {
    // The sources may have replaced the file meanwhile: the next try asks for their list.
    findRow(subject.pair)->remote.reset();
    findRow(subject.pair)->note = text(done.error(), subject, false);
    // After a failure the row is released before the reading, after a success only at the end, so
    // that a new pack is read in while its row is still taken.
    release({subject}, job.token);
  }
  auto reading = refresh();
  co_await reading;
  // Sent after refresh(), so that whoever reacts to it finds the rows already read again.
  if (done) events({PackEvent::Kind::installed, subject});
  release({subject}, job.token);
}

// Puts the built-in glossary back through the store, without the downloader. The row's remote
// entry stays as it was, and only a success reads the state again.
Task<void> PackController::restorePack(PackRow row) {
  const auto self = shared_from_this();
  const PackSubject subject = row.subject();
  findRow(subject.pair)->note.reset();
  const Job job = start({subject}, {PackActivity::Kind::checking}, false);
  auto waiting = seeded();
  co_await waiting;
  auto finding = folder();
  const auto found = co_await finding;
  PackResult<void> done;
  if (found) {
    auto restoring = workers_.run(
        [store = glossaries(*found), row](const std::stop_token& stop) {
          return store.restoreBuiltin(row.source, row.target, stop);
        },
        job.stop);
    done = co_await restoring;
  } else {
    done = found.error();
  }
  if (done) {
    auto reading = refresh();
    co_await reading;
    events({PackEvent::Kind::installed, subject});
  } else {
    findRow(subject.pair)->note = text(done.error(), subject, false);
  }
  release({subject}, job.token);
}

// Has to run before checkWhenOpened(), which reads the flag just once, when it decides whether to
// subscribe.
void PackController::opened(const std::vector<std::string>& arguments) {
  checksWhenOpened_ = std::find(arguments.begin(), arguments.end(), "--guide") == arguments.end();
}

void PackController::checkWhenOpened(const std::shared_ptr<ConfigModel>& config) {
  if (!checksWhenOpened_) return;
  // Both pointers are weak because the subscription is kept in openingWatch_: a strong one to the
  // controller would make it own itself.
  const auto look = [weak = weak_from_this(), model = std::weak_ptr(config)] {
    const auto self = weak.lock();
    const auto config = model.lock();
    if (!self || !config || self->hasOpened_ ||
        config->loadState() != ConfigModel::LoadState::ready) {
      return;
    }
    // Set before the check starts, so that later changes of the config, even during the check,
    // don't start another.
    self->hasOpened_ = true;
    self->openingCheck(config);
  };
  openingWatch_ = config->subscribe(look);
  // The config may be ready already, and then no change need come to trigger the subscription.
  look();
}

Task<void> PackController::openingCheck(std::shared_ptr<ConfigModel> config) {
  const auto self = shared_from_this();
  // Nobody is asked when there is nobody to ask.
  if (!config->boolean("update.notify") || !parts_.trust.hasSource()) co_return;
  // The rows have to be loaded first, because checkAllPacks() takes the installed pairs from them.
  // If loading doesn't make the controller ready, the check is dropped.
  auto loading = load();
  co_await loading;
  if (ready_) checkAllPacks();
}

Task<void> PackController::checkModel(PackSubject subject) {
  const auto self = shared_from_this();
  findCard(subject)->note.reset();
  // The old plan goes before the request, so a failed check leaves none behind for installModel()
  // to pick up.
  checked_.erase(subject);
  const Job job = start({subject}, {PackActivity::Kind::checking}, true);
  auto checking =
      workers_.run([downloader = downloader_, subject](
                       const std::stop_token& stop) { return checkOne(downloader, subject, stop); },
                   job.stop);
  const auto checked = co_await checking;
  ModelCard& card = *findCard(subject);
  if (checked) {
    card.remoteVersion = checked->plan.version;
    card.remoteName = checked->name;
    // Kept together with the card's remoteVersion; installModel() uses the plan only while the two
    // agree.
    checked_.insert_or_assign(subject, checked->plan);
  } else {
    const PackError::Kind kind = checked.error().kind;
    // Only these two kinds are told as they are. Any other, a disk error for example, is shown as
    // a network failure.
    const bool isTold = kind == PackError::Kind::invalid || kind == PackError::Kind::noSource;
    card.note = text(isTold ? checked.error() : PackError::network(), subject, false);
  }
  release({subject}, job.token);
}

// Without a package this downloads; importModel() passes one to install from it instead.
Task<void> PackController::installModel(PackSubject subject,
                                        std::optional<OfflinePackage> package) {
  const auto self = shared_from_this();
  std::optional<ModelPlan> plan;
  // Takes the plan out of checked_, so it serves one attempt at most. If the card shows version 7
  // and the plan is of 7 it is reused; otherwise it stays empty and the worker asks for the
  // manifest.
  if (const auto known = checked_.extract(subject);
      known && findCard(subject)->remoteVersion == known.mapped().version) {
    plan = known.mapped();
  }
  if (package) {
    // A package is installed by its own manifest, whatever an earlier check found.
    plan.reset();
    if (package->translator) plan = ModelPlan(*package->translator);
    if (package->voice) plan = ModelPlan(*package->voice);
  }
  findCard(subject)->note.reset();
  const bool isImport = package.has_value();
  // The total is 0 when it isn't known yet; for a download it is left at its default even if a
  // plan is at hand.
  const PackActivity activity =
      isImport ? PackActivity{PackActivity::Kind::importing, 0, plan ? plan->totalSize() : 0}
               : PackActivity{PackActivity::Kind::downloading};
  const Job job = start({subject}, activity, false);
  auto finding = folder();
  const auto found = co_await finding;
  PackResult<void> done;
  if (found) {
    ModelInstallation installation{downloader_,
                                   models(*found, subject),
                                   subject,
                                   parts_.appVersion,
                                   plan,
                                   package,
                                   progressOf(subject, job.token, isImport),
                                   sameFolder(*found, job.stop)};
    auto running = workers_.run([installation = std::move(installation)](
                                    const std::stop_token& stop) { return installation.run(stop); },
                                job.stop);
    done = co_await running;
  } else {
    done = found.error();
  }
  ModelCard& card = *findCard(subject);
  // Cleared after success and failure alike, as the plan that belonged to it has been used up
  // above.
  card.remoteVersion.reset();
  card.remoteName.clear();
  if (!done) {
    card.note = text(done.error(), subject, isImport);
    release({subject}, job.token);
  }
  auto reading = refresh();
  co_await reading;
  if (done) events({PackEvent::Kind::installed, subject});
  release({subject}, job.token);
}

}  // namespace kolva::settings
