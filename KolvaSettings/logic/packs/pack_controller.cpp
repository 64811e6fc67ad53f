// The state, loading, and what all tasks share. Checks and downloads are in
// pack_downloads.cpp, removals in pack_removals.cpp, imports in pack_imports.cpp.

#include "KolvaSettings/logic/packs/pack_controller.h"

#include <algorithm>
#include <condition_variable>
#include <filesystem>
#include <mutex>

#include "KolvaSettings/logic/packs/glossary_catalog.h"
#include "KolvaSettings/logic/packs/pack_files.h"

namespace kolva::settings {
namespace {

// Without a final "/" and such, so that two texts for one folder are equal.
std::string standard(const std::string& folder) {
  // This works on the text alone: "/a/./b/../data/" becomes "/a/data/" and then "/a/data". Links
  // aren't followed, and the length test below leaves the root "/" as it is.
  std::string path = std::filesystem::path(folder).lexically_normal();
  while (path.size() > 1 && path.ends_with('/')) path.pop_back();
  return path;
}

// A folder on the move wins over the error that may come with it, because text() has wording of
// its own for that.
PackError packError(const PhraseError& error) {
  return error.moving ? PackError::moving() : PackError::other(error.error);
}

// For errors that concern the whole page and no single pair; with it text() picks the wordings
// that aren't for speech.
const PackSubject anyGlossary = PackSubject::glossary("");

// A question of a worker to the main thread.
struct Asked {
  // Held by shared_ptr on both sides, so a late reply still has somewhere to go after a cancelled
  // worker has left.
  std::mutex mutex;
  // The _any kind is needed because a plain condition_variable can't wait with a stop token.
  std::condition_variable_any answered;
  std::optional<PackResult<void>> answer;

