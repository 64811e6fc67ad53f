// What the input method does to plugins on behalf of the user: one job at a time, each
// followed to its end.

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <system_error>
#include <utility>

#include "KolvaSettings/logic/models/model_choices.h"
#include "KolvaSettings/logic/models/models_controller.h"
#include "KolvaSettings/logic/models/plugin_texts.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

namespace fs = std::filesystem;

// The name that a package gets among the imports.
std::string stagedName(const std::string& path) {
  constexpr size_t kLongestName = 255;
  std::string name = fs::path(path).filename();
  // A name made only of dots has no such character, so the whole name is erased and the fallback
  // below applies. "/tmp/.my.zip" becomes "my.zip"; a name of 256 bytes becomes "plugin.zip".
  name.erase(0, name.find_first_not_of('.'));
  return name.empty() || name.size() > kLongestName ? "plugin.zip" : name;
}

// Copies a package to where the input method takes plugins from.
Result<void> stage(const std::string& path, const std::string& folder, const std::string& name) {
  constexpr uintmax_t kLargest = uintmax_t{2} << 30;  // that the input method takes
  std::error_code error;
  const uintmax_t size = fs::file_size(path, error);
  if (error) return SettingsError::systemErrno(error.value(), path);
  // Exactly 2 GiB still passes. The check comes before anything is created or removed in the
  // folder.
  if (size > kLargest) return SettingsError::systemErrno(EFBIG, path);
  if (!platform::create_directories(folder)) return SettingsError::systemErrno(errno, folder);
  // `symlink_status` does not follow links, so a link in place of the folder is refused even when
  // it leads to a directory.
  if (!fs::is_directory(fs::symlink_status(folder, error))) {
    return SettingsError::systemErrno(ENOTDIR, folder);
  }
  const std::string target = folder + "/" + name;
  // `copy_file` fails on an existing target, so a package left from an earlier import has to go
  // first. The result of this removal does not matter, as the copy sets `error` anew.
  fs::remove(target, error);
  fs::copy_file(path, target, error);
  if (!error) return {};
  // A separate code keeps the reason why the copy failed, which is returned below.
  std::error_code ignored;
  fs::remove(target, ignored);  // the part that was copied
  return SettingsError::systemErrno(error.value(), target);
}

// Tells whether a finished "confirm" job asks for the separate consent to listen. Only a boolean
// true counts; an absent member means no.
bool mustAskToListen(const PluginJob& job) {
  const JSONValue* needed = job.result.member("voice_ack_needed");
  return needed && *needed == JSONValue(true);
}

}  // namespace

// Opens an operation and clears the note of the one before. A failure that is on show stays. Every
// path after this has to reach `end`, or the controller remains busy.
void ModelsController::begin() {
  busy_ = true;
  note_.reset();
  changed();
}

// Also drops the waiting mark and the byte count, which `follow` may leave set when it gives up on
// a job.
void ModelsController::end() {
  busy_ = waiting_ = false;
  importedBytes_.reset();
  changed();
}

void ModelsController::say(LocalText note, bool warns) {
  note_ = std::move(note);
  noteWarns_ = warns;
}

// A refusal that needs no words, such as "declined", leaves `failure_` as it was. An empty
// `plugin` gives the message an empty name.
void ModelsController::report(const PluginFailure& failure, std::string_view operation,
                              const std::string& plugin) {
  const LocalText name = plugin.empty() ? LocalText() : label(plugin);
  if (auto text = PluginTexts::problem(failure, operation, name)) failure_ = std::move(*text);
  changed();
}

void ModelsController::dismissFailure() {
  failure_.reset();
  changed();
}

// Polls until the state is neither "waiting" nor "running"; any other state is an end, good or
// bad, and is left for the caller to judge. An empty result means the job could not be asked
// about, which has been reported already. Holding `self` keeps the controller alive across the
// pauses.
Task<std::optional<PluginJob>> ModelsController::follow(int64_t id, std::string operation,
                                                        std::string plugin) {
  const auto self = shared_from_this();
  for (;;) {
    auto asking = client_.job(id);
    const auto job = co_await asking;
    if (!job) {
      report(job.error(), operation, plugin);
      co_return std::nullopt;
    }
    const bool waits = job->state == "waiting";
    // Bytes are tracked only if the caller set `importedBytes_` beforehand, so jobs other than
    // imports show no progress.
    const auto bytes = importedBytes_ ? std::optional(job->doneBytes) : std::nullopt;
    // Observers are told only when the waiting mark or the byte count differs, not at each poll.
    const bool isNews = waits != waiting_ || bytes != importedBytes_;
    waiting_ = waits;
    importedBytes_ = bytes;
    if (isNews) changed();
    if (!waits && job->state != "running") co_return *job;
    auto pausing = pause(parts_.pollSeconds);
    co_await pausing;
  }
}

