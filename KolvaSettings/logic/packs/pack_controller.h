#pragma once

// Everything that pages show and do about packs: glossaries, the translator and the
// models for speech. One object for all pages; main thread only; made with
// std::make_shared.
//
// Checks, downloads and imports run on threads of their own, one task a subject. Only
// the newest task of a subject may change what is shown about it.

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/packs/offline_package.h"
#include "KolvaSettings/logic/packs/pack_application.h"
#include "KolvaSettings/logic/packs/pack_downloader.h"
#include "KolvaSettings/logic/packs/pack_trust.h"
#include "KolvaSettings/logic/packs/pack_values.h"
#include "KolvaSettings/logic/packs/pack_workers.h"
#include "KolvaSettings/logic/phrases/phrase_folder.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/task.h"

namespace kolva::settings {

class ConfigModel;

class PackController : public Observable, public std::enable_shared_from_this<PackController> {
 public:
  struct Parts {
    std::shared_ptr<PhraseFolderLocator> folder;
    PackApplication application;
    std::string appVersion;
    std::shared_ptr<PackTransport> transport;
    PackTrust trust = PackTrust::product();
  };
  explicit PackController(Parts parts);
  ~PackController() override;

  // What listeners are told of.
  const std::vector<PackRow>& rows() const { return rows_; }  // every pair, installed or not
  const ModelCard& translator() const { return translator_; }
  const std::map<VoiceModelKind, ModelCard>& voices() const { return voices_; }
  const std::optional<PackQuestion>& question() const { return question_; }
  const std::optional<PackNotice>& notice() const { return notice_; }   // until it is dismissed
  const std::optional<LocalText>& problem() const { return problem_; }  // of the whole page
  bool ready() const { return ready_; }  // what is installed has been read
  const std::optional<std::string>& dataFolder() const { return dataFolder_; }
  const std::set<PackImportPlace>& importing() const { return importing_; }

  const PackRow* row(const std::string& pair) const;
  const ModelCard* card(const PackSubject& subject) const;  // null for a glossary
  std::vector<std::string> installedTargets(const std::string& source) const;
  bool translatorServerAvailable() const { return parts_.application.translatorServerAvailable(); }
  const PackApplication& application() const { return parts_.application; }
  const PackTrust& trust() const { return parts_.trust; }
  // Something is being written; checks don't count.
  bool isBusy() const;

  // Told after an installation or a removal.
  Signal<const PackEvent&> events;

  // Finds the folder of the data, copies the shipped glossaries into it, and reads what
  // is installed. Again whenever a page wants it.
  Task<void> load();
  // Only reads.
  Task<void> refresh();
  // Those of the pairs (source, target) without a glossary; none when nobody can tell.
  using Pairs = std::vector<std::pair<std::string, std::string>>;
  Task<Pairs> notInstalled(Pairs pairs);

  // The button of a row or card.
  void press(const PackSubject& subject);
  bool canPress(const PackRow& row) const;
  void cancel(const PackSubject& subject);
  bool canCheckAll() const;
  void checkAllPacks();

  // Asks first; the answer goes to `answer`.
  void askRemove(const PackSubject& subject);
  void answer(bool yes);
  void dismissNotice();

  bool canImport(PackImportPlace place) const;
  // A folder, a zip file, or the list in a folder.
  void importPackage(const std::string& path, PackImportPlace place);

  // The check when the window opens: not with "--guide", nor when "update.notify" is off.
  void opened(const std::vector<std::string>& arguments);
  void checkWhenOpened(const std::shared_ptr<ConfigModel>& config);

  // Stops all work and waits for its end. Nothing starts any more.
  void close();

  // What people read about an error.
  static LocalText text(const PackError& error, const PackSubject& subject, bool importing);
  static LocalText place(PackImportPlace place);

  // For tests, before anything starts.
  PackDownloader& downloader() { return downloader_; }
  std::function<void()> beforeSeeding;  // on the worker thread

 private:
  using Subjects = std::vector<PackSubject>;
  struct Running {
    uint64_t token = 0;
    std::stop_source stop;
    bool onlyChecks = false;
  };
  // What a task is told when it starts.
  struct Job {
    uint64_t token = 0;
    std::stop_token stop;
  };
  struct Installed;

  PackRow* findRow(const std::string& pair);
  ModelCard* findCard(const PackSubject& subject);
  bool isIdle(const PackSubject& subject) const;
  std::vector<std::string> installedPairs() const;
  void setActivity(const PackSubject& subject, PackActivity activity);
  GlossaryStore glossaries(const std::string& folder) const;
  static ModelStore models(const std::string& folder, const PackSubject& subject);
  void say(LocalText text);
  void ask(PackQuestion::Kind kind, const PackSubject& subject, LocalText text);

  Task<PackResult<std::string>> folder();
  // For worker threads: fails when the data doesn't lie there any more.
  std::function<PackResult<void>()> sameFolder(const std::string& folder, std::stop_token stop);
  Task<void> seed(GlossaryStore store);
  void publish(const Installed& read);
  void failToRead(const PackError& error);

  Job start(const Subjects& subjects, PackActivity activity, bool onlyChecks);
  void release(const Subjects& subjects, uint64_t token);
  bool isCurrent(const PackSubject& subject, uint64_t token) const;
  PackProgress progressOf(const PackSubject& subject, uint64_t token, bool importing);
  Task<void> seeded();

  Task<void> checkPacks(std::vector<std::string> pairs);
  Task<void> downloadPack(PackRow row);
  Task<void> restorePack(PackRow row);
  Task<void> openingCheck(std::shared_ptr<ConfigModel> config);

  Task<void> checkModel(PackSubject subject);
  Task<void> installModel(PackSubject subject, std::optional<OfflinePackage> package);

  void askRemoveLeftovers(const PackSubject& subject);
  Task<void> remove(PackSubject subject);
  Task<void> removeLeftovers(PackSubject subject);
  void reportRemoval(const PackError& error, const PackSubject& subject);

  Task<void> runImport(std::string path, PackImportPlace place);
  Task<void> importModel(OfflinePackage package);
  Task<void> importGlossaries(OfflinePackage package);
  enum class Imported { done, failed, cancelled };
  Task<Imported> importGlossary(OfflinePackage package, GlossaryPackInfo info);

  const Parts parts_;
  PackDownloader downloader_;

  std::vector<PackRow> rows_;
  ModelCard translator_;
  std::map<VoiceModelKind, ModelCard> voices_;
  std::optional<PackQuestion> question_;
  std::optional<PackNotice> notice_;
  std::optional<LocalText> problem_;
  bool ready_ = false;
  std::optional<std::string> dataFolder_;
  std::set<PackImportPlace> importing_;

  std::map<PackSubject, Running> running_;
  uint64_t nextToken_ = 0;
  uint64_t nextID_ = 0;                       // of questions and notices
  std::map<PackSubject, ModelPlan> checked_;  // by the last check of a model
  struct PendingImport {
    OfflinePackage package;
    uint64_t question = 0;
  };
  std::optional<PendingImport> pendingImport_;  // waits for an answer

  std::optional<Task<void>> seeding_;
  std::optional<LocalText> seedingProblem_;
  bool checksWhenOpened_ = true;
  bool hasOpened_ = false;
  Subscription openingWatch_;

  PackWorkers workers_;
};

}  // namespace kolva::settings
