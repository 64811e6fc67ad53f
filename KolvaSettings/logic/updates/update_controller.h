#pragma once

// New versions of the program: looks for one when the window opens or the user asks,
// downloads it, and hands it to the program that installs it. Main thread only; made
// with std::make_shared.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "KolvaSettings/logic/navigation/router.h"
#include "KolvaSettings/logic/packs/pack_workers.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/task.h"
#include "KolvaSettings/logic/texts/local_text.h"
#include "KolvaSettings/logic/updates/update_feed.h"

namespace kolva::settings {

class UpdateController : public Observable, public std::enable_shared_from_this<UpdateController> {
 public:
  static constexpr size_t promptNotesLimit = 600;  // characters that the question shows

  struct Parts {
    std::optional<UpdateFeed> feed;  // without both, there are no updates here
    std::optional<UpdateFolders> folders;
    std::string currentVersion;
    // Opens the package with the program for such files; false when there is none.
    std::function<bool(const std::string& package)> openInstaller;
  };
  explicit UpdateController(Parts parts) : parts_(std::move(parts)) {}
  ~UpdateController() override { close(); }

  enum class Activity { idle, checking, downloading, starting };

  // What listeners are told of.
  Activity activity() const { return activity_; }
  const std::optional<LocalText>& status() const { return status_; }
  const std::optional<UpdateRelease>& release() const { return release_; }  // a newer one
  uint64_t done() const { return done_; }  // bytes of it that have come
  const std::optional<UpdateRelease>& prompt() const { return prompt_; }  // to ask about now

  const std::string& currentVersion() const { return parts_.currentVersion; }
  bool isAvailable() const { return parts_.feed && parts_.folders; }
  LocalText notifyHint() const;
  std::optional<std::string> releasePage() const;

  // The start of the window. It shows the page of updates when one has just taken effect.
  void opened(const std::vector<std::string>& arguments);
  void open(const std::shared_ptr<ConfigModel>& model, Router& router);

  void check() { look(false); }
  void press();  // downloads, or ends that
  void later();
  void skip();  // this version for good
  void updateNow();

  // Stops all work and waits for its end.
  void close();

 private:
  LocalText hosted(const char* key, const char* hostKey) const;
  LocalText downloading() const;
  bool finishLastUpdate();
  Task<void> look(bool isAutomatic);
  void found(const UpdateRelease& release, bool isAutomatic);
  Task<void> download();
  void show(uint64_t token, uint64_t done, uint64_t total);
  void handOver(const std::string& package);
  void fail(const PackError& error);
  bool notifies() const;

  const Parts parts_;
  Activity activity_ = Activity::idle;
  std::optional<LocalText> status_;
  std::optional<UpdateRelease> release_;
  uint64_t done_ = 0;
  std::optional<UpdateRelease> prompt_;

  std::weak_ptr<ConfigModel> model_;
  Subscription following_;
  bool checksWhenOpened_ = true;
  bool hasStarted_ = false;
  bool hasChecked_ = false;
  bool hasPrompted_ = false;
  uint64_t token_ = 0;  // of the newest download
  std::stop_source stop_;
  PackWorkers workers_;
};

}  // namespace kolva::settings