// A job that ended badly without naming an error is reported as "failed". The caller gets false
// and need not report again.
bool ModelsController::succeeded(const PluginJob& job, std::string_view operation,
                                 const std::string& plugin) {
  if (job.state == "done") return true;
  report({job.error.value_or(PluginError{"failed", ""})}, operation, plugin);
  return false;
}

// Starts a job for one plugin and follows it. Empty means that it could not be started or
// followed; a job that is returned may still have failed, so callers check for "done". Either way
// the failure has been reported here.
Task<std::optional<PluginJob>> ModelsController::run(std::string operation, std::string plugin) {
  const auto self = shared_from_this();
  auto starting = client_.start(operation, {{"id", plugin}});
  const auto started = co_await starting;
  if (!started) {
    report(started.error(), operation, plugin);
    co_return std::nullopt;
  }
  auto following = follow(*started, operation, plugin);
  const auto job = co_await following;
  if (job) succeeded(*job, operation, plugin);
  co_return job;
}

// The role is written only after the user has agreed to the plugin. The list is refreshed whatever
// the outcome, as consents may have changed on the way.
Task<void> ModelsController::choosePlugin(ModelRole role, std::string id) {
  const auto self = shared_from_this();
  begin();
  auto confirming = run("confirm", id);
  const auto consent = co_await confirming;
  bool agreed = consent && consent->state == "done";
  // Listening matters if the plugin is chosen for voice now, or if it already holds the voice role
  // while another role is being chosen.
  if (agreed && mustAskToListen(*consent) &&
      (role == ModelRole::voice || shown(ModelRole::voice) == id)) {
    auto hearing = run("confirm_voice", id);
    const auto heard = co_await hearing;
    // For voice the consent to listen is required. For another role a refusal to listen does not
    // stop the choice, but a job that could not be started or followed does.
    agreed = heard && (role != ModelRole::voice || heard->state == "done");
  }
  if (agreed) write(role, id);
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

Task<void> ModelsController::importPlugin(std::string path) {
  const auto self = shared_from_this();
  if (!canImport()) co_return;
  begin();
  // Zero instead of empty turns on the byte count in `follow`. It is set after `begin` and lasts
  // until `end`.
  importedBytes_ = 0;
  auto asking = importFrom(path);
  const auto exists = co_await asking;
  auto refreshing = refresh();
  co_await refreshing;
  end();
  // Last, so that the answer finds nobody busy.
  question_ = exists;
  changed();
}

// The question that is to be asked when the plugin exists already.
Task<std::optional<ModelsQuestion>> ModelsController::importFrom(std::string path) {
  const auto self = shared_from_this();
  auto locating = parts_.folder->dataFolder();
  const auto folder = co_await locating;
  if (!folder) {
    failure_ = LocalText::failure(folder.error().error);
    co_return std::nullopt;
  }
  const std::string incoming = platform::with_slash(*folder) + "plugins/.incoming";
  const std::string name = stagedName(path);
  // The copy may be up to 2 GiB, so it runs on a worker. The lambda holds its own copies of the
  // strings and touches no member of the controller.
  auto staging = on_worker([path, incoming, name] { return stage(path, incoming, name); });
  const auto staged = co_await staging;
  if (!staged) {
    failure_ = LocalText::failure(staged.error());
    co_return std::nullopt;
  }
  auto starting = client_.start("import", {{"file", name}});
  const auto started = co_await starting;
  if (!started) {
    // No job has started that would take the package, so the staged copy is removed again.
    std::error_code ignored;
    fs::remove(incoming + "/" + name, ignored);
    report(started.error(), "import", "");
    co_return std::nullopt;
  }
  auto following = follow(*started, "import", "");
  const auto job = co_await following;
  if (!job) co_return std::nullopt;
  const std::string id = job->result.text("id");
  // "exists" is an end for `follow` but no failure: the import stands still until the user has
  // answered. Every other state is settled here and leaves no question.
  if (job->state != "exists") {
    if (succeeded(*job, "import", "")) {
      // The new plugin has to be in the list before it is selected and its label is read.
      auto refreshing = refresh();
      co_await refreshing;
      select(id);
      say(LocalText::filled("models.imported_note", {label(id)}));
    }
    co_return std::nullopt;
  }
  const auto version = [&](const char* member) {
    const std::string text = job->result.text(member);
    return text.empty() ? LocalText::key("models.version_none") : LocalText::literal(text);
  };
  // The question carries the number of the job, with which `finishImport` later commits or cancels
  // this import.
  ModelsQuestion question{ModelsQuestion::Kind::exists, id, *started, {}};
  question.text = LocalText::filled("models.exists",
                                    {label(id), version("installed_version"), version("version"),
                                     LocalText::literal(job->result.text("keep_both_id"))});
  co_return question;
}

// The question is taken out before anything is done, so a second answer finds none. For an
// existing plugin the choice is passed on as the import mode, and an empty one cancels. For a
// removal anything but "remove" merely closes the question.
void ModelsController::answer(const std::string& choice) {
  if (!question_ || busy_) return;
  const ModelsQuestion question = *std::exchange(question_, std::nullopt);
  changed();
  if (question.kind == ModelsQuestion::Kind::exists) {
    finishImport(question, choice);
  } else if (choice == "remove") {
    remove(question.id);
  }
}

// Withdraws a pending import and returns once the cancel request has been answered. A question
// about removal is left alone.
Task<void> ModelsController::cancelImport() {
  const auto self = shared_from_this();
  if (!question_ || question_->kind != ModelsQuestion::Kind::exists) co_return;
  auto cancelling = finishImport(*std::exchange(question_, std::nullopt), "");
  co_await cancelling;
}

// An empty `mode` cancels the job that is waiting. Otherwise the job is committed and followed
// under the same number that the import started with.
Task<void> ModelsController::finishImport(ModelsQuestion question, std::string mode) {
  const auto self = shared_from_this();
  const std::string id = question.id;
  const JSONValue job = question.job;
  begin();
  if (mode.empty()) {
    auto cancelling = client_.ask("import_cancel", {{"job", job}});
    const auto cancelled = co_await cancelling;
    if (!cancelled) report(cancelled.error(), "import", id);
    end();
    co_return;
  }
  // Pending settings are written out first, because the input method changes the settings during
  // the commit and they are read back afterwards.
  auto saving = parts_.model->flush();
  co_await saving;
  // Read before the commit, since the commit may change which plugin the roles point to.
  const bool wasUsed = uses(id);
  importedBytes_ = 0;
  auto committing = client_.ask("import_commit", {{"job", job}, {"mode", mode}});
  const auto committed = co_await committing;
  if (!committed) {
    report(committed.error(), "import", id);
  } else {
    auto following = follow(question.job, "import", id);
    const auto ended = co_await following;
    // The import is over. Without this, the confirmation that `replaced` may run would show its
    // bytes as import progress.
    importedBytes_.reset();
    if (ended && succeeded(*ended, "import", id)) {
      auto reloading = parts_.model->reload();  // the input method has changed the settings
      co_await reloading;
      // Replacing keeps the id that was asked about; in another mode the plugin gets the id that
      // the job reports.
      const std::string imported = mode == "replace" ? id : ended->result.text("id");
      auto refreshing = refresh();
      co_await refreshing;
      select(imported);
      if (mode == "replace") {
        auto replacing = replaced(id, ended->result.text("left_at"), wasUsed);
        co_await replacing;
      } else {
        say(LocalText::filled("models.imported_note", {label(imported)}));
      }
    }
  }
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

// Another program than the one that the user trusted: it works on only if they agree.
Task<void> ModelsController::replaced(std::string id, std::string leftAt, bool wasUsed) {
  const auto self = shared_from_this();
  // A path here means that the old copy is still on disk, so the note warns and names the place.
  if (leftAt.empty()) {
    say(LocalText::filled("models.replaced_note", {label(id)}));
  } else {
    say(LocalText::filled("models.replaced_old_left", {label(id), LocalText::literal(leftAt)}),
        true);
  }
  // A plugin that no role used needs no consent now; `choosePlugin` asks when it is chosen.
  if (!wasUsed || !service_.available) co_return;
  auto confirming = run("confirm", id);
  const auto consent = co_await confirming;
  if (!consent) co_return;
  const LocalText declined = LocalText::filled("models.replaced_declined", {label(id)});
  if (consent->state != "done") {
    // Only a clear no takes the plugin out of the settings. After other failures, which `run` has
    // reported, the choices stay.
    if (!consent->error || consent->error->code != "declined") co_return;
    parts_.model->writeModelChoice(ModelChoices::clearing(id, parts_.model->document()));
    say(declined, true);
  } else if (mustAskToListen(*consent) && shown(ModelRole::voice) == id) {
    auto hearing = run("confirm_voice", id);
    const auto heard = co_await hearing;
    // If the question could not be put, nothing changes. Any end other than "done" moves voice
    // alone to the built-in choice, and the plugin keeps its other roles.
    if (!heard || heard->state == "done") co_return;
    write(ModelRole::voice,
          ModelRules::builtinChoice(ModelFeature::voice, parts_.model->document()));
    say(declined, true);
  }
}

// Only puts the question; `answer` does the removal. The 0 stands where an import has its job
// number, as no job is running yet.
void ModelsController::askRemove() {
  if (!isIdle() || !selectedPlugin()) return;
  std::vector<LocalText> texts = {LocalText::filled("models.delete_confirm", {label(selected_)})};
  const auto data = dataFolders_.find(selected_);
  if (data != dataFolders_.end()) {
    texts.push_back(LocalText::key("models.delete_confirm_data", {data->second}));
  }
  question_ = {ModelsQuestion::Kind::remove, selected_, 0,
               LocalText::joined(std::move(texts), "\n\n")};
  changed();
}

Task<void> ModelsController::remove(std::string id) {
  const auto self = shared_from_this();
  // Taken before the deletion, because the note is made after the plugin is gone.
  const LocalText name = label(id);
  begin();
  auto saving = parts_.model->flush();
  co_await saving;
  auto removing = run("delete", id);
  const auto job = co_await removing;
  // Only a finished deletion changes the note and the selection. Data that was kept is pointed out
  // with its path as a warning.
  if (job && job->state == "done") {
    const std::string left = job->result.text("data_left_at");
    if (left.empty()) {
      say(LocalText::filled("models.deleted_note", {name}));
    } else {
      say(LocalText::key("models.data_folder_kept", {left}), true);
    }
    select(builtinRow);
  }
  // Runs after a failed deletion too, since the job may have got as far as the settings.
  auto reloading = parts_.model->reload();  // the input method has changed the settings
  co_await reloading;
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

Task<void> ModelsController::reload() {
  const auto self = shared_from_this();
  if (!isIdle()) co_return;
  begin();
  // Who changed a plugin by hand is asked about it here.
  bool isReached = true;
  for (const std::string& id : pluginsInUse()) {
    // Plugins that a role names but that are no longer listed, or are not valid, are passed over:
    // there is nothing to confirm.
    const bool isListed = std::any_of(plugins_.begin(), plugins_.end(), [&](const PluginRow& row) {
      return row.id == id && row.valid;
    });
    if (!isReached || !service_.available || !isListed) continue;
    auto confirming = run("confirm", id);
    const auto consent = co_await confirming;
    // When one confirmation cannot be started or followed, the remaining plugins are skipped and
    // "reload" is not sent. A plain no from the user still counts as reached, and the loop goes
    // on.
    isReached = consent.has_value();
    if (consent && consent->state == "done" && mustAskToListen(*consent) &&
        shown(ModelRole::voice) == id) {
      auto hearing = run("confirm_voice", id);
      // The answer is not looked at: `run` reports a failure, and the reload goes ahead either
      // way.
      co_await hearing;
    }
  }
  if (isReached) {
    auto asking = client_.ask("reload");
    const auto answered = co_await asking;
    if (!answered) report(answered.error(), "reload", "");
  }
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

Task<void> ModelsController::confirmVoice() {
  const auto self = shared_from_this();
  if (busy_ || !needsVoiceConsent()) co_return;
  begin();
  auto hearing = run("confirm_voice", selected_);
  co_await hearing;
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

Task<void> ModelsController::showDetails() {
  const auto self = shared_from_this();
  if (!isIdle() || !selectedPlugin()) co_return;
  begin();
  const std::string id = selected_;  // the user may choose another one meanwhile
  auto inspecting = run("inspect", id);
  const auto job = co_await inspecting;
  // Details that arrive after the selection has moved are dropped, so they never appear under
  // another plugin.
  if (job && job->state == "done" && id == selected_) details_ = PluginDetails(job->result);
  end();
}

void ModelsController::hideDetails() {
  details_.reset();
  changed();
}

// Creates the folder if need be, so that it can be opened before the first plugin is there. It
// does not mark the controller busy.
Task<void> ModelsController::openPluginsFolder() {
  const auto self = shared_from_this();
  auto locating = parts_.folder->dataFolder();
  const auto data = co_await locating;
  if (!data) {
    failure_ = LocalText::failure(data.error().error);
  } else {
    const std::string folder = platform::with_slash(*data) + "plugins";
    if (!platform::create_directories(folder)) {
      failure_ = LocalText::failure(SettingsError::systemErrno(errno, folder));
    } else if (!parts_.openFolder(folder)) {
      failure_ = LocalText::key("mac.error.cannot_open", {folder});
    }
  }
  changed();
}

// Does nothing for a selection without a known data folder; only a folder that fails to open is
// reported.
void ModelsController::openDataFolder() {
  const auto folder = dataFolders_.find(selected_);
  if (folder == dataFolders_.end() || parts_.openFolder(folder->second)) return;
  failure_ = LocalText::key("mac.error.cannot_open", {folder->second});
  changed();
}

}  // namespace kolva::settings