  void reply(PackResult<void> given) {
    // The answer is set under the lock, so the worker can't test for it, miss it and then sleep
    // through the notification.
    const std::lock_guard lock(mutex);
    answer = std::move(given);
    answered.notify_all();
  }
};

// Parameters are taken by value so that they live in the coroutine's frame after the posted lambda
// that called it has ended.
Task<void> compareFolder(std::shared_ptr<PhraseFolderLocator> locator, std::string expected,
                         std::shared_ptr<Asked> asked) {
  auto query = locator->dataFolder();
  const auto found = co_await query;
  if (!found) {
    // Each branch has to reply, or the worker would wait until someone stops it.
    asked->reply(packError(found.error()));
  } else if (standard(*found) != expected) {
    asked->reply(PackError::moving());
  } else {
    asked->reply({});
  }
}

}  // namespace

// What lies in the folder of the data.
struct PackController::Installed {
  std::string folder;
  // One entry for each pair, in the order of GlossaryCatalog::pairs(): what is installed, then the
  // shipped version. publish() matches them to rows_ by index.
  std::vector<std::pair<std::optional<InstalledGlossary>, std::optional<uint32_t>>> glossaries;
  struct Model {
    PackSubject subject;
    std::optional<InstalledModelRecord> record;
    bool hasLeftovers = false;
  };
  std::vector<Model> models;
  // From reading which shipped glossaries were removed; publish() shows it before any problem with
  // copying.
  std::optional<PackError> stateError;
};

// parts_ is declared before downloader_, so it is complete when the downloader is made from it;
// `parts` has been moved from by then.
PackController::PackController(Parts parts)
    : parts_(std::move(parts)), downloader_(parts_.trust, parts_.appVersion, parts_.transport) {
  // This fixes the number and order of the rows, which refresh() repeats and publish() relies on.
  for (const auto& [source, target] : GlossaryCatalog::pairs()) {
    PackRow row;
    row.source = source;
    row.target = target;
    rows_.push_back(std::move(row));
  }
  for (const VoiceModelKind kind : allVoiceModelKinds) {
    voices_[kind].subject = PackSubject::voice(kind);
  }
}

PackController::~PackController() { close(); }

void PackController::close() {
  // Must come before the wait for the workers: one inside sameFolder() waits for the main thread,
  // which is about to block here, and the stop request is what ends that wait.
  for (auto& [subject, running] : running_) running.stop.request_stop();
  workers_.close();
}

PackRow* PackController::findRow(const std::string& pair) {
  const auto found = std::find_if(rows_.begin(), rows_.end(),
                                  [&](const PackRow& row) { return row.id() == pair; });
  return found == rows_.end() ? nullptr : &*found;
}

// Null for a glossary, which is how setActivity() and isIdle() know to look for a row instead.
ModelCard* PackController::findCard(const PackSubject& subject) {
  if (subject.kind == PackSubject::Kind::translator) return &translator_;
  if (subject.kind != PackSubject::Kind::voice) return nullptr;
  const auto found = voices_.find(subject.model);
  return found == voices_.end() ? nullptr : &found->second;
}

const PackRow* PackController::row(const std::string& pair) const {
  return const_cast<PackController*>(this)->findRow(pair);
}

const ModelCard* PackController::card(const PackSubject& subject) const {
  return const_cast<PackController*>(this)->findCard(subject);
}

std::vector<std::string> PackController::installedTargets(const std::string& source) const {
  std::vector<std::string> targets;
  for (const PackRow& row : rows_) {
    if (row.source == source && row.installed) targets.push_back(row.target);
  }
  return targets;
}

// A download of zh-en makes this true, while a mere check of it doesn't. Copying the shipped
// glossaries counts too.
bool PackController::isBusy() const {
  return seeding_ || !importing_.empty() ||
         std::any_of(running_.begin(), running_.end(),
                     [](const auto& entry) { return !entry.second.onlyChecks; });
}

// An unknown pair counts as not idle.
bool PackController::isIdle(const PackSubject& subject) const {
  if (const ModelCard* found = card(subject)) return found->activity.isIdle();
  const PackRow* found = row(subject.pair);
  return found && found->activity.isIdle();
}

GlossaryStore PackController::glossaries(const std::string& folder) const {
  return {folder, parts_.application.builtinGlossaries};
}

// Whatever isn't a voice is taken for the translator, so a glossary must not be passed. Being
// static, it can be used on a worker without touching the controller.
ModelStore PackController::models(const std::string& folder, const PackSubject& subject) {
  const bool isVoice = subject.kind == PackSubject::Kind::voice;
  return {folder, isVoice ? std::optional(subject.model) : std::nullopt};
}

void PackController::say(LocalText text) {
  // The number is new even when the text is the same, so two equal notices can be told apart.
  // Questions draw from the same counter.
  notice_ = PackNotice{++nextID_, std::move(text)};
  changed();
}

void PackController::dismissNotice() {
  notice_.reset();
  changed();
}

void PackController::ask(PackQuestion::Kind kind, const PackSubject& subject, LocalText text) {
  question_ = PackQuestion{++nextID_, kind, subject, std::move(text)};
  changed();
}

// Finding and reading.

Task<PackResult<std::string>> PackController::folder() {
  auto query = parts_.folder->dataFolder();
  const auto found = co_await query;
  if (!found) co_return packError(found.error());
  // Looking at the disk may take long, so it is kept off the main thread.
  auto look = on_worker([path = *found] { return PackFiles::isDirectory(path); });
  const bool isThere = co_await look;
  if (!isThere) {
    // A missing folder is an error here, so load() returns before seed() could write anything.
    co_return PackError::other(SettingsError::errnoCode(wire::NoEntry, *found));
  }
  co_return standard(*found);
}

std::function<PackResult<void>()> PackController::sameFolder(const std::string& folder,
                                                             std::stop_token stop) {
  // The result blocks its caller until the main thread has answered, so calling it on the main
  // thread would wait for itself. It holds the locator and not the controller, and asks anew at
  // each call.
  return [locator = parts_.folder, folder, stop = std::move(stop)]() -> PackResult<void> {
    const auto asked = std::make_shared<Asked>();
    post_to_main([locator, folder, asked] { compareFolder(locator, folder, asked); });
    std::unique_lock lock(asked->mutex);
    // False means stopped without an answer. An answer that is already there counts even if a stop
    // was requested meanwhile.
    if (!asked->answered.wait(lock, stop, [&] { return asked->answer.has_value(); })) {
      return PackError::cancelled();
    }
    return *asked->answer;
  };
}

Task<void> PackController::load() {
  // Keeps the controller alive while the coroutine is suspended.
  const auto self = shared_from_this();
  auto finding = folder();
  const auto found = co_await finding;
  if (!found) {
    ready_ = false;
    problem_ = text(found.error(), anyGlossary, false);
    changed();
    co_return;
  }
  // A loop, because another load() that waited for the same copying may resume first and begin a
  // new one.
  while (seeding_) {
    const Task<void> running = *seeding_;
    co_await running;
  }
  // Nothing is awaited between the loop's last test and this line, so two copyings can't begin
  // side by side.
  seeding_ = seed(glossaries(*found));
  changed();
  // A copy, since seed() empties seeding_ while this is still waiting for it.
  const Task<void> seeding = *seeding_;
  co_await seeding;
  // Read after the copying, so that glossaries just copied show up as installed.
  auto reading = refresh();
  co_await reading;
}

Task<void> PackController::seed(GlossaryStore store) {
  const auto self = shared_from_this();
  std::set<std::string> except;
  for (const auto& [subject, running] : running_) {
    // Pairs being written by a task are left out of the copying. If zh-en is downloading and zh-ja
    // is only being checked, just zh-en is skipped. Gathered here because running_ belongs to the
    // main thread.
    if (!subject.isModel() && !running.onlyChecks) except.insert(subject.pair);
  }
  auto copying = workers_.run([store, except, before = beforeSeeding](const std::stop_token& stop) {
    if (before) before();
    return store.seedBuiltins(except, stop);
  });
  const auto seeded = co_await copying;
  // What can't be read is told by the reading that follows.
  const bool hasFailed = !seeded && seeded.error().kind != PackError::Kind::stateUnreadable;
  // Set or cleared at each copying, but shown by publish(), so a failed copy doesn't keep the page
  // from reading what is there.
  seedingProblem_ =
      hasFailed ? std::optional(text(seeded.error(), anyGlossary, false)) : std::nullopt;
  // Before changed(), so that listeners who ask isBusy() no longer count this copying.
  seeding_.reset();
  changed();
}

Task<void> PackController::refresh() {
  const auto self = shared_from_this();
  auto finding = folder();
  const auto found = co_await finding;
  if (!found) {
    ready_ = false;
    dataFolder_.reset();
    problem_ = text(found.error(), anyGlossary, false);
    changed();
    co_return;
  }
  // The worker fills an Installed of its own and the main thread publishes it in one go, so pages
  // never see half of a reading.
  auto reading = workers_.run([store = glossaries(*found)](const std::stop_token&) {
    Installed read;
    read.folder = store.dataFolder;
    for (const auto& [source, target] : GlossaryCatalog::pairs()) {
      read.glossaries.emplace_back(store.installed(source, target),
                                   store.builtinVersion(source, target));
    }
    std::vector<PackSubject> subjects = {PackSubject::translator()};
    for (const VoiceModelKind kind : allVoiceModelKinds)
      subjects.push_back(PackSubject::voice(kind));
    for (const PackSubject& subject : subjects) {
      const ModelStore model = models(store.dataFolder, subject);
      read.models.push_back({subject, model.installed(), model.hasLeftovers()});
    }
    // Without shipped glossaries the list of removed ones doesn't matter. Otherwise just its error
    // is kept, not the list.
    if (store.builtinFolder) {
      if (const auto removed = store.removedBuiltins(); !removed) read.stateError = removed.error();
    }
    return read;
  });
  const Installed read = co_await reading;
  publish(read);
}

void PackController::publish(const Installed& read) {
  for (size_t i = 0; i < rows_.size(); ++i) {
    rows_[i].installed = read.glossaries[i].first;
    rows_[i].builtinVersion = read.glossaries[i].second;
  }
  for (const Installed::Model& model : read.models) {
    // Not null: refresh() reads the translator and the voice kinds for which the constructor made
    // cards.
    ModelCard* card = findCard(model.subject);
    card->installed = model.record;
    card->hasLeftovers = model.hasLeftovers;
  }
  dataFolder_ = read.folder;
  ready_ = true;
  problem_ =
      read.stateError ? std::optional(text(*read.stateError, anyGlossary, false)) : seedingProblem_;
  changed();
}

Task<PackController::Pairs> PackController::notInstalled(Pairs pairs) {
  const auto self = shared_from_this();
  auto loading = load();
  co_await loading;
  // Without a reading nobody knows what is missing, and returning all pairs would present
  // installed ones as absent.
  if (!ready_) co_return Pairs{};
  // With zh-en installed and zh-ja not, {zh-en, zh-ja} becomes {zh-ja}. A pair without a row stays
  // in the list.
  std::erase_if(pairs, [&](const auto& pair) {
    const PackRow* found = row(GlossaryCatalog::id(pair.first, pair.second));
    return found && found->installed;
  });
  co_return pairs;
}

// Tasks.

void PackController::setActivity(const PackSubject& subject, PackActivity activity) {
  if (ModelCard* card = findCard(subject)) {
    card->activity = activity;
  } else if (PackRow* row = findRow(subject.pair)) {
    row->activity = activity;
  }
}

PackController::Job PackController::start(const Subjects& subjects, PackActivity activity,
                                          bool onlyChecks) {
  Running running;
  running.token = ++nextToken_;
  running.onlyChecks = onlyChecks;
  for (const PackSubject& subject : subjects) {
    // Copies of a stop_source share one state, so cancelling one subject stops the task for all
    // subjects it was started with. An older entry is replaced, and its task then fails
    // isCurrent().
    running_[subject] = running;
    setActivity(subject, activity);
  }
  changed();
  return {running.token, running.stop.get_token()};
}

void PackController::release(const Subjects& subjects, uint64_t token) {
  for (const PackSubject& subject : subjects) {
    // If task 7 of a pair was replaced by task 8, the late release of 7 must not clear the
    // activity of 8.
    if (!isCurrent(subject, token)) continue;
    running_.erase(subject);
    setActivity(subject, {});
  }
  changed();
}

bool PackController::isCurrent(const PackSubject& subject, uint64_t token) const {
  const auto found = running_.find(subject);
  return found != running_.end() && found->second.token == token;
}

PackProgress PackController::progressOf(const PackSubject& subject, uint64_t token,
                                        bool importing) {
  const auto kind = importing ? PackActivity::Kind::importing : PackActivity::Kind::downloading;
  // Called on a worker, so it only posts. The weak pointer keeps a late report from prolonging the
  // controller's life or reaching a dead one.
  return [weak = weak_from_this(), subject, token, kind](uint64_t done, uint64_t total) {
    post_to_main([weak, subject, token, kind, done, total] {
      const auto self = weak.lock();
      // Tested when the report arrives, not when it is sent: one still queued after release()
      // would otherwise make an idle row look busy again.
      if (!self || !self->isCurrent(subject, token)) return;
      self->setActivity(subject, {kind, done, total});
      self->changed();
    });
  };
}

void PackController::cancel(const PackSubject& subject) {
  const auto found = running_.find(subject);
  // This only asks. The entry and the activity stay until the task itself calls release().
  if (found != running_.end()) found->second.stop.request_stop();
}

// Glossaries are left alone while the shipped ones are copied.
Task<void> PackController::seeded() {
  const auto self = shared_from_this();
  // Loops for the same reason as load(): a new copying may have begun before this one resumes.
  while (seeding_) {
    const Task<void> running = *seeding_;
    co_await running;
  }
}

// Texts.

LocalText PackController::text(const PackError& error, const PackSubject& subject, bool importing) {
  const bool isVoice = subject.kind == PackSubject::Kind::voice;
  // No default label, so compilers can warn when a new kind of error has no text.
  switch (error.kind) {
    case PackError::Kind::cancelled:
      return LocalText::key(importing ? "offline.cancelled" : "learning.cancelled");
    case PackError::Kind::disk:
      return LocalText::key(isVoice ? "voice.failed_disk" : "learning.failed_disk");
    case PackError::Kind::needsApp:
      return LocalText::key(isVoice ? "voice.needs_app" : "learning.translator_needs_app",
                            {error.text});
    case PackError::Kind::stateUnreadable:
      return LocalText::key("mac.packs.state_unreadable", {error.text});
    // For a model this reads as a failed network; only glossaries have a text for "not found".
    case PackError::Kind::notFound:
      return LocalText::key(subject.isModel() ? "learning.failed_network" : "learning.not_found");
    case PackError::Kind::network:
      return LocalText::key("learning.failed_network");
    case PackError::Kind::invalid:
      return LocalText::key(importing ? "offline.invalid_file" : "learning.failed_invalid");
    case PackError::Kind::unreadable:
      return LocalText::key("offline.unreadable");
    case PackError::Kind::ambiguous:
      return LocalText::key("mac.packs.pick_manifest");
    case PackError::Kind::unsupportedModel:
      return LocalText::key("mac.packs.unsupported_model");
    case PackError::Kind::moving:
      return LocalText::key("mac.packs.moving");
    case PackError::Kind::busy:
      return LocalText::key("mac.packs.busy");
    case PackError::Kind::noSource:
      return LocalText::key("mac.packs.no_source");
    case PackError::Kind::other:
      break;
  }
  // Reached by the kind `other`; an error without details is told as rejected.
  return LocalText::failure(error.error.value_or(SettingsError::rejected()));
}

LocalText PackController::place(PackImportPlace place) {
  switch (place) {
    case PackImportPlace::translator:
      return LocalText::key("offline.place_translator_web", {},
                            {{"0", LocalText::key("nav.learning")}});
    case PackImportPlace::voice:
      return LocalText::key("offline.place_voice_web", {}, {{"0", LocalText::key("nav.voice")}});
    case PackImportPlace::glossary:
    case PackImportPlace::learning:
      break;
  }
  return LocalText::key("offline.place_glossary");
}

}  // namespace kolva::settings
