/*
 * Carries an update from the first look through the download to the installer, and reports each
 * step through the status and changed(). One activity runs at a time: looking and downloading
 * start only from idle and return to it at their end. Slow work runs on the workers with copies of
 * what it needs, while the members are changed on the main thread. The version handed over is
 * noted in the stored state, so that the next start can tell whether it was installed.
 */
#include "KolvaSettings/logic/updates/update_controller.h"

#include <algorithm>
#include <cstdio>

#include "KolvaSettings/logic/packs/pack_files.h"
#include "KolvaSettings/logic/packs/release_version.h"

namespace kolva::settings {
namespace {

// In units of 1048576 bytes with one decimal: 1572864 gives "1.5".
std::string megabytes(uint64_t bytes) {
  char text[32];
  std::snprintf(text, sizeof text, "%.1f", static_cast<double>(bytes) / 1048576);
  return text;
}

}  // namespace

// Needs a feed, so callers make sure that updates are available first.
LocalText UpdateController::hosted(const char* key, const char* hostKey) const {
  return parts_.feed->isCodeHost() ? LocalText::key(key)
                                   : LocalText::key(hostKey, {parts_.feed->host()});
}

LocalText UpdateController::notifyHint() const {
  return isAvailable() ? hosted("update.notify_hint", "mac.update.notify_hint_host")
                       : LocalText::key("mac.update.notify_hint_packs");
}

std::optional<std::string> UpdateController::releasePage() const {
  return release_ && parts_.feed ? parts_.feed->page(*release_) : std::nullopt;
}

void UpdateController::close() {
  // Asked before the workers are closed, so that a running download can end early instead of being
  // waited for in full.
  stop_.request_stop();
  workers_.close();
}

void UpdateController::opened(const std::vector<std::string>& arguments) {
  // Has to be set before open(), which may start the automatic look at once.
  checksWhenOpened_ = std::find(arguments.begin(), arguments.end(), "--guide") == arguments.end();
}

void UpdateController::open(const std::shared_ptr<ConfigModel>& model, Router& router) {
  if (finishLastUpdate()) router.select(SettingsPage::update);
  model_ = model;
  // Runs on every change of the model until the settings are ready, and then looks once. It holds
  // the controller weakly, because the controller itself owns the subscription.
  const auto look = [weak = weak_from_this()] {
    const auto self = weak.lock();
    const auto model = self ? self->model_.lock() : nullptr;
    if (!model || model->loadState() != ConfigModel::LoadState::ready || self->hasChecked_ ||
        !self->checksWhenOpened_ || !self->isAvailable()) {
      return;
    }
    // Set even if notices are off, so turning them on later starts no automatic look in this run.
    self->hasChecked_ = true;
    if (self->notifies()) self->look(true);
  };
  following_ = model->subscribe(look);
  // The model may be loaded already, and then no change might come to trigger this.
  look();
}

bool UpdateController::notifies() const {
  const auto model = model_.lock();
  return model && model->boolean("update.notify");
}

// True when the version that was handed over last time is the one that runs.
bool UpdateController::finishLastUpdate() {
  if (hasStarted_ || !isAvailable()) return false;
  hasStarted_ = true;
  const UpdateFolders& folders = *parts_.folders;
  const std::string& product = parts_.feed->product;
  UpdateState state = folders.readState();
  // With "1.3.0" noted and "1.3.0" running, the update has taken effect.
  const bool isInstalled = !state.pending.empty() && state.pending == parts_.currentVersion;
  if (isInstalled) {
    status_ = LocalText::key("update.updated", {parts_.currentVersion});
    folders.clean(product, "");
  }
  // The note is kept only while compare gives 1 for it against the running version; otherwise it
  // is settled and cleared.
  if (!state.pending.empty() &&
      ReleaseVersion::compare(state.pending, parts_.currentVersion) != 1) {
    state.pending.clear();
    folders.writeState(state);
  }
  folders.cleanInstalled(product, parts_.currentVersion);
  changed();
  return isInstalled;
}

Task<void> UpdateController::look(bool isAutomatic) {
  // Keeps the controller alive while the coroutine waits.
  const auto self = shared_from_this();
  if (!isAvailable() || activity_ != Activity::idle) co_return;
  // Set before the wait, so a second call in the meantime returns at the check above.
  activity_ = Activity::checking;
  if (!isAutomatic) status_ = LocalText::key("update.checking");
  changed();
  auto asking = workers_.run(
      [feed = *parts_.feed](const std::stop_token& stop) { return feed.latest(stop); });
  const auto latest = co_await asking;
  activity_ = Activity::idle;
  if (latest && ReleaseVersion::isNewerRelease(latest->version, parts_.currentVersion)) {
    found(*latest, isAutomatic);
  } else if (isAutomatic) {
    // Nobody asked.
  } else if (latest) {
    // A sure answer that nothing is newer drops a release found earlier. A failed look leaves it
    // in place.
    release_.reset();
    done_ = 0;
    status_ = LocalText::key("update.latest");
  } else if (latest.error().kind == PackError::Kind::invalid) {
    status_ = LocalText::key("update.invalid");
  } else if (latest.error().kind == PackError::Kind::notFound) {
    status_ = hosted("update.not_found", "mac.update.not_found_host");
  } else {
    status_ = hosted("update.network_failed", "mac.update.network_failed_host");
  }
  changed();
}

void UpdateController::found(const UpdateRelease& release, bool isAutomatic) {
  // The count of bytes belongs to one release; finding the same one again keeps it.
  if (release_ != release) done_ = 0;
  release_ = release;
  status_ = LocalText::key("update.available_status", {release.version});
  // A question comes up at most once per run, and never after a check by hand. The setting is
  // asked again, since it may have changed during the wait.
  if (isAutomatic && notifies() && !hasPrompted_ &&
      parts_.folders->readState().skipped != release.version) {
    hasPrompted_ = true;
    prompt_ = release;
  }
}

LocalText UpdateController::downloading() const {
  return LocalText::key("update.downloading", {megabytes(done_), megabytes(release_->size)});
}

void UpdateController::press() {
  // Only asks for the stop. The status changes when the worker has ended and download() goes on to
  // fail(). While checking or starting, the other branch does nothing, as download() needs idle.
  if (activity_ == Activity::downloading) {
    stop_.request_stop();
  } else {
    download();
  }
}

Task<void> UpdateController::download() {
  const auto self = shared_from_this();
  if (!isAvailable() || !release_ || activity_ != Activity::idle) co_return;
  activity_ = Activity::downloading;
  status_ = downloading();
  changed();
  // Progress is posted to the main thread and may arrive after its download has ended. The token
  // lets show() drop what belongs to an older one.
  const uint64_t token = ++token_;
  const UpdateRelease release = *release_;
  const PackProgress progress = [weak = weak_from_this(), token](uint64_t done, uint64_t total) {
    post_to_main([weak, token, done, total] {
      if (const auto self = weak.lock()) self->show(token, done, total);
    });
  };
  // A stop source stays stopped once asked, so each download needs a new one; otherwise a download
  // after a cancelled one would end at once.
  stop_ = std::stop_source();
  const std::stop_token stop = stop_.get_token();
  auto running = workers_.run(
      [feed = *parts_.feed, folders = *parts_.folders, release,
       progress](const std::stop_token& stop) -> PackResult<std::string> {
        auto package = folders.prepare(release, feed.product, stop);
        if (!package) return package;
        const auto done = feed.download(release, *package, progress, stop);
        if (!done) return done.error();
        // Once more, as the program that installs it will find it.
        const auto isWhole = PackFiles::matches(*package, release.packFile(), stop);
        // An error means that the check could not be done; false means that the file differs, and
        // then it is removed.
        if (!isWhole) return isWhole.error();
        if (*isWhole) return package;
        (void)PackFiles::remove(*package);
        return PackError::invalid();
      },
      stop);
  const auto package = co_await running;
  // A stop can still arrive after the worker has finished and before this line. The package is
  // then not opened and the download counts as cancelled.
  if (package && !stop.stop_requested()) {
    handOver(*package);
  } else {
    fail(package ? PackError::cancelled() : package.error());
  }
}

void UpdateController::show(uint64_t token, uint64_t done, uint64_t total) {
  if (token != token_ || activity_ != Activity::downloading) return;
  done_ = done;
  // Once all bytes have come the worker still checks the file, which the status shows.
  status_ = done < total ? downloading() : LocalText::key("update.verifying");
  changed();
}

void UpdateController::handOver(const std::string& package) {
  activity_ = Activity::starting;
  done_ = release_->size;
  status_ = LocalText::key("update.starting");
  changed();
  // Written first: the installation may end this program.
  UpdateState state = parts_.folders->readState();
  state.pending = release_->version;
  parts_.folders->writeState(state);
  if (parts_.openInstaller && parts_.openInstaller(package)) {
    status_ = LocalText::key("mac.update.installer_opened");
  } else {
    // Nothing was opened, so the note is taken back; otherwise a later start could report this
    // version as an update from here.
    state.pending.clear();
    parts_.folders->writeState(state);
    status_ = LocalText::key("update.launch_failed");
  }
  activity_ = Activity::idle;
  changed();
}

void UpdateController::fail(const PackError& error) {
  activity_ = Activity::idle;
  switch (error.kind) {
    case PackError::Kind::disk:
      status_ = LocalText::key("update.disk_failed");
      break;
    case PackError::Kind::invalid:
      // The check removes a package that doesn't match, so none of its bytes count any more.
      done_ = 0;
      status_ = LocalText::key("update.verify_failed");
      break;
    case PackError::Kind::busy:
      status_ = LocalText::key("mac.packs.busy");
      break;
    case PackError::Kind::cancelled:
      status_ = LocalText::key("update.cancelled");
      break;
    default:
      status_ = LocalText::key("update.download_failed");
  }
  changed();
}

void UpdateController::later() {
  prompt_.reset();
  changed();
}

void UpdateController::skip() {
  if (!prompt_ || !parts_.folders) return;
  UpdateState state = parts_.folders->readState();
  // The version has to be stored before later() clears the prompt.
  state.skipped = prompt_->version;
  parts_.folders->writeState(state);
  later();
}

void UpdateController::updateNow() {
  // Clears only the question; the release stays, and download() takes it from there.
  later();
  download();
}

}  // namespace kolva::settings
